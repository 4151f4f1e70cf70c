// How the session pool comes to its sessions: over fresh channels after a handshake, as client or as server, and over
// channels on which somebody has shaken hands before.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "apism_apisession.h"
#include "apism_kavmuxsessionnegotiator.h"
#include "qavmt_session.h"
#include "qormt_mutex.h"

namespace Tarnwell::apism {

// Makes the session itself, once a channel is negotiated; on the channel's thread.
class ApiSessionFactory {
public:
    virtual ~ApiSessionFactory() = default;
    virtual std::unique_ptr<ApiSession> allocate(qavmt::AsyncChannel* channel, const SessionInfo& info) = 0;  // or null
};

// The given factory outlives these.
class SessionPoolFactory : public qavmt::SessionFactory {
public:
    explicit SessionPoolFactory(ApiSessionFactory* sessions) : d_sessions(sessions) {}

    void deallocate(qavmt::Session* session) override { delete session; }

protected:
    void makeSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const Callback& callback);

private:
    ApiSessionFactory* const d_sessions;
};

class NegotiatingSessionFactory : public SessionPoolFactory {
public:
    using Negotiator = KavmuxSessionNegotiator;

    // Appends the ids of the compression schemes for the next handshake.
    using CompressionSupplier = qor::function<void(std::vector<int>* compressions)>;

    NegotiatingSessionFactory(ApiSessionFactory* sessions, Negotiator::Side side, Negotiator::Settings settings,
                              CompressionSupplier compressions = nullptr);

    // Tells peers that this side answers when it is asked whether it is alive, unless the features say something on
    // that. Before the first channel.
    void addAliveRequestFeature();

    void allocate(qavmt::AsyncChannel* channel, Callback callback) override;

protected:
    // Completes what this peer is told; false when it is too late to begin.
    virtual bool prepare(Negotiator::Settings*, const qavmt::AsyncChannel&) { return true; }

private:
    const Negotiator::Side d_side;
    Negotiator::Settings d_settings;
    const CompressionSupplier d_compressions;
};

class ApiPreEstablishedSessionFactory : public SessionPoolFactory {
public:
    using SessionPoolFactory::SessionPoolFactory;

    // What was negotiated on the connection between the two addresses in it, before its socket goes to the pool. Any
    // thread may call these.
    void add(const SessionInfo& info);
    int remove(const SessionInfo& info);  // 0, or -1: the pool has asked for it, or there was none

    // Also tells the server that the session begins.
    void allocate(qavmt::AsyncChannel* channel, Callback callback) override;

private:
    using Addresses = std::pair<qavso::IPv4Address, qavso::IPv4Address>;  // peer, local

    qormt::Mutex d_mutex;
    std::map<Addresses, SessionInfo> d_pending GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::apism
