#include "zrkapi_logmessage.h"

#include "zrkapi_messageimpl.h"
#include "zrkapi_mockelement.h"

using namespace Tarnwell;

namespace {

std::string print(const LogMessage& message) {
    std::ostringstream stream;
    stream << message;
    return stream.str();
}

struct GroupedDigits : std::numpunct<char> {
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
};

}  // namespace

TEST(LogMessage, putsAttributesBehindItsText) {
    const char* const none = nullptr;
    EXPECT_EQ(print(LogMessage() << "Lost " << 3u << ' ' << true << none << UINT64_MAX),
              "Lost 3 118446744073709551615");
    EXPECT_EQ(print(LogMessage().addAttribute(LogAttribute<int>{"count", 3})), " { count=3 } ");
    EXPECT_EQ(print((LogMessage() << "x").addAttribute("a", "1").addAttribute("b", -2).addAttribute("a", 4294967295u)),
              "x { b=-2 a=1 a=4294967295 } ");
}

TEST(LogMessage, ignoresTheHostsNumberFormat) {
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new GroupedDigits));
    const std::string text = print(LogMessage() << 8194 << ' ' << 1234.5);
    std::locale::global(before);
    EXPECT_EQ(text, "8194 1234.5");
}

TEST(LogMessage, printsCorrelationIds) {
    zrkapi_CorrelationId id{};
    id.valueType = ZRKAPI_CORRELATION_INT;
    id.value.intValue = 5;
    EXPECT_EQ(print((LogMessage() << "Duplicate correlation id").addAttribute("CorrelationId", id)),
              "Duplicate correlation id { CorrelationId=[ valueType=INT classId=0 value=5 ] } ");
}

TEST(LogMessage, printsElementsOnLinesAndMessagesOnOne) {
    const auto element = std::make_shared<MockElement>("Quote");
    ON_CALL(*element, print).WillByDefault([](std::ostream& stream, int level, int spacesPerLevel) {
        stream << '<' << level << ' ' << spacesPerLevel << '>';
    });
    EXPECT_EQ(print(LogMessage() << "text" << *element), "text<0 4>");
    const Ref<MessageImpl> message = make<MessageImpl>(element, zrkapi_CorrelationId{});
    EXPECT_EQ(print(LogMessage() << "text" << *message), "text <-2 -1>");
}
