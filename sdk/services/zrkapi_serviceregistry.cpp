/*
 * Keeps services in a map by name and looks them up by name, by id or by the identity that
 * registered them. A second map holds references to services given out as plain pointers, so these
 * outlive their removal from the first. One mutex guards both maps, and results are handed out as
 * counted references or copies, so they stay valid after it is released.
 */
#include "zrkapi_serviceregistry.h"

#include <algorithm>
#include <utility>

#include "qenb_stringutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

// Resolution ids count where their part is among these.
bool hasId(const ServiceImpl& service, int id, int parts) {
    const auto isOfOperation = [id](const auto& operation) { return operation->serviceId == id; };
    return service.defaultServiceId == id || std::ranges::any_of(service.operations(), isOfOperation) ||
           (parts & ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION && service.subscriberResolutionServiceId == id) ||
           (parts & ZRKAPI_REGISTRATIONPARTS_PUBLISHER_RESOLUTION && service.publisherResolutionServiceId == id);
}

// Lets both resolution ids count, whether or not they are registered.
constexpr int ALL_PARTS = ~0;

}  // namespace

bool IsBeforeInAnyCase::operator()(std::string_view a, std::string_view b) const {
    // Names that differ only in case are equivalent here, and so share one entry.
    return qenb::StringUtil::lowerCaseCmp(a, b) < 0;
}

Ref<ServiceImpl> ServiceRegistry::find(std::string_view name) const {
    LockGuard guard(d_mutex);
    const auto found = d_services.find(name);
    return found == d_services.end() ? nullptr : found->second;
}

Ref<ServiceImpl> ServiceRegistry::findById(int id) const {
    LockGuard guard(d_mutex);
    for (const auto& [name, service] : d_services) {
        if (hasId(*service, id, ALL_PARTS)) return service;
    }
    return nullptr;
}

Ref<ServiceImpl> ServiceRegistry::findRegisteredById(int id) const {
    LockGuard guard(d_mutex);
    for (const auto& [name, service] : d_services) {
        if (!hasId(*service, id, ALL_PARTS)) continue;  // without the service's lock, as every request comes here
        // Ids of the service or an operation match without regard to parts. With only the
        // subscriber part registered and resolution ids 8 and 9, 8 is found and 9 is not.
        if (hasId(*service, id, 0) || hasId(*service, id, service->registration().options->partsToRegister)) {
            return service;
        }
    }
    return nullptr;
}

std::vector<std::string> ServiceRegistry::namesRegisteredBy(const UserHandleImpl* identity) const {
    LockGuard guard(d_mutex);
    std::vector<std::string> names;
    for (const auto& [name, service] : d_services) {
        // Compares addresses, so null matches services without an identity. The service's lock is
        // taken inside the registry's, which is why no caller may hold one.
        if (service->registration().identity.get() == identity) names.push_back(name);
    }
    return names;
}

bool ServiceRegistry::add(const std::string& name, Ref<ServiceImpl> service) {
    LockGuard guard(d_mutex);
    // A held name keeps both its service and its spelling.
    return d_services.try_emplace(name, std::move(service)).second;
}

void ServiceRegistry::set(const std::string& name, Ref<ServiceImpl> service) {
    LockGuard guard(d_mutex);
    std::swap(d_services[name], service);  // the former one goes after the guard
}

Ref<ServiceImpl> ServiceRegistry::remove(std::string_view name) {
    LockGuard guard(d_mutex);
    const auto found = d_services.find(name);
    // The reference moves out to the caller, so a last one is not released under the mutex.
    return found == d_services.end() ? nullptr : std::move(d_services.extract(found).mapped());
}

ServiceImpl* ServiceRegistry::lend(std::string_view name) {
    LockGuard guard(d_mutex);
    const auto found = d_services.find(name);
    if (found == d_services.end()) return nullptr;
    const Ref<ServiceImpl>& service = found->second;
    // Keyed by address, so lending again adds nothing. Entries are not erased, which keeps the
    // pointer valid as long as the registry.
    return d_lent.try_emplace(service.get(), service).first->second.get();
}

// One whose topics are still being ended would lose those that it gets now.
Ref<ServiceImpl> ServiceRegistry::lentOr(const Ref<ServiceImpl>& service) const {
    LockGuard guard(d_mutex);
    for (const auto& [address, lent] : d_lent) {
        // The name, digest and catalog id must all agree.
        if (lent->name == service->name && lent->definitionDigest == service->definitionDigest &&
            lent->serviceCatalogId == service->serviceCatalogId && !lent->isBeingDeregistered) {
            return lent;
        }
    }
    return service;
}

}  // namespace Tarnwell
