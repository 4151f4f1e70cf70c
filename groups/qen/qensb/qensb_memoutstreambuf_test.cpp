/*
 * Exercises the memory stream buffers through the public functions of std::streambuf and
 * std::ostream, which lead to their protected overrides. The growing buffer is tested for its
 * capacities and its limit, then it shares one series of seeks with the fixed one, as both inherit
 * the same seeking. The rest covers reading, full and exhausted ranges, and a null range with a
 * length.
 */
#include "qensb_memoutstreambuf.h"

#include <gtest/gtest.h>

#include <climits>
#include <ostream>
#include <string>

#include "qors_review.h"

namespace Tarnwell::qensb {
namespace {

constexpr auto beg = std::ios::beg;
constexpr auto cur = std::ios::cur;
constexpr auto end = std::ios::end;
constexpr auto in = std::ios::in;
constexpr auto out = std::ios::out;

TEST(MemOutStreamBuf, growsAndKeepsWhatWasWritten) {
    MemOutStreamBuf buffer;
    EXPECT_EQ(buffer.capacity(), 0);
    std::string expected;
    // The first character gets 256 bytes and the 257th doubles them. The values include 0xFF,
    // which must not pass for eof.
    for (int i = 0; i < 257; ++i) {
        buffer.sputc(static_cast<char>(i));
        expected += static_cast<char>(i);
    }
    EXPECT_EQ(buffer.capacity(), 512);
    const std::string text(3000, 'x');
    buffer.sputn(text.data(), 3000);
    // Ignored, since the buffer uses its own memory only.
    buffer.pubsetbuf(nullptr, 0);
    EXPECT_EQ(buffer.view(), expected + text);

    buffer.release();
    EXPECT_EQ(buffer.capacity(), 0);
    buffer.sputc('a');
    EXPECT_EQ(buffer.view(), "a");
}

TEST(MemOutStreamBuf, refusesMoreThanAnIntCounts) {
    MemOutStreamBuf buffer;
    std::ostream stream(&buffer);
    stream << "abc";
    // With "abc" this makes INT_MAX + 1 characters. makeRoom throws before the source is read, so
    // the empty string is enough, and the stream turns the exception into badbit.
    stream.write("", std::streamsize{INT_MAX} - 2);
    EXPECT_TRUE(stream.bad());
    EXPECT_EQ(buffer.view(), "abc");
}

TEST(MemoryStreamBufs, seekWithinTheirText) {
    MemOutStreamBuf growing;
    char range[16] = {};
    FixedMemOutStreamBuf fixed(range, sizeof range);
    for (FixedMemOutStreamBuf* buffer : {static_cast<FixedMemOutStreamBuf*>(&growing), &fixed}) {
        buffer->sputn("0123456789", 10);
        EXPECT_EQ(buffer->pubseekoff(0, end, out), 10);
        EXPECT_EQ(buffer->pubseekpos(11, out), -1);
        EXPECT_EQ(buffer->pubseekoff(-11, cur, out), -1);
        // The smallest offset there is: seekTarget compares it without negating it, which would
        // overflow.
        EXPECT_EQ(buffer->pubseekoff(LLONG_MIN, end, out), -1);
        EXPECT_EQ(buffer->pubseekpos(3, in), -1);
        // A direction that is none of the three is refused, though -1 would fit from the end.
        EXPECT_EQ(buffer->pubseekoff(-1, std::ios::seekdir(3), out), -1);
        EXPECT_EQ(buffer->view(), "0123456789");
        // It is enough that out is among the modes.
        EXPECT_EQ(buffer->pubseekpos(4, in | out), 4);
        EXPECT_EQ(buffer->view(), "0123");
    }

    FixedMemInStreamBuf input("01234", 5);
    EXPECT_EQ(input.in_avail(), 5);
    EXPECT_EQ(input.pubseekoff(5, beg, in), 5);
    // At the end in_avail asks showmanyc, which says that no more will come.
    EXPECT_EQ(input.in_avail(), -1);
    EXPECT_EQ(input.pubseekoff(6, beg, in), -1);
    EXPECT_EQ(input.pubseekoff(0, beg, out), -1);
    EXPECT_EQ(input.pubseekoff(-2, cur, in), 3);
    EXPECT_EQ(input.sbumpc(), '3');
}

TEST(FixedMemStreamBufs, endWithTheirRange) {
    char range[4];
    FixedMemOutStreamBuf output(range, 4);
    EXPECT_EQ(output.sputn("abcdef", 6), 4);
    EXPECT_EQ(output.sputc('g'), EOF);
    EXPECT_EQ(output.view(), "abcd");

    FixedMemInStreamBuf input(range, 4);
    // Zeroed, so that the four characters read end with a NUL for the comparison.
    char bytes[6] = {};
    EXPECT_EQ(input.sgetn(bytes, 6), 4);
    EXPECT_STREQ(bytes, "abcd");
    EXPECT_EQ(input.sgetc(), EOF);
}

TEST(FixedMemStreamBufs, takeALengthWithoutARangeForNothing) {
    // Static, so that the handler can count without a capture, and reset below in case the test is
    // run repeatedly.
    static int numReviews;
    numReviews = 0;
    const qors::ReviewHandlerGuard guard([](const qors::ReviewViolation&) { ++numReviews; });
    FixedMemInStreamBuf input(nullptr, 5);
    EXPECT_EQ(input.sgetc(), EOF);
    EXPECT_EQ(numReviews, 1);
}

}  // namespace
}  // namespace Tarnwell::qensb
