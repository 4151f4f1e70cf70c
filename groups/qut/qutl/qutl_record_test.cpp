/*
 * Checks the layout of a single printed user field.
 */
#include "qutl_record.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::qutl;

TEST(UserFieldValue, printsOnALineOfItsOwn) {
    const struct {
        UserFieldValue value;
        int level, spacesPerLevel;
        const char* text;
    } cases[] = {{int64_t{7}, 2, 2, "    7\n"}, {{}, -2, 2, "\n"}, {std::vector<char>{'a', 1}, 0, -1, "\"a\\x01\""}};
    for (const auto& c : cases) {
        std::ostringstream stream;
        print(stream, c.value, c.level, c.spacesPerLevel);
        EXPECT_EQ(stream.str(), c.text);
    }
}
