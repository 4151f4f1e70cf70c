#include "zrkapi_requestprobestrategy.h"

#include "apimsg_vocabulary.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

RequestProbeStrategy::RequestProbeStrategy(std::shared_ptr<ServiceConnectionView> view,
                                           std::shared_ptr<const RequestProvider> requestProvider, int sessionId)
    : d_view(std::move(view)), d_requestProvider(std::move(requestProvider)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.requestprobestrategy", sessionId);
}

// ---- Connections

void RequestProbeStrategy::addConnection(State* state, const ConnectionContext& connection) {
    d_connections.insert(connection);
    for (const unsigned code : probedCodes()) {
        ZRK_LOG_TO(d_category, INFO) << "Adding connection for an existing probe. Ctx: " << connection
                                     << " ServiceCode: " << code;
        ProbeContext& probe = d_probes.at(code);
        if (d_connections.size() == 1) {
            updateConnectionView(state, code, connection);
            if (!isDown(connection, code)) {
                finishProbe(state, code);
            } else if (!d_pendingServiceUp.contains(code)) {
                announceDown(state, code, connection);
            }
        } else {
            probe.connectionsToTry.insert(connection);
            if (!probe.currentConnection) tryNextConnection(state, code);
        }
    }
}

void RequestProbeStrategy::removeConnection(State* state, const ConnectionContext& connection) {
    d_connections.erase(connection);
    state->isConnectionLost = !d_connections.empty();
    std::erase_if(d_downConnections, [&](const auto& down) { return down.first == connection; });
    for (const unsigned code : probedCodes()) {
        ZRK_LOG_TO(d_category, INFO) << "Removing connection for an existing probe. Ctx: " << connection
                                     << " ServiceCode: " << code;
        ProbeContext& probe = d_probes.at(code);
        probe.connectionsToTry.erase(connection);
        probe.triedConnections.erase(connection);
        if (probe.currentConnection == connection) tryNextConnection(state, code);
    }

    for (const unsigned code : d_view->serviceCodesOnConnection(connection)) {
        std::optional<ConnectionContext> first;
        if (!d_connections.empty()) {
            first = *d_connections.begin();
            updateConnectionView(state, code, *first);
            if (!isDown(*first, code)) {
                finishProbe(state, code);
                continue;
            }
            announceDown(state, code, *first);
        }
        if (d_probes.contains(code)) continue;
        addProbe(code, first);
        tryNextConnection(state, code);
    }
}

// ---- Service codes

void RequestProbeStrategy::addServiceCodeOnConnection(State* state, const ConnectionContext& connection,
                                                      unsigned code) {
    d_downConnections.erase({connection, code});
    if (!d_probes.contains(code) || !d_connections.contains(connection)) return;
    ZRK_LOG_TO(d_category, INFO) << "addServiceCodeOnConnection for an existing probe. Ctx: " << connection
                                 << " ServiceCode: " << code;
    if (d_view->getServiceCodeConnection(code) != connection) updateConnectionView(state, code, connection);
    finishProbe(state, code);
}

void RequestProbeStrategy::removeServiceCodeOnConnection(State* state, const ConnectionContext& connection,
                                                         unsigned code) {
    d_downConnections.emplace(connection, code);
    if (d_probes.contains(code)) {
        ZRK_LOG_TO(d_category, INFO) << "removeServiceCodeOnConnection for an existing probe. Ctx: " << connection
                                     << " ServiceCode: " << code;
        if (const auto& current = d_probes.at(code).currentConnection; current != connection) {
            ZRK_LOG_TO(d_category, INFO) << "Spurious ServiceDown message received, ignore. Received ctx: "
                                         << connection << " Probed ctx: " << (current ? current->name() : "NULL")
                                         << " ServiceCode: " << code;
            return;
        }
    } else if (d_view->getServiceCodeConnection(code) == connection) {
        addProbe(code, connection);
    } else {
        return;
    }
    tryNextConnection(state, code);
    if (d_probes.contains(code) && !d_pendingServiceUp.contains(code)) announceDown(state, code, connection);
}

void RequestProbeStrategy::probe(unsigned code) { addProbe(code); }

// ---- Probes

void RequestProbeStrategy::timerCb(State* state, unsigned code) {
    ZRK_LOG_TO(d_category, DEBUG) << "In timercb";
    d_pendingTimers.erase(code);
    if (!d_probes.contains(code)) {
        ZRK_LOG_TO(d_category, INFO) << "No probe pending ServiceCode: " << code;
    } else if (ProbeContext& probe = d_probes.at(code); probe.currentConnection) {
        ZRK_LOG_TO(d_category, INFO) << "timerCb: probe request already in progress ServiceCode: " << code;
    } else {
        probe.connectionsToTry.merge(std::exchange(probe.triedConnections, {}));
        tryNextConnection(state, code);
    }
}

void RequestProbeStrategy::probeResponseCb(State* state, const apimsg::MessageProlog& response, unsigned code,
                                           const ConnectionContext& connection) {
    if (!d_probes.contains(code)) {
        ZRK_LOG_TO(d_category, INFO) << "Received Probe response for non outstanding probe serviceCode: "
                                     << unsigned(response.serviceCode());
    } else if (response.messageType() != apimsg::MessageType::ECHO_RESPONSE) {
        if (d_probes.at(code).currentConnection == connection) tryNextConnection(state, code);
    } else if (d_connections.contains(connection) && !isDown(connection, code)) {  // else newer news has overtaken it
        ZRK_LOG_TO(d_category, INFO) << "Updating connection for serviceCode: " << code << " with Ctx: " << connection;
        updateConnectionView(state, code, connection);
        finishProbe(state, code);
    }
}

void RequestProbeStrategy::addProbe(unsigned code, std::optional<ConnectionContext> except) {
    ZRK_LOG_TO(d_category, INFO) << "Adding a new probe for ServiceCode: " << code;
    ProbeContext probe{std::nullopt, {}, d_connections};
    if (except) probe.connectionsToTry.erase(*except);
    d_probes.try_emplace(code, std::move(probe));
}

void RequestProbeStrategy::tryNextConnection(State* state, unsigned code) {
    auto& [current, tried, toTry] = d_probes.at(code);
    current.reset();
    if (toTry.empty() && tried.empty()) {
        ZRK_LOG_TO(d_category, INFO) << " No active connections, will retry when a connection comes up. ServiceCode: "
                                     << code;
        return;
    }
    while (!current && !toTry.empty()) {
        const ConnectionContext candidate = toTry.extract(toTry.begin()).value();
        tried.insert(candidate);
        if (!isDown(candidate, code)) current = candidate;
    }
    if (!current) {
        ZRK_LOG_TO(d_category, INFO) << " No connections to try. Scheduling a timer. ServiceCode: " << code;
        if (d_pendingTimers.insert(code).second) state->timers.push_back(code);
    } else if (const auto identity = d_requestProvider->identityForServiceCode(code)) {
        state->probeRequests.push_back({code, *current, *identity});
    } else {
        ZRK_LOG_TO(d_category, INFO) << "No outstanding request. ServiceCode: " << code
                                     << ". Updating ConnectionView with Ctx: " << *current;
        updateConnectionView(state, code, *current);
        ZRK_LOG_TO(d_category, INFO) << "No probe requests found. Marking the current connection good. ServiceCode: "
                                     << code << " Ctx: " << *current;
        finishProbe(state, code);
    }
}

// The view has the code where it works.
void RequestProbeStrategy::finishProbe(State* state, unsigned code) {
    d_probes.erase(code);
    if (d_pendingServiceUp.erase(code)) {
        state->serviceNotices.push_back({false, code, d_view->getServiceCodeConnection(code).value()});
    }
}

void RequestProbeStrategy::updateConnectionView(State* state, unsigned code, const ConnectionContext& connection) {
    state->updatedServiceCodes.push_back(code);
    d_view->setServiceCodeConnection(connection, code);
}

void RequestProbeStrategy::announceDown(State* state, unsigned code, const ConnectionContext& connection) {
    state->serviceNotices.push_back({true, code, connection});
    d_pendingServiceUp.insert(code);
}

bool RequestProbeStrategy::isDown(const ConnectionContext& connection, unsigned code) const {
    return d_downConnections.contains({connection, code});
}

std::vector<unsigned> RequestProbeStrategy::probedCodes() const {
    std::vector<unsigned> codes;
    for (const auto& [code, probe] : d_probes) codes.push_back(code);
    return codes;
}

}  // namespace Tarnwell
