#include "zrkapi_userhandleimpl.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <utility>

#include "apimsg_apikeyoptionutil.h"
#include "apimsg_vocabulary.h"
#include "qutl_log.h"
#include "zrkapi_export.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::OptionType;
using qormt::ReadLockGuard;
using qormt::WriteLockGuard;

UserHandleImpl::Id UserHandleImpl::generateId() {
    static std::atomic<uint32_t> counter{0};
    thread_local std::minstd_rand random{std::random_device()()};
    Id id;
    qors::storeBigEndian<uint32_t>(&id[0], counter++);
    qors::storeBigEndian<uint32_t>(&id[4], static_cast<uint32_t>(random()));
    return id;
}

// ---- What the network has said

void UserHandleImpl::setAuthorization(const ConnectionContext& connection, const MessageProlog& header) {
    ZRK_LOG_CATEGORY("UserHandleImpl.setAuthorization");
    const auto option = header.findOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO);
    if (option == header.optionsEnd()) return;
    apimsg::IdentityRecord record;
    if (!record.load(option->data())) ZRK_LOG(WARN) << "Failed to parse ZUVID from option";

    WriteLockGuard guard(d_lock);
    d_userInfos[connection] = option->data();
    d_isAuthorized = true;
    d_authorizationServiceCode = header.serviceCode();
    if (record.isValid()) d_fields = std::move(record.fields);
}

void UserHandleImpl::setEncryptedAuthInfo(int type, std::string_view token) {
    WriteLockGuard guard(d_lock);
    d_encryptedAuthInfo.assign(4, '\0').append(token);
    qors::storeBigEndian<int32_t>(d_encryptedAuthInfo.data(), type);
}

void UserHandleImpl::suppressEncryptedAuthInfo(bool isSuppressed) {
    WriteLockGuard guard(d_lock);
    d_suppressesEncryptedAuthInfo = isSuppressed;
}

void UserHandleImpl::setEntitlements(const Entitlements& entitlements) {
    WriteLockGuard guard(d_lock);
    replace(entitlements);
}

void UserHandleImpl::addEntitlements(const Entitlements& entitlements) {
    WriteLockGuard guard(d_lock);
    insert(entitlements);
}

void UserHandleImpl::replace(const Entitlements& entitlements) {
    d_serviceCodes.clear();
    d_publishedServiceCodes.clear();
    d_catalogIds.clear();
    d_entitlementIds.clear();
    insert(entitlements);
}

void UserHandleImpl::insert(const Entitlements& entitlements) {
    d_serviceCodes.insert(entitlements.serviceCodes.begin(), entitlements.serviceCodes.end());
    d_publishedServiceCodes.insert(entitlements.publishedServiceCodes.begin(),
                                   entitlements.publishedServiceCodes.end());
    d_catalogIds.insert(entitlements.catalogIds.begin(), entitlements.catalogIds.end());
    d_entitlementIds.insert(entitlements.entitlementIds.begin(), entitlements.entitlementIds.end());
}

void UserHandleImpl::removeConnection(const ConnectionContext& connection) {
    WriteLockGuard guard(d_lock);
    d_userInfos.erase(connection);
}

void UserHandleImpl::withdrawAuthorization() {
    WriteLockGuard guard(d_lock);
    if (!d_userInfos.empty()) return;
    d_isAuthorized = false;
    d_authorizationServiceCode = -1;
    d_encryptedAuthInfo.clear();
    replace({});
}

// ---- Questions

bool UserHandleImpl::isAuthorized() const {
    ReadLockGuard guard(d_lock);
    return d_isAuthorized;
}

bool UserHandleImpl::isAuthorizedOn(const ConnectionContext& connection) const {
    ReadLockGuard guard(d_lock);
    return d_userInfos.contains(connection);
}

bool UserHandleImpl::mayBeUsedOn(const ConnectionContext& connection) const {
    ReadLockGuard guard(d_lock);
    return !d_isAuthorized || d_userInfos.contains(connection);
}

std::vector<ConnectionContext> UserHandleImpl::authorizedConnections() const {
    std::vector<ConnectionContext> connections;
    ReadLockGuard guard(d_lock);
    for (const auto& [connection, userInfo] : d_userInfos) connections.push_back(connection);
    return connections;
}

int UserHandleImpl::authorizationServiceCode() const {
    ReadLockGuard guard(d_lock);
    return d_authorizationServiceCode;
}

int UserHandleImpl::seatType() const {
    ReadLockGuard guard(d_lock);
    return d_fields.seatType;
}

apimsg::IdentityFields UserHandleImpl::fields() const {
    ReadLockGuard guard(d_lock);
    return d_fields;
}

bool UserHandleImpl::hasServiceCode(int serviceCode) const {
    ReadLockGuard guard(d_lock);
    return d_isAuthorized && (d_serviceCodes.contains(serviceCode) || d_publishedServiceCodes.contains(serviceCode));
}

bool UserHandleImpl::grants(int serviceId, std::optional<int> catalogId) const {
    constexpr int mustBeGranted = 0x8000000;
    if (!d_isAuthorized) return false;
    if (catalogId && !d_catalogIds.empty()) return d_catalogIds.contains(*catalogId);
    return !(serviceId & mustBeGranted) || d_serviceCodes.contains(serviceId);
}

bool UserHandleImpl::isAuthorizedForService(int serviceId, std::optional<int> catalogId) const {
    ReadLockGuard guard(d_lock);
    return grants(serviceId, catalogId);
}

bool UserHandleImpl::checkEntitlements(int serviceId, std::optional<int> catalogId, std::span<const int> ids,
                                       std::span<int> failed, int* numFailed) const {
    ReadLockGuard guard(d_lock);
    if (!grants(serviceId, catalogId)) return false;
    bool hasAll = true;
    size_t count = 0;
    for (const int id : ids) {
        if (d_entitlementIds.contains(id)) continue;
        hasAll = false;
        if (count < failed.size()) failed[count++] = id;
    }
    if (numFailed) *numFailed = static_cast<int>(count);
    return hasAll;
}

// ---- Headers. One that has no room for an option goes without it, and the server refuses what needs it.

bool UserHandleImpl::replaceAuthorization(MessageProlog* header, const ConnectionContext& connection) const {
    for (auto option = header->optionsBegin(); option != header->optionsEnd();) {
        const bool isAuthorization = option->type() == OptionType::PROTOCOL_OPTION_AUTH_USER_INFO ||
                                     option->type() == OptionType::PROTOCOL_ENCRYPTED_AUTH_INFO;
        option = isAuthorization ? header->removeOption(option) : ++option;
    }
    ReadLockGuard guard(d_lock);
    const auto found = d_userInfos.find(connection);
    if (found == d_userInfos.end()) return false;
    if (!found->second.empty()) (void)header->addOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO, found->second);
    if (!d_suppressesEncryptedAuthInfo && !d_encryptedAuthInfo.empty()) {
        (void)header->addOption(OptionType::PROTOCOL_ENCRYPTED_AUTH_INFO, d_encryptedAuthInfo);
    }
    return true;
}

void UserHandleImpl::setCredentials(Credentials credentials) {
    WriteLockGuard guard(d_lock);
    d_credentials = std::move(credentials);
}

void UserHandleImpl::appendKeyOption(MessageProlog* header) const {
    ZRK_LOG_CATEGORY("UserHandleImpl.appendKeyOption");
    ReadLockGuard guard(d_lock);
    if (!d_credentials.apiKey) return;
    ZRK_LOG(TRACE) << "Appending the API key to the message prolog";
    std::vector<char> data;
    if (apimsg::ApiKeyOptionUtil::encodeApiKeyOption(&data, {*d_credentials.apiKey}) != 0) {
        ZRK_LOG(ERROR) << "Internal error: Failed to encode ApiKey";
    } else if (!header->addOption(OptionType::PROTOCOL_OPTION_API_KEY, {data.data(), data.size()})) {
        ZRK_LOG(ERROR) << "Internal error: failed to append ApiKeyOption";
    }
}

void UserHandleImpl::appendAppCredentials(MessageProlog* header) const {
    ZRK_LOG_CATEGORY("UserHandleImpl.appendAppCredentials");
    ReadLockGuard guard(d_lock);
    if (d_fields.seatType == apimsg::IdentityFields::NO_SEAT_TYPE) {
        ZRK_LOG(WARN) << "Application credentials not added to prolog: the seat type is not valid.";
        return;
    }
    const apimsg::IdentityRecord record{apimsg::IdentityRecord::SHORT_FORM, d_fields};
    ZRK_LOG(DEBUG) << "Adding scoped zuvid '" << record << "' to message prolog";
    if (const std::optional<std::string> data = record.store()) {
        (void)header->addOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO, *data);
    } else {
        ZRK_LOG(WARN) << "Error streaming out Zuvid";
    }
}

void UserHandleImpl::appendIdentOptions(MessageProlog* header) const {
    constexpr uint32_t databaseFlags = 2;
    ReadLockGuard guard(d_lock);
    if (d_credentials.apiIdent)
        (void)header->addOption(OptionType::TAIL_OPTION_API_IDENT, d_credentials.apiIdent->bytes());
    if (d_credentials.wantsDatabaseFlags) (void)header->addOption(OptionType::APP_OPTION_KVDB_FLAGS, databaseFlags);
}

}  // namespace Tarnwell

using namespace Tarnwell;

int zrkapi_Identity_addRef(zrkapi_Identity* identity) {
    if (nonNull({{identity, "Invalid Identity handle"}})) return 0;
    return identity->addRef();
}

void zrkapi_Identity_release(zrkapi_Identity* identity) {
    if (identity) identity->release();
}

int zrkapi_Identity_getSeatType(zrkapi_Identity* identity, int* seatType) {
    if (int rc = nonNull({{identity, "Invalid Identity handle"}, {seatType, "seatType ptr is NULL"}})) return rc;
    *seatType = static_cast<UserHandleImpl*>(identity)->seatType();
    return 0;
}

int zrkapi_Identity_isAuthorized(zrkapi_Identity* identity, zrkapi_Service* service) {
    if (!identity || !service) return 0;
    const ServiceImpl& wanted = *static_cast<ServiceImpl*>(service);
    return static_cast<UserHandleImpl*>(identity)->isAuthorizedForService(wanted.defaultServiceId,
                                                                          wanted.serviceCatalogId);
}

int zrkapi_Identity_hasEntitlements(zrkapi_Identity* identity, zrkapi_Service* service, zrkapi_Element* entitlements,
                                    const int* ids, size_t count, int* failedIds, int* failedCount) {
    if (!identity || !service) return 0;
    const auto check = [&](std::span<const int> wanted) {
        const ServiceImpl& of = *static_cast<ServiceImpl*>(service);
        const size_t room = failedIds && failedCount ? std::max(*failedCount, 0) : 0;
        return static_cast<UserHandleImpl*>(identity)->checkEntitlements(of.defaultServiceId, of.serviceCatalogId,
                                                                         wanted, {failedIds, room}, failedCount);
    };
    if (!entitlements) return (ids || count == 0) && check({ids, count});

    if (zrkapi_Element_datatype(entitlements) != ZRKAPI_DATATYPE_INT32) return 0;
    return exported(
        [&] {
            std::vector<int> values(zrkapi_Element_numValues(entitlements));
            for (size_t i = 0; i < values.size(); ++i) {
                if (zrkapi_Element_getValueAsInt32(entitlements, &values[i], i) != 0) return false;
            }
            return check(values);
        },
        false);
}

// The older names.

int zrkapi_UserHandle_addRef(zrkapi_Identity* identity) { return zrkapi_Identity_addRef(identity); }

void zrkapi_UserHandle_release(zrkapi_Identity* identity) { zrkapi_Identity_release(identity); }

int zrkapi_UserHandle_hasEntitlements(zrkapi_Identity* identity, zrkapi_Service* service, zrkapi_Element* entitlements,
                                      const int* ids, size_t count, int* failedIds, int* failedCount) {
    return zrkapi_Identity_hasEntitlements(identity, service, entitlements, ids, count, failedIds, failedCount);
}
