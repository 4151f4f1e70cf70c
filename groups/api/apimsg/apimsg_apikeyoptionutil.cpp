#include "apimsg_apikeyoptionutil.h"

#include "apimsg_optioncodec.h"
#include "apimsg_vocabulary.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {

int ApiKeyOptionUtil::encodeApiKeyOption(std::vector<char>* data, const ApiKeyOption& option) {
    ZRK_LOG_CATEGORY("encodeApiKeyOption");
    const int result = encodeOption(data, option);
    if (result == 0) return 0;
    ZRK_LOG(ERROR) << "BER encoding of encodedApiKeyOption failed, rc " << result;
    return 1;
}

int ApiKeyOptionUtil::decodeApiKeyOption(ApiKeyOption* option, std::string_view data) {
    ZRK_LOG_CATEGORY("decodeApiKeyOption");
    const int result = decodeOption(option, data);
    if (result == 0) return 0;
    ZRK_LOG(ERROR) << "BER decoding of encodedApiKeyOption failed, rc " << result;
    return 1;
}

int ApiKeyOptionUtil::attachApiKeyOption(MessageProlog* prolog, const std::string& key) {
    ZRK_LOG_CATEGORY("ApiKeyOptionUtil.getApiKeyFromProlog");
    if (key.empty()) return 0;
    ZRK_LOG(TRACE) << "Appending ApiKey: " << key.size();
    std::vector<char> data;
    if (encodeApiKeyOption(&data, {key}) != 0) {
        ZRK_LOG(ERROR) << "Failed to encode ApiKey";
        return 1;
    }
    if (!prolog->addOption(OptionType::PROTOCOL_OPTION_API_KEY, {data.data(), data.size()})) {
        ZRK_LOG(ERROR) << "Failed to append ApiKeyOption";
        return 1;
    }
    return 0;
}

int ApiKeyOptionUtil::getApiKeyFromProlog(std::string* key, const MessageProlog& prolog) {
    const auto option = prolog.findOption(OptionType::PROTOCOL_OPTION_API_KEY);
    ApiKeyOption decoded;
    if (option == prolog.optionsEnd() || decodeApiKeyOption(&decoded, option->data()) != 0) return 1;
    *key = decoded.key;
    return 0;
}

}  // namespace Tarnwell::apimsg
