#include <cstdlib>
#include <sstream>

#include "zrkapi_encryptedlogreader.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    auto input = std::make_unique<std::istringstream>(std::string(reinterpret_cast<const char*>(data), size));
    EncryptedLogReader reader(std::move(input), {});
    size_t numBytes = 0;  // of texts that are right: they can't be longer than what they were read from
    for (std::string text; reader.readNext(&text) == 0;) {
        if (text != "VERSION NOT SUPPORTED" && text != "ERROR During Hash Check") numBytes += text.size();
    }
    if (numBytes > size) std::abort();
    return 0;
}
