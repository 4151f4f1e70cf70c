#include "zrkapi_subscriptionfailover.h"

#include <algorithm>
#include <utility>

#include "zrkapi_servicestatusutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

using qormt::LockGuard;

void SubscriptionFailover::addService(const Ref<ServiceImpl>& service) {
    const unsigned code = ServiceStatusUtil::publishingCode(*service);
    if (code == 0 || service->registeredForPublishing) return;
    const ServiceConnectionView& view = *d_context.serviceConnectionView;

    LockGuard guard(d_mutex);
    Service& known = d_services[service->name.string()];
    std::erase_if(known.versions, [&](const Version& version) { return version.service == service.get(); });
    known.versions.push_back({service.get(), service});
    const std::optional<ConnectionContext> former = view.getServiceConnection(*service);
    place(&known, &known.versions.back());
    const bool hasMoved = view.getServiceConnection(*service) != former;
    guard.unlock();
    if (hasMoved) d_settings.subscriptionManager->failover({code});
}

void SubscriptionFailover::serviceDown(unsigned serviceCode) {
    const int id = ServiceStatusUtil::serviceId(serviceCode);
    failoverAll([id](const ServiceImpl& service, bool) { return service.ownsServiceId(id); });
}

void SubscriptionFailover::serviceUp(unsigned serviceCode) {
    const int id = ServiceStatusUtil::serviceId(serviceCode);
    failoverAll([id](const ServiceImpl& service, bool isParked) { return isParked && service.ownsServiceId(id); });
}

void SubscriptionFailover::connectionUp() {
    failoverAll([](const ServiceImpl&, bool isParked) { return isParked; });
}

void SubscriptionFailover::connectionDown(const ConnectionContext& connection) {
    const ServiceConnectionView& view = *d_context.serviceConnectionView;
    failoverAll([&](const ServiceImpl& service, bool) { return view.getServiceConnection(service) == connection; });
}

void SubscriptionFailover::failoverAll(const Condition& isConcerned) {
    std::vector<Ref<ServiceImpl>> locked;  // released after the mutex: others may let them go meanwhile
    std::set<unsigned> codes;
    LockGuard guard(d_mutex);
    for (auto& [name, service] : d_services) {
        std::erase_if(service.versions,
                      [&](const Version& version) { return !locked.emplace_back(version.weakRef.lock()); });
        for (Version& version : service.versions) {
            if (!isConcerned(*version.service, version.isParked)) continue;
            place(&service, &version);
            if (!version.isParked) codes.insert(ServiceStatusUtil::publishingCode(*version.service));
        }
    }
    guard.unlock();
    if (!codes.empty()) d_settings.subscriptionManager->failover(codes);
}

void SubscriptionFailover::place(Service* service, Version* version) {
    const Ref<ServiceImpl> placed(version->service);
    const std::vector<unsigned> codes = ServiceStatusUtil::subscriptionCodes(*placed);
    const std::vector<ConnectionContext> usable = d_settings.serviceAvailabilityMap->getAvailableConnections(codes);
    ServiceConnectionView& view = *d_context.serviceConnectionView;
    if (!usable.empty() && std::ranges::find(usable, view.getServiceConnection(*placed)) == usable.end()) {
        view.setServiceConnection(usable.front(), placed);
    }
    version->isParked = usable.empty();
    const bool isNewest = version == &service->versions.back();
    if (!isNewest || service->isDown == version->isParked) return;
    service->isDown = version->isParked;
    publish(service->isDown, *placed, codes);
}

void SubscriptionFailover::publish(bool isDown, const ServiceImpl& service, std::span<const unsigned> codes) {
    const auto message = ServiceStatusUtil::createMessage(*d_context.adminServiceHolder, isDown, service, codes);
    if (!message) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Publishing service notification: " << ServiceStatusUtil::print(*message, 4);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SERVICE_STATUS, message));
}

}  // namespace Tarnwell
