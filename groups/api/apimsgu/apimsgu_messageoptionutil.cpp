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

// Words of the older record; the others have no meaning here.
enum ApiIdentWord {
    PRODUCT_TYPE = 1,
    ID = 2,
    METERING_USER_TYPE = 3,
    SERIAL_NUMBER = 4,
    CUSTOMER_NUMBER = 5,
    FIRM_NUMBER = 6,
    UUID = 7
};

int readApiIdent(IdentificationOption* identification, const MessageProlog::Option& option) {
    if (option.data().size() < MessageOptionUtil::API_IDENT_LENGTH) {
        ZRK_LOG(DEBUG) << "warning: bad api ident tail (size does not match).  Returning empty api ident. "
                       << option.data().size() << " bytes instead of " << MessageOptionUtil::API_IDENT_LENGTH;
        return -2;
    }
    const auto word = [&](ApiIdentWord index) { return static_cast<int>(option.dataWord(index)); };
    identification->firmNumber = word(FIRM_NUMBER);
    identification->customerNumber = word(CUSTOMER_NUMBER);
    identification->meteringUserType = word(METERING_USER_TYPE);
    identification->productType = word(PRODUCT_TYPE);
    switch (identification->productType) {
        case 0:
        case 14: {
            auto& identity = identification->productSpecific.make<ProductSpecific::desktopIdentity>();
            identity.uuid = word(UUID);
            identity.sid = word(ID);
            identity.serialNumber = word(SERIAL_NUMBER);
            return 0;
        }
        case 1:
        case 13: {
            auto& identity = identification->productSpecific.make<ProductSpecific::serverIdentity>();
            identity.asid = word(ID);
            identity.asidSN = word(SERIAL_NUMBER);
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
    const bool usesOlder = current == prolog.optionsEnd() && older != prolog.optionsEnd();
    if (isApiIdent) *isApiIdent = usesOlder;
    if (usesOlder) return readApiIdent(identification, *older);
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

void MessageOptionUtil::putApiIdent(MessageProlog* prolog, const std::array<char, API_IDENT_LENGTH>& record) {
    (void)prolog->addOption(OptionType::TAIL_OPTION_API_IDENT, {record.data(), record.size()});
}

}  // namespace Tarnwell::apimsgu
