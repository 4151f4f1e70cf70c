/*
 * Checks the categories against the C library's functions for every byte value, and those without
 * such a counterpart by their members or their number. It also checks the printed names and the
 * stream's state for a number without a name.
 */
#include "qenb_chartype.h"

#include <gtest/gtest.h>

#include <cctype>
#include <sstream>

using Tarnwell::qenb::CharType;

// In the C locale, in which tests run.
TEST(CharType, agreesWithTheStandardCategories) {
    const std::pair<CharType::Category, int (*)(int)> cases[] = {
        {CharType::e_UPPER, std::isupper}, {CharType::e_LOWER, std::islower},   {CharType::e_ALPHA, std::isalpha},
        {CharType::e_DIGIT, std::isdigit}, {CharType::e_XDIGIT, std::isxdigit}, {CharType::e_ALNUM, std::isalnum},
        {CharType::e_SPACE, std::isspace}, {CharType::e_PRINT, std::isprint},   {CharType::e_GRAPH, std::isgraph},
        {CharType::e_PUNCT, std::ispunct}, {CharType::e_CNTRL, std::iscntrl},
    };
    for (const auto& [category, isMember] : cases) {
        // The library's functions take an int from 0 to 255 or EOF, so they get the code and not
        // the possibly negative char.
        for (int code = 0; code < 256; ++code) {
            EXPECT_EQ(CharType::isMember(static_cast<char>(code), category), isMember(code) != 0) << category << code;
        }
    }
    EXPECT_EQ(CharType::members(CharType::e_ODIGIT), "01234567");
    EXPECT_EQ(CharType::members(CharType::e_ASCII).size(), 128);
    // 52 letters, 10 digits and '_' make 63; without the digits it is 53.
    EXPECT_EQ(CharType::members(CharType::e_IDENT).size(), 63);
    EXPECT_EQ(CharType::members(CharType::e_ALUND).size(), 53);
    EXPECT_EQ(CharType::members(CharType::e_ALL).size(), 256);
    EXPECT_EQ(CharType::members(CharType::e_NONE), "");
}

TEST(CharType, printsItsName) {
    std::ostringstream stream;
    stream << CharType::e_UPPER << CharType::e_ODIGIT;
    EXPECT_EQ(stream.str(), "UPPERODIGIT");
    // One past e_ODIGIT, which is 16.
    stream << static_cast<CharType::Category>(17);
    EXPECT_TRUE(stream.bad());
}
