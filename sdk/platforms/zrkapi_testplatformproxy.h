// A platform proxy for tests of what lies above it: the test says which connections there are, reads what was sent, and
// gives the responses.
#pragma once

#include <deque>
#include <map>
#include <utility>

#include "qormt_mutex.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell {

// Keeps a list of what is sent, over connections held in a map, and uses no network. A test opens
// connections with connect, lets the code above send, looks at the packets with sent or last, and
// then plays the network with answer or lose. Sending asks refusal first, so a refused packet
// never enters the list. One mutex guards both containers; it is not held while a response
// callback or onFlush runs, so these may call the proxy again.
class TestPlatformProxy : public PlatformProxy {
public:
    struct Connection {
        bool isUp = true;
        int sendResult = 0;  // other than 0: refuses all
        ConnectionType type = ANONYMOUS_SERVER;
        PointOfPresenceId pointOfPresenceId;
        std::map<std::string, std::string> properties;
        int lastRequestId = 0;
    };

    // A request is open as long as its callback is set; a final answer or a cancellation clears
    // it.
    struct Packet {
        apimsg::MessageProlog header;
        qenbb::Blob payload;
        ConnectionContext connection;
        int requestId = 0;                    // 0 for a message
        ResponseCallback callback = nullptr;  // while the request is open
        bool isCancelled = false;
    };

    // A new connection of the platform, which is "host0:8194", "host1:8194" and so on. Change it before others use it.
    ConnectionContext connect(int platformId) {
        qormt::LockGuard guard(d_mutex);
        // The counter runs across platforms, so connect(0), connect(0) and connect(1) get the ids
        // 1, 2 and 3.
        const ConnectionContext context(platformId, ++d_lastConnectionId);
        d_connections[context].pointOfPresenceId = "server" + std::to_string(platformId);
        return context;
    }
    Connection& connection(const ConnectionContext& context) {
        qormt::LockGuard guard(d_mutex);
        return d_connections.at(context);
    }
    // Its open requests end with IO_ERROR.
    void lose(const ConnectionContext& context) {
        qormt::LockGuard guard(d_mutex);
        // Down before the callbacks run, so that a request which a callback sends here again is
        // refused with ZRKAPI_ERROR_IO_ERROR instead of being recorded.
        d_connections.at(context).isUp = false;
        guard.unlock();
        for (size_t number = 0; number < numSent(); ++number) {
            if (sent(number).connection == context) answer(number, RequestResult::IO_ERROR);
        }
    }

    // Packets are numbered from 0, in the order of their sending.
    size_t numSent() const {
        qormt::LockGuard guard(d_mutex);
        return d_packets.size();
    }
    const Packet& sent(size_t number) const {
        qormt::LockGuard guard(d_mutex);
        return d_packets.at(number);
    }
    // With nothing sent, 0 - 1 wraps around to the largest size_t, and sent throws
    // std::out_of_range.
    const Packet& last() const { return sent(numSent() - 1); }

    // Calls back on this thread, if the packet is an open request.
    void answer(size_t number, RequestResult::Type result, const apimsg::MessageProlog& header = {},
                const qenbb::Blob& payload = {}) {
        qormt::LockGuard guard(d_mutex);
        Packet& request = d_packets.at(number);
        const ResponseCallback callback = request.callback;
        // A partial response leaves the request open for more. After any other result a second
        // answer finds no callback and does nothing.
        if (result != RequestResult::PARTIAL_RESPONSE) request.callback = nullptr;
        // The reference stays valid without the lock: push_back on a deque moves no elements, and
        // none are ever removed.
        guard.unlock();
        if (callback) callback(result, header, payload, request.requestId, request.connection);
    }

    std::function<void(const ConnectionContext&)> onFlush;

    int sendMessageSync(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss,
                        const ConnectionContext& context) override {
        flush(context);
        return sendMessageAsync(header, payload, loss, context);
    }
    int sendMessageAsync(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss,
                         const ConnectionContext& context) override {
        qormt::LockGuard guard(d_mutex);
        if (const int rc = refusal(context)) return rc;
        // The request id stays 0 and the callback null, so answer passes over a message.
        d_packets.push_back({header, payload, context});
        return 0;
    }
    void flush(const ConnectionContext& context) override {
        if (onFlush) onFlush(context);
    }
    int sendRequest(apimsg::MessageProlog* header, const qenbb::Blob& payload, const UserHandleImpl* identity,
                    ResponseCallback callback, int* requestId, const ConnectionContext& context) override {
        // Works on the caller's header before it is copied into the packet, and does so even when
        // the request is then refused.
        if (identity) identity->replaceAuthorization(header, context);
        qormt::LockGuard guard(d_mutex);
        if (const int rc = refusal(context)) return rc;
        // Ids count from 1 on each connection, which leaves 0 to the messages. A refused request
        // uses up no id and leaves requestId as it was.
        const int id = ++d_connections.at(context).lastRequestId;
        if (requestId) *requestId = id;
        d_packets.push_back({*header, payload, context, id, std::move(callback)});
        return 0;
    }
    int cancelRequest(int requestId, const ConnectionContext& context) override {
        // Declared before the guard, so it is destroyed after the mutex is released, along with
        // whatever the callback holds.
        ResponseCallback callback;
        qormt::LockGuard guard(d_mutex);
        for (Packet& packet : d_packets) {
            // Two connections can have the same request id, so both are compared. A request that
            // is answered or cancelled already no longer matches, and the caller gets
            // ZRKAPI_ERROR_ILLEGAL_ARG. A cancelled callback is never called.
            if (!packet.callback || packet.requestId != requestId || packet.connection != context) continue;
            callback = std::exchange(packet.callback, nullptr);
            packet.isCancelled = true;
        }
        return callback ? 0 : ZRKAPI_ERROR_ILLEGAL_ARG;
    }
    bool dropWaitingRequest(int, const ConnectionContext&) override { return false; }  // none waits here

    bool isConnected(const ConnectionContext& context) const override { return copyOf(context).isUp; }
    int numPlatforms() const override {
        qormt::LockGuard guard(d_mutex);
        // Takes the last key of the map, so contexts must sort by platform first. Platforms 0 and
        // 2 alone give 3, and a lost connection still counts.
        return d_connections.empty() ? 0 : d_connections.rbegin()->first.platformId() + 1;
    }
    std::string transportDescription(const ConnectionContext& context) const override {
        return "host" + std::to_string(context.platformId()) + ":8194";
    }
    PointOfPresenceId getPointOfPresenceId(const ConnectionContext& context) const override {
        return copyOf(context).pointOfPresenceId;
    }
    ConnectionType getConnectionType(const ConnectionContext& context) const override { return copyOf(context).type; }
    std::optional<std::string> getTransportProperty(const std::string& name,
                                                    const ConnectionContext& context) const override {
        // An unknown connection has no properties in its copy, so it gives nullopt just as an
        // unknown name does.
        const auto properties = copyOf(context).properties;
        return properties.contains(name) ? std::optional(properties.at(name)) : std::nullopt;
    }

private:
    // Only the platform controller and the session ask for these.
    int addPlatform(const ServerAddress&) override { return -1; }
    int setPlatformAddress(int, const ServerAddress&) override { return -1; }
    std::vector<int> platformIds() const override { return {}; }
    ConnectionContext connectionContext(int) const override { return NO_CONNECTION; }
    int start() override { return -1; }
    void stop(bool) override {}
    int startPlatform(int, EventCallback, const qors::TimeInterval&) override { return -1; }
    void stopPlatform(int, bool) override {}
    void setPrimaryConnection(const ConnectionContext&) override {}
    int numConnectedPlatforms(int*) const override { return 0; }
    PlatformTransport::Arrival arrivalOfOutput() const override { return nullptr; }
    int numLosses() const override { return 0; }
    PlatformTransport::Arrival departureOfRequests() const override { return nullptr; }
    std::optional<EncryptionInfo> getSessionInfo(const ConnectionContext&) const override { return std::nullopt; }

    // The caller must hold the mutex. Being down goes before sendResult, so a lost connection
    // reports ZRKAPI_ERROR_IO_ERROR whatever the test has set.
    int refusal(const ConnectionContext& context) const {
        const auto found = d_connections.find(context);
        if (found == d_connections.end()) return ZRKAPI_ERROR_INVALID_SESSION;
        return found->second.isUp ? found->second.sendResult : ZRKAPI_ERROR_IO_ERROR;
    }
    // A copy, so that callers can read it after the lock is gone. An unknown context looks like a
    // connection that is down and was never made, where connection would throw.
    Connection copyOf(const ConnectionContext& context) const {
        qormt::LockGuard guard(d_mutex);
        const auto found = d_connections.find(context);
        return found != d_connections.end() ? found->second : Connection{false, 0, NEVER_CONNECTED, "", {}};
    }

    mutable qormt::Mutex d_mutex;
    std::map<ConnectionContext, Connection> d_connections;
    int d_lastConnectionId = 0;
    std::deque<Packet> d_packets;
};

}  // namespace Tarnwell
