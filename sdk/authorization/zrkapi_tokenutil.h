// From a session's authentication options, "AuthenticationMode=APPLICATION_ONLY;ApplicationName=desk", to the request
// for a token: who the user is, which application he runs, and the addresses of this machine.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "apitkns_messages.h"

namespace Tarnwell {

// Whom an application that serves others wants a token for.
struct ManualUser {
    std::string name;
    std::string address;
};

struct TokenUtil {
    // 0, or a code whose reasons are appended to the error. The hint is the address that should come first, or empty.
    // Resolves the machine's name, which can take seconds.
    [[nodiscard]] static int createTokenRequest(apitkns::GenerateTokenRequest* request, std::string* error,
                                                std::string_view options, const std::string& addressHint,
                                                const std::optional<ManualUser>& manualUser);
};

}  // namespace Tarnwell
