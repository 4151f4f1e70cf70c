#include "qutl_log.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

ZRK_LOG_CATEGORY("zrkapi.test");

template <class Statement>
std::string standardErrorOf(Statement statement) {
    testing::internal::CaptureStderr();
    statement();
    return testing::internal::GetCapturedStderr();
}

}  // namespace

TEST(LogWithoutManager, writesWarningsAndWorseToStandardError) {
    EXPECT_THAT(standardErrorOf([] { ZRK_LOG(ERROR) << "lost " << 8194; }),
                MatchesRegex("[0-9]+[A-Z]+[0-9]+_[0-9:.]+ [0-9]+ [0-9]+ ERROR .*qutl_log_test.cpp [0-9]+ "
                             "UNINITIALIZED_LOGGER_MANAGER lost 8194\n"));
    EXPECT_THAT(standardErrorOf([] { ZRK_LOG(WARN) << "low"; }), HasSubstr("low"));
}

TEST(LogWithoutManager, evaluatesNothingThatIsNotWanted) {
    int evaluated = 0;
    EXPECT_EQ(standardErrorOf([&] { ZRK_LOG(INFO) << ++evaluated; }), "");
    EXPECT_EQ(evaluated, 0);
}

TEST(LogStatement, leavesAnElseToItsOwner) {
    bool other = false;
    if (testing::UnitTest::GetInstance() == nullptr)
        ZRK_LOG(ERROR) << "never";
    else
        other = true;
    EXPECT_TRUE(other);
}

TEST(LogFormatter, cutsTextsThatAreTooLong) {
    const std::string longest(8191, 'x');
    const auto print = [&](const std::string& text, int expected) {
        return standardErrorOf([&] {
            EXPECT_EQ(Tarnwell::qutl::LogFormatter(nullptr, "file", 1, 64).format("%s", text.c_str()), expected);
        });
    };
    EXPECT_THAT(print("short", 5), testing::EndsWith("UNINITIALIZED_LOGGER_MANAGER short\n"));
    EXPECT_THAT(print(longest, 8191), testing::EndsWith(" " + longest + "\n"));
    EXPECT_THAT(print(longest + "y", -1), testing::EndsWith(" " + longest + "\n"));
}
