// Chooses the connection for the requests of each service code. Where the choice is in doubt and a request waits, it
// probes: an echo request goes to one candidate after the other, and the first that answers is taken.
//
// It writes its choices into the view, and has no lock and sends nothing: every event gives a record of what its owner
// is to do.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "qutl_log.h"
#include "zrkapi_requestprovider.h"
#include "zrkapi_serviceconnectionview.h"

namespace Tarnwell {

struct ProbeStrategyState {
    struct ProbeRequest {
        unsigned serviceCode;
        ConnectionContext connection;
        Ref<UserHandleImpl> identity;  // of the request that waits
    };
    struct ServiceNotice {
        bool isDown;
        unsigned serviceCode;
        ConnectionContext connection;
    };

    std::vector<unsigned> timers;               // of these codes: call timerCb() after RETRY_DELAY
    std::vector<ProbeRequest> probeRequests;    // send them, and call probeResponseCb()
    std::vector<unsigned> updatedServiceCodes;  // their requests are to follow the view
    bool isConnectionLost = false;              // others are left; its requests for codes elsewhere follow, too
    std::vector<ServiceNotice> serviceNotices;  // for the application
};

class RequestProbeStrategy {
public:
    using State = ProbeStrategyState;

    static constexpr std::chrono::seconds RETRY_DELAY{1};

    RequestProbeStrategy(std::shared_ptr<ServiceConnectionView> view,
                         std::shared_ptr<const RequestProvider> requestProvider, int sessionId);

    const std::set<ConnectionContext>& connections() const { return d_connections; }
    void addConnection(State* state, const ConnectionContext& connection);
    void removeConnection(State* state, const ConnectionContext& connection);

    // What servers announce. That may come before their connection is added, or after it is removed.
    void addServiceCodeOnConnection(State* state, const ConnectionContext& connection, unsigned code);
    void removeServiceCodeOnConnection(State* state, const ConnectionContext& connection, unsigned code);

    void probe(unsigned code);  // for a code that is needed while there is no connection

    void timerCb(State* state, unsigned code);
    void probeResponseCb(State* state, const apimsg::MessageProlog& response, unsigned code,
                         const ConnectionContext& connection);

private:
    struct ProbeContext {
        std::optional<ConnectionContext> currentConnection;  // where an echo is awaited
        std::set<ConnectionContext> triedConnections;        // in this pass
        std::set<ConnectionContext> connectionsToTry;
    };

    void addProbe(unsigned code, std::optional<ConnectionContext> except = {});
    void tryNextConnection(State* state, unsigned code);  // may finish the probe
    void finishProbe(State* state, unsigned code);
    void updateConnectionView(State* state, unsigned code, const ConnectionContext& connection);
    void announceDown(State* state, unsigned code, const ConnectionContext& connection);
    bool isDown(const ConnectionContext& connection, unsigned code) const;
    std::vector<unsigned> probedCodes() const;

    const std::shared_ptr<ServiceConnectionView> d_view;
    const std::shared_ptr<const RequestProvider> d_requestProvider;
    qutl::ObjectCategory d_category;

    std::set<ConnectionContext> d_connections;
    std::set<std::pair<ConnectionContext, unsigned>> d_downConnections;
    std::map<unsigned, ProbeContext> d_probes;
    std::set<unsigned> d_pendingTimers;     // one may outlast its probe, and then serves the next
    std::set<unsigned> d_pendingServiceUp;  // announced down
};

}  // namespace Tarnwell
