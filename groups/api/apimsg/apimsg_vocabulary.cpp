#include "apimsg_vocabulary.h"

namespace Tarnwell::apimsg {

#define APIMSG_NAME(name, number) \
    case number:                  \
        return #name;
#define APIMSG_TO_STRING(type, names)                                      \
    const char* type::toString(int number) {                               \
        switch (number) { names(APIMSG_NAME) default : return "UNKNOWN"; } \
    }
APIMSG_TO_STRING(MessageType, APIMSG_MESSAGE_TYPES)
APIMSG_TO_STRING(Encoding, APIMSG_ENCODINGS)
APIMSG_TO_STRING(Compression, APIMSG_COMPRESSIONS)
APIMSG_TO_STRING(OptionType, APIMSG_OPTION_TYPES)
APIMSG_TO_STRING(ServiceCode, APIMSG_SERVICE_CODES)
APIMSG_TO_STRING(ClassicFormat, APIMSG_CLASSIC_FORMATS)
APIMSG_TO_STRING(ClassicFieldType, APIMSG_CLASSIC_FIELD_TYPES)

bool isSecretOption(int optionType) {
    return optionType == OptionType::PROTOCOL_ENCRYPTED_AUTH_INFO || optionType == OptionType::PROTOCOL_OPTION_API_KEY;
}

bool hasSecretPayload(int messageType, int serviceCode) {
    switch (messageType) {
        case MessageType::AUTHORIZATION_REQUEST:
        case MessageType::AUTHORIZATION_RESPONSE:
        case MessageType::AUTHORIZATION_V2_REQUEST:
        case MessageType::AUTHORIZATION_V2_RESPONSE:
            return true;
        default:
            return serviceCode == ServiceCode::TOKENS;
    }
}

}  // namespace Tarnwell::apimsg
