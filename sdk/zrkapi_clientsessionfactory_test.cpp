/*
 * Runs the client's session factory against a test channel, without a network. One test checks
 * which timeout the handshake gets from the time to connect, the other what the client writes
 * about itself.
 */
#include "zrkapi_clientsessionfactory.h"

#include <gmock/gmock.h>

#include "apism_testchannel.h"
#include "zrkapi_apiinterfaceimpl.h"

namespace Tarnwell {
namespace {

// Remembers how long the last read may take.
class TimedChannel : public apism::TestChannel {
public:
    int timedRead(int numBytes, const qors::TimeInterval& deadline, ReadCallback callback) override {
        // The deadline is a point on the realtime clock, so the current time is taken off to get a
        // duration. Without a read, timeoutMs stays 0.
        timeoutMs = (deadline - qors::SystemTime::nowRealtimeClock()).totalMilliseconds();
        return TestChannel::timedRead(numBytes, deadline, std::move(callback));
    }
    int64_t timeoutMs = 0;
};

TEST(ClientSessionFactory, givesTheHandshakeWhatIsLeftOfTheTime) {
    ApiInterfaceImplFactory sessions(nullptr, {}, 0);
    ClientSessionFactory factory(&sessions, 7, "FUNCTION: CONSUME\r\n");
    const struct {
        int connectTimeoutMs;
        // 0 ms is refused, 900 ms is raised to a full second, and 30500 ms is cut to 30 seconds.
        int handshakeTimeoutMs;  // 0: there is no handshake
    } cases[] = {{0, 0}, {900, 1000}, {30'500, 30'000}};
    for (const auto& c : cases) {
        TimedChannel channel;
        // Stands for a callback that hasn't run; a refusal or a closed channel makes it -1.
        int result = 1;
        factory.setConnectTimeout(std::chrono::milliseconds(c.connectTimeoutMs));
        factory.allocate(&channel, [&](int completed, qavmt::Session*) { result = completed; });
        EXPECT_EQ(result, c.handshakeTimeoutMs == 0 ? -1 : 1);
        EXPECT_EQ(channel.isReading(), c.handshakeTimeoutMs != 0);
        // Time passes between setting the deadline and measuring it, hence the tolerance. It stays
        // below a second, so a missing read can't pass for one of 1000 ms.
        EXPECT_NEAR(channel.timeoutMs, c.handshakeTimeoutMs, 900);
        // Closing ends a pending handshake. That must happen within this pass of the loop, because
        // the callback refers to result.
        channel.close();
        EXPECT_EQ(result, -1);
    }
}

TEST(ClientSessionFactory, tellsTheServerWhoIsThere) {
    ApiInterfaceImplFactory sessions(nullptr, {}, 0);
    ClientSessionFactory factory(&sessions, 7, "FUNCTION: CONSUME\r\n");
    factory.setConnectTimeout(std::chrono::minutes(1));
    apism::TestChannel channel;
    factory.allocate(&channel, [](int, qavmt::Session*) {});
    channel.receive(apism::KavmuxSessionUtil::createHello({1, 0}, {}));
    const std::string request = channel.takeWritten();
    // Comes from libraryVersion(), so it changes with the library's version.
    EXPECT_THAT(request, testing::HasSubstr("Version 3.13.1.1"));
    // The name itself is left open, as it depends on the machine.
    EXPECT_THAT(request, testing::HasSubstr("FUNCTION: CONSUME\r\nHOSTIPPORT: 127.0.0.1:8194\r\nHOSTNAME: "));
    channel.close();
}

}  // namespace
}  // namespace Tarnwell
