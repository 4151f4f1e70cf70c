// Which connection serves each service code and each service at the moment. Others decide that; an entry stays when its
// connection goes, until they name another. It keeps no service. Any thread may call it, under any lock: it calls
// nobody.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

class ServiceConnectionView {
public:
    void setServiceCodeConnection(const ConnectionContext& connection, unsigned serviceCode);
    void setServiceConnection(const ConnectionContext& connection, const Ref<ServiceImpl>& service);
    void addService(const ConnectionContext& connection, const Ref<ServiceImpl>& service);  // unless it has one

    std::optional<ConnectionContext> getServiceCodeConnection(unsigned serviceCode) const;
    std::optional<ConnectionContext> getServiceConnection(const ServiceImpl& service) const;

    // The one with the most codes; of several, the one that gets there first when the codes are counted upwards.
    std::optional<ConnectionContext> getDefaultConnection() const;

    std::vector<unsigned> serviceCodesOnConnection(const ConnectionContext& connection) const;  // ascending

private:
    struct Placed {
        WeakRef<ServiceImpl> service;  // no other one gets its address
        ConnectionContext connection;
    };

    mutable qormt::Mutex d_mutex;
    std::map<unsigned, ConnectionContext> d_codes GUARDED_BY(d_mutex);
    std::map<const ServiceImpl*, Placed> d_services GUARDED_BY(d_mutex);
    size_t d_maxNumServices GUARDED_BY(d_mutex) = 16;                        // then those that have gone are looked for
    mutable std::optional<ConnectionContext> d_default GUARDED_BY(d_mutex);  // once it has been asked for
};

}  // namespace Tarnwell
