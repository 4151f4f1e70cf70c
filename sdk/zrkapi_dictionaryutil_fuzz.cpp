#include <sstream>

#include "zrkapi_dictionaryutil.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::stringbuf ber(std::string(reinterpret_cast<const char*>(data), size));
    std::vector<Ref<ServiceImpl>> services;
    if (DictionaryUtil::createServices(&services, &ber, {}) != 0) return 0;
    std::ostringstream text;
    for (const auto& service : services) service->print(text, 0, 0);
    return 0;
}
