// A header read from memory and from a stream is the same, and survives being stored.
#include <cstdlib>
#include <sstream>

#include "apimsg_messageprolog.h"

namespace {

using Tarnwell::apimsg::MessageProlog;

// Unlike assert(), this also works where NDEBUG is defined.
void require(bool condition) {
    if (!condition) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    std::stringbuf stream(bytes);
    MessageProlog fromMemory, fromStream;
    const int length = fromMemory.load(bytes.data(), static_cast<int>(size));
    require(length == fromStream.load(&stream));
    if (length < 0) return 0;

    require(fromMemory.payloadNumBytes() == fromStream.payloadNumBytes());
    require(fromMemory.numOptions() == fromStream.numOptions());
    // The stream overload keeps the form bit of a short header and the other one doesn't, so those
    // images differ.
    require(fromStream.isShortProlog() || fromMemory == fromStream);

    std::ostringstream text;
    // The text isn't compared; printing just has to get through.
    text << fromStream;
    std::string stored(fromStream.prologNumBytes(), '\0');
    require(fromStream.store(stored.data(), static_cast<int>(stored.size()), false));
    // The full form must load again and take up precisely its own length, even if the input was
    // short.
    require(fromMemory.load(stored.data(), static_cast<int>(stored.size())) == static_cast<int>(stored.size()));
    return 0;
}
