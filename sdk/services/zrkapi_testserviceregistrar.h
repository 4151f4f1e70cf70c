// A registrar for tests on one thread: the test says how each registration ends, and which ones are half done.
#pragma once

#include <deque>
#include <set>

#include "zrkapi_serviceregistrar.h"
#include "zrkapi_serviceregistry.h"

namespace Tarnwell {

struct TestServiceRegistrar : ServiceRegistrar {
    struct Registration {
        std::string name;
        Ref<UserHandleImpl> identity;
        ServiceRegistrationOptionsImpl options;
        Completion completion;
    };

    // It keeps its services where the service manager does.
    explicit TestServiceRegistrar(ServiceRegistry* services) : services(*services) {}

    // The service is registered from now on, with all its parts.
    void add(const Ref<ServiceImpl>& service, const Ref<UserHandleImpl>& identity = nullptr) {
        ServiceRegistrationOptionsImpl options;
        options.partsToRegister = ~ZRKAPI_REGISTRATIONPARTS_DEFAULT;
        service->setRegistration({identity, std::make_shared<ServiceRegistrationOptionsImpl>(options)});
        service->registeredForPublishing = true;
        services.set(service->name.string(), service);
    }

    // Ends the oldest registration; with a failure where there is no service.
    void complete(const Ref<ServiceImpl>& service,
                  const DetailedResult& failure = {2, "Unknown", "Test", "NOT_FOUND"}) {
        const Registration registration = std::move(registrations.at(0));
        registrations.pop_front();
        if (service) add(service, registration.identity);
        if (registration.completion) registration.completion(service ? DetailedResult() : failure, service);
    }

    void registerService(const std::string& name, const Ref<UserHandleImpl>& identity, const OwnedCorrelationId&,
                         const ServiceRegistrationOptionsImpl& options, Completion completion) override {
        registrations.push_back({name, identity, options, std::move(completion)});
    }
    std::shared_ptr<const Canceller> canceller() const override { return nullptr; }
    int deregisterService(const std::string& name, const Deregistered& onDeregistered) override {
        const Ref<ServiceImpl> service = services.remove(name);
        if (service) onDeregistered(service);
        return service ? 0 : 1;
    }
    int deregisterAllServices(const UserHandleImpl* identity, const Deregistered& onDeregistered) override {
        for (const std::string& name : services.namesRegisteredBy(identity)) deregisterService(name, onDeregistered);
        return 0;
    }
    int sendSubServiceCodeStatus(const std::string&, std::span<const Range>, std::span<const Range>) override {
        return 0;
    }
    Ref<ServiceImpl> findRegisteredServiceById(int id) const override { return services.findRegisteredById(id); }
    bool isPartlyRegisteredOn(std::string_view name, const ConnectionContext& connection) const override {
        const auto found = partlyRegistered.find(name);
        return found != partlyRegistered.end() && found->second.contains(connection);
    }
    std::string serviceNameForResolutionId(int id, const ConnectionContext& connection) const override {
        const auto found = resolutionIds.find(id);
        return found != resolutionIds.end() && isPartlyRegisteredOn(found->second, connection) ? found->second : "";
    }

    ServiceRegistry& services;
    std::deque<Registration> registrations;
    std::map<std::string, std::set<ConnectionContext>, IsBeforeInAnyCase> partlyRegistered;
    std::map<int, std::string> resolutionIds;  // of those
};

}  // namespace Tarnwell
