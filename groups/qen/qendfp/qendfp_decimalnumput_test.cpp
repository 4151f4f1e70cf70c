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
    stream << value << '|' << std::showpos << std::fixed << std::setprecision(1) << value << '|';
    stream << std::uppercase << std::scientific << value;
    EXPECT_EQ("1.01|+1.0|+1.0E+0", stream.str());
}

TEST(DecimalNumPut, padsEveryNumberToTheWidth) {
    const auto padded = [](auto adjustment, auto&& stream) {
        stream << std::showpos << std::setw(8) << adjustment;
        stream.fill('*');
        stream << DecimalUtil::makeDecimal64(101, -2) << DecimalUtil::makeDecimal64(-5, 0);
        return stream.str();
    };
    EXPECT_EQ("***+1.01******-5", padded(std::right, std::ostringstream()));
    EXPECT_EQ("+1.01***-5******", padded(std::left, std::ostringstream()));
    EXPECT_EQ(L"+***1.01-******5", padded(std::internal, std::wostringstream()));
}

}  // namespace
}  // namespace Tarnwell::qendfp
