/*
 * Checks the order, the hash and the joining of StringRef against fixed values.
 */
#include "qoxut_stringref.h"

#include <gtest/gtest.h>

#include <sstream>
#include <unordered_set>

using Tarnwell::qoxut::StringRef;

TEST(StringRef, ordersItsBytesAsSigned) {
    // The array is in the expected order, so comparing two addresses tells how the elements must
    // compare; \x80 is -128 as a signed byte and precedes a.
    const StringRef ascending[] = {"", "\x80", "a", "ab", "abc", "b"};
    for (const StringRef& a : ascending) {
        for (const StringRef& b : ascending) {
            EXPECT_EQ(a < b, &a < &b) << a << ' ' << b;
            EXPECT_EQ(a > b, &a > &b) << a << ' ' << b;
        }
    }
}

TEST(StringRef, hashesInSixtyFourBits) {
    EXPECT_EQ(StringRef().hash(), 0);
    EXPECT_EQ(StringRef("a").hash(), 1175363148);
    // The byte -1 widens to 64 one bits, and their product is -1664525 modulo 2^64.
    EXPECT_EQ(StringRef("\xff").hash(), 1013904223 - 1664525);
    EXPECT_EQ(StringRef("ab").hash(), (uint64_t{1175363148} ^ 'b') * 1664525 + 1013904223);
    const std::string name = "name";
    EXPECT_TRUE(std::unordered_set<StringRef>{"name"}.contains(name));
}

TEST(StringRef, joinsAndPrintsAlsoWhenNull) {
    const char* const none = nullptr;
    EXPECT_EQ(StringRef("abc", 2) + StringRef("cd"), "abcd");
    EXPECT_EQ(StringRef(none) + StringRef(none), "");
    std::ostringstream stream;
    EXPECT_TRUE(stream << StringRef(none) << StringRef("x"));
    EXPECT_EQ(stream.str(), "x");
}
