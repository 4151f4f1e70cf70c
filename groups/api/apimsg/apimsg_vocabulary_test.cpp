#include "apimsg_vocabulary.h"

#include <gtest/gtest.h>

namespace Tarnwell::apimsg {
namespace {

TEST(Vocabularies, nameWhatTheyKnow) {
    EXPECT_STREQ("ERRORCOMM", MessageType::toString(956));
    EXPECT_STREQ("MAX_MESSAGE_TYPE", MessageType::toString(1999));
    EXPECT_STREQ("e_BER", Encoding::toString(2));
    EXPECT_STREQ("e_LZ4", Compression::toString(3));
    EXPECT_STREQ("TAIL_OPTIONTYPE_END", OptionType::toString(2048));
    for (const char* unknown : {MessageType::toString(1251), MessageType::toString(-1), Encoding::toString(0),
                                Compression::toString(4), OptionType::toString(20), ServiceCode::toString(4)}) {
        EXPECT_STREQ("UNKNOWN", unknown);
    }
}

}  // namespace
}  // namespace Tarnwell::apimsg
