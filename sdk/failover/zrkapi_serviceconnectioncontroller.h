// Decides which connection serves which service, and keeps the view right while connections come and go and servers
// announce service codes down and up. The probe strategy decides for requests, the fail-over for subscriptions.
//
// Any thread may call it, but under no manager's lock: it calls managers itself. It needs no stop: its timers and echo
// requests hold it weakly.
#pragma once

#include <deque>

#include "zrkapi_requestprobestrategy.h"
#include "zrkapi_subscriptionfailover.h"

namespace Tarnwell {

class ServiceConnectionController : public std::enable_shared_from_this<ServiceConnectionController> {
public:
    using Settings = SubscriptionFailover::Settings;

    ServiceConnectionController(const SessionContext& context, const Settings& settings);  // held by std::shared_ptr

    // When the routing domains know of it. A connection never comes up after it has gone down.
    void connectionUp(const ConnectionContext& connection);
    void connectionDown(const ConnectionContext& connection);

    void serviceUp(const ConnectionContext& connection, unsigned serviceCode);
    void serviceDown(const ConnectionContext& connection, unsigned serviceCode);

    // What is new goes to the first connection, or waits for one. What has a connection stays there.
    void addService(const Ref<ServiceImpl>& service);
    void addServiceCodes(const std::vector<unsigned>& serviceCodes);

private:
    using State = ProbeStrategyState;

    void addServiceCode(unsigned serviceCode) REQUIRES(d_mutex);

    template <class Operation, class... Arguments>
    void runStrategy(Operation operation, const Arguments&... arguments);
    void applyProbeState(const State& state);
    void scheduleTimer(unsigned serviceCode);
    void sendProbe(const State::ProbeRequest& request);
    void publish(const std::vector<State::ServiceNotice>& notices) const;
    Ref<ServiceImpl> findService(unsigned serviceCode, bool isDown) const;

    const SessionContext d_context;
    const Settings d_settings;
    qutl::ObjectCategory d_category;
    SubscriptionFailover d_failover;

    qormt::Mutex d_mutex;  // comes before those of the request provider and the view
    RequestProbeStrategy d_strategy GUARDED_BY(d_mutex);
    std::deque<State> d_states GUARDED_BY(d_mutex);  // one thread applies them, in order; the first is its current one
};

}  // namespace Tarnwell
