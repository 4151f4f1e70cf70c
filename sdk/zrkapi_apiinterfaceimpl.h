// The session on a connection as the TCP transport uses it, and the factory that decides how each is kept alive.
#pragma once

#include "apism_apisessionfactory.h"

namespace Tarnwell {

struct KeepAliveSettings {
    bool enabled = false;

    // For peers that don't answer requests. 0 is never.
    int sendIntervalSecs = 0;
    int recvIntervalSecs = 0;  // for those that don't say how often they send

    // For those that do.
    int inactivityIntervalMS = 0;
    int aliveResponseTimeoutMS = 0;
    int inactivityRetries = 0;
};

class ApiInterfaceImpl : public apism::ApiSession {
public:
    // Runs on the connection's thread. The payload is the callback's only until it returns.
    using MessageCallback = qor::function<void(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload)>;

    using ApiSession::ApiSession;
    ~ApiInterfaceImpl() override { stop(); }

    // On the connection's thread. Until then packets are dropped.
    void setMessageCallback(MessageCallback callback) { d_callback = std::move(callback); }

    void setTcpNoDelay();
    int writeQueueSize() const;  // in bytes; 0 for channels that don't belong to a pool

private:
    void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) override {
        if (d_callback) d_callback(prolog, payload);
    }

    MessageCallback d_callback;
};

class ApiInterfaceImplFactory : public apism::ApiSessionFactory {
public:
    // The scheduler outlives the sessions.
    ApiInterfaceImplFactory(qenmt::TimerEventScheduler* scheduler, const KeepAliveSettings& settings)
        : d_scheduler(scheduler), d_settings(settings) {}

    std::unique_ptr<apism::ApiSession> allocate(qavmt::AsyncChannel* channel, const apism::SessionInfo& info) override;

    // What suits a peer with these features.
    static apism::KeepAlive::Config chooseKeepAlive(const KeepAliveSettings& settings, const apism::SessionInfo& info);

private:
    qenmt::TimerEventScheduler* const d_scheduler;
    const KeepAliveSettings d_settings;
};

}  // namespace Tarnwell
