// Messages of the token service, which gives out the tokens that users and applications are authorized with.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apitkns {

using AddressType = qenat::Customized<int, qenat::isWithin<0, 3>>;

struct LogonInfo {
    std::string userName;
    std::optional<std::string> domainName;

    ATTRIBUTES(LogonInfo) = {ATTRIBUTE(userName, "UserName"), ATTRIBUTE(domainName, "DomainName")};
};

struct DirectoryServiceInfo {
    std::string userId;
    std::string propertyName;

    ATTRIBUTES(DirectoryServiceInfo) = {ATTRIBUTE(userId, "UserId"), ATTRIBUTE(propertyName, "PropertyName")};
};

struct UserInfo : qenat::Choice<LogonInfo, DirectoryServiceInfo, LogonInfo> {
    enum { logonInfo, directoryServiceInfo, userSpecified };

    SELECTIONS(UserInfo) = {SELECTION(logonInfo, "LogonInfo"), SELECTION(directoryServiceInfo, "DirectoryServiceInfo"),
                            SELECTION(userSpecified, "UserSpecified")};
};

struct AppNameAndKey {
    std::string appName;
    std::optional<std::string> key;

    ATTRIBUTES(AppNameAndKey) = {ATTRIBUTE(appName, "AppName"), ATTRIBUTE(key, "Key", SECRET)};
};

struct AppInfo : qenat::Choice<AppNameAndKey, std::string> {
    enum { appNameAndKey, digitalSignature };

    SELECTIONS(AppInfo) = {SELECTION(appNameAndKey, "AppNameAndKey"), SELECTION(digitalSignature, "DigitalSignature")};
};

struct AddressInfo {
    std::string deviceAddress;
    AddressType addressType;

    ATTRIBUTES(AddressInfo) = {ATTRIBUTE(deviceAddress), ATTRIBUTE(addressType)};
};

struct GenerateTokenRequest {
    std::string ipAddress;
    std::optional<UserInfo> userInfo;
    std::optional<AppInfo> appInfo;
    std::vector<AddressInfo> addressInfo;
    std::optional<std::string> userSpecifiedAddress;

    ATTRIBUTES(GenerateTokenRequest) = {ATTRIBUTE(ipAddress, "IpAddress"), ATTRIBUTE(userInfo, "UserInfo"),
                                        ATTRIBUTE(appInfo, "AppInfo"), ATTRIBUTE(addressInfo, "AddressInfo", MAY_LACK),
                                        ATTRIBUTE(userSpecifiedAddress, "UserSpecifiedAddress")};
};

struct GenerateKavmuxTokenRequest {
    int uuid = 0;
    std::string ipAddress;

    ATTRIBUTES(GenerateKavmuxTokenRequest) = {ATTRIBUTE(uuid, "Uuid"), ATTRIBUTE(ipAddress, "IpAddress")};
};

struct CloneTokenRequest {  // for more tokens that are worth the same
    std::string original;
    int numCopies = 0;

    ATTRIBUTES(CloneTokenRequest) = {ATTRIBUTE(original, SECRET), ATTRIBUTE(numCopies)};
};

struct Request : qenat::Choice<GenerateTokenRequest, GenerateKavmuxTokenRequest, CloneTokenRequest> {
    enum { generateTokenRequest, generateKavmuxTokenRequest, cloneTokenRequest };

    SELECTIONS(Request) = {SELECTION(generateTokenRequest, "GenerateTokenRequest"),
                           SELECTION(generateKavmuxTokenRequest, "GenerateKavmuxTokenRequest"),
                           SELECTION(cloneTokenRequest, "CloneTokenRequest")};
};

struct ErrorInfo {
    int code = 0;
    std::string source;
    std::string category;
    std::string message;
    std::string subcategory;

    ATTRIBUTES(ErrorInfo) = {ATTRIBUTE(code, "Code"), ATTRIBUTE(source, "Source"), ATTRIBUTE(category, "Category"),
                             ATTRIBUTE(message, "Message"), ATTRIBUTE(subcategory, "Subcategory")};
};

struct GenerateTokenResponse : qenat::Choice<ErrorInfo, std::string> {
    enum { errorInfo, token };

    SELECTIONS(GenerateTokenResponse) = {SELECTION(errorInfo, "ErrorInfo"), SELECTION(token, "Token", SECRET)};
};

struct CloneTokenResponse : qenat::Choice<ErrorInfo, std::vector<std::string>> {
    enum { errorInfo, token };

    SELECTIONS(CloneTokenResponse) = {SELECTION(errorInfo, "ErrorInfo"), SELECTION(token, "Token", SECRET)};
};

struct Response : qenat::Choice<GenerateTokenResponse, CloneTokenResponse> {
    enum { generateTokenResponse, cloneTokenResponse };

    SELECTIONS(Response) = {SELECTION(generateTokenResponse, "GenerateTokenResponse"),
                            SELECTION(cloneTokenResponse, "CloneTokenResponse")};
};

}  // namespace Tarnwell::apitkns
