// The first byte says who is handed the rest: as an answer of V2, of VC, of the permission service, or of the token
// service for a new token or for copies, or as an update. The request has one outcome at most, and leaves nothing
// behind.
#include <cstdlib>

#include "zrkapi_testauthorization.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    enum { V2, VC, PERMISSIONS, NEW_TOKEN, COPIES, UPDATE, NUM_KINDS };
    if (size == 0) return 0;
    const int kind = (data[0] & 15) % NUM_KINDS;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf(bytes);
    const auto result = data[0] & 16 ? RequestResult::PARTIAL_RESPONSE : RequestResult::FINAL_RESPONSE;
    apimsg::MessageProlog header = TestAuthorization::headerOf(data[0] & 32 ? 1058 : 1228);
    header.setEncoding(data[0] & 64 ? 1 : 2);

    TestAuthorization test;
    const auto queue = make<EventQueueImpl>();
    const ConnectionContext connection = test.up(0);
    if (kind == NEW_TOKEN) {
        (void)test.tokenGenerator->generateToken({}, integerId(1), queue);
    } else {
        test.authorize(1, kind == VC || kind == PERMISSIONS ? "VC" : "V2", kind == COPIES ? "token" : nullptr, queue);
    }
    if (kind == PERMISSIONS)
        test.proxy.answer(0, RequestResult::PARTIAL_RESPONSE, TestAuthorization::headerOf(1058)), test.settle();

    if (kind == UPDATE) {
        test.update(connection, bytes);
    } else if (kind == V2 || kind == VC) {
        test.proxy.answer(0, result, header, payload);
    } else {
        test.provider.answer(0, result, header, payload);
    }
    test.settle();
    test.describe(queue->tryNextEvent());
    if (queue->tryNextEvent()) std::abort();
    queue->purge();
    test.settle();
    if (!test.manager->isIdle() || !test.provider.open().empty() || test.context.correlationRegistry->size() != 0)
        std::abort();
    return 0;
}
