// Messages of the permission service: who may use and publish what.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apips_permsvc {

enum class UserType { INVALID, USER, APP };
constexpr std::array<std::string_view, 3> enumerators(UserType) { return {"INVALID", "USER", "APP"}; }

enum class UserSubType { INVALID, SINGLE_USER_DISPLAY, MULTI_USER_DISPLAY, DERIVED_DATA, NON_DISPLAY_BLACKBOX };
constexpr std::array<std::string_view, 5> enumerators(UserSubType) {
    return {"INVALID", "SINGLE_USER_DISPLAY", "MULTI_USER_DISPLAY", "DERIVED_DATA", "NON_DISPLAY_BLACKBOX"};
}

enum class EventType { INVALID, PERM_UPDATED, USER_ADDED, USER_DELETED, SYNC, DETAILS_UPDATED, ASID_UPDATED };
constexpr std::array<std::string_view, 7> enumerators(EventType) {
    return {"INVALID", "PERM_UPDATED", "USER_ADDED", "USER_DELETED", "SYNC", "DETAILS_UPDATED", "ASID_UPDATED"};
}

struct UserAttributes {
    std::string canonicalName;
    std::string userName;
    UserType userType{};
    int updateTime = 0;
    std::string serviceName;
    int detailsUpdateTime = 0;

    ATTRIBUTES(UserAttributes) = {
        ATTRIBUTE(canonicalName, "CanonicalName"), ATTRIBUTE(userName, "UserName"),
        ATTRIBUTE(userType, "UserType"),           ATTRIBUTE(updateTime, "UpdateTime"),
        ATTRIBUTE(serviceName, "ServiceName"),     ATTRIBUTE(detailsUpdateTime, "DetailsUpdateTime")};
};

struct UserDetails {
    std::string serviceName;
    int updateTime = 0;
    bool isVqs = false;
    UserSubType subType{};
    std::string ipRanges;
    std::optional<bool> hasPermissions;
    std::optional<bool> inHonestyRpt;
    std::optional<bool> inactiveFlag;
    std::optional<bool> hasDirectContributor;

    ATTRIBUTES(UserDetails) = {ATTRIBUTE(serviceName, "ServiceName"),
                               ATTRIBUTE(updateTime, "UpdateTime"),
                               ATTRIBUTE(isVqs, "IsVqs"),
                               ATTRIBUTE(subType, "SubType"),
                               ATTRIBUTE(ipRanges, "IpRanges"),
                               ATTRIBUTE(hasPermissions, "HasPermissions"),
                               ATTRIBUTE(inHonestyRpt, "InHonestyRpt"),
                               ATTRIBUTE(inactiveFlag, "InactiveFlag"),
                               ATTRIBUTE(hasDirectContributor, "HasDirectContributor")};
};

struct ServiceInformation {
    int catalogId = 0;
    int permissionId = 0;
    int serviceCode = 0;
    bool canConsume = false;
    bool canPublish = false;

    ATTRIBUTES(ServiceInformation) = {ATTRIBUTE(catalogId, "CatalogId"), ATTRIBUTE(permissionId, "PermissionId"),
                                      ATTRIBUTE(serviceCode, "ServiceCode"), ATTRIBUTE(canConsume, "CanConsume"),
                                      ATTRIBUTE(canPublish, "CanPublish")};
};

struct UserPermissions {
    std::string serviceName;
    int updateTime = 0;
    bool noUpdateRequired = false;
    std::vector<int> consumeEids;
    std::vector<int> publishEids;
    std::vector<int> consumeApps;
    std::vector<int> publishApps;
    std::vector<int> consumeServices;
    std::vector<int> publishServices;
    std::vector<ServiceInformation> serviceInfos;

    ATTRIBUTES(UserPermissions) = {
        ATTRIBUTE(serviceName, "ServiceName"),           ATTRIBUTE(updateTime, "UpdateTime"),
        ATTRIBUTE(noUpdateRequired, "NoUpdateRequired"), ATTRIBUTE(consumeEids, "ConsumeEids"),
        ATTRIBUTE(publishEids, "PublishEids"),           ATTRIBUTE(consumeApps, "ConsumeApps"),
        ATTRIBUTE(publishApps, "PublishApps"),           ATTRIBUTE(consumeServices, "ConsumeServices"),
        ATTRIBUTE(publishServices, "PublishServices"),   ATTRIBUTE(serviceInfos, "ServiceInfos")};
};

struct ServiceDetails {
    int serviceCode = 0;

    ATTRIBUTES(ServiceDetails) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

struct EidDetails {
    int eid = 0;
    bool valid = false;
    std::optional<std::string> mnemonic;
    std::optional<std::string> description;

    ATTRIBUTES(EidDetails) = {ATTRIBUTE(eid), ATTRIBUTE(valid), ATTRIBUTE(mnemonic), ATTRIBUTE(description)};
};

struct ErrorInfo {
    int code = 0;
    std::string message;
    std::string category;
    std::string subcategory;
    std::string source;

    ATTRIBUTES(ErrorInfo) = {ATTRIBUTE(code), ATTRIBUTE(message), ATTRIBUTE(category), ATTRIBUTE(subcategory),
                             ATTRIBUTE(source)};
};

struct AsidAttributes {
    int asid = 0;
    int firm = 0;
    int updateTime = 0;
    std::string serviceName;

    ATTRIBUTES(AsidAttributes) = {ATTRIBUTE(asid, "Asid"), ATTRIBUTE(firm, "Firm"), ATTRIBUTE(updateTime, "UpdateTime"),
                                  ATTRIBUTE(serviceName, "ServiceName")};
};

struct UserAdded {
    UserAttributes userAttributes;

    ATTRIBUTES(UserAdded) = {ATTRIBUTE(userAttributes, "UserAttributes")};
};

struct UserDeleted {
    UserAttributes userAttributes;
    std::optional<bool> forAsid;

    ATTRIBUTES(UserDeleted) = {ATTRIBUTE(userAttributes, "UserAttributes"), ATTRIBUTE(forAsid, "ForAsid")};
};

struct PermUpdated {
    UserAttributes userAttributes;
    bool forceUpdate = false;

    ATTRIBUTES(PermUpdated) = {ATTRIBUTE(userAttributes, "UserAttributes"), ATTRIBUTE(forceUpdate, "ForceUpdate")};
};

struct DetailsUpdated {
    UserAttributes userAttributes;

    ATTRIBUTES(DetailsUpdated) = {ATTRIBUTE(userAttributes, "UserAttributes")};
};

struct AsidUpdated {
    AsidAttributes asidAttributes;
    bool forceUpdate = false;

    ATTRIBUTES(AsidUpdated) = {ATTRIBUTE(asidAttributes, "AsidAttributes"), ATTRIBUTE(forceUpdate, "ForceUpdate")};
};

struct PermissionRequest {
    std::optional<std::string> canonicalName;
    std::optional<std::string> userName;
    std::optional<std::string> appName;
    std::optional<int> updateTime;
    std::optional<std::string> serviceName;

    ATTRIBUTES(PermissionRequest) = {ATTRIBUTE(canonicalName, "CanonicalName"), ATTRIBUTE(userName, "UserName"),
                                     ATTRIBUTE(appName, "AppName"), ATTRIBUTE(updateTime, "UpdateTime"),
                                     ATTRIBUTE(serviceName, "ServiceName")};
};

struct UserListRequest {
    NO_ATTRIBUTES(UserListRequest);
};

struct EidDetailsRequest {
    std::vector<int> eids;

    ATTRIBUTES(EidDetailsRequest) = {ATTRIBUTE(eids, "Eids")};
};

struct UserDetailsRequest {
    std::optional<std::string> canonicalName;
    std::optional<std::string> serviceName;
    std::optional<int> version;

    ATTRIBUTES(UserDetailsRequest) = {ATTRIBUTE(canonicalName, "CanonicalName"), ATTRIBUTE(serviceName, "ServiceName"),
                                      ATTRIBUTE(version, "Version")};
};

struct ServiceListRequest {
    int asid = 0;

    ATTRIBUTES(ServiceListRequest) = {ATTRIBUTE(asid)};
};

struct AsidPermissionRequest {
    int asid = 0;
    int firm = 0;
    std::optional<int> updateTime;
    std::optional<std::string> serviceName;

    ATTRIBUTES(AsidPermissionRequest) = {ATTRIBUTE(asid, "Asid"), ATTRIBUTE(firm, "Firm"),
                                         ATTRIBUTE(updateTime, "UpdateTime"), ATTRIBUTE(serviceName, "ServiceName")};
};

struct DefaultPermissionsRequest {
    std::optional<int> updateTime;
    std::optional<std::string> serviceName;

    ATTRIBUTES(DefaultPermissionsRequest) = {ATTRIBUTE(updateTime, "UpdateTime"),
                                             ATTRIBUTE(serviceName, "ServiceName")};
};

struct UserInfoRequest : qenat::Choice<std::string, int> {
    enum { appName, guid };

    SELECTIONS(UserInfoRequest) = {SELECTION(appName, "AppName"), SELECTION(guid, "Guid")};
};

struct Request : qenat::Choice<PermissionRequest, UserListRequest, EidDetailsRequest, UserDetailsRequest,
                               ServiceListRequest, AsidPermissionRequest, DefaultPermissionsRequest, UserInfoRequest> {
    enum {
        permissionRequest,
        userListRequest,
        eidDetailsRequest,
        userDetailsRequest,
        serviceListRequest,
        asidPermissionRequest,
        defaultPermissionsRequest,
        userInfoRequest
    };

    SELECTIONS(Request) = {SELECTION(permissionRequest, "PermissionRequest"),
                           SELECTION(userListRequest, "UserListRequest"),
                           SELECTION(eidDetailsRequest, "EidDetailsRequest"),
                           SELECTION(userDetailsRequest, "UserDetailsRequest"),
                           SELECTION(serviceListRequest, "ServiceListRequest"),
                           SELECTION(asidPermissionRequest, "AsidPermissionRequest"),
                           SELECTION(defaultPermissionsRequest, "DefaultPermissionsRequest"),
                           SELECTION(userInfoRequest, "UserInfoRequest")};
};

struct PermissionResponse {
    std::vector<UserPermissions> permissions;

    ATTRIBUTES(PermissionResponse) = {ATTRIBUTE(permissions, "Permissions")};
};

struct UserListResponse {
    std::vector<UserAttributes> users;

    ATTRIBUTES(UserListResponse) = {ATTRIBUTE(users, "Users")};
};

struct EidDetailsResponse {
    std::vector<EidDetails> details;

    ATTRIBUTES(EidDetailsResponse) = {ATTRIBUTE(details, "Details")};
};

struct UserDetailsResponse {
    UserDetails userDetails;

    ATTRIBUTES(UserDetailsResponse) = {ATTRIBUTE(userDetails, "UserDetails")};
};

struct ServiceListResponse {
    std::vector<ServiceDetails> services;

    ATTRIBUTES(ServiceListResponse) = {ATTRIBUTE(services, "Services")};
};

struct DefaultPermissionsResponse {
    std::vector<UserPermissions> permissions;

    ATTRIBUTES(DefaultPermissionsResponse) = {ATTRIBUTE(permissions, "Permissions")};
};

struct UserInfoResponse {
    int guid = 0;
    UserDetails appDetails;

    ATTRIBUTES(UserInfoResponse) = {ATTRIBUTE(guid, "Guid"), ATTRIBUTE(appDetails, "AppDetails")};
};

struct Response
    : qenat::Choice<PermissionResponse, UserListResponse, ErrorInfo, EidDetailsResponse, UserDetailsResponse,
                    ServiceListResponse, DefaultPermissionsResponse, UserInfoResponse> {
    enum {
        permissionResponse,
        userListResponse,
        errorInfo,
        eidDetailsResponse,
        userDetailsResponse,
        serviceListResponse,
        defaultPermissionsResponse,
        userInfoResponse
    };

    SELECTIONS(Response) = {SELECTION(permissionResponse, "PermissionResponse"),
                            SELECTION(userListResponse, "UserListResponse"),
                            SELECTION(errorInfo, "ErrorInfo"),
                            SELECTION(eidDetailsResponse, "EidDetailsResponse"),
                            SELECTION(userDetailsResponse, "UserDetailsResponse"),
                            SELECTION(serviceListResponse, "ServiceListResponse"),
                            SELECTION(defaultPermissionsResponse, "DefaultPermissionsResponse"),
                            SELECTION(userInfoResponse, "UserInfoResponse")};
};

struct Sync {  // the event of that name says it all
    NO_ATTRIBUTES(Sync);
};

}  // namespace Tarnwell::apips_permsvc
