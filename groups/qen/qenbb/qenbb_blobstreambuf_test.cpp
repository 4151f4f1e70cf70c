/*
 * Tests both stream buffers on a blob with ten-byte buffers, so that short texts already force the
 * areas to move. Writing and reading are first checked step by step, with the positions that seeks
 * return and the ones they refuse. A random run then compares many seeks, writes and reads with a
 * plain string.
 */
#include "qenbb_blobstreambuf.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::qenbb {
namespace {

constexpr auto beg = std::ios::beg;
constexpr auto cur = std::ios::cur;
constexpr auto end = std::ios::end;
constexpr auto in = std::ios::in;
constexpr auto out = std::ios::out;

class BlobStreamBufTest : public testing::Test {
protected:
    std::string text() const { return BlobUtil::bytesOf(d_blob); }

    // Declared before the blob, and so destroyed after it.
    PooledBlobBufferFactory d_factory{10};
    Blob d_blob{&d_factory};
};

TEST_F(BlobStreamBufTest, writesBufferByBuffer) {
    {
        OutBlobStreamBuf output(&d_blob);
        EXPECT_EQ(output.sputn("0123456789012345678901234", 25), 25);
        // The third buffer was taken for byte 20, which set the length to 21. The four bytes after
        // it count only from the sync on.
        EXPECT_EQ(d_blob.length(), 21);
        output.pubsync();
        EXPECT_EQ(d_blob.length(), 25);
        output.sputn("56", 2);
    }
    EXPECT_EQ(text(), "012345678901234567890123456");
    EXPECT_EQ(d_blob.totalSize(), 30);

    OutBlobStreamBuf output(&d_blob);
    // The data end at 27, so 28 is refused, while 18 back from the end is 9.
    EXPECT_EQ(output.pubseekpos(28, out), -1);
    EXPECT_EQ(output.pubseekoff(-18, end, out), 9);
    output.sputn("ABC", 3);
    EXPECT_EQ(output.pubseekoff(0, cur, out), 12);
    EXPECT_EQ(output.pubseekoff(0, cur, in), -1);
    EXPECT_EQ(output.pubseekoff(0, end, out), 27);
    output.sputn("end.", 4);
    output.pubsync();
    EXPECT_EQ(text(), "012345678ABC234567890123456end.");
}

TEST_F(BlobStreamBufTest, readsTheDataAndNothingBehindThem) {
    InBlobStreamBuf empty(&d_blob);
    EXPECT_EQ(empty.in_avail(), 0);
    EXPECT_EQ(empty.sgetc(), EOF);

    BlobUtil::append(&d_blob, "0123456789abcde", 0, 15);
    // An empty buffer between the two with data must not look like the end of the data.
    d_blob.insertBuffer(1, {});
    EXPECT_EQ(empty.sgetc(), '0');  // sees what was added

    InBlobStreamBuf input(&d_blob);
    char bytes[30] = {};
    EXPECT_EQ(input.sgetn(bytes, 30), 15);
    EXPECT_STREQ(bytes, "0123456789abcde");
    EXPECT_EQ(input.sgetc(), EOF);

    EXPECT_EQ(input.pubseekpos(15, in), 15);
    EXPECT_EQ(input.pubseekpos(16, in), -1);
    EXPECT_EQ(input.pubseekpos(-1, in), -1);
    EXPECT_EQ(input.pubseekoff(0, beg, in | out), -1);
    // The refused seeks above left the position at 15.
    EXPECT_EQ(input.pubseekoff(0, cur, in), 15);
    EXPECT_EQ(input.pubseekoff(-5, end, in), 10);
    EXPECT_EQ(input.sgetc(), 'a');
}

TEST_F(BlobStreamBufTest, stepsBackWithoutWriting) {
    BlobUtil::append(&d_blob, "0123456789abcde", 0, 15);
    InBlobStreamBuf input(&d_blob);
    EXPECT_EQ(input.sungetc(), EOF);
    // Position 10 starts the second buffer, so stepping back has to return to the first. There '9'
    // is found, which is why 'x' is refused and the position stays.
    input.pubseekpos(10, in);
    EXPECT_EQ(input.sputbackc('x'), EOF);
    EXPECT_EQ(input.sgetc(), 'a');
    EXPECT_EQ(input.sputbackc('9'), '9');
    EXPECT_NE(input.sungetc(), EOF);
    EXPECT_EQ(input.sgetc(), '8');
    EXPECT_EQ(text(), "0123456789abcde");
}

TEST_F(BlobStreamBufTest, agreesWithAStringAfterManySeeks) {
    std::mt19937 random(1);
    std::string expected;
    OutBlobStreamBuf output(&d_blob);
    for (int i = 0; i < 500; ++i) {
        // May be the very end, where a piece is appended; one that starts earlier overwrites and
        // lengthens the text only by what sticks out, as replace() does.
        const size_t position = random() % (expected.size() + 1);
        const std::string piece(random() % 35, static_cast<char>('a' + i % 26));
        EXPECT_EQ(output.pubseekpos(position, out), position);
        output.sputn(piece.data(), piece.size());
        expected.replace(position, piece.size(), piece);
    }
    output.pubsync();
    EXPECT_EQ(text(), expected);

    InBlobStreamBuf input(&d_blob);
    for (int i = 0; i < 500; ++i) {
        const size_t position = random() % expected.size();
        EXPECT_EQ(input.pubseekpos(position, in), position);
        std::string piece(random() % 35, '\0');
        // Near the end fewer bytes arrive than were asked for, so the piece shrinks to those read.
        piece.resize(input.sgetn(piece.data(), piece.size()));
        EXPECT_EQ(piece, expected.substr(position, piece.size()));
    }
}

}  // namespace
}  // namespace Tarnwell::qenbb
