/*
 * Compares digests in hexadecimal with known ones for texts around the block and padding limits,
 * each fed in pieces of several sizes, and checks that reading a digest leaves the object usable.
 */
#include "qende_md5.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <string>

namespace Tarnwell::qende {
namespace {

std::string digestOf(const Md5& digest) {
    std::ostringstream stream;
    digest.print(stream);
    return stream.str();
}

TEST(Md5, agreesWithOthersHoweverTheBytesArrive) {
    const std::pair<std::string, std::string> cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {std::string(55, 'x'), "04364420e25c512fd958a70738aa8f72"},
        {std::string(56, 'x'), "668a72d5ba17f08e62dabcafad6db14b"},
        {std::string(63, 'x'), "7dc2ca208106a2f703567bdff99d8981"},
        {std::string(64, 'x'), "c1bb4f81d892b2d57947682aeb252456"},
        {std::string(200, 'x'), "30a83621ce5422fbdfdd539777458c78"},
    };
    for (const auto& [text, expected] : cases) {
        // 63 makes pieces straddle the blocks of 64, and 1000 hands over each text whole.
        for (const size_t pieceSize : {1, 63, 64, 1000}) {
            Md5 digest;
            for (size_t i = 0; i < text.size(); i += pieceSize) {
                digest.update(&text[i], static_cast<int>(std::min(pieceSize, text.size() - i)));
            }
            EXPECT_EQ(digestOf(digest), expected) << text.size() << " bytes in pieces of " << pieceSize;
            // After 200 single bytes d_block still holds 'x' past its 8 valid bytes, where the
            // object filled at once has zeros; the two must be equal all the same.
            EXPECT_EQ(digest, Md5(text.data(), static_cast<int>(text.size())));
        }
    }
}

TEST(Md5, startsAfreshAfterTheDigest) {
    Md5 digest("ab", 2);
    Md5::Digest ignored;
    digest.loadDigest(&ignored);
    digest.update("c", 1);
    // The digest of "abc": loadDigest() didn't disturb the "ab" taken in before.
    EXPECT_EQ(digestOf(digest), "900150983cd24fb0d6963f7d28e17f72");
    digest.loadDigestAndReset(&ignored);
    EXPECT_EQ(digest, Md5());
}

}  // namespace
}  // namespace Tarnwell::qende
