/*
 * Checks the text form of user agent information: categories joined by '&', each followed by '='
 * and its name:value fields, which ';' separates. Most checks compare a whole encoded string, so
 * that content and order show at once. encode(true) writes separators inside values as '?' and two
 * hex digits; encode(false) leaves them bare, so it shows what reading has decoded.
 */
#include "apiu_useragentinfo.h"

#include <gmock/gmock.h>
#include <unistd.h>

using namespace Tarnwell::apiu;

namespace {

constexpr const char* EXAMPLE =
    "UserAgent=Library:C++;Version:3.13.1.1;Pid:4242;Pname:/opt/app/feed;CmdLine:/opt/app/feed -c a?3Db ;Hostname:ab"
    "&OS=Name:Linux;Version:3.10.0;Patch:#1 SMP 12?3A00";

std::string field(const UserAgentInfo& info, const char* name, const char* category) {
    // Stays when nothing is found, so that a missing field can't pass for an empty one.
    std::string value = "none";
    info.getField(&value, name, category);
    return value;
}

TEST(UserAgentInfo, writesItsFieldsInTheirOrderAndReadsThemBack) {
    UserAgentInfo info;
    info.add("Library", "C++", "UserAgent");
    for (const auto& [name, value] : {std::pair("Name", "Linux"), {"Version", "3.10.0"}, {"Patch", "#1 SMP 12:00"}}) {
        info.add(name, value, "OS");
    }
    // These join the category that Library opened, so UserAgent stays ahead of OS.
    for (const auto& [name, value] : {std::pair("Version", "3.13.1.1"),
                                      {"Pid", "4242"},
                                      {"Pname", "/opt/app/feed"},
                                      {"CmdLine", "/opt/app/feed -c a=b "},
                                      {"Hostname", "ab"}}) {
        info.add(name, value, "UserAgent");
    }
    EXPECT_EQ(info.encode(true), EXAMPLE);
    // The two escapes count three characters each; with encode(false) it would be 157.
    EXPECT_EQ(info.encode(true).size(), 161u);

    // The literal ?3A must come back as three characters, not as a colon.
    info.add("a;b", "?3A%:;=&", "c=&?%");
    info.add("Pid", "1", "UserAgent");
    UserAgentInfo copy;
    ASSERT_TRUE(copy.initialize(info.encode(true), true));
    EXPECT_EQ(copy.encode(false), info.encode(false));
    EXPECT_EQ(field(copy, "a;b", "c=&?%"), "?3A%:;=&");
    EXPECT_EQ(field(copy, "Pid", "UserAgent"), "4242");
    EXPECT_EQ(field(copy, "Pid", "OS"), "none");
    EXPECT_EQ(field(copy, "Pid", "os"), "none");
}

TEST(UserAgentInfo, addsWhatATextHolds) {
    // Reading adds to the k:0 already there: b:2 goes behind it, and both S groups become one.
    // Empty parts are skipped; ?41 and a cut-off ?3 stay as they are. The failures differ: T
    // without '=' leaves k:0, but T=b, a field without ':', empties everything.
    const struct {
        const char* text;
        bool isEscaped, isRead;
        const char* result;
    } cases[] = {
        {"", true, true, "K=k:0"},
        {"X=;", true, true, "K=k:0&X="},
        {"S=a:1&K=b:2&S=c:3", true, true, "K=k:0;b:2&S=a:1;c:3"},
        {"&S=a::1;;b:2;&&", true, true, "K=k:0&S=a:1;b:2"},
        {"S=n:x?3Ay?3a?3F?3d", true, true, "K=k:0&S=n:x:y:?="},
        {"S=n:x?41y?3", true, true, "K=k:0&S=n:x?41y?3"},
        {"S=n:x?3Ay", false, true, "K=k:0&S=n:x?3Ay"},
        {"S=a:1&T", true, false, "K=k:0"},
        {"S=a:1&T=b", true, false, ""},
    };
    for (const auto& [text, isEscaped, isRead, result] : cases) {
        UserAgentInfo info;
        info.add("k", "0", "K");
        EXPECT_EQ(info.initialize(text, isEscaped), isRead) << text;
        EXPECT_EQ(info.encode(false), result) << text;
    }
}

TEST(NameValueFormat, namesThePairThatItCannotRead) {
    for (const auto& [text, status, expected] : {std::tuple(":", -1, "Failed to parse name-value at pair number 1"),
                                                 {"a:1;b", -2, "Failed to parse name-value at pair number 2"},
                                                 {"a:1:2", -3, "Extra separator at the end for pair number 1"},
                                                 {"a:1:", -3, "Extra separator at the end for pair number 1"}}) {
        NameValuePairs pairs;
        std::string error;
        // The extra parentheses keep the macro from splitting its argument at the commas in the
        // braces.
        EXPECT_EQ((NameValueFormat{';', ':', "", ""}.parse(&pairs, &error, text)), status) << text;
        EXPECT_EQ(error, expected);
        // Even a:1, which precedes the bad b, isn't handed out.
        EXPECT_THAT(pairs, testing::IsEmpty());
    }
}

// Looser than initialize(): a stray x is passed over and myLibrary:x counts as Library:x, but
// Pid:12 without a category gives nothing. Escapes stay undecoded, so EXAMPLE comes back
// unchanged.
TEST(UserAgentInfo, searchesForTheFieldsThatItKnows) {
    for (const auto& [text, result] :
         {std::pair(EXAMPLE, EXAMPLE),
          {"OS=Name:a&UserAgent=Pid:12;x;myLibrary:x", "OS=Name:a&UserAgent=Pid:12;Library:x"},
          {"OS=Name:x;VMVersion:7;Version:1", "OS=Name:x;VMVersion:7"},
          {"Pid:12", ""}}) {
        UserAgentInfo info;
        info.initializeDefaultFields(text);
        EXPECT_EQ(info.encode(false), result);
    }
}

TEST(UserAgentInfo, describesThisProcess) {
    UserAgentInfo info;
    info.addDefaults();
    EXPECT_EQ(field(info, "Pid", "UserAgent"), std::to_string(getpid()));
    // Needs a program whose name ends in apiu_test, with a blank behind it even without arguments.
    EXPECT_THAT(field(info, "CmdLine", "UserAgent"), testing::HasSubstr("apiu_test "));
    EXPECT_NE(field(info, "Hostname", "UserAgent"), "none");
    EXPECT_EQ(field(info, "Name", "OS"), "Linux");
}

}  // namespace
