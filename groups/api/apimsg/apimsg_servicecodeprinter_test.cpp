/*
 * Compares printed codes with the exact text, including the base that the stream is left in and
 * the cut after 1000 ranges.
 */
#include "apimsg_servicecodeprinter.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::apimsg;

namespace {

template <class Printer>
std::string text(const Printer& printer) {
    // Starts in hexadecimal and ends with 10, which would show as "a" if the printer left the
    // stream in hexadecimal.
    return (std::ostringstream() << std::hex << printer << 10).str();
}

TEST(ServiceCodePrinter, ShowsCodesInHexadecimalAndLeavesTheStreamInDecimal) {
    EXPECT_EQ(text(ServiceCodePrinter{90}), "RESOLUTION(0X5A 90)10");
    EXPECT_EQ(text(ServiceCodePrinter{-1}), "UNKNOWN(0XFFFFFFFF -1)10");
    EXPECT_EQ(text(CodeListPrinter{{1, 47}}), "0X1 0X2F 10");
    EXPECT_EQ(text(CodeRangeListPrinter{{{1, 47}, {59, 59}}}), "0X1-0X2F 0X3B 10");
}

TEST(CodeRangeListPrinter, LeavesOutWhatIsTooMuchForALogLine) {
    std::vector<std::pair<int, int>> ranges(1000, {1, 1});
    // Each range gives the 4 characters "0X1 ", and the 10 at the end adds 2.
    EXPECT_EQ(text(CodeRangeListPrinter{ranges}).size(), 1000 * 4 + 2);
    ranges.push_back({2, 2});
    EXPECT_TRUE(text(CodeRangeListPrinter{ranges}).ends_with("0X1  WARNING: skipped 1 ranges because of brivity.10"));
}

}  // namespace
