#include "zrkapi_serviceconnectionview.h"

namespace Tarnwell {

using qormt::LockGuard;

void ServiceConnectionView::setServiceCodeConnection(const ConnectionContext& connection, unsigned serviceCode) {
    LockGuard guard(d_mutex);
    d_codes.insert_or_assign(serviceCode, connection);
    d_default.reset();
}

void ServiceConnectionView::setServiceConnection(const ConnectionContext& connection, const Ref<ServiceImpl>& service) {
    LockGuard guard(d_mutex);
    d_services.insert_or_assign(service.get(), Placed{service, connection});
}

void ServiceConnectionView::addService(const ConnectionContext& connection, const Ref<ServiceImpl>& service) {
    std::vector<Ref<ServiceImpl>> used;  // outlives the guard: one may be let go meanwhile
    LockGuard guard(d_mutex);
    d_services.try_emplace(service.get(), Placed{service, connection});
    if (d_services.size() <= d_maxNumServices) return;
    std::erase_if(d_services, [&](const auto& entry) { return !used.emplace_back(entry.second.service.lock()); });
    d_maxNumServices = 2 * d_services.size() + 16;
}

std::optional<ConnectionContext> ServiceConnectionView::getServiceCodeConnection(unsigned serviceCode) const {
    LockGuard guard(d_mutex);
    const auto found = d_codes.find(serviceCode);
    return found == d_codes.end() ? std::nullopt : std::optional(found->second);
}

std::optional<ConnectionContext> ServiceConnectionView::getServiceConnection(const ServiceImpl& service) const {
    LockGuard guard(d_mutex);
    const auto found = d_services.find(&service);
    return found == d_services.end() ? std::nullopt : std::optional(found->second.connection);
}

std::optional<ConnectionContext> ServiceConnectionView::getDefaultConnection() const {
    LockGuard guard(d_mutex);
    if (d_default) return d_default;
    std::map<ConnectionContext, int> counts;
    for (const auto& [code, connection] : d_codes) {
        const int count = ++counts[connection];
        if (!d_default || count > counts[*d_default]) d_default = connection;
    }
    return d_default;
}

std::vector<unsigned> ServiceConnectionView::serviceCodesOnConnection(const ConnectionContext& connection) const {
    LockGuard guard(d_mutex);
    std::vector<unsigned> codes;
    for (const auto& [code, place] : d_codes) {
        if (place == connection) codes.push_back(code);
    }
    return codes;
}

}  // namespace Tarnwell
