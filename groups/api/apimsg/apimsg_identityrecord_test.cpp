#include "apimsg_identityrecord.h"

#include <gtest/gtest.h>

using namespace Tarnwell::apimsg;
using namespace std::string_literals;

namespace {

std::string textForm(const std::string& text) { return "\0\0\0"s + char(text.size() + 1) + "\0\0\0\0"s + text + '\0'; }

TEST(IdentityRecord, readsTheTextForm) {
    for (const auto& [text, printed] : {
             std::pair("U=12345", "U=12345,P=0"),
             {"A=77,P=5", "A=77,P=-1"},
             {"S=x,DA=d,NS=s,NA=a=b,NU=u,T=30,P=1,A==+2,X=y,NU,U=-1", "U=-1,A=2,P=1,T=30,NU=u,NA=a,NS=s,DA=d,S=x"},
             {",U=1,,NU=x,T=2147483647,", "U=1,P=0,NU=x"},
             {"U=1,S=abc,S=def", "U=1,P=0,S=def"},
             {"U=1,T=15", "Invalid"},
             {"U=1,S=", "Invalid"},
             {"U=1,NU=", "Invalid"},
             {"U=1x", "Invalid"},
             {"U=+-1", "Invalid"},
             {"U=1,A=2147483648", "Invalid"},
             {"P=1,NU=x", "Invalid"},
         }) {
        IdentityRecord record;
        EXPECT_EQ(record.load(textForm(text)), printed != "Invalid"s) << text;
        EXPECT_EQ(testing::PrintToString(record), printed) << text;
        EXPECT_EQ(record.store(), record.isValid() ? std::optional(textForm(printed)) : std::nullopt) << text;
    }
}

TEST(IdentityRecord, readsTheShortForm) {
    for (const auto& [data, printed] : {std::pair("\x40\0\0\x07\xff\xff\xff\xfe"s, "U=-2,A=7,P=1"),
                                        {"\x3f\xff\xff\xff\0\0\0\0"s, "A=1073741823,P=0"},
                                        {"\xc0\0\0\0\0\0\x30\x39"s, "U=12345,P=-1"},
                                        {"\0\0\0\0\0\0\0\0"s, "Invalid"}}) {
        IdentityRecord record;
        EXPECT_EQ(record.load(data), printed != "Invalid"s);
        EXPECT_EQ(record.fields.toString(), printed);
        const bool canBeStored = record.isValid() && record.fields.seatType != -1;
        EXPECT_EQ(record.store(), canBeStored ? std::optional(data) : std::nullopt) << printed;
    }
}

TEST(IdentityRecord, staysWithinItsData) {
    const std::string whole = textForm("U=12,NU=ann");
    IdentityRecord record;
    for (size_t length = 0; length < whole.size(); ++length) {
        EXPECT_EQ(record.load(whole.substr(0, length)), length == 8) << length;  // then it looks like a short form
    }
    EXPECT_FALSE(record.load("\xff\xff\xff\xfc\0\0\0\0U=1\0"s));
    EXPECT_TRUE(record.load(std::string_view("\0\0\0\4\0\0\0\0U=123", 12)));
    EXPECT_EQ(record.fields.userNumber, 12);

    record.fields.userName = std::string(1015 - "U=12,P=0,NU="s.size(), 'a');
    EXPECT_TRUE(record.store());
    *record.fields.userName += 'a';
    EXPECT_FALSE(record.store());
}

}  // namespace
