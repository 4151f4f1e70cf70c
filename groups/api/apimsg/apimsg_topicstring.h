// What topic strings and securities stand for: the requests that ask for it, and their answers.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "apimsg_authorization.h"
#include "apimsg_initialpaint.h"
#include "apimsg_resultcode.h"
#include "apimsg_serviceregistration.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

using ResolveReason = qenat::Customized<int, qenat::isWithin<0, 2>>;

struct ResolveRequest {  // the payload of RESOLVE_REQUEST
    std::vector<std::string> topicStringList;
    std::vector<std::string> originalUniqueTopicStringList;
    std::optional<ResolveReason> reason;

    ATTRIBUTES(ResolveRequest) = {ATTRIBUTE(topicStringList), ATTRIBUTE(originalUniqueTopicStringList),
                                  ATTRIBUTE(reason)};
};

struct ResolveResult {
    std::string topicString;
    ResultCode responseCode;
    std::optional<std::string> uniqueTopicString;
    std::vector<std::string> alternateTopicStrings;
    std::vector<Entitlement> permissions;

    ATTRIBUTES(ResolveResult) = {ATTRIBUTE(topicString), ATTRIBUTE(responseCode), ATTRIBUTE(uniqueTopicString),
                                 ATTRIBUTE(alternateTopicStrings, MAY_LACK), ATTRIBUTE(permissions, MAY_LACK)};
};

struct ResolveResponse {  // the payload of RESOLVE_RESPONSE
    std::vector<ResolveResult> resolveResult;

    ATTRIBUTES(ResolveResponse) = {ATTRIBUTE(resolveResult)};
};

struct ObjectIdResolveRequest {
    std::vector<Topic> topics;

    ATTRIBUTES(ObjectIdResolveRequest) = {ATTRIBUTE(topics)};
};

struct ObjectIdResolveResult {
    std::string topicString;
    std::optional<ErrorInfo> resolveError;
    std::string resolvedTopicString;
    int correlationId = 0;

    ATTRIBUTES(ObjectIdResolveResult) = {ATTRIBUTE(topicString), ATTRIBUTE(resolveError),
                                         ATTRIBUTE(resolvedTopicString), ATTRIBUTE(correlationId)};
};

struct ObjectIdResolveResponse : qenat::Choice<ErrorInfo, std::vector<ObjectIdResolveResult>> {
    enum { responseError, objectIdResolveResult };

    SELECTIONS(ObjectIdResolveResponse) = {SELECTION(responseError), SELECTION(objectIdResolveResult)};
};

struct SecurityDescription {
    std::optional<int> type;
    std::string security;
    std::optional<bool> forcedDelay;

    ATTRIBUTES(SecurityDescription) = {ATTRIBUTE(type), ATTRIBUTE(security), ATTRIBUTE(forcedDelay)};
};

struct KVDBResolveRequest {
    std::vector<SecurityDescription> securityList;

    ATTRIBUTES(KVDBResolveRequest) = {ATTRIBUTE(securityList, MAY_LACK)};
};

struct ObjectId {
    int objId1 = 0;
    int objId2 = 0;
    int objId3 = 0;

    ATTRIBUTES(ObjectId) = {ATTRIBUTE(objId1), ATTRIBUTE(objId2), ATTRIBUTE(objId3)};
};

struct CookieInfo {
    int cookie = 0;
    int instruction = 0;

    ATTRIBUTES(CookieInfo) = {ATTRIBUTE(cookie), ATTRIBUTE(instruction)};
};

using QuoteType = qenat::Customized<int, qenat::isWithin<0, 2>>;

struct RoundingInfo {
    QuoteType quoteType;
    int fractionBase = 0;
    int minNumDecimals = 0;
    int maxNumDecimals = 0;

    ATTRIBUTES(RoundingInfo) = {ATTRIBUTE(quoteType), ATTRIBUTE(fractionBase), ATTRIBUTE(minNumDecimals),
                                ATTRIBUTE(maxNumDecimals)};
};

struct SecurityInfo {
    UserPrivileges userPrivileges;
    ObjectId objectid;
    int monid = 0;
    std::vector<CookieInfo> cookieInfo;
    float priceScalingFactor = 0;
    int volumeScalingFactor = 0;
    short amberKey = 0;
    short subFlag = 0;
    std::string pricingSource;
    std::string uniqueId;
    std::vector<int> entitlementIds;
    short subSubFlag = 0;
    std::string parsekeyString;
    int secInfoBits = 0;
    RoundingInfo roundingInfo;
    bool hasVwap = false;
    bool hasMktVwap = false;

    ATTRIBUTES(SecurityInfo) = {ATTRIBUTE(userPrivileges),
                                ATTRIBUTE(objectid),
                                ATTRIBUTE(monid),
                                ATTRIBUTE(cookieInfo, MAY_LACK),
                                ATTRIBUTE(priceScalingFactor),
                                ATTRIBUTE(volumeScalingFactor),
                                ATTRIBUTE(amberKey),
                                ATTRIBUTE(subFlag),
                                ATTRIBUTE(pricingSource),
                                ATTRIBUTE(uniqueId),
                                ATTRIBUTE(entitlementIds, MAY_LACK),
                                ATTRIBUTE(subSubFlag),
                                ATTRIBUTE(parsekeyString),
                                ATTRIBUTE(secInfoBits),
                                ATTRIBUTE(roundingInfo),
                                ATTRIBUTE(hasVwap),
                                ATTRIBUTE(hasMktVwap)};
};

struct SecurityInfoResult {
    Result responseCode;
    std::optional<SecurityInfo> securityInfo;

    ATTRIBUTES(SecurityInfoResult) = {ATTRIBUTE(responseCode), ATTRIBUTE(securityInfo)};
};

struct KVDBResolveResponse {
    Result responseCode;
    std::optional<UserSettings> userSettings;
    std::vector<SecurityInfoResult> securityInfo;

    ATTRIBUTES(KVDBResolveResponse) = {ATTRIBUTE(responseCode), ATTRIBUTE(userSettings),
                                       ATTRIBUTE(securityInfo, MAY_LACK)};
};

struct SecurityInfoOld {
    UserPrivilegesOld userPrivileges;
    int monid = 0;
    ObjectId objectid;
    float priceScalingFactor = 0;
    int volumeScalingFactor = 0;

    ATTRIBUTES(SecurityInfoOld) = {ATTRIBUTE(userPrivileges), ATTRIBUTE(monid), ATTRIBUTE(objectid),
                                   ATTRIBUTE(priceScalingFactor), ATTRIBUTE(volumeScalingFactor)};
};

struct SecurityInfoResultOld {
    Result responseCode;
    std::optional<SecurityInfoOld> securityInfo;

    ATTRIBUTES(SecurityInfoResultOld) = {ATTRIBUTE(responseCode), ATTRIBUTE(securityInfo)};
};

struct KVDBResolveResponseOld {
    Result responseCode;
    std::optional<UserSettings> userSettings;
    std::vector<SecurityInfoResultOld> securityInfo;

    ATTRIBUTES(KVDBResolveResponseOld) = {ATTRIBUTE(responseCode), ATTRIBUTE(userSettings),
                                          ATTRIBUTE(securityInfo, MAY_LACK)};
};

}  // namespace Tarnwell::apimsg
