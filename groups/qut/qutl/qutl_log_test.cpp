/*
 * Tests logging while there is no logger manager, when wanted statements end up on standard error.
 * The cases run statements inside standardErrorOf() and compare the captured text, and one checks
 * how the macro nests in an if. The later ones also try the buffers for formatted texts at the
 * edge of their size.
 */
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
    // The instance is never null, so the else must run; were the macro a plain if, the else would
    // belong to it and nothing would be set.
    if (testing::UnitTest::GetInstance() == nullptr)
        ZRK_LOG(ERROR) << "never";
    else
        other = true;
    EXPECT_TRUE(other);
}

TEST(LogWithoutManager, writesEveryByteOfAMessage) {
    using namespace std::literals;
    // Both literals keep the zero byte, at which a C string would end.
    EXPECT_THAT(standardErrorOf([] { ZRK_LOG(ERROR) << "a\0b"sv; }), testing::EndsWith(" a\0b\n"s));
}

TEST(Log, lendsRoomToFormatATextIn) {
    using Tarnwell::qutl::Log;
    Tarnwell::qormt::Mutex* mutex = nullptr;
    int size = 0;
    // The second round locks the same mutex again, which needs the release at the end of the
    // first.
    for (int round = 0; round < 2; ++round) {
        char* const buffer = Log::obtainMessageBuffer(&mutex, &size);
        EXPECT_EQ(size, 8192);
        EXPECT_EQ(Log::format(buffer, 10, "%d", 1'000'000'000), -1);
        EXPECT_EQ(Log::format(buffer, 10, "%d", 100'000'000), 9);
        EXPECT_THAT(standardErrorOf([&] { Log::logMessage(nullptr, 64, "file", 1, buffer); }),
                    testing::EndsWith(" ERROR file 1 UNINITIALIZED_LOGGER_MANAGER 100000000\n"));
        Log::releaseMessageBuffer(mutex);
    }
}

TEST(LogFormatter, cutsTextsThatAreTooLong) {
    // One less than the 8192 bytes of the default buffer, which leaves room for the terminating
    // zero; one more character is cut.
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
