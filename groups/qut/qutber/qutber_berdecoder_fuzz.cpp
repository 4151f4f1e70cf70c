// Reads any octets as a message. What was accepted must come back from its own encoding.
#include <cstdlib>
#include <sstream>

#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutber_testmessage.h"

using namespace Tarnwell::qutber;

namespace {

std::string encode(const Message& message) {
    std::stringbuf buffer;
    if (BerEncoder().encode(&buffer, message) != 0) std::abort();
    return buffer.str();
}

bool decode(const std::string& octets, Message* message) {
    std::stringbuf buffer(octets);
    return BerDecoder({.traceLevel = 1}).decode(&buffer, message) == 0;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Message message, again;
    if (!decode({reinterpret_cast<const char*>(data), size}, &message)) return 0;
    const std::string octets = encode(message);
    if (!decode(octets, &again) || encode(again) != octets) std::abort();
    return 0;
}
