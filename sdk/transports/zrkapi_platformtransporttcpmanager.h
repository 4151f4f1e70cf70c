// Makes the TCP transports of a session, and owns what their connections live on.
//
// Connections are made by the adapter, or, where ZRKAPI_USEAPICM is 0, by the session pool alone, which knows no TLS.
// Either way they live in the pool.
#pragma once

#include "zrkapi_apicmadapter.h"
#include "zrkapi_apiinterfaceimpl.h"
#include "zrkapi_clientsessionfactory.h"
#include "zrkapi_platformtransporttcp.h"

namespace Tarnwell {

class PlatformTransportTcpManager : public PlatformTransportManager {
public:
    PlatformTransportTcpManager(const TransportConfig& config, Ref<EventDispatcherImpl> dispatcher);

    int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address,
                        int platformId) override;
    int start() override;
    void stop() override;

private:
    PlatformTransportTcp::ConnectFunction connectByPool();

    const int d_sessionId;
    const TransportConfig::SessionKind d_sessionKind;
    const bool d_usesAdapter;
    const std::string d_features;
    const Ref<EventDispatcherImpl> d_dispatcher;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler;

    // The pool is destroyed first of these, as it gives the sessions back.
    ApiInterfaceImplFactory d_sessions;
    std::deque<ClientSessionFactory> d_clientFactories;  // one for each transport that connects by the pool
    ApicmAdapter d_adapter;
    qavmt::SessionPool d_sessionPool;
};

}  // namespace Tarnwell
