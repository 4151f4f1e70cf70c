/*
 * Checks both what reading a decimal yields and what it leaves in the stream, since the scan
 * cannot step back. A table of inputs runs through narrow and wide streams and two widths,
 * followed by the length limit and the report of overflow through errno.
 */
#include "qendfp_decimalnumget.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <sstream>

#include "qendfp_decimalutil.h"

namespace Tarnwell::qendfp {
namespace {

// Fixes the separator, so that the cases do not depend on the default.
template <class Character>
struct Commas : std::numpunct<Character> {
    Character do_thousands_sep() const override { return ','; }
};

template <class Character, class Type>
void read(const char* input, const char* value, const char* rest) {
    std::basic_stringstream<Character> stream;
    // The locale owns the facet and deletes it.
    stream.imbue(std::locale(std::locale::classic(), new Commas<Character>));
    stream << input;
    Type read{};
    stream >> read;
    EXPECT_EQ(value == nullptr, stream.fail()) << input;
    // Without this, a failed or exhausted stream would refuse to hand out the rest.
    stream.clear();
    std::string left;
    for (Character next; stream.get(next);) left += static_cast<char>(next);
    EXPECT_EQ(rest, left) << input;

    std::ostringstream text;
    text << read;
    if (value) {
        EXPECT_EQ(value, text.str()) << input;
    } else {
        // A failed read must leave the initial 0 alone.
        EXPECT_EQ(text.str(), "0") << input;
    }
}

TEST(DecimalNumGet, takesANumberAndLeavesTheRest) {
    const struct {
        const char* input;
        const char* value;  // null where reading fails
        const char* rest;
    } cases[] = {
        {"  + 1,234.5e2", "1.2345e+5", ""},
        {"1.2.3", "1.2", ".3"},
        {".5x", "0.5", "x"},
        {"-INFINITY", "-inf", ""},
        {"inf5", "inf", "5"},
        {"NaN ", "nan", " "},
        {"1e", nullptr, ""},
        {"1e+x", nullptr, "x"},
        {".", nullptr, ""},
        {"Infx", nullptr, "x"},
        {"inx", nullptr, "x"},
        {"infnan", nullptr, "nan"},
        {"snan", nullptr, "snan"},
    };
    for (const auto& [input, value, rest] : cases) {
        read<char, Decimal_Type64>(input, value, rest);
        read<wchar_t, Decimal_Type128>(input, value, rest);
    }
    // 510 characters just fit. One more fails, yet all of them are consumed.
    read<char, Decimal_Type128>(std::string(510, '0').c_str(), "0", "");
    read<char, Decimal_Type32>(std::string(511, '1').c_str(), nullptr, "");
}

TEST(DecimalNumGet, reportsTheRangeWithoutFailing) {
    // Success does not reset errno, so an earlier error would show.
    errno = 0;
    std::istringstream stream("1e999");
    Decimal_Type64 value;
    EXPECT_TRUE(stream >> value);
    EXPECT_TRUE(DecimalUtil::isInf(value));
    EXPECT_EQ(ERANGE, errno);
}

}  // namespace
}  // namespace Tarnwell::qendfp
