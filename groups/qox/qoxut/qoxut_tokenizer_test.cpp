/*
 * Checks Tokenizer by writing each token between its two delimiters, and by asking one tokenizer
 * for its state after each step.
 */
#include "qoxut_tokenizer.h"

#include <gtest/gtest.h>

#include <string>

using Tarnwell::qoxut::Tokenizer;
using namespace std::string_view_literals;

namespace {

// previous[token]trailing for each token; blank soft and comma hard.
std::string tokens(std::string_view text) {
    std::string result;
    // The comma is in both sets and must count as hard.
    for (Tokenizer tokenizer(text, " ,", ","); tokenizer.isValid(); tokenizer.advance()) {
        result.append(tokenizer.previousDelimiter()).append(1, '[').append(tokenizer.token()).append(1, ']');
        result.append(tokenizer.trailingDelimiter()).append(1, ';');
    }
    return result;
}

}  // namespace

TEST(Tokenizer, tellsSoftFromHardDelimiters) {
    // The empty token lies between the two commas after b; the comma at the end is followed by
    // none.
    EXPECT_EQ(tokens(" a , b,,c,"), " [a] , ; , [b],;,[],;,[c],;");
    EXPECT_EQ(tokens("a  b"), "[a]  ;  [b];");
    EXPECT_EQ(tokens(","), "[],;");
    // The suffix sv keeps the full length, so the NUL is in the text and Tokenizer has to stop
    // there.
    EXPECT_EQ(tokens("a\0b"sv), "[a];");
    EXPECT_EQ(tokens(""), "");
    EXPECT_EQ(tokens({}), "");

    const char* const none = nullptr;
    EXPECT_FALSE(Tokenizer(none, " ").isValid());
    EXPECT_EQ(Tokenizer("a b", none, none).token(), "a b");
}

TEST(Tokenizer, startsOverAndTellsItsDelimiters) {
    Tokenizer tokenizer("  ", " ", ",");
    EXPECT_FALSE(tokenizer.isValid());
    // Without a token, reset still tells the soft run at the start as the previous delimiter.
    EXPECT_EQ(tokenizer.previousDelimiter(), "  ");
    EXPECT_EQ(tokenizer.trailingDelimiter(), "");
    tokenizer.reset(" a, b");
    EXPECT_TRUE(tokenizer.hasPreviousSoft() && !tokenizer.hasPreviousHard());
    EXPECT_TRUE(tokenizer.hasTrailingSoft() && tokenizer.hasTrailingHard());
    tokenizer.advance();
    EXPECT_TRUE(tokenizer.hasPreviousHard() && !tokenizer.hasTrailingSoft() && !tokenizer.hasTrailingHard());
    tokenizer.advance();
    EXPECT_FALSE(tokenizer.isValid());
}
