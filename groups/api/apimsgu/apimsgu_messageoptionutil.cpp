/*
 * Finds out who sent a message from the options of its prolog, and adds such options. An
 * identification comes in one of two forms: a BER-encoded option, or a record of fixed layout that
 * readApiIdent translates into the same structure. For each type of option the last one counts, so
 * a later put overrides an earlier one without removing it. Reading reports trouble by a negative
 * code or an empty optional.
 */
#include "apimsgu_messageoptionutil.h"

#include "apimsg_vocabulary.h"
#include "qensb_fixedmemstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutl_log.h"

namespace Tarnwell::apimsgu {
namespace {

ZRK_LOG_CATEGORY("API::MessageOptionUtil");

using apimsg::IdentificationOption;
using apimsg::MessageProlog;
using apimsg::OptionType;
using apimsg::ProductSpecific;
using ApiIdent = apimsg::MessageOptionApiIdentWireFormat;

// Fills the identification in place. With -2 nothing has been touched; with -3 the four common
// fields, the product type among them, are already set.
int readApiIdent(IdentificationOption* identification, std::string_view data) {
    // Gives nothing unless the size fits: the record has 13 words, so 52 bytes load and 48 don't.
    const auto record = ApiIdent::load(data);
    if (!record) {
        ZRK_LOG(DEBUG) << "warning: bad api ident tail (size does not match).  Returning empty api ident."
                          "apiIdentOptionIter.numWords()*4 != sizeof(apimsg::MessageOptionApiIdentWireFormat) "
                          " apiIdentOptionIter.numWords()*4: "
                       << static_cast<int>(data.size())
                       << " sizeof(apimsg::MessageOptionApiIdentWireFormat): " << ApiIdent::LENGTH;
        return -2;
    }
    identification->firmNumber = record->get(ApiIdent::e_FIRM_NUMBER);
    identification->customerNumber = record->get(ApiIdent::e_CUSTOMER_NUMBER);
    identification->meteringUserType = record->get(ApiIdent::e_METERING_USER_TYPE);
    identification->productType = record->get(ApiIdent::e_PRODUCT_TYPE);
    // The product type decides how the shared words are read: e_ID becomes sid for types 0 and 14
    // but asid for 1 and 13, and e_SERIAL_NUMBER becomes serialNumber or asidSN. The uuid is taken
    // for the former two alone.
    switch (identification->productType) {
        case 0:
        case 14: {
            auto& identity = identification->productSpecific.make<ProductSpecific::desktopIdentity>();
            identity.uuid = record->get(ApiIdent::e_UUID);
            identity.sid = record->get(ApiIdent::e_ID);
            identity.serialNumber = record->get(ApiIdent::e_SERIAL_NUMBER);
            return 0;
        }
        case 1:
        case 13: {
            auto& identity = identification->productSpecific.make<ProductSpecific::serverIdentity>();
            identity.asid = record->get(ApiIdent::e_ID);
            identity.asidSN = record->get(ApiIdent::e_SERIAL_NUMBER);
            return 0;
        }
        default:
            ZRK_LOG(INFO) << "Unknown product type: " << identification->productType;
            return -3;
    }
}

}  // namespace

int MessageOptionUtil::getIdentification(IdentificationOption* identification, const MessageProlog& prolog,
                                         bool* isApiIdent) {
    const auto current = prolog.findLastOption(OptionType::PROTOCOL_OPTION_IDENTIFICATION);
    const auto older = prolog.findLastOption(OptionType::TAIL_OPTION_API_IDENT);
    // The older record counts just where there is no current option, wherever the two stand. A
    // damaged current option isn't replaced by a good older record; it gives -1.
    const bool usesOlder = current == prolog.optionsEnd() && older != prolog.optionsEnd();
    // Set before anything is decoded, so the caller learns the form even when the result is an
    // error. It is false where neither option exists.
    if (isApiIdent) *isApiIdent = usesOlder;
    if (usesOlder) return readApiIdent(identification, older->data());
    if (current == prolog.optionsEnd()) {
        ZRK_LOG(DEBUG) << "neither identification nor apiident options in prolog " << prolog;
        return -4;
    }
    const std::string_view data = current->data();
    qensb::FixedMemInStreamBuf stream(data.data(), static_cast<std::streamsize>(data.size()));
    qutber::BerDecoder decoder;
    if (decoder.decode(&stream, identification) != 0) {
        ZRK_LOG(DEBUG) << "Failed to decode identification option prolog=" << prolog;
        return -1;
    }
    return 0;
}

// A missing option is normal and passes without a log entry; one that doesn't load is logged. As
// the last option alone is tried, a bad one hides a good one before it.
std::optional<apimsg::IdentityRecord> MessageOptionUtil::getAuthUserInfo(const MessageProlog& prolog) {
    const auto option = prolog.findLastOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO);
    if (option == prolog.optionsEnd()) return std::nullopt;
    if (apimsg::IdentityRecord record; record.load(option->data())) return record;
    ZRK_LOG(WARN) << "Found Invalid Scoped zuvid prolog =" << prolog;
    return std::nullopt;
}

// Adds an option and leaves earlier ones in place; getAuthUserInfo then finds the new one, being
// the last. A record that store() refuses leaves the prolog unchanged.
void MessageOptionUtil::putAuthUserInfo(MessageProlog* prolog, const apimsg::IdentityRecord& record) {
    if (const std::optional<std::string> data = record.store()) {
        (void)prolog->addOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO, *data);
    } else {
        ZRK_LOG(INFO) << "Failed to stream out zuvid, " << record;
    }
}

// The record is added as its raw bytes, the form that readApiIdent loads. getIdentification looks
// at it just while the prolog has no PROTOCOL_OPTION_IDENTIFICATION.
void MessageOptionUtil::putApiIdent(MessageProlog* prolog, const ApiIdent& record) {
    (void)prolog->addOption(OptionType::TAIL_OPTION_API_IDENT, record.bytes());
}

}  // namespace Tarnwell::apimsgu
