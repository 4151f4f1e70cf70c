// Reads any octets as a service definition. What was built must print.
#include <sstream>

#include "qutber_berdecoder.h"
#include "zrkapi_dictionaryutil.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::stringbuf ber(std::string(reinterpret_cast<const char*>(data), size));
    apisvsch::ServiceDefinition definition;
    if (qutber::BerDecoder().decode(&ber, &definition) != 0) return 0;
    for (apisvsch::Service& service : definition.service) service.property.clear();  // they can ask for log files

    ServiceImplList services;
    if (DictionaryUtil::createService(&services, definition, {}) != 0) return 0;
    std::ostringstream text;
    for (const auto& service : services) service->print(text, 0, 0);
    return 0;
}
