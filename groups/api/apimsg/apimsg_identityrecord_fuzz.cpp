// What has been loaded is loaded again from its stored form.
#include <cstdint>
#include <cstdlib>

#include "apimsg_identityrecord.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Tarnwell::apimsg::IdentityRecord record, copy;
    if (!record.load({reinterpret_cast<const char*>(data), size})) return 0;
    const std::optional<std::string> stored = record.store();
    if (stored && !(copy.load(*stored) && copy.fields == record.fields && copy.sessionId == record.sessionId))
        std::abort();
    return 0;
}
