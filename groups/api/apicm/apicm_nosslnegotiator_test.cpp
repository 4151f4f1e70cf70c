#include "apicm_nosslnegotiator.h"

#include <gmock/gmock.h>

#include "apism_kavmuxsessionutil.h"
#include "apism_testchannel.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell::apicm {
namespace {

using apism::KavmuxSessionUtil;

struct Attempt {
    Attempt() {
        auto owned = std::make_unique<apism::TestChannel>();
        channel = owned.get();
        negotiator = NoSslNegotiatorFactory().create(
            [this](int completed, std::unique_ptr<qavso::StreamSocket> connected) {
                result = completed;
                hasSocket = connected != nullptr;
                isOpen = channel->isOpen();
            },
            std::move(owned), nullptr);
        EXPECT_EQ(negotiator->startSslNegotiation(), 0);
    }

    std::shared_ptr<SslNegotiator> negotiator;
    apism::TestChannel* channel;  // as long as the negotiator keeps it
    int result = -1;
    bool hasSocket = false;
    bool isOpen = true;
};

TEST(NoSslNegotiator, takesAliveForAPlainConnection) {
    for (const bool isLegacy : {true, false}) {
        const std::string alive = KavmuxSessionUtil::createAlive(isLegacy);
        Attempt attempt;
        attempt.channel->receive(alive.substr(0, 10));
        attempt.channel->receive(alive.substr(10, 14));
        attempt.channel->receive(alive.substr(24));
        EXPECT_EQ(attempt.result, SslNegotiator::SUCCESS);
        EXPECT_TRUE(attempt.hasSocket);
        EXPECT_FALSE(attempt.isOpen);
    }
}

TEST(NoSslNegotiator, asksForNoByteBehindTheShortestAlive) {
    using std::string_literals::operator""s;
    for (const std::string& alive : {"\1\x86\3\xd8\0\0\0\x08"s, "\0\0\3\xd8\0\0\0\x18"s + std::string(16, '\0')}) {
        Attempt attempt;
        attempt.channel->receive(alive);
        EXPECT_EQ(attempt.result, SslNegotiator::SUCCESS);
    }
}

using LoggedNoSslNegotiator = qutl::LoggerManagerTest;

TEST_F(LoggedNoSslNegotiator, refusesAllElse) {
    using std::string_literals::operator""s;
    qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0);
    const std::string startTls = "\0\0\4\xb0\0\0\0\x18"s + std::string(6, '\0') + "\1"s + std::string(9, '\0');
    std::string tooShort = startTls;
    tooShort[7] = 23;
    for (const std::string& message :
         {startTls, tooShort, KavmuxSessionUtil::createConnectGrant(true, {}, {}, 0, 16, "")}) {
        Attempt attempt;
        attempt.channel->receive(message);
        EXPECT_EQ(attempt.result, SslNegotiator::FAILED);
        EXPECT_FALSE(attempt.hasSocket);
    }
    EXPECT_THAT(observer->takeLines(),
                testing::Contains("WARN NoSslNegotiator::readCallback Received message START_TLS from server, but SSL "
                                  "is not configured."));
}

TEST(NoSslNegotiator, closesTheConnectionWhenItEnds) {
    Attempt lost;
    lost.channel->close();
    EXPECT_EQ(lost.result, SslNegotiator::TIMEOUT);

    Attempt cancelled;
    cancelled.negotiator->cancel();
    EXPECT_EQ(cancelled.result, -1);

    EXPECT_STREQ(SslNegotiator::toString(SslNegotiator::AUTH_FAILURE), "AUTH_FAILURE");
    EXPECT_STREQ(SslNegotiator::toString(6), "<unknown resultcode>");
}

}  // namespace
}  // namespace Tarnwell::apicm
