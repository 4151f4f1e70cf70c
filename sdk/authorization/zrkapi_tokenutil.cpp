#include "zrkapi_tokenutil.h"

#include <zrkapi.h>

#include <algorithm>
#include <set>

#include "qavso_hostresolver.h"
#include "qenb_stringutil.h"
#include "qoxut_tokenizer.h"
#include "qutl_log.h"
#include "zrkapi_systemutil.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.tokenutil");

using apitkns::GenerateTokenRequest;
using apitkns::UserInfo;
using qenb::StringUtil;

// The numbers by which error texts name what the system has answered.
constexpr int LOOKUP_FAILED = 0x2000001, NOT_SUPPORTED = 0x4000001;

struct AuthenticationOptions {
    enum Mode { USER_ONLY, APPLICATION_ONLY, USER_AND_APPLICATION };
    enum Type { OS_LOGON, DIRECTORY_SERVICE, MANUAL };
    enum ApplicationType { APPNAME_AND_KEY, DIGITAL_SIGNATURE };

    bool namesUser() const { return mode != APPLICATION_ONLY; }
    bool namesApplication() const { return mode != USER_ONLY; }

    int mode = USER_ONLY;
    int type = OS_LOGON;
    int applicationType = APPNAME_AND_KEY;
    std::string propertyName;
    std::string applicationName;
};

// An option is a choice, whose values stand in the order of its enumeration, or a text.
constexpr struct {
    std::string_view key;
    int AuthenticationOptions::*choice;
    std::array<std::string_view, 3> values;
    std::string AuthenticationOptions::*text;
} OPTIONS[] = {
    {"AuthenticationMode",
     &AuthenticationOptions::mode,
     {"USER_ONLY", "APPLICATION_ONLY", "USER_AND_APPLICATION"},
     nullptr},
    {"AuthenticationType", &AuthenticationOptions::type, {"OS_LOGON", "DIRECTORY_SERVICE", "MANUAL"}, nullptr},
    {"ApplicationAuthenticationType",
     &AuthenticationOptions::applicationType,
     {"APPNAME_AND_KEY", "DIGITAL_SIGNATURE"},
     nullptr},
    {"DirSvcPropertyName", nullptr, {}, &AuthenticationOptions::propertyName},
    {"ApplicationName", nullptr, {}, &AuthenticationOptions::applicationName},
};

// These three give the reason for a refusal, or an empty text.

std::string setOption(AuthenticationOptions* options, std::string_view key, std::string_view value) {
    for (const auto& option : OPTIONS) {
        if (!StringUtil::areEqualCaseless(key, option.key)) continue;
        if (option.text) {
            options->*option.text = value;
            return "";
        }
        for (size_t index = 0; index < option.values.size() && !value.empty(); ++index) {
            if (!StringUtil::areEqualCaseless(value, option.values[index])) continue;
            options->*option.choice = static_cast<int>(index);
            return "";
        }
        return std::string("Invalid authorization option: invalid ").append(option.key);
    }
    return "Invalid authorization option";
}

std::string parse(AuthenticationOptions* options, std::string_view text) {
    if (text.empty()) return "Empty authOptions string.\n";
    const auto refusal = [&](std::string reason) {
        return reason.append(". Authorization option: ").append(text) + '\n';
    };
    for (qoxut::Tokenizer items(text, ";"); items.isValid(); items.advance()) {
        const std::string_view item = items.token();
        const size_t equals = item.find('=');
        if (equals == item.npos) continue;
        const std::string reason =
            setOption(options, StringUtil::trim(item.substr(0, equals)), StringUtil::trim(item.substr(equals + 1)));
        if (!reason.empty()) return refusal(reason);
    }
    if (options->namesUser() && options->type == AuthenticationOptions::DIRECTORY_SERVICE &&
        options->propertyName.empty()) {
        return refusal(
            "Invalid authorization option: DirSvcPropertyName is required for DIRECTORY_SERVICE authentication");
    }
    if (options->namesApplication() && options->applicationName.empty()) {
        return refusal("Invalid authorization option: ApplicationName is required for APPLICATION authentication");
    }
    return "";
}

bool isValidAddress(const std::string& text) {
    constexpr const char* BLANKS = " \t\n\v\f\r";  // the platform ignores whatever follows one
    if (text.find_first_not_of(BLANKS, text.find_first_of(BLANKS)) != text.npos) return false;
    uint32_t address = 0;
    return qavso::IPv4Address::parseIpAddress(&address, text.c_str()) == 0 && address != 0 &&
           address != htonl(INADDR_LOOPBACK);
}

std::string checkManualUser(const AuthenticationOptions& options, const std::optional<ManualUser>& user) {
    if (options.type != AuthenticationOptions::MANUAL) {
        return user ? "User and manual IP address can only be provided for MANUAL authentication." : "";
    }
    if (options.mode != AuthenticationOptions::USER_AND_APPLICATION) {
        return "AuthenticationType=MANUAL can only be used with AuthenticationMode=USER_AND_APPLICATION";
    }
    if (!user || user->name.empty()) {
        return "AuthenticationMode=MANUAL requires providing user and ip address when generating the token";
    }
    return isValidAddress(user->address) ? "" : "Invalid IP address: " + user->address;
}

int addUser(GenerateTokenRequest* request, std::string* error, const AuthenticationOptions& options,
            const std::optional<ManualUser>& manualUser) {
    if (options.type == AuthenticationOptions::MANUAL) {
        request->userInfo.emplace().make<UserInfo::userSpecified>().userName = manualUser->name;
        request->userSpecifiedAddress = manualUser->address;
        return 0;
    }
    if (options.type == AuthenticationOptions::DIRECTORY_SERVICE) {  // Linux has none
        *error += "getDirectoryServiceProperty for " + options.propertyName + " failed with rcode " +
                  std::to_string(NOT_SUPPORTED) + " errorCode 0\n";
        return ZRKAPI_ERROR_UNSUPPORTED_OPERATION;
    }
    apitkns::LogonInfo& logon = request->userInfo.emplace().make<UserInfo::logonInfo>();
    logon.domainName.emplace();
    int errorCode = 0;
    if (SystemUtil::getLogonName(&logon.userName, &errorCode)) return 0;
    *error += "getLogonInfo failed, rcode " + std::to_string(LOOKUP_FAILED) + " errorCode " +
              std::to_string(errorCode) + '\n';
    return ZRKAPI_ERROR_LOGON_LOOKUP_FAILED;
}

bool appendResolvedAddresses(std::vector<std::string>* texts, std::string* error) {
    std::string hostname;
    if (const int rc = qavso::HostResolver::getLocalHostname(&hostname)) {
        *error += "getLocalHostname failed with rc " + std::to_string(rc) + '\n';
        return false;
    }
    std::vector<qavso::IPv4Address> addresses;
    int errorCode = 0;
    if (const int rc = qavso::HostResolver::getAddresses(&addresses, hostname.c_str(), &errorCode)) {
        *error +=
            "getAddresses failed with rc " + std::to_string(rc) + ", errorCode " + std::to_string(errorCode) + '\n';
        return false;
    }
    for (const qavso::IPv4Address& address : addresses) {
        char text[qavso::IPv4Address::IP_TEXT_SIZE];
        address.formatIpAddress(text);
        if (isValidAddress(text)) texts->push_back(text);
    }
    return true;
}

int addIpAddresses(GenerateTokenRequest* request, std::string* error, const std::string& hint) {
    apitkns::AddressType ofThisMachine;
    (void)ofThisMachine.set(1);
    std::vector<std::string> found;
    if (isValidAddress(hint)) found.push_back(hint);
    if (!appendResolvedAddresses(&found, error)) *error += "Resolver based IP address detection failed.\n";
    if (!SystemUtil::getLocalIpAddresses(&found)) *error += "Interface based IP address detection failed.\n";
    if (found.empty()) {
        *error += "Unable to detect any local IP address\nError creating token request: no IP addresses found.\n";
        return ZRKAPI_ERROR_INTERNAL_ERROR;
    }

    request->ipAddress = found.front();
    ZRK_LOG(INFO) << "Using " << request->ipAddress << " as legacy source IP in TokenRequest";
    std::set<std::string_view> seen;
    for (const std::string& address : found) {
        if (!seen.insert(address).second) continue;
        const bool isValid = isValidAddress(address);
        ZRK_LOG(INFO) << (isValid ? "Adding '" : "Not adding invalid address '") << address
                      << "' as a Local IP to TokenRequest";
        if (isValid) request->addressInfo.push_back({address, ofThisMachine});
    }
    ZRK_LOG(DEBUG) << request->addressInfo.size() << " IP addresses added to token request";
    return 0;
}

}  // namespace

int TokenUtil::createTokenRequest(GenerateTokenRequest* request, std::string* error, std::string_view text,
                                  const std::string& addressHint, const std::optional<ManualUser>& manualUser) {
    AuthenticationOptions options;
    std::string refusal = parse(&options, text);
    if (refusal.empty()) refusal = checkManualUser(options, manualUser);
    if (!refusal.empty()) {
        *error += refusal;
        return ZRKAPI_ERROR_ILLEGAL_ARG;
    }
    if (options.namesUser()) {
        if (const int rc = addUser(request, error, options, manualUser)) return rc;
    }
    if (options.namesApplication() && options.applicationType == AuthenticationOptions::APPNAME_AND_KEY) {
        request->appInfo.emplace().make<apitkns::AppInfo::appNameAndKey>().appName = options.applicationName;
    }
    return addIpAddresses(request, error, addressHint);
}

}  // namespace Tarnwell
