// Every operation against vectors that Python's decimal arithmetic makes; see qendfp_operations_vectors.py.
#include "qendfp_operations.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <functional>
#include <iomanip>
#include <memory>
#include <sstream>
#include <string>
#include <tuple>
#include <unordered_map>

namespace Tarnwell::qendfp {
namespace {

// A line's flags, result and operands, and what the operation makes of the operands.
class Vector {
public:
    // Reads only the head of the line: name, direction and flags. The stream then stands at the
    // expected result, where isRight() goes on. The direction goes straight into the thread's
    // rounding state, so it holds for whatever runs while this object lives, and two objects alive
    // in one thread would overwrite each other's.
    explicit Vector(const std::string& line) : d_line(line) {
        // Base 0 lets the prefix of each number decide, so "0x7c00007b" and "123" can stand in one
        // line. The setting stays with the stream for the operands too.
        d_line >> std::setbase(0) >> d_name >> decimalRoundingDirection >> d_flags;
    }
    // The direction outlives the object otherwise, and later tests in this thread would round as
    // the last line asked.
    ~Vector() { decimalRoundingDirection = RoundingDirection::e_TIES_TO_EVEN; }

    const std::string& name() const { return d_name; }

    // Deduces from the function's own type what to read from the line, so a new signature needs no
    // code here as long as read() knows its types. It uses up the stream and can run once per
    // object.
    template <class Result, class... Operands>
    bool isRight(Result (*operation)(Operands...)) {
        // Comes before the operands because the line has the result first. In "decimal32Nan 0 0
        // 0x7c00007b 123" this takes 0x7c00007b and leaves 123 as the text operand.
        const Result expected = read<Result>();
        // The braces matter: a braced list is evaluated from left to right, while the arguments of
        // a plain call may be evaluated in any order, which would mix up the operands.
        const std::tuple<Operands...> operands{read<Operands>()...};
        // The operation must run before d_raised is looked at, and && keeps that order. Flags have
        // to match exactly, so one too many fails like one too few.
        return std::apply(operation, operands) == expected && d_raised == d_flags;
    }

private:
    template <class T>
    T read() {
        // The flags parameter takes nothing from the line. It gets the address of the word that
        // isRight() compares afterwards.
        if constexpr (std::is_same_v<T, uint32_t*>) {
            return &d_raised;
        } else if constexpr (std::is_same_v<T, const char*>) {
            // Reads up to the next blank, so a text operand can't contain one. The pointer refers
            // to d_text itself, so an operation can have only one text operand: a second would
            // overwrite the first.
            d_line >> d_text;
            return d_text.c_str();
        } else if constexpr (std::is_same_v<T, Word128>) {
            // A 128-bit value is two numbers in the line, the high half first.
            Word128 word;
            d_line >> word.high >> word.low;
            return word;
        } else {
            T value;
            d_line >> value;
            return value;
        }
    }

    std::istringstream d_line;
    std::string d_name, d_text;
    // d_raised starts at 0, so that it ends up with the bits of this operation alone.
    uint32_t d_flags = 0, d_raised = 0;
};

// Makes a map entry from a function: its name as the key, which is what a line must begin with,
// and a call of isRight() with its pointer.
#define OPERATION(name)                                              \
    {                                                                \
#name, [](Vector & vector) { return vector.isRight(+name); } \
    }
// The prefixes are pasted on before OPERATION turns its argument into a string, so OPERATIONS(Abs)
// has the keys "decimal32Abs", "decimal64Abs" and "decimal128Abs".
#define OPERATIONS(name) OPERATION(decimal32##name), OPERATION(decimal64##name), OPERATION(decimal128##name)
// Whoever adds an entry must also provide at least one line for it, or the count at the end of the
// first test fails.
const std::unordered_map<std::string, std::function<bool(Vector&)>> operations = {
    OPERATIONS(Abs),
    OPERATIONS(Class),
    OPERATIONS(CompareQuietEqual),
    OPERATIONS(CompareQuietGreater),
    OPERATIONS(CompareQuietGreaterEqual),
    OPERATIONS(CompareQuietGreaterUnordered),
    OPERATIONS(CompareQuietLess),
    OPERATIONS(CompareQuietLessEqual),
    OPERATIONS(CompareQuietLessUnordered),
    OPERATIONS(CompareQuietNotEqual),
    OPERATIONS(CompareQuietNotGreater),
    OPERATIONS(CompareQuietNotLess),
    OPERATIONS(CompareQuietOrdered),
    OPERATIONS(CompareQuietUnordered),
    OPERATIONS(CompareSignalingGreater),
    OPERATIONS(CompareSignalingGreaterEqual),
    OPERATIONS(CompareSignalingGreaterUnordered),
    OPERATIONS(CompareSignalingLess),
    OPERATIONS(CompareSignalingLessEqual),
    OPERATIONS(CompareSignalingLessUnordered),
    OPERATIONS(CompareSignalingNotGreater),
    OPERATIONS(CompareSignalingNotLess),
    OPERATIONS(Copy),
    OPERATIONS(CopySign),
    OPERATIONS(FromInt32),
    OPERATIONS(FromInt64),
    OPERATIONS(FromString),
    OPERATIONS(FromUint32),
    OPERATIONS(FromUint64),
    OPERATIONS(Infinity),
    OPERATIONS(IsCanonical),
    OPERATIONS(IsFinite),
    OPERATIONS(IsInfinite),
    OPERATIONS(IsNaN),
    OPERATIONS(IsNormal),
    OPERATIONS(IsSignMinus),
    OPERATIONS(IsSignaling),
    OPERATIONS(IsSubnormal),
    OPERATIONS(IsZero),
    OPERATIONS(Nan),
    OPERATIONS(Negate),
    OPERATIONS(Radix),
    OPERATIONS(RoundToIntegralExact),
    OPERATIONS(RoundToIntegralTiesToAway),
    OPERATIONS(RoundToIntegralTiesToEven),
    OPERATIONS(RoundToIntegralTowardNegative),
    OPERATIONS(RoundToIntegralTowardPositive),
    OPERATIONS(RoundToIntegralTowardZero),
    OPERATIONS(SameQuantum),
    OPERATIONS(ScaleB),
    OPERATIONS(TotalOrder),
    OPERATIONS(TotalOrderMag),
    OPERATION(decimal128Add),
    OPERATION(decimal128AddDecimal128Decimal64),
    OPERATION(decimal128AddDecimal64Decimal128),
    OPERATION(decimal128AddDecimal64Decimal64),
    OPERATION(decimal128FusedMultiplyAdd),
    OPERATION(decimal128FusedMultiplyAddDecimal128Decimal128Decimal64),
    OPERATION(decimal128FusedMultiplyAddDecimal128Decimal64Decimal128),
    OPERATION(decimal128FusedMultiplyAddDecimal128Decimal64Decimal64),
    OPERATION(decimal128FusedMultiplyAddDecimal64Decimal128Decimal128),
    OPERATION(decimal128FusedMultiplyAddDecimal64Decimal128Decimal64),
    OPERATION(decimal128FusedMultiplyAddDecimal64Decimal64Decimal128),
    OPERATION(decimal128FusedMultiplyAddDecimal64Decimal64Decimal64),
    OPERATION(decimal128Multiply),
    OPERATION(decimal128MultiplyDecimal128Decimal64),
    OPERATION(decimal128MultiplyDecimal64Decimal128),
    OPERATION(decimal128MultiplyDecimal64Decimal64),
    OPERATION(decimal128Subtract),
    OPERATION(decimal128SubtractDecimal128Decimal64),
    OPERATION(decimal128SubtractDecimal64Decimal128),
    OPERATION(decimal128SubtractDecimal64Decimal64),
    OPERATION(decimal128ToDecimal64),
    OPERATION(decimal32ToDecimal64),
    OPERATION(decimal64AddDecimal128Decimal128),
    OPERATION(decimal64AddDecimal128Decimal64),
    OPERATION(decimal64AddDecimal64Decimal128),
    OPERATION(decimal64FusedMultiplyAddDecimal128Decimal128Decimal128),
    OPERATION(decimal64FusedMultiplyAddDecimal128Decimal128Decimal64),
    OPERATION(decimal64FusedMultiplyAddDecimal128Decimal64Decimal128),
    OPERATION(decimal64FusedMultiplyAddDecimal128Decimal64Decimal64),
    OPERATION(decimal64FusedMultiplyAddDecimal64Decimal128Decimal128),
    OPERATION(decimal64FusedMultiplyAddDecimal64Decimal128Decimal64),
    OPERATION(decimal64MultiplyDecimal128Decimal128),
    OPERATION(decimal64MultiplyDecimal128Decimal64),
    OPERATION(decimal64MultiplyDecimal64Decimal128),
    OPERATION(decimal64SubtractDecimal128Decimal128),
    OPERATION(decimal64SubtractDecimal128Decimal64),
    OPERATION(decimal64SubtractDecimal64Decimal128),
    OPERATION(decimal64ToDecimal128),
    OPERATION(decimal64ToDecimal32),
};

// Two NaNs, payloads and encodings that nothing writes: where the standard leaves a choice, or Python has no such
// thing.
constexpr const char* specialVectors[] = {
    "decimal128Add 0 1  0x7c00000000000000 5  0x7c00000000000000 5  0x7e00000000000000 3",
    "decimal128Subtract 0 0  0xfc00000000000000 4  0x3040000000000000 1  0xfc00000000000000 4",
    "decimal128Multiply 0 1  0x7c00000000000000 5  0x7c00000000000000 5  0x7e00000000000000 3",
    "decimal128FusedMultiplyAdd 0 1  0x7c00000000000000 3  0x7e00000000000000 5  0x7c00000000000000 3  0 1",
    "decimal128FusedMultiplyAdd 0 0  0x7c00000000000000 7  0 0  0x7800000000000000 0  0x7c00000000000000 7",
    "decimal128FusedMultiplyAdd 0 1  0x7c00000000000000 0  0 0  0x7800000000000000 0  0 1",
    "decimal32ToDecimal64 0 1  0x7c00001ca35f0e00  0x7e00007b",
    "decimal32ToDecimal64 0 0  0x7c00000000000000  0x7c0f4240",
    "decimal128ToDecimal64 0 0  0x7c00000000000064  0x7c00000000000005 0x6bc75e2d63100005",
    "decimal32IsCanonical 0 0  0  0x60189680",
    "decimal32IsZero 0 0  1  0x60189680",
    "decimal64IsZero 0 0  1  0x6c7386f26fc10000",
    "decimal128IsZero 0 0  1  0x3041ed09bead87c0 0x378d8e6400000000",
    "decimal32Negate 0 0  0xe0189680  0x60189680",
    "decimal128IsCanonical 0 0  0  0x7800000000000000 1",
    "decimal128CompareQuietEqual 0 0  1  0x6000000000000000 5  0 0",
    "decimal32Radix 0 0  10",
    "decimal64Radix 0 0  10",
    "decimal128Radix 0 0  10",
    "decimal32Infinity 0 0  0x78000000",
    "decimal64Infinity 0 0  0x7800000000000000",
    "decimal128Infinity 0 0  0x7800000000000000 0",
    "decimal32Nan 0 0  0x7c00007b  123",
    "decimal64Nan 0 0  0x7c0000000000007b  123",
    "decimal128Nan 0 0  0x7c00000000000000 123  123",
    "decimal64FromString 0 0  0x7c00000000000000  1.2.3",
    "decimal64FromString 0 0  0xfc00000000000000  -nan",
    "decimal64FromString 0 0  0xfe00000000000000  -sNaNx",
    "decimal64FromString 0 0  0x7e00000000000000  5snan",
    "decimal64FromString 0 0  0x31c0000000000000  .",
};

// Runs the fixed lines and then those of the script through the same check, and finally makes sure
// that no operation went without a line.
TEST(Operations, agreeWithAnIndependentImplementation) {
    std::unordered_map<std::string, int> numTested;
    // ASSERT_NE returns from the function around it, which is this lambda. An unknown name thus
    // fails the test but the remaining lines still run.
    const auto test = [&](const char* line) {
        Vector vector(line);
        const auto operation = operations.find(vector.name());
        ASSERT_NE(operations.end(), operation) << line;
        EXPECT_TRUE(operation->second(vector)) << line;
        // Counts wrong results too. Names that aren't in the map never get here.
        ++numTested[vector.name()];
    };
    for (const char* line : specialVectors) test(line);
    // The script is looked up in the working directory, so the test has to be started where it
    // lies. The deleter is pclose because a stream from popen must not be closed with fclose.
    const std::unique_ptr<FILE, int (*)(FILE*)> vectors(popen("python3 qendfp_operations_vectors.py", "r"), pclose);
    // Room for 999 characters, including the newline that fgets keeps. The rest of a longer line
    // would be taken for a line of its own. The newline does no harm, as reading stops at it like
    // at a blank.
    char line[1000];
    while (std::fgets(line, sizeof line, vectors.get())) test(line);
    // Comparing sizes is enough, since each name counted is a key of the map. A script that prints
    // nothing fails here, because the fixed lines cover only some of the operations.
    EXPECT_EQ(operations.size(), numTested.size());
}

TEST(Operations, onlyAddToTheCallersFlags) {
    uint32_t flags = StatusFlags::e_INEXACT;
    // 10 x 10^-399 lies one below the lowest exponent, -398. Cutting one digit gives 1 x 10^-398,
    // and as that digit is 0 nothing is lost and underflow stays unset.
    decimal64ScaleB(decimal64FromInt32(10), -399, &flags);  // tiny, but exact
    EXPECT_EQ(StatusFlags::e_INEXACT, flags);
    flags = StatusFlags::e_INVALID;
    // The exponent is far above the highest, 369, and a coefficient of 1 has room for just 15 more
    // zeros, so the result overflows. The invalid bit from before must survive.
    decimal64ScaleB(decimal64FromInt32(1), INT32_MAX, &flags);
    EXPECT_EQ(StatusFlags::e_INVALID | StatusFlags::e_OVERFLOW | StatusFlags::e_INEXACT, flags);
}

TEST(Operations, writeNumbersAsCoefficientAndExponent) {
    // The first number has seven digits, all that decimal32 can hold. With an eighth, decimal32
    // would round where decimal128 doesn't, and the two could not share an expected text. The zero
    // shows that its exponent is kept.
    const std::pair<const char*, const char*> cases[] = {
        {"-12345.67", "-1234567E-2"}, {"0e5", "+0E+5"}, {"-inf", "-Inf"}, {"x", "+NaN"}, {"snan", "+SNaN"}};
    for (const auto& [text, expected] : cases) {
        uint32_t flags = 0;
        // The longest decimal128 text just fits: sign, 34 digits, E, sign, 4 exponent digits and
        // the NUL make 42.
        char buffer[42];
        decimal32ToString(buffer, decimal32FromString(text, &flags));
        EXPECT_STREQ(expected, buffer);
        decimal128ToString(buffer, decimal128FromString(text, &flags));
        EXPECT_STREQ(expected, buffer);
    }
}

// The sum keeps 34 digits, so the units digit is the last. 10^33 + 0.5 is a tie above an even
// number and goes down; 10^33 + 1.5 is a tie above an odd one and goes up to 10^33 + 2. With 1e-99
// the exact sum would take 133 digits, yet the tiny remainder must still count as inexact.
TEST(Operations, tellHowTheResultWasRounded) {
    const struct {
        const char* addend;  // to 10^33, which has all digits that there is room for
        // In the order in which the function takes its four pointers.
        int midpointBelowEven, midpointAboveEven, inexactBelowMidpoint, inexactAboveMidpoint;
    } cases[] = {{"1", 0, 0, 0, 0},   {"0.5", 0, 1, 0, 0}, {"1.5", 1, 0, 0, 0},
                 {"0.1", 0, 0, 1, 0}, {"0.9", 0, 0, 0, 1}, {"1e-99", 0, 0, 1, 0}};
    for (const auto& expected : cases) {
        uint32_t flags = 0;
        // An indicator is 0 or 1, so one that the function forgets to write keeps its 9 and fails,
        // where a 0 would pass unnoticed.
        int indicators[4] = {9, 9, 9, 9};
        decimal128FusedMultiplyAddWithIndicators(&indicators[0], &indicators[1], &indicators[2], &indicators[3], ONE,
                                                 decimal128FromString("1000000000000000000000000000000000", &flags),
                                                 decimal128FromString(expected.addend, &flags), &flags);
        EXPECT_EQ(expected.midpointBelowEven, indicators[0]) << expected.addend;
        EXPECT_EQ(expected.midpointAboveEven, indicators[1]) << expected.addend;
        EXPECT_EQ(expected.inexactBelowMidpoint, indicators[2]) << expected.addend;
        EXPECT_EQ(expected.inexactAboveMidpoint, indicators[3]) << expected.addend;
    }
}

}  // namespace
}  // namespace Tarnwell::qendfp
