// Text that is accepted is exactly what its bytes are written as, apart from white space.
#include <cstdint>
#include <cstdlib>

#include "qende_base64.h"

using namespace Tarnwell::qende;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string text(reinterpret_cast<const char*>(data), size);
    std::string bytes;
    Base64Decoder decoder;
    if (decoder.convert(&bytes, text) != 0 || decoder.endConvert() != 0) return 0;

    std::string written;
    Base64Encoder encoder;
    encoder.convert(&written, bytes);
    encoder.endConvert(&written);
    std::erase_if(text, [](char character) { return character == ' ' || ('\t' <= character && character <= '\r'); });
    if (written != text) std::abort();
    return 0;
}
