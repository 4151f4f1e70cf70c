/*
 * Tests blobs built from ten-byte buffers, so that even short texts cross buffer borders. Most
 * tests make a blob with the fixture, change it and compare two things: the four numbers that
 * stateOf() recounts from the buffers, and the bytes that textOf() reads. A table pins the numbers
 * after single changes, and a long random run holds the bytes against a string. The remaining
 * tests look at sharing between copies and threads, at moves, ranges, dumps and refused arguments.
 */
#include "qenbb_blob.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <sstream>
#include <thread>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {
namespace {

using State = std::array<int, 4>;  // length, total size, index of the last buffer with data, bytes before that one

// What the blob says of itself, once that agrees with its buffers.
State stateOf(const Blob& blob) {
    // Both sums are taken anew from the buffers, so a count that the blob failed to update shows
    // up as a difference. Without data numDataBuffers() is 0, and the index is raised from -1 to
    // the 0 that the blob keeps in that case.
    int total = 0;
    int before = 0;
    const int dataIndex = std::max(blob.numDataBuffers() - 1, 0);
    for (int i = 0; i < blob.numBuffers(); ++i) {
        total += blob.buffer(i).size();
        if (i < dataIndex) before += blob.buffer(i).size();
    }
    EXPECT_EQ(total, blob.totalSize());
    // The right side is the blob's own count of the bytes before its last buffer with data: 15
    // bytes in buffers of ten give 15 - 5 = 10.
    EXPECT_EQ(before, blob.length() - blob.lastDataBufferLength());
    if (blob.length() > 0) {
        // The last data byte has to lie in this very buffer: 20 bytes end in buffer 1 with ten
        // bytes, not in buffer 2 with none.
        EXPECT_LT(0, blob.lastDataBufferLength());
        EXPECT_LE(blob.lastDataBufferLength(), blob.buffer(dataIndex).size());
    }
    return {blob.length(), total, dataIndex, before};
}

constexpr auto textOf = BlobUtil::bytesOf;

// Bypasses the fixture's factory, so that tests can mix in buffers of other sizes than ten.
BlobBuffer bufferOf(int size, char fill = 'x') {
    BlobBuffer buffer(size);
    std::fill_n(buffer.data(), size, fill);
    return buffer;
}

class BlobTest : public testing::Test {
protected:
    // A text of 15 bytes fills one buffer and half of a second, which gives the state {15, 20, 1,
    // 10} that several tests start from. The five bytes left over are capacity.
    Blob blobOf(const std::string& text) {
        Blob blob(&d_factory);
        BlobUtil::append(&blob, text.data(), 0, static_cast<int>(text.size()));
        return blob;
    }

    PooledBlobBufferFactory d_factory{10};
};

// Every case gets a new blob of the given length, applies its change and compares the whole state,
// so a case can't depend on the one before it.
TEST_F(BlobTest, keepsCountOfItsDataThroughEveryOperation) {
    struct {
        const char* what;
        int length;
        void (*change)(Blob* blob);
        // In "data behind data" 15 bytes lie as ten and five. The second buffer loses its unused
        // five bytes and the new five follow, so length and total are both 20, with 15 bytes
        // before buffer 2. In "erase within a buffer" bytes 3 to 6 go, which leaves two pieces of
        // three bytes: {6, 6, 1, 3}.
        State expected;
    } cases[] = {
        {"grow", 0, [](Blob* b) { b->setLength(25); }, {25, 30, 2, 20}},
        {"shrink to a border", 25, [](Blob* b) { b->setLength(20); }, {20, 30, 1, 10}},
        {"shrink by two buffers", 25, [](Blob* b) { b->setLength(10); }, {10, 30, 0, 0}},
        {"empty", 25, [](Blob* b) { b->setLength(0); }, {0, 30, 0, 0}},
        {"data behind data", 15, [](Blob* b) { b->appendDataBuffer(bufferOf(5)); }, {20, 20, 2, 15}},
        {"no data behind data", 15, [](Blob* b) { b->appendDataBuffer({}); }, {15, 15, 1, 10}},
        {"data before capacity", 25, [](Blob* b) { b->setLength(0), b->appendDataBuffer(bufferOf(5)); }, {5, 35, 0, 0}},
        {"data before data", 15, [](Blob* b) { b->prependDataBuffer(bufferOf(5)); }, {20, 25, 2, 15}},
        {"data before nothing", 0, [](Blob* b) { b->prependDataBuffer(bufferOf(5)); }, {5, 5, 0, 0}},
        {"insert within data", 15, [](Blob* b) { b->insertBuffer(1, bufferOf(5)); }, {20, 25, 2, 15}},
        {"insert as capacity", 15, [](Blob* b) { b->insertBuffer(2, bufferOf(5)); }, {15, 25, 1, 10}},
        {"remove the end", 25, [](Blob* b) { b->removeBuffer(2); }, {20, 20, 1, 10}},
        {"remove within data", 25, [](Blob* b) { b->removeBuffer(0); }, {15, 20, 1, 10}},
        {"remove several", 25, [](Blob* b) { b->removeBuffers(1, 2); }, {10, 10, 0, 0}},
        {"remove all but an empty buffer",
         5,
         [](Blob* b) { b->insertBuffer(0, {}), b->removeBuffer(1); },
         {0, 0, 0, 0}},
        {"remove capacity", 25, [](Blob* b) { b->setLength(5), b->removeUnusedBuffers(); }, {5, 10, 0, 0}},
        {"remove nothing but capacity", 25, [](Blob* b) { b->setLength(0), b->removeUnusedBuffers(); }, {0, 0, 0, 0}},
        {"trim", 25, [](Blob* b) { b->trimLastDataBuffer(); }, {25, 25, 2, 20}},
        {"trim a full buffer", 20, [](Blob* b) { b->trimLastDataBuffer(); }, {20, 20, 1, 10}},
        {"erase everything", 15, [](Blob* b) { BlobUtil::erase(b, 0, 15); }, {0, 5, 0, 0}},
        {"erase within a buffer", 10, [](Blob* b) { BlobUtil::erase(b, 3, 4); }, {6, 6, 1, 3}},
        {"remove all", 25, [](Blob* b) { b->removeAll(); }, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        // The cases share one check, so only this name tells which of them failed.
        SCOPED_TRACE(c.what);
        Blob blob(&d_factory);
        blob.setLength(c.length);
        c.change(&blob);
        EXPECT_EQ(stateOf(blob), c.expected);
    }
}

// Applies the same random change to a blob and to a string, and compares them after each step. The
// seed is fixed and the generator's sequence is set by the C++ standard, so a failing step number
// can be reproduced.
TEST_F(BlobTest, holdsTheSameBytesAsAString) {
    std::mt19937 random(1);
    const auto below = [&](int end) { return static_cast<int>(random() % end); };
    Blob blob(&d_factory);
    std::string text;
    for (int step = 0; step < 20'000; ++step) {
        // Up to 39 bytes cover several buffers. Once the text is longer than 300 bytes, the pieces
        // get shorter and it grows more slowly.
        const int size = below(text.size() > 300 ? 10 : 40);
        // The added 1 admits the position right behind the last byte and keeps the divisor in
        // below() from being zero for an empty text. The same holds for the rest, which can't
        // reach past the end.
        const int position = below(static_cast<int>(text.size()) + 1);
        const int rest = below(static_cast<int>(text.size()) - position + 1);
        const std::string piece(size, static_cast<char>('a' + step % 26));
        switch (below(7)) {
            case 0:
                BlobUtil::append(&blob, piece.data(), 0, size);
                text += piece;
                break;
            case 1:
                // The piece repeats one letter, so any range of the doubled piece equals the piece
                // itself. Starting at size / 2 makes the range begin inside a buffer: for size 15
                // it is bytes 7 to 21, which touch three buffers.
                BlobUtil::append(&blob, blobOf(piece + piece), size / 2, size);
                text += piece;
                break;
            case 2:
                BlobUtil::erase(&blob, position, rest);
                text.erase(position, rest);
                break;
            case 3:
                BlobUtil::insert(&blob, position, blobOf(piece), 0, size);
                text.insert(position, piece);
                break;
            case 4:
                // Copying overwrites bytes that exist and can't lengthen the blob, so a piece that
                // may not fit is skipped.
                if (size > rest) break;
                BlobUtil::copy(&blob, position, blobOf(piece), 0, size);
                text.replace(position, size, piece);
                break;
            case 5:
                // The space is written through one pointer and therefore has to be contiguous; at
                // most nine bytes are asked for, less than one buffer.
                std::fill_n(BlobUtil::appendSpace(&blob, size % 10, &d_factory), size % 10, 'S');
                text.append(size % 10, 'S');
                break;
            case 6: {
                Blob other = blobOf(piece);
                blob.appendDataBuffersFrom(&other);
                text += piece;
                EXPECT_EQ(stateOf(other)[0], 0);
                break;
            }
        }
        // Called for the checks inside it; the numbers themselves are of no use here.
        stateOf(blob);
        // Stops at the first difference, because the steps after it would build on bytes that
        // already disagree.
        ASSERT_EQ(textOf(blob), text) << "step " << step;
        if (text.size() > 1000) blob.removeAll(), text.clear();
    }
}

TEST_F(BlobTest, copiesShareBytesButNotTheFactory) {
    Blob blob = blobOf("0123456789abcde");
    const Blob copy = blob;
    EXPECT_EQ(copy, blob);
    // Written through one blob and read through the other, which shows that both hold the same
    // buffer.
    blob.buffer(0).data()[0] = 'X';
    EXPECT_EQ(textOf(copy), "X123456789abcde");

    PooledBlobBufferFactory own(7);
    Blob assigned(&own);
    assigned = blob;
    EXPECT_EQ(assigned.factory(), &own);

    // Turns failed assertions into exceptions that the test can expect.
    const qors::AssertHandlerGuard guard(qors::Assert::throwHandler);
    Blob stuck = blob;
    // Needs no factory: the copy shares the five bytes of room behind the 15. Byte 21 would need a
    // third buffer, and the refused call has to leave the blob as it was.
    stuck.setLength(20);
    EXPECT_THROW(stuck.setLength(21), qors::AssertTestException);
    EXPECT_EQ(stateOf(stuck), (State{20, 20, 1, 10}));
    EXPECT_EQ(stuck.numBuffers(), 2);
}

TEST_F(BlobTest, aBufferIsOneBlockThatGoesBackWithItsLastSlice) {
    struct : qorma::Allocator {
        void* allocate(size_t size) override { return ++numBlocks, operator new(size); }
        void deallocate(void* address) override { --numBlocks, operator delete(address); }
        int numBlocks = 0;
    } allocator;
    // The whole buffer is a temporary that is gone after this line, so the slice alone keeps the
    // block alive. The allocator is declared first and thus outlives both.
    BlobBuffer slice = BlobBuffer(100, &allocator).slice(90, 10);
    std::fill_n(slice.data(), 10, 'x');
    EXPECT_EQ(allocator.numBlocks, 1);
    slice.reset();
    EXPECT_EQ(allocator.numBlocks, 0);
}

// Four threads extend copies of one head at the same time, using one factory. The threads are
// joined when their vector is destroyed, which happens after the local head is gone; each thread
// therefore captures its own copy of it.
TEST_F(BlobTest, threadsShareBuffersAndTheirFactory) {
    std::vector<std::jthread> threads;
    const Blob head = blobOf("0123456789abcde");
    for (const char letter : {'w', 'x', 'y', 'z'}) {
        threads.emplace_back([this, head, letter] {
            for (int length = 0; length < 500; ++length) {
                const std::string tail(length, letter);
                Blob blob(head, &d_factory);
                // Cuts this blob's view of the second buffer from ten bytes to five, so the tail
                // goes to new buffers. Without it the four threads would write their letters into
                // the same five bytes.
                blob.trimLastDataBuffer();  // the room behind the data is everybody's
                BlobUtil::append(&blob, tail.data(), 0, length);
                ASSERT_EQ(textOf(blob), "0123456789abcde" + tail);
            }
        });
    }
}

TEST_F(BlobTest, movesAndExchangesItsBuffers) {
    Blob blob = blobOf("0123456789abcde");
    Blob moved = std::move(blob);
    EXPECT_EQ(stateOf(blob), (State{0, 0, 0, 0}));
    EXPECT_EQ(blob.factory(), &d_factory);
    EXPECT_EQ(textOf(moved), "0123456789abcde");

    // Growing and shrinking again leaves a third buffer as pure capacity. Taking the data moves
    // the two buffers that hold some, 20 bytes in total, and leaves the third with its ten behind.
    moved.setLength(25);
    moved.setLength(15);
    blob.takeDataBuffers(&moved);
    EXPECT_EQ(stateOf(blob), (State{15, 20, 1, 10}));
    EXPECT_EQ(stateOf(moved), (State{0, 10, 0, 0}));
    blob.swap(moved);
    EXPECT_EQ(textOf(moved), "0123456789abcde");

    BlobBuffer other = bufferOf(10, '-');
    moved.swapBufferStorage(0, &other);
    EXPECT_EQ(textOf(moved), "----------abcde");
    EXPECT_EQ(std::string(other.data(), 10), "0123456789");
}

TEST_F(BlobTest, rangesAreAppendedWithoutCopying) {
    const Blob source = blobOf("0123456789abcdefghij");
    Blob blob(&d_factory);
    // Leaves one buffer without data, so the append below meets a blob that has capacity but is
    // empty. The total of 10 shows that only the two slices of five remain.
    blob.setLength(4);
    blob.setLength(0);
    BlobUtil::append(&blob, source, 5, 10);
    EXPECT_EQ(stateOf(blob), (State{10, 10, 1, 5}));
    EXPECT_EQ(blob.buffer(0).data(), source.buffer(0).data() + 5);
    // Source and target are the same blob here, so the range has to be read correctly while the
    // buffer list grows.
    BlobUtil::append(&blob, blob, 2, 5);
    EXPECT_EQ(textOf(blob), "56789abcde789ab");
}

TEST_F(BlobTest, findsBytesInPlaceOrCopiesThem) {
    const Blob blob = blobOf("0123456789abcde");
    EXPECT_EQ(BlobUtil::findBufferIndexAndOffset(blob, 9), std::pair(0, 9));
    EXPECT_EQ(BlobUtil::findBufferIndexAndOffset(blob, 10), std::pair(1, 0));

    char copy[4] = {};
    // Four bytes from position 2 lie in one buffer and are returned in place. From position 1 they
    // do too, but miss the requested alignment of 2; from position 8 they cross the border at 10.
    // Both of these are copied.
    EXPECT_EQ(BlobUtil::contiguousRangeOrCopy(copy, blob, 2, 4, 1), blob.buffer(0).data() + 2);
    EXPECT_EQ(BlobUtil::contiguousRangeOrCopy(copy, blob, 1, 4, 2), copy);
    EXPECT_EQ(std::string(copy, 4), "1234");
    EXPECT_EQ(BlobUtil::contiguousRangeOrCopy(copy, blob, 8, 4, 1), copy);
    EXPECT_EQ(std::string(copy, 4), "89ab");
}

TEST_F(BlobTest, comparesBytesAcrossBuffers) {
    Blob shifted = blobOf("--0123456789abcde");
    // Leaves buffers of eight and seven bytes, against ten and five in the blob compared with, so
    // the borders fall at different places.
    BlobUtil::erase(&shifted, 0, 2);
    EXPECT_EQ(BlobUtil::compare(shifted, blobOf("0123456789abcde")), 0);
    EXPECT_GT(BlobUtil::compare(shifted, blobOf("0123456789abcd")), 0);
    // Bytes have to compare as unsigned: as a signed char, 0xff would be -1 and sort before 'd'.
    EXPECT_LT(BlobUtil::compare(shifted, blobOf("0123456789abc\xff")), 0);
}

TEST_F(BlobTest, dumpsItsDataAsOneRange) {
    const Blob blob = blobOf("0123456789abcdefXY");
    std::ostringstream dump;
    BlobUtil::hexDump(dump, blob, 0, 16);
    // Position 18 is the end of the data, so this call adds nothing to the dump.
    BlobUtil::hexDump(dump, blob, 18, 1);
    EXPECT_EQ(dump.str(), "     0:   30313233 34353637 38396162 63646566     |0123456789abcdef|\n");

    std::ostringstream stream;
    BlobUtil::writeBytes(stream, blob) << blob.buffer(0).slice(8, 2);
    EXPECT_EQ(stream.str(), "0123456789abcdefXY     0:   3839                                    |89              |\n");
}

// Ranges are measured against the 15 data bytes, not the total of 20. The calls with INT_MAX would
// overflow a plain sum of position and length, or of sizes. The final checks show that each
// refusal came before any change.
TEST_F(BlobTest, refusesRangesOutsideTheBlob) {
    const qors::AssertHandlerGuard guard(qors::Assert::throwHandler);
    Blob blob = blobOf("0123456789abcde");
    char bytes[8] = {};
    const auto refuses = [](auto operation) { EXPECT_THROW(operation(), qors::AssertTestException); };
    refuses([&] { BlobUtil::findBufferIndexAndOffset(blob, 20); });
    refuses([&] { BlobUtil::copy(bytes, blob, 12, 4); });
    refuses([&] { BlobUtil::copy(bytes, blob, -1, 4); });
    refuses([&] { BlobUtil::copy(&blob, 17, bytes, 4); });
    refuses([&] { BlobUtil::append(&blob, Blob(blob), INT_MAX, 4); });
    refuses([&] { BlobUtil::append(&blob, bytes, 0, INT_MAX); });
    refuses([&] { BlobUtil::copy(&blob, 6, blobOf("ABCDEFGHIJKLMNO"), 0, 15); });
    refuses([&] { blob.setLength(INT_MIN); });
    refuses([&] { blob.appendBuffer({nullptr, INT_MAX}); });
    refuses([&] { blob.insertBuffer(0, {nullptr, INT_MAX}); });
    refuses([&] { BlobUtil::erase(&blob, 14, 2); });
    refuses([&] { PooledBlobBufferFactory(0); });
    EXPECT_EQ(stateOf(blob), (State{15, 20, 1, 10}));
    EXPECT_EQ(textOf(blob), "0123456789abcde");
}

}  // namespace
}  // namespace Tarnwell::qenbb
