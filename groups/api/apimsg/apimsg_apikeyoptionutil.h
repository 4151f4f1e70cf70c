// The application's key in the header of a message. The key never reaches a log.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "apimsg_messageoptiontypes.h"
#include "apimsg_messageprolog.h"

namespace Tarnwell::apimsg {

// All functions return 0, or 1 and no change of their output.
struct ApiKeyOptionUtil {
    // The data of the option: whole words.
    [[nodiscard]] static int encodeApiKeyOption(std::vector<char>* data, const ApiKeyOption& option);
    [[nodiscard]] static int decodeApiKeyOption(ApiKeyOption* option, std::string_view data);

    [[nodiscard]] static int attachApiKeyOption(MessageProlog* prolog, const std::string& key);  // none for no key
    [[nodiscard]] static int getApiKeyFromProlog(std::string* key, const MessageProlog& prolog);
};

}  // namespace Tarnwell::apimsg
