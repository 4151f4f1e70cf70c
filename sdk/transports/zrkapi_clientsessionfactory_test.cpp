#include "zrkapi_clientsessionfactory.h"

#include <gmock/gmock.h>

#include "apism_testchannel.h"
#include "zrkapi_apiinterfaceimpl.h"

namespace Tarnwell {
namespace {

// Remembers until when the last read may take.
class TimedChannel : public apism::TestChannel {
public:
    int timedRead(int numBytes, const qors::TimeInterval& deadline, ReadCallback callback) override {
        this->deadline = deadline;
        return TestChannel::timedRead(numBytes, deadline, std::move(callback));
    }
    qors::TimeInterval deadline;
};

TEST(ClientSessionFactory, givesTheHandshakeWhatIsLeftOfTheTime) {
    ApiInterfaceImplFactory sessions({});
    qors::TimeInterval now(1000, 0);
    ClientSessionFactory factory(&sessions, 7, "FUNCTION: CONSUME\r\n", [&] { return now; });
    const struct {
        int elapsedMs;
        int handshakeTimeoutMs;  // 0: there is no handshake
    } cases[] = {{5000, 0}, {4600, 1000}, {2500, 2000}};
    for (const auto& c : cases) {
        TimedChannel channel;
        int result = 1;
        factory.setConnectTimeout(std::chrono::seconds(5));
        now += std::chrono::milliseconds(c.elapsedMs);
        const qors::TimeInterval before = qors::SystemTime::nowRealtimeClock();
        factory.allocate(&channel, [&](int completed, qavmt::Session*) { result = completed; });
        EXPECT_EQ(result, c.handshakeTimeoutMs == 0 ? -1 : 1);
        EXPECT_EQ(channel.isReading(), c.handshakeTimeoutMs != 0);
        if (channel.isReading()) {
            const qors::TimeInterval start = channel.deadline - std::chrono::milliseconds(c.handshakeTimeoutMs);
            EXPECT_LE(before, start);
            EXPECT_LE(start, qors::SystemTime::nowRealtimeClock());
        }
        channel.close();
        EXPECT_EQ(result, -1);
    }
}

TEST(ClientSessionFactory, tellsTheServerWhoIsThere) {
    ApiInterfaceImplFactory sessions({});
    ClientSessionFactory factory(&sessions, 7, "FUNCTION: CONSUME\r\n");
    factory.setConnectTimeout(std::chrono::minutes(1));
    apism::TestChannel channel;
    factory.allocate(&channel, [](int, qavmt::Session*) {});
    channel.receive(apism::KavmuxSessionUtil::createHello({1, 0}, {}));
    const std::string request = channel.takeWritten();
    EXPECT_THAT(request, testing::HasSubstr("Version 3.13.1.1"));
    EXPECT_THAT(request, testing::HasSubstr("FUNCTION: CONSUME\r\nHOSTIPPORT: 127.0.0.1:8194\r\nHOSTNAME: "));
    channel.close();
}

}  // namespace
}  // namespace Tarnwell
