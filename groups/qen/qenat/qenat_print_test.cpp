/*
 * Compares whole printed texts, so that spacing and line ends are pinned along with the values.
 * The structs at the top cover the kinds, marks and layouts that the printer tells apart, and
 * text() prints them to a string.
 */
#include "qenat_print.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell;

namespace {

enum class Colour { RED, GREEN };
// Found through the enum's namespace by argument-dependent lookup; the names must follow the order
// of the values.
constexpr std::array<std::string_view, 2> enumerators(Colour) { return {"Red", "Green"}; }

// An empty struct needs no table: describe() makes it a sequence without members.
struct Nothing {};

struct Entry {
    int group = 0;
    int publisher = 0;

    ATTRIBUTES(Entry) = {ATTRIBUTE(group), ATTRIBUTE(publisher)};
};

struct Content : qenat::Choice<int, std::string, Entry> {
    // The order must be that of the types above, as an id selects the type at its place.
    enum { number, text, entry };

    SELECTIONS(Content) = {SELECTION(number), SELECTION(text), SELECTION(entry)};
};

struct Plain {
    std::vector<Entry> list;
    // The length is given because a literal alone would end at the NUL.
    std::string text = std::string("a\0b", 3);
    bool flag = true;
    char letter = 'A';
    double real = 0.1234567;
    Colour colour = Colour::GREEN;
    qenat::Customized<std::string> label;
    std::vector<char> bytes = {'A', '\t', '\0', '\xC3'};
    qent::DatetimeTz time{{2020, 1, 2, 3, 4, 5}, -60};
    Content content;

    // "List" and "Char" are names for the schema; the printed text keeps list and letter.
    ATTRIBUTES(Plain) = {ATTRIBUTE(list, "List"), ATTRIBUTE(text),   ATTRIBUTE(flag),  ATTRIBUTE(letter, "Char"),
                         ATTRIBUTE(real),         ATTRIBUTE(colour), ATTRIBUTE(label), ATTRIBUTE(bytes),
                         ATTRIBUTE(time),         ATTRIBUTE(content)};
};

struct Optional {
    std::optional<std::string> text;
    std::optional<bool> flag;
    std::optional<std::vector<char>> bytes;
    std::optional<Entry> entry;
    std::optional<Nothing> nothing;

    ATTRIBUTES(Optional) = {ATTRIBUTE(text), ATTRIBUTE(flag), ATTRIBUTE(bytes), ATTRIBUTE(entry), ATTRIBUTE(nothing)};
};

// The marks sit on a string, an array and a nullable value, to show that they reach the strings
// inside.
struct Secrets {
    std::string token = "secret";
    std::vector<std::string> tokens = {"secret", "secret"};
    std::optional<std::string> key;
    std::string apiKey = "secret";

    ATTRIBUTES(Secrets) = {ATTRIBUTE(token, SECRET), ATTRIBUTE(tokens, SECRET), ATTRIBUTE(key, SECRET),
                           ATTRIBUTE(apiKey, PRINTS_LENGTH)};
};

struct Capitalized {
    std::string objectName = "a b";
    std::vector<std::string> names = {"x"};
    bool latest = true;
    std::vector<char> data = {'a', '\n'};
    Content choice;

    CAPITALIZED_ATTRIBUTES(Capitalized) = {ATTRIBUTE(objectName), ATTRIBUTE(names), ATTRIBUTE(latest), ATTRIBUTE(data),
                                           ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct CapitalizedChoice : qenat::Choice<int> {
    enum { number };

    CAPITALIZED_SELECTIONS(CapitalizedChoice) = {SELECTION(number)};
};

// By default on one line, as in logs.
template <class T>
std::string text(const T& value, int level = 0, int spacesPerLevel = -1) {
    std::ostringstream stream;
    qenat::print(stream, value, level, spacesPerLevel);
    return stream.str();
}

TEST(Print, ShowsEachMemberByItsKind) {
    EXPECT_EQ(
        text(Plain()),
        "[ list = [ ] text = \"a\" flag = true letter = 65 real = 0.123457 colour = Green label =  "
        "bytes = [ 'A' '\\t' '\\0' 0xc3 ] time = 02JAN2020_03:04:05.000000-0100 content = [SELECTION UNDEFINED\n ] ]");
    EXPECT_EQ(text(Optional()), "[ text = NULL flag = NULL bytes = NULL entry = NULL nothing = NULL ]");
    // The bytes print as a bare backslash followed by \xAB: printString() doesn't double the
    // backslash.
    EXPECT_EQ(text(Optional{"a b", true, std::vector<char>{'\\', '\xAB'}, Entry(), Nothing()}),
              "[ text = a b flag = 1 bytes = \"\\\\xAB\" entry = [ group = 0 publisher = 0 ] nothing =  ]");
}

TEST(Print, IndentsNestedValuesByTheirLevel) {
    Plain plain;
    plain.list.push_back({1, 2});
    // The first 94 characters end just after the line of text, the first member after the list.
    EXPECT_EQ(
        text(plain, 1, 2).substr(0, 94),
        "  [\n    list = [\n      [\n        group = 1\n        publisher = 2\n      ]\n    ]\n    text = \"a\"\n");
    EXPECT_EQ(text(Content(), 0, 4), "[\nSELECTION UNDEFINED\n]\n");
    // Two levels of three blanks indent the bracket, though the negative width asks for one line.
    EXPECT_EQ(text(Content(), 2, -3), "      [SELECTION UNDEFINED\n ]");
    // Not even the indentation appears, as print() leaves that to the block, which returns at
    // once.
    EXPECT_EQ(text(Nothing(), 2, 4), "");
}

TEST(Print, ShowsNoSecret) {
    EXPECT_EQ(text(Secrets()), "[ token = *** tokens = [ *** *** ] key = NULL apiKey = 6 ]");
    Secrets secrets;
    secrets.key = "secret";
    // With the key present, its mark must work through the optional; above, an absent key showed
    // NULL.
    EXPECT_EQ(text(secrets).find("secret"), std::string::npos);
}

TEST(Print, CapitalizesNamesWhereTheTypeSaysSo) {
    Capitalized value;
    value.choice.make<Content::text>("t");
    // The capitalized layout ends at the nested choice: Content has the normal one, so its name
    // stays in lower case and its string in quotes.
    EXPECT_EQ(text(value), "[ ObjectName = a b Names = [ x ] Latest = 1 Data = \"a\\x0A\" Choice = [ text = \"t\" ] ]");
    EXPECT_EQ(text(CapitalizedChoice()), "[ SELECTION UNDEFINED ]");
}

}  // namespace
