/*
 * Compares what a WriteQueue gives back with what was appended, first on hand-made messages for
 * the joining and sharing of buffers, then with random ones against a plain string.
 */
#include "qavmt_writequeue.h"

#include <gtest/gtest.h>

#include <random>

#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::qavmt {
namespace {

qenbb::Blob inSmallBuffers(const std::string& text) {
    static qenbb::PooledBlobBufferFactory factory(100);
    const qavso::ConstBuffer buffer(text.data(), text.size());
    return qavso::IoVecUtil::blob(&buffer, 1, 0, &factory);
}

TEST(WriteQueue, joinsShortMessagesAndSharesLongOnes) {
    // One byte over the limit for copying, in buffers of 100 bytes.
    const qenbb::Blob longest = inSmallBuffers(std::string(WriteQueue::MAX_COPIED_LENGTH + 1, 'x'));
    WriteQueue queue;
    for (const char* text : {"one", "", "two"}) queue.append(inSmallBuffers(text));
    queue.append(longest);
    qavso::ConstBuffer buffers[2];
    ASSERT_EQ(queue.gather(buffers), 2);
    EXPECT_EQ(std::string_view(static_cast<const char*>(buffers[0].data), buffers[0].length), "onetwo");
    EXPECT_EQ(buffers[1].data, longest.buffer(0).data());
    // Sends the six joined bytes and the whole first buffer of the long payload: the queue must
    // let go of that one, leaving the blob's own reference, and still share the second.
    queue.consume(6 + 100);
    EXPECT_EQ(longest.buffer(0).buffer().use_count(), 1);
    EXPECT_EQ(longest.buffer(1).buffer().use_count(), 2);
}

TEST(WriteQueue, givesBackWhatItGotInPiecesOfEverySize) {
    std::minstd_rand random;
    WriteQueue queue;
    std::string expected;
    for (int step = 0; step < 5000 || !expected.empty(); ++step) {
        // Phases of 500 steps change between mostly appending and mostly sending, so the queue
        // grows long and shrinks again.
        if (step < 5000 && random() % 100 < (step / 500 % 2 ? 20 : 80)) {
            std::string text(random() % 1300, '\0');
            for (char& byte : text) byte = static_cast<char>(random());
            // A header of 40'000 bytes spans several of the queue's 16 KB copy buffers.
            const std::string header(step % 400 == 0 ? 40'000 : random() % 30, 'h'), trailer(random() % 4, 't');
            expected += header + text + trailer;
            queue.append({header, inSmallBuffers(text), trailer});
            continue;
        }
        qavso::ConstBuffer buffers[8];
        char sent[3000];
        const size_t length = qavso::IoVecUtil::gather(sent, random() % sizeof sent, buffers, queue.gather(buffers));
        ASSERT_TRUE(expected.starts_with(std::string_view(sent, length)));
        expected.erase(0, length);
        queue.consume(static_cast<int>(length));
        ASSERT_EQ(queue.isEmpty(), expected.empty());
    }
}

}  // namespace
}  // namespace Tarnwell::qavmt
