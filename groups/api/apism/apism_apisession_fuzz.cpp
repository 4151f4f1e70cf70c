// What a session makes of a connection's bytes doesn't depend on how they arrive.
#include <cstdlib>
#include <string>
#include <vector>

#include "apism_apisession.h"
#include "apism_testchannel.h"

using namespace Tarnwell;

namespace {

struct Session : apism::ApiSession {
    explicit Session(qavmt::AsyncChannel* channel) : ApiSession(channel, {}, {}, nullptr) {
        if (start() != 0) std::abort();
    }
    void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) override {
        received.emplace_back(prolog.messageType(), payload.length());
    }
    std::vector<std::pair<int, int>> received;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t length) {
    static const auto timeCache = apimu::TimeCache::instance();  // instead of a new thread for each input
    const std::string bytes(reinterpret_cast<const char*>(data), length);
    apism::TestChannel channel, slowChannel;
    Session session(&channel), slowSession(&slowChannel);
    channel.receive(bytes);
    for (const char byte : bytes) slowChannel.receive(std::string(1, byte));
    if (session.received != slowSession.received) std::abort();
    if (channel.isOpen() != slowChannel.isOpen()) std::abort();
    return 0;
}
