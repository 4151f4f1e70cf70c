// A subscription response with 100 results as BER. The peer is OpenSSL's coder with a template of the same message.
#include <benchmark/benchmark.h>
#include <openssl/asn1t.h>

#include <string>

#include "codecs_response.h"
#include "qensb_memoutstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"

// clang-format off
struct PeerResultCode {
    // ASN1_IMP names the pointed-to type, so each member is a pointer that the coder allocates on
    // decoding and that ASN1_item_free releases.
    ASN1_INTEGER* result;
    STACK_OF(ASN1_INTEGER)* exceptions;
};
// ASN1_IMP is the form without OPT, so both fields must be present: a result code with no
// exceptions still needs an empty sequence under tag 5. The implicit tag takes the place of the
// integer's or sequence's own.
ASN1_SEQUENCE(PeerResultCode) = {
    ASN1_IMP(PeerResultCode, result, ASN1_INTEGER, 0),
    ASN1_IMP_SEQUENCE_OF(PeerResultCode, exceptions, ASN1_INTEGER, 5)
} ASN1_SEQUENCE_END(PeerResultCode)

struct PeerResult {
    ASN1_UTF8STRING* uts;
    PeerResultCode* resultCode;
    ASN1_INTEGER* subscriptionStreamId;
    ASN1_INTEGER* subscriptionHandle;
    STACK_OF(ASN1_INTEGER)* alternateSubscriptionStreamIds;
};
// The template matches fields in the order listed here, so order and tag numbers must both follow
// what BerEncoder writes. Changing either makes decodeWithPeer return null.
ASN1_SEQUENCE(PeerResult) = {
    ASN1_IMP(PeerResult, uts, ASN1_UTF8STRING, 0),
    ASN1_IMP(PeerResult, resultCode, PeerResultCode, 1),
    ASN1_IMP(PeerResult, subscriptionStreamId, ASN1_INTEGER, 2),
    ASN1_IMP(PeerResult, subscriptionHandle, ASN1_INTEGER, 3),
    ASN1_IMP_SEQUENCE_OF(PeerResult, alternateSubscriptionStreamIds, ASN1_INTEGER, 4)
} ASN1_SEQUENCE_END(PeerResult)

DEFINE_STACK_OF(PeerResult)
struct PeerResponse {
    // The stack and its results belong to the response, and free() below releases them along with
    // it.
    STACK_OF(PeerResult)* subscriptionResult;
};
ASN1_SEQUENCE(PeerResponse) = {
    ASN1_IMP_SEQUENCE_OF(PeerResponse, subscriptionResult, PeerResult, 0)
} static_ASN1_SEQUENCE_END(PeerResponse);
// clang-format on

namespace {
using namespace Tarnwell;

// Both decoders and the peer's encoder start from these bytes, so they work on the same message. A
// failed encoding gives an empty string.
std::string encoded() {
    qensb::MemOutStreamBuf buffer;
    // The view points into the local buffer, so it is copied into a string before the buffer goes.
    return qutber::BerEncoder().encode(&buffer, response()) == 0 ? std::string(buffer.view()) : std::string();
}

PeerResponse* decodeWithPeer(const std::string& bytes) {
    // ASN1_item_d2i moves the pointer it is given past what it has read. This local copy takes the
    // move, and the string stays as it was for the next pass.
    auto* position = reinterpret_cast<const unsigned char*>(bytes.data());
    // With nullptr as the first argument OpenSSL allocates a new structure, which the caller must
    // hand to free(). A null result means that the bytes were refused.
    return reinterpret_cast<PeerResponse*>(
        ASN1_item_d2i(nullptr, &position, static_cast<long>(bytes.size()), ASN1_ITEM_rptr(PeerResponse)));
}
void free(PeerResponse* response) {
    ASN1_item_free(reinterpret_cast<ASN1_VALUE*>(response), ASN1_ITEM_rptr(PeerResponse));
}

void decode(benchmark::State& state) {
    const std::string bytes = encoded();
    for (auto _ : state) {
        // Decoding uses up the stream buffer, so each pass starts with a new one at the first
        // byte.
        qensb::FixedMemInStreamBuf buffer(bytes.data(), std::ssize(bytes));
        apimsg::SubscriptionResponse response;
        // SkipWithError only marks the run as failed, so the return is needed to leave the
        // function.
        if (qutber::BerDecoder().decode(&buffer, &response) != 0) return state.SkipWithError("refused");
        benchmark::DoNotOptimize(response);
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(bytes));
}
BENCHMARK(decode)->Name("BER, decode 100 subscription results/ours");

void decodePeer(benchmark::State& state) {
    const std::string bytes = encoded();
    for (auto _ : state) {
        PeerResponse* response = decodeWithPeer(bytes);
        if (!response) return state.SkipWithError("refused");
        // Releasing the message belongs to the timed pass, just as the response in decode() is
        // destroyed at the end of each pass.
        free(response);
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(bytes));
}
BENCHMARK(decodePeer)->Name("BER, decode 100 subscription results/OpenSSL");

void encode(benchmark::State& state) {
    const apimsg::SubscriptionResponse value = response();
    qensb::MemOutStreamBuf buffer;
    for (auto _ : state) {
        // Puts the write position back to the start, so that a pass writes over the previous
        // message instead of after it.
        buffer.pubseekpos(0, std::ios::out);
        if (qutber::BerEncoder().encode(&buffer, value) != 0) return state.SkipWithError("refused");
        benchmark::DoNotOptimize(buffer.view().data());
    }
    // As each pass began at position 0, the view holds one message here and not the sum of them
    // all.
    state.SetBytesProcessed(state.iterations() * std::ssize(buffer.view()));
}
BENCHMARK(encode)->Name("BER, encode 100 subscription results/ours");

void encodePeer(benchmark::State& state) {
    PeerResponse* response = decodeWithPeer(encoded());
    int length = 0;
    for (auto _ : state) {
        // A null pointer makes ASN1_item_i2d allocate the output and leave the pointer at its
        // start. It must therefore be null again in each pass, and the block is freed with
        // OPENSSL_free.
        unsigned char* bytes = nullptr;
        length = ASN1_item_i2d(reinterpret_cast<ASN1_VALUE*>(response), &bytes, ASN1_ITEM_rptr(PeerResponse));
        if (length <= 0) return state.SkipWithError("refused");
        OPENSSL_free(bytes);
    }
    // The length comes from the last pass, which stands for the others because the message doesn't
    // change.
    state.SetBytesProcessed(state.iterations() * length);
    free(response);
}
BENCHMARK(encodePeer)->Name("BER, encode 100 subscription results/OpenSSL");

}  // namespace
