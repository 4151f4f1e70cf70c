// Initial values of securities, page privileges, and the settings and privileges of users.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_delivery.h"
#include "apimsg_resultcode.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

struct KVUniqueSecurityIdentifier {
    std::string uniqueId;
    std::string feedSource;
    int flag = 0;
    std::string uniqueSecurity;
    std::string originalSecurity;
    std::optional<bool> forcedDelay;
    std::optional<int> summaryEventId;

    ATTRIBUTES(KVUniqueSecurityIdentifier) = {
        ATTRIBUTE(uniqueId),         ATTRIBUTE(feedSource),  ATTRIBUTE(flag),          ATTRIBUTE(uniqueSecurity),
        ATTRIBUTE(originalSecurity), ATTRIBUTE(forcedDelay), ATTRIBUTE(summaryEventId)};
};

struct InitialPaintDataRequest {
    std::vector<KVUniqueSecurityIdentifier> securityList;

    ATTRIBUTES(InitialPaintDataRequest) = {ATTRIBUTE(securityList)};
};

struct InitialPaintDataRequestViaTallyrt {
    std::vector<KVUniqueSecurityIdentifier> securityList;
    std::vector<int> fields;
    bool allFields = false;

    ATTRIBUTES(InitialPaintDataRequestViaTallyrt) = {ATTRIBUTE(securityList), ATTRIBUTE(fields),
                                                     ATTRIBUTE(allFields, MAY_LACK)};
};

struct InitialPaintData {
    std::vector<char> smartFields;

    ATTRIBUTES(InitialPaintData) = {ATTRIBUTE(smartFields)};
};

struct InitialPaintResult {
    Result responseCode;
    std::optional<InitialPaintData> initialPaintData;
    bool milliSecondModeOn = false;
    std::optional<int> currTradingDate;
    std::optional<unsigned short> expectedNewDayTime;
    std::optional<unsigned int> latestNewDayTime;

    ATTRIBUTES(InitialPaintResult) = {ATTRIBUTE(responseCode),
                                      ATTRIBUTE(initialPaintData),
                                      ATTRIBUTE(milliSecondModeOn, "MilliSecondModeOn", MAY_LACK),
                                      ATTRIBUTE(currTradingDate),
                                      ATTRIBUTE(expectedNewDayTime),
                                      ATTRIBUTE(latestNewDayTime)};
};

struct InitialPaintDataResponse {
    Result responseCode;
    std::vector<InitialPaintResult> initialPaintResult;

    ATTRIBUTES(InitialPaintDataResponse) = {ATTRIBUTE(responseCode), ATTRIBUTE(initialPaintResult, MAY_LACK)};
};

struct PageId {
    int brokerId = 0;
    int category = 0;
    std::optional<int> pageNum;

    ATTRIBUTES(PageId) = {ATTRIBUTE(brokerId), ATTRIBUTE(category), ATTRIBUTE(pageNum)};
};

struct KVDBPagePrivilegeCheck {
    std::vector<PageId> pages;

    ATTRIBUTES(KVDBPagePrivilegeCheck) = {ATTRIBUTE(pages)};
};

struct PageInfo {
    PageId pageId;
    Result responseCode;
    std::vector<int> eids;
    uint64_t monid = 0;
    int firmId = 0;

    ATTRIBUTES(PageInfo) = {ATTRIBUTE(pageId), ATTRIBUTE(responseCode), ATTRIBUTE(eids, MAY_LACK),
                            ATTRIBUTE(monid, MAY_LACK), ATTRIBUTE(firmId, MAY_LACK)};
};

struct KVDBPagePrivilegeCheckResponse {
    Result responseCode;
    std::vector<PageInfo> pageInfo;

    ATTRIBUTES(KVDBPagePrivilegeCheckResponse) = {ATTRIBUTE(responseCode), ATTRIBUTE(pageInfo, "PageInfo")};
};

struct UserSettings {
    int tzdfOffset = 0;
    bool dividentAdjustmentRequired = false;
    bool usePreviousCloseBeforeOpen = false;
    std::string eids;
    bool mktDataOnly = false;
    std::optional<bool> hasVwapSecondsOverrides;

    ATTRIBUTES(UserSettings) = {ATTRIBUTE(tzdfOffset),
                                ATTRIBUTE(dividentAdjustmentRequired),
                                ATTRIBUTE(usePreviousCloseBeforeOpen),
                                ATTRIBUTE(eids),
                                ATTRIBUTE(mktDataOnly),
                                ATTRIBUTE(hasVwapSecondsOverrides)};
};

struct UserPrivileges {
    int realTimeLevel = 0;

    ATTRIBUTES(UserPrivileges) = {ATTRIBUTE(realTimeLevel)};
};

struct UserPrivilegesOld {
    bool delayed = false;

    ATTRIBUTES(UserPrivilegesOld) = {ATTRIBUTE(delayed)};
};

struct FieldValue : qenat::Choice<int, double, std::string, qent::DatetimeTz> {
    enum { integerValue, doubleValue, stringValue, dateTimeValue };

    SELECTIONS(FieldValue) = {SELECTION(integerValue), SELECTION(doubleValue), SELECTION(stringValue),
                              SELECTION(dateTimeValue)};
};

struct FieldOverride {
    FieldIdentifier fieldId;
    FieldValue value;

    ATTRIBUTES(FieldOverride) = {ATTRIBUTE(fieldId), ATTRIBUTE(value)};
};

}  // namespace Tarnwell::apimsg
