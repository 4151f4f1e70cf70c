#include "qutl_recordstringformatter.h"

#include <gtest/gtest.h>

#include "qent_epochutil.h"
#include "qent_timesource.h"
#include "qutl_severity.h"

using namespace Tarnwell;
using namespace Tarnwell::qutl;
using qent::DatetimeInterval;

namespace {

Record recordAt(const qent::Datetime& time = {2024, 1, 5, 13, 7, 2, 123, 456}) {
    Record record;
    const qors::TimeInterval sinceEpoch = qent::EpochUtil::toTimeInterval(time);
    record.timestamp = decltype(record.timestamp)(std::chrono::seconds(sinceEpoch.seconds()) +
                                                  std::chrono::microseconds(sinceEpoch.nanoseconds() / 1000));
    record.processId = 17;
    record.threadId = 0xABC;
    record.fileName = "a/b/c.txt";
    record.lineNumber = 9;
    record.category = "zrkapi.x";
    record.severity = Severity::WARN;
    record.message = "\xE9t\\ ";
    record.userFields = {int64_t{-5}, std::monostate(), "s", std::vector<char>{'a', 1}};
    return record;
}

std::string format(const std::string& text, RecordStringFormatter::Offset offset = DatetimeInterval()) {
    return RecordStringFormatter(text, offset)(recordAt());
}

}  // namespace

TEST(RecordStringFormatter, knowsEverySpecifier) {
    const std::pair<const char*, const char*> cases[] = {
        {"%d", "05JAN2024_13:07:02.123"},
        {"%D", "05JAN2024_13:07:02.123456"},
        {"%i", "2024-01-05T13:07:02Z"},
        {"%I", "2024-01-05T13:07:02.123Z"},
        {"%O", "2024-01-05T13:07:02.123456Z"},
        {"%p:%t %T", "17:2748 ABC"},
        {"%s %c", "WARN zrkapi.x"},
        {"%f %F:%l", "a/b/c.txt c.txt:9"},
        {"%m", "\xE9t\\ "},
        {"%x", "\\xE9t\\ "},
        {"%X", "E9745C20"},
        {"%u", "-5  s \"a\\x01\""},
        {"%%%q", "%%q"},
        {"\\n\\t\\\\\\q", "\n\t\\\\q"},
        {"end%", "end"},
        {"end\\", "end"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(format(text), expected) << text;
}

TEST(RecordStringFormatter, printsTimesWithTheirOffset) {
    EXPECT_EQ(format("%d %i", DatetimeInterval(0, -330 * qent::MICROSECONDS_PER_MINUTE)),
              "05JAN2024_07:37:02.123 2024-01-05T07:37:02-05:30");
}

TEST(RecordStringFormatter, followsLocalTimeThroughAClockChange) {
    const auto before = qent::LocalTimeOffsetSource::install([](const qent::Datetime& utc) {
        return qors::TimeInterval(utc < qent::Datetime(2024, 3, 31, 1) ? 3600 : 7200, 0);
    });
    const RecordStringFormatter formatter("%i", std::nullopt);
    EXPECT_EQ(formatter(recordAt({2024, 3, 31, 0, 59, 59})), "2024-03-31T01:59:59+01:00");
    EXPECT_EQ(formatter(recordAt({2024, 3, 31, 1, 0, 0})), "2024-03-31T03:00:00+02:00");
    EXPECT_EQ(formatter(recordAt({1969, 12, 31, 23, 59, 59})), "1970-01-01T00:59:59+01:00");
    qent::LocalTimeOffsetSource::install(before);
}

TEST(Record, printsItsFixedFields) {
    std::ostringstream text;
    recordAt().print(text, 0, -1);
    EXPECT_EQ(text.str(), "[ 05JAN2024_13:07:02.123 17 2748 a/b/c.txt 9 zrkapi.x 96 \xE9t\\  ]");
    EXPECT_TRUE(recordAt() == recordAt());
    EXPECT_FALSE(recordAt() == recordAt({2024, 1, 5}));
}

TEST(Severity, isFoundByNameInAnyCase) {
    Severity::Level level = Severity::OFF;
    EXPECT_EQ(Severity::fromAscii(&level, "Warn"), 0);
    EXPECT_EQ(level, Severity::WARN);
    EXPECT_EQ(Severity::fromAscii(&level, "WARNING"), -1);
    EXPECT_EQ(level, Severity::WARN);
    EXPECT_TRUE(Severity::isValid("none"));
    EXPECT_FALSE(Severity::isValid(""));
    EXPECT_STREQ(Severity::toAscii(100), "(* UNKNOWN *)");
}
