// The services that a session holds, opened or registered, by their names in any letter case. Where several fit, the
// order of the names counts; null is none. Any thread may call it, under any lock but a service's own.
//
// An application takes no reference to a service, so one that was lent to it is kept for good. It comes back into use
// when the network describes it again: who registers and deregisters for months gets the same few services.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

// The order of service names.
struct IsBeforeInAnyCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

class ServiceRegistry {
public:
    Ref<ServiceImpl> find(std::string_view name) const;

    // By the default id, that of an operation, or a resolution id.
    Ref<ServiceImpl> findById(int id) const;
    Ref<ServiceImpl> findRegisteredById(int id) const;  // resolution ids count only where their part is registered

    std::vector<std::string> namesRegisteredBy(const UserHandleImpl* identity) const;

    [[nodiscard]] bool add(const std::string& name,
                           Ref<ServiceImpl> service);  // false, and no change: the name is held
    void set(const std::string& name, Ref<ServiceImpl> service);
    Ref<ServiceImpl> remove(std::string_view name);

    ServiceImpl* lend(std::string_view name);
    // The lent service that is described like this new one; else the new one itself.
    Ref<ServiceImpl> lentOr(const Ref<ServiceImpl>& service) const;

private:
    mutable qormt::Mutex d_mutex;
    std::map<std::string, Ref<ServiceImpl>, IsBeforeInAnyCase> d_services GUARDED_BY(d_mutex);
    std::map<const ServiceImpl*, Ref<ServiceImpl>> d_lent GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
