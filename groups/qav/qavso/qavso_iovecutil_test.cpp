#include "qavso_iovecutil.h"

#include <gtest/gtest.h>

#include <string>

#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::qavso {
namespace {

TEST(IoVecUtil, findsBytesByTheirOffset) {
    const ConstBuffer buffers[] = {{"abc", 3}, {"", 0}, {"de", 2}};
    EXPECT_EQ(IoVecUtil::length(buffers, 3), 5U);
    const struct {
        size_t byteOffset;
        int index;
        size_t offset;
    } cases[] = {{0, 0, 0}, {2, 0, 2}, {3, 2, 0}, {4, 2, 1}, {5, 3, 99}, {6, 3, 99}};
    for (const auto& c : cases) {
        int index = -1;
        size_t offset = 99;
        IoVecUtil::pivot(&index, &offset, buffers, 3, c.byteOffset);
        EXPECT_EQ(index, c.index) << c.byteOffset;
        EXPECT_EQ(offset, c.offset) << c.byteOffset;
    }
}

TEST(IoVecUtil, copiesWhatBothSidesHave) {
    const ConstBuffer source[] = {{"abc", 3}, {nullptr, 0}, {"def", 3}};
    char text[8] = "-------";
    EXPECT_EQ(IoVecUtil::gather(text, 4, source, 3), 4U);
    EXPECT_STREQ(text, "abcd---");
    EXPECT_EQ(IoVecUtil::gather(text, 7, source, 3), 6U);
    EXPECT_STREQ(text, "abcdef-");

    char first[3] = "--", second[4] = "---";
    const MutableBuffer destination[] = {{first, 2}, {second, 3}};
    EXPECT_EQ(IoVecUtil::scatter(destination, 2, "xyz", 3), 3U);
    EXPECT_EQ(std::string(first) + second, "xyz--");
    EXPECT_EQ(IoVecUtil::scatter(destination, 2, "123456", 6), 5U);
    EXPECT_EQ(std::string(first) + second, "12345");
}

TEST(IoVecUtil, goesToBlobsAndBack) {
    const ConstBuffer source[] = {{"abc", 3}, {"", 0}, {"defgh", 5}};
    qenbb::PooledBlobBufferFactory factory(4);
    qenbb::Blob blob = IoVecUtil::blob(source, 3, 1, &factory);
    IoVecUtil::appendToBlob(&blob, source, 3, 6);
    blob.insertBuffer(1, qenbb::BlobBuffer());

    ConstBuffer buffers[4];
    char text[16] = {};
    ASSERT_EQ(IoVecUtil::loadFromBlob(buffers, blob), 3);  // none for the empty one
    IoVecUtil::gather(text, sizeof text, buffers, 3);
    EXPECT_STREQ(text, "bcdefghgh");
    EXPECT_EQ(IoVecUtil::loadFromBlob({buffers, 2}, blob), 2);
    EXPECT_EQ(IoVecUtil::loadFromBlob(buffers, qenbb::Blob()), 0);
}

}  // namespace
}  // namespace Tarnwell::qavso
