// Any text is read or refused; and any value comes back as it was written.
#include <cstdint>
#include <cstdlib>

#include "apiu_useragentinfo.h"

using Tarnwell::apiu::UserAgentInfo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    for (const bool isEscaped : {false, true}) (void)UserAgentInfo().initialize(text, isEscaped);
    UserAgentInfo().initializeDefaultFields(text);

    if (text.empty() || text.find('\0') != text.npos) return 0;
    UserAgentInfo written, read;
    written.add(text, text, text);
    std::string value;
    if (!read.initialize(written.encode(true), true) || !read.getField(&value, text, text) || value != text)
        std::abort();
    return 0;
}
