/*
 * Checks the stream buffer over chains whose buffers hold ten bytes, so that a few characters are
 * enough to cross from one into the next. The first tests compare the length of the chain, which
 * lags behind what was written, with what a read, a reset or the destruction makes of it. The last
 * ones move the two positions.
 */
#include "qimsb_pooledbufferchainstreambuf.h"

#include <gtest/gtest.h>

#include <string>

namespace Tarnwell::qimsb {
namespace {

constexpr auto beg = std::ios::beg;
constexpr auto cur = std::ios::cur;
constexpr auto end = std::ios::end;
constexpr auto in = std::ios::in;
constexpr auto out = std::ios::out;

class PooledBufferChainStreamBufTest : public testing::Test {
protected:
    // Comes before the chain, so that it is destroyed after it: the chain goes back to its factory
    // with the last reference.
    qimma::PooledBufferChainFactory d_factory{10};
    std::shared_ptr<qimma::PooledBufferChain> d_chain = qimma::PooledBufferChainUtil::makeSharedChain(&d_factory);
};

TEST_F(PooledBufferChainStreamBufTest, readsWhatItWrote) {
    PooledBufferChainStreamBuf buffer(d_chain);
    EXPECT_EQ(buffer.sgetc(), EOF);
    EXPECT_EQ(buffer.sputn("0123456789abcde", 15), 15);
    // Ten bytes fill the first buffer and the eleventh goes through overflow(), which counts it;
    // the other four wait in the put area for the read below.
    EXPECT_EQ(d_chain->length(), 11);
    char bytes[30] = {};
    EXPECT_EQ(buffer.sgetn(bytes, 30), 15);
    EXPECT_STREQ(bytes, "0123456789abcde");
    EXPECT_EQ(d_chain->length(), 15);

    buffer.sputn("fghij", 5);
    EXPECT_EQ(buffer.sbumpc(), 'f');
    EXPECT_EQ(buffer.in_avail(), 4);
}

TEST_F(PooledBufferChainStreamBufTest, appendsBehindFullBuffersUntilItsEnd) {
    d_chain->append("0123456789", 10);
    {
        PooledBufferChainStreamBuf buffer(d_chain.get());
        buffer.sputc('a');
        EXPECT_EQ(d_chain->length(), 11);
        buffer.sputc('b');
    }
    EXPECT_EQ(d_chain->length(), 12);
    EXPECT_EQ(*d_chain->address(11), 'b');
}

TEST_F(PooledBufferChainStreamBufTest, movesToAnotherChain) {
    PooledBufferChainStreamBufFactory factory(&d_factory);
    const std::unique_ptr<PooledBufferChainStreamBuf> buffer = factory.allocate();
    const auto first = buffer->chain();
    buffer->sputn("ab", 2);
    EXPECT_EQ(buffer->sbumpc(), 'a');
    buffer->reset();
    EXPECT_EQ(buffer->sbumpc(), 'a');
    buffer->sputn("cd", 2);

    d_chain->append("x", 1);
    buffer->reset(d_chain.get());
    // The reset has synced the pending "cd". The reference in first keeps the old chain alive to
    // be looked at.
    EXPECT_EQ(first->length(), 4);
    EXPECT_EQ(buffer->sbumpc(), 'x');
    buffer->sputn("y", 1);
    EXPECT_EQ(buffer->sbumpc(), 'y');
}

TEST_F(PooledBufferChainStreamBufTest, seeksOnEitherSideOrBoth) {
    PooledBufferChainStreamBuf buffer(d_chain);
    buffer.sputn("0123456789abcdefghij", 20);
    struct {
        int offset;
        std::ios::seekdir direction;
        std::ios::openmode which;
        int expected;
    } cases[] = {
        {20, beg, in, 20}, {21, beg, in, -1},      {-1, beg, in, -1}, {0, cur, in, 20},
        {0, cur, out, 20}, {0, cur, in | out, -1}, {0, beg, {}, -1},  {-8, end, in | out, 12},
    };
    // The cases build on one another: the fourth finds the get position where the first left it,
    // as the failed seeks between them don't move it.
    for (const auto& c : cases) EXPECT_EQ(buffer.pubseekoff(c.offset, c.direction, c.which), c.expected);
    EXPECT_EQ(buffer.sgetc(), 'c');
    // Both positions are 12, so this replaces the 'c' that was next to be read.
    buffer.sputc('X');
    EXPECT_EQ(buffer.sgetc(), 'X');
    EXPECT_EQ(buffer.pubseekoff(0, cur, out), 13);
}

TEST_F(PooledBufferChainStreamBufTest, stepsBackOverABorder) {
    d_chain->append("0123456789abcde", 15);
    PooledBufferChainStreamBuf buffer(d_chain);
    EXPECT_EQ(buffer.sungetc(), EOF);
    buffer.pubseekpos(10, in);
    // Steps from 10, the start of the second buffer, back to 9 and overwrites the '9' there.
    EXPECT_EQ(buffer.sputbackc('X'), 'X');
    EXPECT_EQ(buffer.sgetc(), 'X');
    EXPECT_EQ(buffer.sungetc(), '8');
}

}  // namespace
}  // namespace Tarnwell::qimsb
