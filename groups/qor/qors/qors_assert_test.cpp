/*
 * Tests the assert handlers, their guards and permissions, and three helpers beside them. Handlers
 * that end the process run in death tests, whose child process keeps its changes of state to
 * itself; the others throw an exception or leave log messages that Violations collects. Handlers
 * and permissions are process-wide, so tests must put them back.
 */
#include "qors_assert.h"

#include <gmock/gmock.h>

#include <vector>

#include "qors_exceptionutil.h"
#include "qors_log.h"
#include "qors_stacktracetext.h"

using namespace Tarnwell::qors;
using testing::ContainsRegex;
using testing::ElementsAre;

namespace {

// Global, as the log handler below is a lambda without captures.
std::vector<std::string> s_messages;

// Collects what the log of last resort gets.
class Violations : public testing::Test {
protected:
    Violations() {
        s_messages.clear();
        Log::setLogMessageHandler([](int severity, const char*, int, const char* message) {
            s_messages.push_back(Log::severityName(severity) + std::string(" ") + message);
        });
    }
    ~Violations() override { Log::setLogMessageHandler(&Log::defaultHandler); }
};

void returningHandler(const AssertViolation&) {}

}  // namespace

TEST(AssertDeathTest, endsTheProcessWithALine) {
    EXPECT_DEATH(QORS_ASSERT_OPT(1 + 1 == 3),  // an emulator adds a line of its own
                 "^FATAL .*qors_assert_test.cpp:[0-9]+ Assertion failed: 1 \\+ 1 == 3\n(qemu: [^\n]*\n)?$");
    EXPECT_DEATH(Assert::invoke("", "", 7), "Empty File Name.*:7 Assertion failed: .* Empty Comment Text");
    // Null and empty strings get different texts.
    EXPECT_DEATH(LegacyAssert::abortHandler(nullptr, nullptr, 7), "Unspecified File Name.*Unspecified Comment Text");
}

TEST(AssertDeathTest, endsTheProcessWhereAHandlerReturnsWithoutPermission) {
    AssertHandlerGuard guard(&returningHandler);
    EXPECT_DEATH(QORS_ASSERT_OPT(false), "Assertion failed");
    // Runs in the child of the death test, so the permission doesn't reach the tests that follow.
    const auto withFlagOnly = [] {
        Assert::permitReturningHandler();
        QORS_ASSERT_OPT(false);
    };
    EXPECT_DEATH(withFlagOnly(), "Assertion failed");
}

TEST_F(Violations, letsAHandlerReturnWithPermission) {
    AssertHandlerGuard guard(&returningHandler);
    Assert::permitReturningHandler();
    Assert::setReturnPermissionPhrase("zqrm-LetHandlersSkipAbortNow");
    // The log holds 8 messages only if these are the first returns in the process, as the counter
    // isn't reset.
    for (int i = 0; i < 8; ++i) QORS_ASSERT_OPT(false);
    // permitReturningHandler() has no counterpart, so the phrase is what withdraws the permission.
    Assert::setReturnPermissionPhrase("No");
    ASSERT_EQ(s_messages.size(), 8u);  // two for the 1st, 2nd, 4th and 8th return
    EXPECT_EQ(s_messages[0], "FATAL QORS_ASSERT failure: 'false'");
    EXPECT_THAT(s_messages[1], ContainsRegex("violation handler at 0x[0-9a-f]+ must not return\\.$"));
}

TEST_F(Violations, goToTheKindOfHandlerThatWasSetLast) {
    const auto throwingLine = [](const char*, const char*, int lineNumber) { throw lineNumber; };
    {
        AssertHandlerGuard legacy(throwingLine);
        // The plus turns the lambda into a function pointer for the comparison.
        EXPECT_EQ(Assert::legacyHandler(), +throwingLine);
        {
            AssertHandlerGuard other(&LegacyAssert::throwHandler);
            try {
                Assert::invoke("comment", "file", 7);
                FAIL();
            } catch (const AssertTestException& exception) {
                EXPECT_EQ(exception.expression(), "comment");
                EXPECT_EQ(exception.lineNumber(), 7);
                // Not "INV": the legacy signature carries no level, so it is lost on the way.
                EXPECT_EQ(exception.level(), "LEGACY");
            }
            // Replaces the legacy kind inside the guard's scope, which the guard must undo as
            // well.
            Assert::setHandler(&Assert::throwHandler);
            EXPECT_EQ(Assert::legacyHandler(), nullptr);
            EXPECT_THROW(Assert::invoke("", "", 1), AssertTestException);
        }
        // Both the adapter and throwingLine are back, so a line number is thrown.
        EXPECT_THROW(Assert::invoke("", "", 1), int);
    }
    EXPECT_EQ(Assert::handler(), &Assert::abortHandler);
}

TEST(ExceptionUtil, raisesTheStandardExceptions) {
    EXPECT_THROW(ExceptionUtil::throwBadAlloc(), std::bad_alloc);
    EXPECT_THROW(ExceptionUtil::throwBadCast(), std::bad_cast);
    EXPECT_THROW(ExceptionUtil::throwBadException(), std::bad_exception);
    EXPECT_THROW(ExceptionUtil::throwBadTypeid(), std::bad_typeid);
    EXPECT_THROW(ExceptionUtil::throwException(), std::exception);
}

TEST_F(Violations, reachTheLogWholeUpToItsThreshold) {
    Log::logFormattedMessage(LogSeverity::WARN, "", 0, "%s", std::string(5000, 'x').c_str());
    Log::logFormattedMessage(LogSeverity::INFO, "", 0, "dropped");
    // One message, not cut at 5000 characters; INFO didn't pass the threshold.
    EXPECT_THAT(s_messages, ElementsAre("WARN " + std::string(5000, 'x')));
}

TEST(StackTraceText, fitsItsBuffer) {
    char text[1024] = "not touched";
    // With no room, not even the null may be written.
    StackTraceText::format(text, 0);
    EXPECT_STREQ(text, "not touched");
    StackTraceText::format(text, 1);
    EXPECT_STREQ(text, "");
    StackTraceText::format(text, 10);
    // Nine characters and the terminating null fill the 10 bytes.
    EXPECT_STREQ(text, "Please ru");
    StackTraceText::format(text, sizeof text, "program");
    EXPECT_THAT(text, ContainsRegex("^Please run \"[^ ]+ -e program( [0-9A-F]+)+\" to see the stack trace\\.\n$"));
}
