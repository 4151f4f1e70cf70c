// Authorization, what a user may see, and errors.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apimsg {

struct AuthorizationRevokedValue {
    int reason = 0;
    std::optional<uint64_t> zuvid;
    std::optional<int> source;

    ATTRIBUTES(AuthorizationRevokedValue) = {ATTRIBUTE(reason), ATTRIBUTE(zuvid), ATTRIBUTE(source)};
};

struct AuthorizationEidChangedValue {
    bool removeall = false;
    std::vector<int> neweids;
    std::vector<int> invalideids;
    std::vector<int> produceeids;
    std::vector<int> consumesvcs;
    std::vector<int> producesvcs;
    std::optional<uint64_t> zuvid;
    std::optional<int> source;

    ATTRIBUTES(AuthorizationEidChangedValue) = {ATTRIBUTE(removeall),
                                                ATTRIBUTE(neweids, MAY_LACK),
                                                ATTRIBUTE(invalideids, MAY_LACK),
                                                ATTRIBUTE(produceeids, MAY_LACK),
                                                ATTRIBUTE(consumesvcs, MAY_LACK),
                                                ATTRIBUTE(producesvcs, MAY_LACK),
                                                ATTRIBUTE(zuvid),
                                                ATTRIBUTE(source)};
};

struct AuthorizationUpdateInfo : qenat::Choice<AuthorizationRevokedValue, AuthorizationEidChangedValue> {
    enum { revoked, eidChanged };

    SELECTIONS(AuthorizationUpdateInfo) = {SELECTION(revoked), SELECTION(eidChanged)};
};

struct AuthorizationUpdate {  // the payload of AUTHORIZATION_UPDATE
    int eventId = 0;
    AuthorizationUpdateInfo data;

    ATTRIBUTES(AuthorizationUpdate) = {ATTRIBUTE(eventId), ATTRIBUTE(data)};
};

struct AuthorizationResponseControl {  // the part labelled 1 of an authorization response
    int status = 0;
    int tokenType = 0;
    std::optional<std::vector<char>> token;
    std::optional<int> duration;
    std::optional<int> authType;

    ATTRIBUTES(AuthorizationResponseControl) = {ATTRIBUTE(status), ATTRIBUTE(tokenType), ATTRIBUTE(token, SECRET),
                                                ATTRIBUTE(duration), ATTRIBUTE(authType)};
};

struct AuthorizationResponsePrivileges {  // the part labelled 2 of an authorization response
    std::vector<int> eids;
    std::vector<int> produceeids;
    std::vector<int> consumesvcs;
    std::vector<int> producesvcs;
    std::optional<uint64_t> zuvid;
    std::optional<bool> useCached;
    std::optional<int> source;

    ATTRIBUTES(AuthorizationResponsePrivileges) = {ATTRIBUTE(eids, MAY_LACK),
                                                   ATTRIBUTE(produceeids, MAY_LACK),
                                                   ATTRIBUTE(consumesvcs, MAY_LACK),
                                                   ATTRIBUTE(producesvcs, MAY_LACK),
                                                   ATTRIBUTE(zuvid),
                                                   ATTRIBUTE(useCached),
                                                   ATTRIBUTE(source)};
};

using ApiauthMessagePartLabel = qenat::Customized<int, qenat::isWithin<1, 3>>;

struct UserPermissioningRequest {
    int uuid = 0;
    bool enforceAllOrNone = false;

    ATTRIBUTES(UserPermissioningRequest) = {ATTRIBUTE(uuid), ATTRIBUTE(enforceAllOrNone)};
};

struct ErrorCode {
    int errorCode = 0;
    std::string errorMessage;

    ATTRIBUTES(ErrorCode) = {ATTRIBUTE(errorCode), ATTRIBUTE(errorMessage)};
};

struct UserIdentity {
    int uuid = 0;
    int sid = 0;
    int sidInst = 0;
    int terminalSid = 0;
    int terminalSidInst = 0;
    std::vector<int> eids;

    ATTRIBUTES(UserIdentity) = {ATTRIBUTE(uuid),
                                ATTRIBUTE(sid),
                                ATTRIBUTE(sidInst),
                                ATTRIBUTE(terminalSid),
                                ATTRIBUTE(terminalSidInst),
                                ATTRIBUTE(eids, MAY_LACK)};
};

struct AllOrNoneMismatchItem {  // an entitlement that failed an all-or-none check; flags are numbers
    int entitlementId = 0;
    int reasonCode = 0;
    int hasPricingInfo = 0;
    int pricingSource = 0;
    int pricingClass = 0;
    int hasMop = 0;
    int asidHasInsidePrice = 0;
    int asidMopLevel = 0;
    int userHasInsidePrice = 0;
    int userMopLevel = 0;

    ATTRIBUTES(AllOrNoneMismatchItem) = {
        ATTRIBUTE(entitlementId),      ATTRIBUTE(reasonCode),  ATTRIBUTE(hasPricingInfo),     ATTRIBUTE(pricingSource),
        ATTRIBUTE(pricingClass),       ATTRIBUTE(hasMop),      ATTRIBUTE(asidHasInsidePrice), ATTRIBUTE(asidMopLevel),
        ATTRIBUTE(userHasInsidePrice), ATTRIBUTE(userMopLevel)};
};

struct UserPermissioningResponse {
    ErrorCode errorInfo;
    std::optional<UserIdentity> identity;
    std::vector<AllOrNoneMismatchItem> failures;
    std::optional<std::string> source;

    ATTRIBUTES(UserPermissioningResponse) = {ATTRIBUTE(errorInfo), ATTRIBUTE(identity), ATTRIBUTE(failures, MAY_LACK),
                                             ATTRIBUTE(source)};
};

struct PermissioningCounts {  // lists of ids in spite of its name
    std::vector<int> validConsumeEids;
    std::vector<int> invalidConsumeEids;
    std::vector<int> validConsumeServices;
    std::vector<int> invalidConsumeServices;
    std::vector<int> validProduceServices;
    std::vector<int> invalidProduceServices;

    ATTRIBUTES(PermissioningCounts) = {
        ATTRIBUTE(validConsumeEids, MAY_LACK),     ATTRIBUTE(invalidConsumeEids, MAY_LACK),
        ATTRIBUTE(validConsumeServices, MAY_LACK), ATTRIBUTE(invalidConsumeServices, MAY_LACK),
        ATTRIBUTE(validProduceServices, MAY_LACK), ATTRIBUTE(invalidProduceServices, MAY_LACK)};
};

struct PermissioningStats {
    uint64_t zuvid = 0;
    qent::DatetimeTz starttime;
    int duration = 0;
    PermissioningCounts stats;

    ATTRIBUTES(PermissioningStats) = {ATTRIBUTE(zuvid), ATTRIBUTE(starttime), ATTRIBUTE(duration), ATTRIBUTE(stats)};
};

struct PermissioningReport {
    std::string source;
    std::vector<PermissioningStats> data;

    ATTRIBUTES(PermissioningReport) = {ATTRIBUTE(source), ATTRIBUTE(data, MAY_LACK)};
};

struct Entitlement {
    std::string permissionService;
    std::vector<int> eids;

    ATTRIBUTES(Entitlement) = {ATTRIBUTE(permissionService), ATTRIBUTE(eids, MAY_LACK)};
};

struct SessionRevocation {
    int reasonCode = 0;
    std::string reasonDescription;

    ATTRIBUTES(SessionRevocation) = {ATTRIBUTE(reasonCode), ATTRIBUTE(reasonDescription)};
};

struct RequestErrorInfo {
    std::string description;

    ATTRIBUTES(RequestErrorInfo) = {ATTRIBUTE(description)};
};

enum class ErrorCategory { BAD_TOPIC, LIMIT, NOT_AUTHORIZED, SERVICE_NOT_AVAILABLE, UNCLASSIFIED };
constexpr std::array<std::string_view, 5> enumerators(ErrorCategory) {
    return {"BAD_TOPIC", "LIMIT", "NOT_AUTHORIZED", "SERVICE_NOT_AVAILABLE", "UNCLASSIFIED"};
}

}  // namespace Tarnwell::apimsg
