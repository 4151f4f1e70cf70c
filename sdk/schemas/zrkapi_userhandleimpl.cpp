#include "zrkapi_userhandleimpl.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "zrkapi_export.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

void UserHandleImpl::setRights(Rights rights) {
    qormt::WriteLockGuard guard(d_lock);
    std::swap(d_rights, rights);
}

int UserHandleImpl::seatType() const {
    qormt::ReadLockGuard guard(d_lock);
    return d_rights.seatType;
}

bool UserHandleImpl::isAuthorizedForService(int serviceId, std::optional<int> catalogId) const {
    constexpr int mustBeGranted = 0x8000000;
    qormt::ReadLockGuard guard(d_lock);
    if (!d_rights.isAuthorized) return false;
    if (catalogId && !d_rights.catalogIds.empty()) return d_rights.catalogIds.contains(*catalogId);
    return !(serviceId & mustBeGranted) || d_rights.serviceIds.contains(serviceId);
}

bool UserHandleImpl::checkEntitlements(std::span<const int> ids, std::span<int> failed, int* numFailed) const {
    qormt::ReadLockGuard guard(d_lock);
    bool hasAll = d_rights.isAuthorized;
    size_t count = 0;
    for (const int id : ids) {
        if (d_rights.entitlementIds.contains(id)) continue;
        hasAll = false;
        if (count < failed.size()) failed[count++] = id;
    }
    *numFailed = static_cast<int>(count);
    return hasAll;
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
    if (!zrkapi_Identity_isAuthorized(identity, service)) return 0;
    const auto check = [&](std::span<const int> wanted) {
        const size_t room = failedIds && failedCount ? std::max(*failedCount, 0) : 0;
        int numFailed = 0;
        const bool hasAll =
            static_cast<UserHandleImpl*>(identity)->checkEntitlements(wanted, {failedIds, room}, &numFailed);
        if (failedCount) *failedCount = numFailed;
        return hasAll;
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
