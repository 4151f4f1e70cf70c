/*
 * Checks which option wins when a prolog holds several, and which code stands for which failure.
 * The helpers build both forms of identification: addIdentification encodes one that is recognized
 * by its firm number, and apiIdent makes a record whose words hold their own positions, so a field
 * read from the wrong place shows up as a wrong number. The last test covers the option for the
 * user in whose name a message is sent.
 */
#include "apimsgu_messageoptionutil.h"

#include <gtest/gtest.h>

#include <sstream>

#include "apimsg_vocabulary.h"
#include "qutber_berencoder.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::IdentificationOption;
using apimsg::MessageProlog;
using apimsg::OptionType;
using apimsg::ProductSpecific;

// Returns void because the ASSERT macros leave the function by a plain return. A failure ends this
// helper, not the test that called it.
void addIdentification(MessageProlog* prolog, int firmNumber) {
    IdentificationOption identification;
    identification.firmNumber = firmNumber;
    std::stringbuf stream;
    qutber::BerEncoder encoder;
    ASSERT_EQ(0, encoder.encode(&stream, identification));
    ASSERT_TRUE(prolog->addOption(OptionType::PROTOCOL_OPTION_IDENTIFICATION, stream.str()));
}

// Each word holds its own index, but for the product type.
apimsg::MessageOptionApiIdentWireFormat apiIdent(int productType) {
    std::string bytes(52, '\0');
    // Big-endian, as the record reads its words. Word 6 holds 6, for example, and is expected back
    // as the firm number.
    for (int i = 0; i < 13; ++i) qors::storeBigEndian<int32_t>(&bytes[4 * i], i);
    auto record = apimsg::MessageOptionApiIdentWireFormat::load(bytes).value();
    record.set(record.e_PRODUCT_TYPE, productType);
    // Byte 7 is the low byte of word 1 in big-endian order, so this pins the place of the product
    // type.
    EXPECT_EQ(productType, record.bytes()[7]);
    return record;
}

TEST(MessageOptionUtil, prefersTheLastIdentificationOption) {
    MessageProlog prolog;
    addIdentification(&prolog, 5);
    // Put between the two current options, so neither coming first nor coming later than one of
    // them makes the older record win.
    MessageOptionUtil::putApiIdent(&prolog, apiIdent(0));
    addIdentification(&prolog, 6);
    IdentificationOption found;
    // Starts as the opposite of what is expected, so the check fails if the call doesn't write it.
    bool isApiIdent = true;
    EXPECT_EQ(0, MessageOptionUtil::getIdentification(&found, prolog, &isApiIdent));
    EXPECT_EQ(6, found.firmNumber);
    EXPECT_FALSE(isApiIdent);

    // In BER this opens a sequence of 16 bytes, of which none follow. Being the last option, it
    // gives -1 although good ones stand before it.
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_IDENTIFICATION, "\x30\x10"));
    EXPECT_EQ(-1, MessageOptionUtil::getIdentification(&found, prolog));
}

TEST(MessageOptionUtil, understandsOlderSenders) {
    // Type 7 stands for the unknown products: the call returns -3 and selects nothing in
    // productSpecific, yet the common fields are checked for it like for the others.
    const struct {
        int productType, result, selection;
    } cases[] = {{0, 0, ProductSpecific::desktopIdentity},
                 {14, 0, ProductSpecific::desktopIdentity},
                 {1, 0, ProductSpecific::serverIdentity},
                 {13, 0, ProductSpecific::serverIdentity},
                 {7, -3, qenat::SELECTION_ID_UNDEFINED}};
    for (const auto& [productType, result, selection] : cases) {
        MessageProlog prolog;
        MessageOptionUtil::putApiIdent(&prolog, apiIdent(productType));
        IdentificationOption found;
        bool isApiIdent = false;
        EXPECT_EQ(result, MessageOptionUtil::getIdentification(&found, prolog, &isApiIdent));
        EXPECT_TRUE(isApiIdent);
        EXPECT_EQ(productType, found.productType);
        // The expected numbers are word positions: firm number in word 6, customer number in 5,
        // metering user type in 3.
        EXPECT_EQ(6, found.firmNumber);
        EXPECT_EQ(5, found.customerNumber);
        EXPECT_EQ(3, found.meteringUserType);
        ASSERT_EQ(selection, found.productSpecific.selectionId());
        if (selection == ProductSpecific::desktopIdentity) {
            const auto& identity = found.productSpecific.get<ProductSpecific::desktopIdentity>();
            // The uuid comes from word 7, the id from word 2 and the serial number from word 4;
            // the server identity below reads the same words 2 and 4.
            EXPECT_EQ(std::tuple(7, 2, 4), std::tuple(identity.uuid, identity.sid, identity.serialNumber));
        } else if (selection == ProductSpecific::serverIdentity) {
            const auto& identity = found.productSpecific.get<ProductSpecific::serverIdentity>();
            EXPECT_EQ(std::tuple(2, 4), std::tuple(identity.asid, identity.asidSN));
        }
    }
}

TEST(MessageOptionUtil, tellsWhatIsMissing) {
    MessageProlog prolog;
    IdentificationOption found;
    EXPECT_EQ(-4, MessageOptionUtil::getIdentification(&found, prolog));
    // One word short of the 52 bytes of a record. It is found as an option, hence -2 rather than
    // -4.
    ASSERT_TRUE(prolog.addOption(OptionType::TAIL_OPTION_API_IDENT, std::string(48, 'x')));
    EXPECT_EQ(-2, MessageOptionUtil::getIdentification(&found, prolog));
}

}  // namespace
}  // namespace Tarnwell::apimsgu

TEST(AuthUserInfo, isThatOfTheLastOption) {
    using Tarnwell::apimsgu::MessageOptionUtil;
    Tarnwell::apimsg::MessageProlog prolog;
    // An empty record can't be stored, so no option is added and reading finds none.
    MessageOptionUtil::putAuthUserInfo(&prolog, {});
    EXPECT_EQ(prolog.numOptions(), 0);
    EXPECT_FALSE(MessageOptionUtil::getAuthUserInfo(prolog));
    // Both records are added, and the second is the one read back.
    for (const int user : {1, 2}) MessageOptionUtil::putAuthUserInfo(&prolog, {.fields = {.userNumber = user}});
    EXPECT_EQ(MessageOptionUtil::getAuthUserInfo(prolog).value().fields.userNumber, 2);
    // This passes just because 13 is the type that getAuthUserInfo looks for: the junk is now last
    // and hides the two good records.
    ASSERT_TRUE(prolog.addOption(13, "junk"));
    EXPECT_FALSE(MessageOptionUtil::getAuthUserInfo(prolog));
}
