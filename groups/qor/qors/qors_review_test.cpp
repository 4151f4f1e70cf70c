/*
 * Checks how repeated failures are thinned out, how the handler is replaced and locked, and how a
 * counter falls back at its limit. The first test needs logHandler to be installed and ERROR to
 * pass the log's threshold.
 */
#include "qors_review.h"

#include <gmock/gmock.h>

#include <vector>

#include "qors_log.h"

using namespace Tarnwell::qors;
using testing::ElementsAre;
using testing::StartsWith;

TEST(Review, logsOccurrencesMoreAndMoreSeldomAndGoesOn) {
    // Static, because a lambda that becomes a plain function pointer can't capture.
    static std::vector<std::string> messages;
    const auto previous = Log::logMessageHandler();
    Log::setLogMessageHandler([](int, const char*, int, const char* message) { messages.push_back(message); });
    // One place in the code, hence one counter for all nine failures: 1, 2, 4 and 8 are logged, 9
    // is not.
    for (int i = 0; i < 9; ++i) QORS_REVIEW_INVOKE("odd");
    Log::setLogMessageHandler(previous);
    EXPECT_THAT(messages, ElementsAre(StartsWith("QORS_REVIEW failure: (level:R-INV) 'odd' Please run \""),
                                      StartsWith("QORS_REVIEW failure: (level:R-INV) 'odd' Please run \""),
                                      StartsWith("QORS_REVIEW failure: (level:R-INV skipped:1) 'odd' Please run \""),
                                      StartsWith("QORS_REVIEW failure: (level:R-INV skipped:3) 'odd' Please run \"")));
}

TEST(Review, keepsALockedHandler) {
    const ReviewHandlerGuard guard(&Review::throwHandler);
    const auto review = [](int number) { QORS_REVIEW_OPT(number % 2 == 0); };
    EXPECT_NO_THROW(review(2));
    EXPECT_THROW(review(1), AssertTestException);
    Review::lockHandler();
    Review::setHandler(&Review::logHandler);
    EXPECT_EQ(Review::handler(), &Review::throwHandler);
    // Unlike setHandler, this takes effect in spite of the lock.
    Review::setHandlerRaw(&Review::logHandler);
    EXPECT_EQ(Review::handler(), &Review::logHandler);
}

TEST(Review, countsStayBelowTheirLimit) {
    // One short of the limit, so the next call returns the limit itself and leaves half of it
    // stored.
    std::atomic<int> count{(1 << 30) - 1};
    EXPECT_EQ(Review::updateCount(&count), 1 << 30);
    EXPECT_EQ(count, 1 << 29);
}
