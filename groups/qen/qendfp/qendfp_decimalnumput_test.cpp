/*
 * Checks how stream state shapes the output of decimals: flags, precision, width, fill and locale.
 * Further cases cover precision beyond any coefficient, a locale's own facet, and a buffer that
 * refuses characters.
 */
#include "qendfp_decimalnumput.h"

#include <gtest/gtest.h>

#include <iomanip>
#include <sstream>

#include "qendfp_decimalutil.h"

namespace Tarnwell::qendfp {
namespace {

TEST(DecimalNumPut, writesUnderTheStreamsFormat) {
    const Decimal_Type64 value = DecimalUtil::makeDecimal64(101, -2);
    std::ostringstream stream;
    // 1.01 rounds to 1.0 at precision 1. The first output ignored precision, as no style was set
    // yet.
    stream << value << '|' << std::showpos << std::fixed << std::setprecision(1) << value << '|';
    stream << std::uppercase << std::scientific << value;
    EXPECT_EQ("1.01|+1.0|+1.0E+0", stream.str());
}

TEST(DecimalNumPut, writesMoreDigitsThanAnyNumberHas) {
    const Decimal_Type64 value = DecimalUtil::makeDecimal64(15, -1);
    std::ostringstream stream;
    stream << std::setprecision(400) << std::fixed << value << ' ' << std::scientific << value;
    // 400 fraction digits: the 5 and 399 zeros.
    const std::string digits = "1.5" + std::string(399, '0');
    EXPECT_EQ(digits + ' ' + digits + "e+0", stream.str());
}

TEST(DecimalNumPut, prefersTheFacetOfTheLocale) {
    // Overrides one width; the using declaration keeps the other overloads from being hidden.
    struct Hidden : DecimalNumPut<char> {
        using DecimalNumPut::do_put;
        std::ostreambuf_iterator<char> do_put(std::ostreambuf_iterator<char> out, std::ios_base&, char,
                                              Decimal_Type64) const override {
            return out = '?';
        }
    };
    std::ostringstream stream;
    print(stream, DecimalUtil::makeDecimal64(15, -1), 1, 2);
    stream.imbue(std::locale(stream.getloc(), new Hidden));
    stream << Decimal_Type64() << Decimal_Type32();
    // The first line was printed before the facet was imbued. Afterwards the 64-bit value gives
    // "?", and the 32-bit one still takes the inherited path.
    EXPECT_EQ("  1.5\n?0", stream.str());
}

TEST(DecimalNumPut, spoilsAStreamThatTakesNoMore) {
    // Opened for input only, so the first character written fails.
    std::stringbuf readOnly(std::ios::in);
    std::ostream stream(&readOnly);
    stream << Decimal_Type64();
    EXPECT_EQ(std::ios::badbit | std::ios::failbit, stream.rdstate());
}

TEST(DecimalNumPut, padsEveryNumberToTheWidth) {
    const auto padded = [](auto adjustment, auto&& stream) {
        // The width is set once but must hold for both numbers, as putValue does not reset it.
        stream << std::showpos << std::setw(8) << adjustment;
        stream.fill('*');
        stream << DecimalUtil::makeDecimal64(101, -2) << DecimalUtil::makeDecimal64(-5, 0);
        return stream.str();
    };
    EXPECT_EQ("***+1.01******-5", padded(std::right, std::ostringstream()));
    EXPECT_EQ("+1.01***-5******", padded(std::left, std::ostringstream()));
    // Internal fill goes between sign and digits, here in wide characters.
    EXPECT_EQ(L"+***1.01-******5", padded(std::internal, std::wostringstream()));
}

}  // namespace
}  // namespace Tarnwell::qendfp
