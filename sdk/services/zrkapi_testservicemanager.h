// A service manager for tests on one thread: the test says which services there are, and how each opening ends.
#pragma once

#include <deque>

#include "zrkapi_servicemanager.h"
#include "zrkapi_serviceregistry.h"

namespace Tarnwell {

struct TestServiceManager : ServiceManager {
    struct Opening {
        std::string name;
        Completion completion;
    };

    // Ends the oldest opening; with a failure where there is no service.
    void complete(const Ref<ServiceImpl>& service,
                  const DetailedResult& failure = {2, "Unknown", "Test", "NOT_FOUND"}) {
        const Opening opening = std::move(openings.at(0));
        openings.pop_front();
        if (service) services.set(opening.name, service);
        if (opening.completion) opening.completion(service ? DetailedResult() : failure, service);
    }

    void openService(const std::string& name, const OwnedCorrelationId&, Completion completion, Version) override {
        if (isOutOfMemory) throw std::bad_alloc();
        openings.push_back({name, std::move(completion)});
    }
    Ref<ServiceImpl> findService(std::string_view name) const override { return services.find(name); }
    Ref<ServiceImpl> findServiceById(int id) const override { return services.findById(id); }
    ServiceImpl* lendService(std::string_view name) override { return services.lend(name); }

    ServiceRegistry services;
    std::deque<Opening> openings;
    bool isOutOfMemory = false;
};

}  // namespace Tarnwell
