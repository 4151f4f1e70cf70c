#include "a_ossl_streamsocketfactory.h"

#include <gtest/gtest.h>

namespace Tarnwell::a_ossl {
namespace {

TEST(StreamSocketFactory, hasNoSocketsForProtocolsThatAreGone) {
    for (const int protocol : {0, 3}) {
        StreamSocketFactory factory(protocol);
        EXPECT_FALSE(factory.isValid());
        EXPECT_EQ(factory.allocate(), nullptr);
    }
    EXPECT_NE(StreamSocketFactory(2).allocate(), nullptr);
}

}  // namespace
}  // namespace Tarnwell::a_ossl
