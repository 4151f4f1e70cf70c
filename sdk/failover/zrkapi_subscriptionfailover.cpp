#include "zrkapi_subscriptionfailover.h"

#include <algorithm>

#include "zrkapi_servicestatusutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

void SubscriptionFailover::serviceDown(unsigned serviceCode) {
    const Services services = servicesThatSubscribeBy(serviceCode);
    failoverAll([&] { return services; });
}

void SubscriptionFailover::serviceUp(unsigned serviceCode) {
    const Services services = servicesThatSubscribeBy(serviceCode);
    failoverAll([&]() REQUIRES(d_mutex) {
        Services pending;
        for (const Ref<ServiceImpl>& service : services) {
            if (d_pending.contains(service.get())) pending.push_back(service);
        }
        return pending;
    });
}

void SubscriptionFailover::connectionUp() {
    failoverAll([&]() REQUIRES(d_mutex) {
        Services pending;
        for (const auto& [address, service] : d_pending) pending.push_back(service);
        return pending;
    });
}

void SubscriptionFailover::connectionDown(const ConnectionContext& connection) {
    failoverAll([&] { return d_context.serviceConnectionView->servicesOnConnection(connection); });
}

void SubscriptionFailover::failover(const Ref<ServiceImpl>& service) {
    failoverAll([&] { return Services{service}; });
}

SubscriptionFailover::Services SubscriptionFailover::servicesThatSubscribeBy(unsigned serviceCode) const {
    const int id = ServiceStatusUtil::serviceId(serviceCode);
    Services services = d_settings.serviceManager->findAllServicesById(id);
    std::erase_if(services, [&](const Ref<ServiceImpl>& service) { return !service->ownsServiceId(id); });
    return services;
}

void SubscriptionFailover::failoverAll(const std::function<Services()>& choose) {
    std::vector<unsigned> codes;
    qormt::LockGuard guard(d_mutex);
    for (const Ref<ServiceImpl>& service : choose()) {
        const unsigned code = ServiceStatusUtil::publishingCode(*service);
        if (code != 0 && place(service)) codes.push_back(code);
    }
    guard.unlock();
    for (const unsigned code : codes) d_settings.subscriptionManager->failover(code);
}

bool SubscriptionFailover::place(const Ref<ServiceImpl>& service) {
    const std::vector<unsigned> codes = ServiceStatusUtil::subscriptionCodes(*service);
    if (codes.empty()) return false;
    const std::vector<ConnectionContext> usable = d_settings.serviceAvailabilityMap->getAvailableConnections(codes);
    if (usable.empty()) {
        if (d_pending.emplace(service.get(), service).second) publish(true, *service, codes);
        return false;
    }
    ServiceConnectionView& view = *d_context.serviceConnectionView;
    if (std::find(usable.begin(), usable.end(), view.getServiceConnection(*service)) == usable.end()) {
        view.setServiceConnection(usable.front(), service);
    }
    if (d_pending.erase(service.get())) publish(false, *service, codes);
    return true;
}

void SubscriptionFailover::publish(bool isDown, const ServiceImpl& service, std::span<const unsigned> codes) {
    const auto message = ServiceStatusUtil::createMessage(*d_context.adminServiceHolder, isDown, service, codes);
    if (!message) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Publishing service notification: " << ServiceStatusUtil::print(*message, 4);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SERVICE_STATUS, message));
}

}  // namespace Tarnwell
