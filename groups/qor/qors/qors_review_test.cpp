#include "qors_review.h"

#include <gtest/gtest.h>

#include <vector>

#include "qors_log.h"

using namespace Tarnwell::qors;

TEST(Review, logsOccurrencesMoreAndMoreSeldomAndGoesOn) {
    static std::vector<std::string> messages;
    const auto previous = Log::logMessageHandler();
    Log::setLogMessageHandler([](int, const char*, int, const char* message) { messages.push_back(message); });
    for (int i = 0; i < 9; ++i) QORS_REVIEW_INVOKE("odd");
    Log::setLogMessageHandler(previous);
    EXPECT_EQ(messages, (std::vector<std::string>{"QORS_REVIEW failure: (level:R-INV) 'odd'",
                                                  "QORS_REVIEW failure: (level:R-INV) 'odd'",
                                                  "QORS_REVIEW failure: (level:R-INV skipped:1) 'odd'",
                                                  "QORS_REVIEW failure: (level:R-INV skipped:3) 'odd'"}));
}

TEST(Review, countsStayBelowTheirLimit) {
    std::atomic<int> count{(1 << 30) - 1};
    EXPECT_EQ(Review::updateCount(&count), 1 << 30);
    EXPECT_EQ(count, 1 << 29);
}
