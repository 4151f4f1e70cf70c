// Decimal numbers beside libmpdec, the arithmetic under Python's decimal module.
#include <benchmark/benchmark.h>
#include <mpdecimal.h>

#include <array>
#include <vector>

#include "qendfp_decimalutil.h"
#include "qendfp_operations.h"

namespace {

using namespace Tarnwell::qendfp;

// 1 to 16 digits, as prices and sizes have them; the last two are equal.
constexpr std::array texts = {
    "7",          "12.5", "-0.001", "101.25", "1234.5678", "99999999", "1.0842021724855044", "-123456789.0123",
    "1000000.00", "1e6"};

// Sets precision and exponent range to those of the IEEE format of this width: 16 digits for 64
// bits, 34 for 128. libmpdec then rounds where our fixed-width words have to.
mpd_context_t context(int width) {
    mpd_context_t result;
    mpd_ieee_context(&result, width);
    return result;
}

// The numbers in both forms, as words of the width.
template <int WIDTH>
struct Numbers {
    // Fills both vectors in the order of texts, so that an index means the same number in either
    // form.
    Numbers() {
        const mpd_context_t settings = context(WIDTH);
        for (const char* text : texts) {
            uint32_t status = 0;
            ours.push_back(fromText<WIDTH>(text, &status));
            theirs.push_back(mpd_qnew());
            mpd_qset_string(theirs.back(), text, &settings, &status);
        }
    }
    // libmpdec's numbers are allocated one by one and belong to this object. The benchmarks keep
    // it as a local and never copy it, as a copy would hold the same pointers.
    ~Numbers() {
        for (mpd_t* number : theirs) mpd_del(number);
    }

    std::vector<Word<WIDTH>> ours;
    std::vector<mpd_t*> theirs;
};

// Steps through the texts and from the last, index 9, back to 0. A comparison does it without a
// remainder, which would count beside operations this short.
size_t next(size_t i) { return i + 1 < texts.size() ? i + 1 : 0; }

void parse(benchmark::State& state) {
    size_t i = 0;
    Decimal_Type64 value;
    for (auto _ : state) {
        benchmark::DoNotOptimize(DecimalUtil::parseDecimal64(&value, texts[i]));
        i = next(i);
    }
}
BENCHMARK(parse)->Name("decimal64, read text/ours");

void parseLibmpdec(benchmark::State& state) {
    const mpd_context_t settings = context(64);
    // One number takes all the results, so that making and deleting it stays outside the loop.
    mpd_t* const value = mpd_qnew();
    uint32_t status = 0;
    size_t i = 0;
    for (auto _ : state) {
        mpd_qset_string(value, texts[i], &settings, &status);
        i = next(i);
    }
    mpd_del(value);
}
BENCHMARK(parseLibmpdec)->Name("decimal64, read text/libmpdec");

void format(benchmark::State& state) {
    const Numbers<64> numbers;
    const DecimalFormatConfig config;
    char text[24];
    size_t i = 0;
    for (auto _ : state) {
        // The numbers are kept as plain words, so each is wrapped in the type that format() takes.
        const Decimal_Type64 value{numbers.ours[i]};
        benchmark::DoNotOptimize(DecimalUtil::format(text, sizeof text, value, config));
        benchmark::ClobberMemory();
        i = next(i);
    }
}
BENCHMARK(format)->Name("decimal64, write text/ours");

void formatLibmpdec(benchmark::State& state) {
    const Numbers<64> numbers;
    size_t i = 0;
    for (auto _ : state) {
        // mpd_to_sci allocates the text it returns, so it is released with mpd_free in each pass
        // and that cost is part of the figure.
        char* const text = mpd_to_sci(numbers.theirs[i], 0);
        benchmark::DoNotOptimize(text);
        mpd_free(text);
        i = next(i);
    }
}
BENCHMARK(formatLibmpdec)->Name("decimal64, write text/libmpdec");

void equal(benchmark::State& state) {
    const Numbers<64> numbers;
    size_t i = 0;
    for (auto _ : state) {
        // x is initialized before y moves i on, so neighbours are compared. At i = 8 these are
        // 1000000.00 and 1e6, equal in value though written with different exponents; the other
        // pairs differ.
        const Decimal_Type64 x{numbers.ours[i]}, y{numbers.ours[i = next(i)]};
        benchmark::DoNotOptimize(x == y);
    }
}
BENCHMARK(equal)->Name("decimal64, equality/ours");

void equalLibmpdec(benchmark::State& state) {
    const Numbers<64> numbers;
    uint32_t status = 0;
    size_t i = 0;
    for (auto _ : state) {
        // x is fetched in a statement of its own because the order in which a call's arguments are
        // evaluated isn't fixed, and the other argument changes i.
        const mpd_t* const x = numbers.theirs[i];
        benchmark::DoNotOptimize(mpd_qcmp(x, numbers.theirs[i = next(i)], &status));
    }
}
BENCHMARK(equalLibmpdec)->Name("decimal64, equality/libmpdec");

// The operation is a template argument, so the compiler knows at compile time which function is
// called. Operands are neighbours in texts, the last one being paired with the first.
template <auto operation>
void compute(benchmark::State& state) {
    const Numbers<128> numbers;
    uint32_t status = 0;
    size_t i = 0;
    for (auto _ : state) {
        const Word128 x = numbers.ours[i];
        benchmark::DoNotOptimize(operation(x, numbers.ours[i = next(i)], &status));
    }
}
// The counterpart of compute() for functions that write their result through a pointer. One result
// object is reused in all passes, and the context holds it to 34 digits.
template <auto operation>
void computeLibmpdec(benchmark::State& state) {
    const Numbers<128> numbers;
    const mpd_context_t settings = context(128);
    mpd_t* const result = mpd_qnew();
    uint32_t status = 0;
    size_t i = 0;
    for (auto _ : state) {
        const mpd_t* const x = numbers.theirs[i];
        operation(result, x, numbers.theirs[i = next(i)], &settings, &status);
    }
    mpd_del(result);
}
BENCHMARK(compute<decimal128Add>)->Name("decimal128, add/ours");
BENCHMARK(computeLibmpdec<mpd_qadd>)->Name("decimal128, add/libmpdec");
BENCHMARK(compute<decimal128Multiply>)->Name("decimal128, multiply/ours");
BENCHMARK(computeLibmpdec<mpd_qmul>)->Name("decimal128, multiply/libmpdec");

// x * y + x
Word128 multiplyAddOurs(Word128 x, Word128 y, uint32_t* status) { return decimal128FusedMultiplyAdd(x, y, x, status); }
// Brings mpd_qfma, which has three operands, into the shape of mpd_qadd, so that computeLibmpdec
// can call it. x serves as factor and as addend; the sum is rounded once, at the end, and not
// after the product as well.
void multiplyAddLibmpdec(mpd_t* result, const mpd_t* x, const mpd_t* y, const mpd_context_t* settings,
                         uint32_t* status) {
    mpd_qfma(result, x, y, x, settings, status);
}
BENCHMARK(compute<multiplyAddOurs>)->Name("decimal128, multiply and add/ours");
BENCHMARK(computeLibmpdec<multiplyAddLibmpdec>)->Name("decimal128, multiply and add/libmpdec");

}  // namespace
