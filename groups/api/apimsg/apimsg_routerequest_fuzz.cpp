// Reads any bytes as a route request, as BER and as XML. What was accepted must come back from its own BER.
#include <cstdlib>
#include <sstream>

#include "apimsg_stream.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutxml_decoder.h"

using namespace Tarnwell;

namespace {

std::string encode(const apimsg::RouteRequest& request) {
    std::stringbuf buffer;
    if (qutber::BerEncoder().encode(&buffer, request) != 0) std::abort();
    return buffer.str();
}

template <class Decoder>
bool decode(const std::string& bytes, apimsg::RouteRequest* request) {
    std::stringbuf buffer(bytes);
    return Decoder().decode(&buffer, request) == 0;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    apimsg::RouteRequest request;
    if (!decode<qutber::BerDecoder>(bytes, &request) && !decode<qutxml::Decoder>(bytes, &request)) return 0;
    const std::string octets = encode(request);
    if (!decode<qutber::BerDecoder>(octets, &request) || encode(request) != octets) std::abort();
    return 0;
}
