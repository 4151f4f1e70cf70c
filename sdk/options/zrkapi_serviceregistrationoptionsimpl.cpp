#include "zrkapi_serviceregistrationoptionsimpl.h"

#include <algorithm>
#include <atomic>
#include <cinttypes>
#include <cstdio>

#include "qavso_ipv4address.h"
#include "qens_processutil.h"
#include "qormt_mutex.h"
#include "qors_systemtime.h"
#include "zrkapi_export.h"
#include "zrkapi_systemutil.h"

namespace Tarnwell {
namespace {

constexpr int maxSubServiceCode = 0xFFFFFF;

int checkOptions(const zrkapi_ServiceRegistrationOptions* options) {
    return nonNull({{options, "Null ServiceRegistrationOptions"}});
}

uint32_t localAddress() {  // 0 on a machine without a network
    static std::atomic<uint32_t> known{0};
    if (known != 0) return known;
    std::vector<std::string> addresses;
    if (!SystemUtil::getLocalIpAddresses(&addresses) || addresses.empty()) return 0;
    return known = ntohl(qavso::IPv4Address(addresses.front(), 0).address());
}

uint64_t nextTimeStampUs() {
    static constinit qormt::Mutex mutex;
    static uint64_t last = 0;
    const uint64_t now = qors::SystemTime::nowRealtimeClock().totalNanoseconds() / 1000;
    qormt::LockGuard guard(mutex);
    return last = std::max(now, last + 1);
}

}  // namespace

std::string ServiceRegistrationOptionsImplUtil::generateUniqueId() {
    char text[33];
    std::snprintf(text, sizeof text, "%08" PRIX32 "%08X%016" PRIX64, localAddress(),
                  unsigned(qens::ProcessUtil::getProcessId()), nextTimeStampUs());
    return text;
}

int checkSubServiceCodeRange(int begin, int end) {
    if (begin >= 0 && begin <= end && end <= maxSubServiceCode) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid sub-service code range specified");
}

int checkSubServiceCodePriority(int priority) {
    if (priority >= 0) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid sub-service code priority specified");
}

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_ServiceRegistrationOptions* zrkapi_ServiceRegistrationOptions_create() {
    return exported([] { return new zrkapi_ServiceRegistrationOptions; });
}

void zrkapi_ServiceRegistrationOptions_destroy(zrkapi_ServiceRegistrationOptions* options) { delete options; }

void zrkapi_ServiceRegistrationOptions_copy(zrkapi_ServiceRegistrationOptions* destination,
                                            const zrkapi_ServiceRegistrationOptions* source) {
    if (checkOptions(destination) || checkOptions(source)) return;
    exported([&] { *destination = zrkapi_ServiceRegistrationOptions(*source); });
}

zrkapi_ServiceRegistrationOptions* zrkapi_ServiceRegistrationOptions_duplicate(
    const zrkapi_ServiceRegistrationOptions* source) {
    if (checkOptions(source)) return nullptr;
    return exported([&] { return new zrkapi_ServiceRegistrationOptions(*source); });
}

void zrkapi_ServiceRegistrationOptions_setGroupId(zrkapi_ServiceRegistrationOptions* options, const char* groupId,
                                                  unsigned int length) {
    if (checkOptions(options) || (length && nonNull({{groupId, "Null groupId"}}))) return;
    exported([&] { options->groupId = std::string(groupId, std::min(length, unsigned{ZRKAPI_GROUPID_MAXLENGTH})); });
}

int zrkapi_ServiceRegistrationOptions_getGroupId(zrkapi_ServiceRegistrationOptions* options, char* buffer,
                                                 int* length) {
    if (int rc = checkOptions(options)) return rc;
    if (int rc = nonNull({{buffer, "Null buffer"}, {length, "Null length"}})) return rc;
    *length = int(options->groupId.copy(buffer, ZRKAPI_GROUPID_MAXLENGTH));
    return 0;
}

int zrkapi_ServiceRegistrationOptions_setServicePriority(zrkapi_ServiceRegistrationOptions* options, int priority) {
    if (int rc = checkOptions(options)) return rc;
    if (priority < 0) return -1;
    options->servicePriority = priority;
    return 0;
}

int zrkapi_ServiceRegistrationOptions_getServicePriority(zrkapi_ServiceRegistrationOptions* options) {
    return options ? options->servicePriority : -1;
}

void zrkapi_ServiceRegistrationOptions_setPartsToRegister(zrkapi_ServiceRegistrationOptions* options, int parts) {
    if (checkOptions(options)) return;
    options->partsToRegister = parts;
}

int zrkapi_ServiceRegistrationOptions_getPartsToRegister(zrkapi_ServiceRegistrationOptions* options) {
    return options ? options->partsToRegister : 0;
}

int zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange(zrkapi_ServiceRegistrationOptions* options,
                                                                   int begin, int end, int priority) {
    if (int rc = checkOptions(options)) return rc;
    if (int rc = checkSubServiceCodeRange(begin, end)) return rc;
    if (int rc = checkSubServiceCodePriority(priority)) return rc;
    return exported([&] { return options->activeSubServiceCodes.doAddRangeValue(begin, end, priority), 0; });
}

void zrkapi_ServiceRegistrationOptions_removeAllActiveSubServiceCodeRanges(zrkapi_ServiceRegistrationOptions* options) {
    if (checkOptions(options)) return;
    options->activeSubServiceCodes.removeAll();
}
