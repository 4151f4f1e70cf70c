// The session on a connection as the TCP transport uses it, and the factory that decides how each is kept alive.
#pragma once

#include "apism_apisessionfactory.h"
#include "qutl_log.h"
#include "zrkapi_platformtransport.h"
#include "zrkapi_transportconfig.h"

namespace Tarnwell {

class ApiInterfaceImpl : public apism::ApiSession {
public:
    // Runs on the connection's thread. The payload is the callback's only until it returns.
    using MessageCallback = qor::function<void(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload)>;

    // The category outlives the session too.
    ApiInterfaceImpl(qavmt::AsyncChannel* channel, const apism::SessionInfo& info,
                     const apism::KeepAlive::Config& keepAlive, qenmt::TimerEventScheduler* scheduler,
                     const qutl::CategoryHolder& category, TransportConfig::SessionKind sessionKind)
        : ApiSession(channel, info, keepAlive, scheduler), d_category(category), d_sessionKind(sessionKind) {}
    ~ApiInterfaceImpl() override { stop(); }

    // On the connection's thread. Until then packets are dropped.
    void setMessageCallback(MessageCallback callback) { d_callback = std::move(callback); }

    void setTcpNoDelay();

    // As those of the channel, which belongs to a pool. A provider's output has arrived when the peer's system has
    // acknowledged it, as the connection's end throws away what is on its way; a consumer's when it is sent.
    qavmt::Channel::Place outputEnd(Loss loss) const { return pooledChannel()->outputEnd(loss); }
    bool hasArrived(qavmt::Channel::Place* place) const;

private:
    void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) override {
        if (d_callback) d_callback(prolog, payload);
    }

    const qutl::CategoryHolder& d_category;
    const TransportConfig::SessionKind d_sessionKind;
    MessageCallback d_callback;
};

class ApiInterfaceImplFactory : public apism::ApiSessionFactory {
public:
    // The timer scheduler outlives the sessions, and so does this.
    explicit ApiInterfaceImplFactory(const TransportConfig& config);

    std::unique_ptr<apism::ApiSession> allocate(qavmt::AsyncChannel* channel, const apism::SessionInfo& info) override;

    // What suits a peer with these features.
    apism::KeepAlive::Config chooseKeepAlive(const apism::SessionInfo& info) const;

private:
    int readReceiveInterval(const std::string& sendInterval) const;

    qutl::ObjectCategory d_category;
    qenmt::TimerEventScheduler* const d_scheduler;
    const TransportConfig::SessionKind d_sessionKind;
    const bool d_isKeepAliveEnabled;
    const apism::AliveCheckConfig d_aliveCheck;
    const apism::HeartbeatConfig d_heartbeats;
};

}  // namespace Tarnwell
