/*
 * Checks the encoder and the decoder against fixed pairs of bytes and text, then the places of the
 * line breaks, then a table of well-formed and malformed texts.
 */
#include "qende_base64.h"

#include <gtest/gtest.h>

#include <vector>

namespace Tarnwell::qende {
namespace {

TEST(Base64, writesAndReadsEveryLength) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"\xff\xfe", "//4="},
        {"foob", "Zm9vYg=="},
        {std::string(3, '\0'), "AAAA"},
    };
    // Both objects serve all cases, so bits that endConvert() left behind would spoil the next
    // case.
    Base64Encoder encoder;
    Base64Decoder decoder;
    for (const auto& [bytes, expected] : cases) {
        std::string text;
        for (const char byte : bytes) encoder.convert(&text, {&byte, 1});
        encoder.endConvert(&text);
        EXPECT_EQ(text, expected);

        std::vector<char> decoded;
        EXPECT_EQ(decoder.convert(&decoded, text), 0);
        EXPECT_EQ(decoder.endConvert(), 0);
        EXPECT_EQ(std::string(decoded.begin(), decoded.end()), bytes);
    }
}

TEST(Base64, breaksLinesBetweenCharactersOnly) {
    Base64Encoder encoder(76);
    // 57 bytes fill a line of 76 exactly and get no break; 58 make 80 characters and one break, 82
    // in all; 124 make 168 characters and two breaks, 172.
    for (const auto& [numBytes, expectedSize] : {std::pair(57, 76), {58, 82}, {124, 172}}) {
        std::string text;
        encoder.convert(&text, std::string(numBytes, 'x'));
        encoder.endConvert(&text);
        EXPECT_EQ(text.size(), expectedSize);
        EXPECT_EQ(text.find("\r\n"), numBytes > 57 ? 76 : std::string::npos);
    }
}

TEST(Base64, readsStrictly) {
    const std::pair<const char*, const char*> cases[] = {
        // null: refused
        {" QUJD\n", "ABC"}, {"Q Q =\t= ", "A"}, {"QQ", nullptr},   {"QQ=", nullptr},
        {"QR==", nullptr},  {"QUJ=", nullptr},  {"Q===", nullptr}, {"QQ==x", nullptr},
        {"QQ===", nullptr}, {"=", nullptr},     {"QU-D", nullptr}, {"QUI=", "AB"},
        {"QUJDQ", nullptr}, {"QUJD=", nullptr}, {"QQ=Q", nullptr}, {"QUJD\xff", nullptr},
    };
    for (const auto& [text, expected] : cases) {
        Base64Decoder decoder;
        std::string bytes;
        const int converted = decoder.convert(&bytes, text);
        // White space yields 0 unless the decoder has failed, so this repeats the first result in
        // both cases.
        EXPECT_EQ(decoder.convert(&bytes, " "), converted) << "an error stays";
        // "QQ" converts without an error and is refused only here, as 4 bits remain and no padding
        // came.
        const bool isRead = decoder.endConvert() == 0 && converted == 0;
        EXPECT_EQ(isRead ? bytes : "refused", expected ? expected : "refused") << text;
    }
}

}  // namespace
}  // namespace Tarnwell::qende
