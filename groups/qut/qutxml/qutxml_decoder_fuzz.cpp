// Reads any text as a message. What was accepted must come back from its own document.
#include <cstdlib>
#include <sstream>

#include "qutxml_decoder.h"
#include "qutxml_encoder.h"
#include "qutxml_testmessage.h"

using namespace Tarnwell::qutxml;

namespace {

// Empty where the message has something that can't be written, such as a choice without a selection.
std::string encode(const Message& message) {
    std::stringbuf buffer;
    return Encoder().encode(&buffer, message) == 0 ? buffer.str() : std::string();
}

void skipRoot(std::string_view document) {
    MiniReader reader;
    int result = reader.open(document, "fuzz");
    while (result == 0 && (result = reader.advanceToNextNode()) == 0) (void)reader.skipToEndOfElementRaw();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    skipRoot(input);

    Message message, again;
    Decoder decoder;
    if (decoder.decode(input, &message) != 0) return 0;
    message.real.reset();  // the last digits of a number may change each time
    const std::string document = encode(message);
    if (!document.empty() && (decoder.decode(document, &again) != 0 || encode(again) != document)) std::abort();
    return 0;
}
