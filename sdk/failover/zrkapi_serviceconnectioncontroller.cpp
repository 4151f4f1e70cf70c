#include "zrkapi_serviceconnectioncontroller.h"

#include <tuple>

#include "apimsg_vocabulary.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_servicestatusutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

using qormt::LockGuard;

ServiceConnectionController::ServiceConnectionController(const SessionContext& context, const Settings& settings)
    : d_context(context),
      d_settings(settings),
      d_failover(context, settings, d_category),
      d_strategy(context.serviceConnectionView, context.requestProvider, context.sessionId) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.serviceconnectioncontroller", context.sessionId);
}

// In the order of the decisions, or "ServiceDown" could overtake the "ServiceUp" that followed it.
template <class Operation, class... Arguments>
void ServiceConnectionController::runStrategy(Operation operation, const Arguments&... arguments) {
    LockGuard guard(d_mutex);
    (d_strategy.*operation)(&d_states.emplace_back(), arguments...);
    if (d_states.size() > 1) return;
    for (; !d_states.empty(); d_states.pop_front()) {
        const State& state = d_states.front();
        guard.unlock();
        applyProbeState(state);
        guard.lock();
    }
}

// ---- News

void ServiceConnectionController::connectionUp(const ConnectionContext& connection) {
    runStrategy(&RequestProbeStrategy::addConnection, connection);
    d_failover.connectionUp();
}

void ServiceConnectionController::connectionDown(const ConnectionContext& connection) {
    d_settings.serviceAvailabilityMap->removeConnection(connection);
    runStrategy(&RequestProbeStrategy::removeConnection, connection);
    d_failover.connectionDown(connection);
}

void ServiceConnectionController::serviceUp(const ConnectionContext& connection, unsigned serviceCode) {
    d_settings.serviceAvailabilityMap->markServiceAvailable(connection, serviceCode);
    runStrategy(&RequestProbeStrategy::addServiceCodeOnConnection, connection, serviceCode);
    d_settings.subscriptionManager->serviceUp(connection, serviceCode);
    d_failover.serviceUp(serviceCode);
}

void ServiceConnectionController::serviceDown(const ConnectionContext& connection, unsigned serviceCode) {
    const Ref<ServiceImpl> service = findService(serviceCode, true);
    if (!service) return;
    d_settings.serviceAvailabilityMap->markServiceUnavailable(connection, serviceCode);
    if (service->ownsServiceId(ServiceStatusUtil::serviceId(serviceCode))) {
        d_settings.subscriptionManager->serviceDown(connection, serviceCode);
        d_failover.serviceDown(serviceCode);
    } else {
        runStrategy(&RequestProbeStrategy::removeServiceCodeOnConnection, connection, serviceCode);
    }
}

Ref<ServiceImpl> ServiceConnectionController::findService(unsigned serviceCode, bool isDown) const {
    Ref<ServiceImpl> service = d_settings.serviceManager->findServiceById(ServiceStatusUtil::serviceId(serviceCode));
    if (!service) {
        ZRK_LOG_TO(d_category, INFO) << "Received unexpected service code (" << serviceCode << ") for Service "
                                     << (isDown ? "Down" : "Up");
    }
    return service;
}

// ---- Services

void ServiceConnectionController::addService(const Ref<ServiceImpl>& service) {
    LockGuard guard(d_mutex);
    for (const unsigned code : ServiceStatusUtil::requestCodes(*service)) addServiceCode(code);
    const std::set<ConnectionContext>& connections = d_strategy.connections();
    if (!connections.empty()) d_context.serviceConnectionView->addService(*connections.begin(), service);
    guard.unlock();
    d_failover.addService(service);  // only that moves a service, as its subscriptions must follow
}

void ServiceConnectionController::addServiceCodes(const std::vector<unsigned>& serviceCodes) {
    std::string list;
    LockGuard guard(d_mutex);
    for (const unsigned code : serviceCodes) {
        if (!d_strategy.connections().empty()) {
            ZRK_LOG_TO(d_category, DEBUG) << "ServiceCode: " << code << " Ctx: " << *d_strategy.connections().begin();
        }
        addServiceCode(code);
        list += std::to_string(code) + ", ";
    }
    if (!list.empty()) ZRK_LOG_TO(d_category, DEBUG) << "Adding ServiceCodes: " << list;
}

// While there is a connection, the strategy leaves no code on a lost one.
void ServiceConnectionController::addServiceCode(unsigned serviceCode) {
    ServiceConnectionView& view = *d_context.serviceConnectionView;
    if (d_strategy.connections().empty()) {
        d_strategy.probe(serviceCode);
    } else if (!view.getServiceCodeConnection(serviceCode)) {
        view.setServiceCodeConnection(*d_strategy.connections().begin(), serviceCode);
    }
}

// ---- What the strategy wants

void ServiceConnectionController::applyProbeState(const State& state) {
    for (const unsigned code : state.timers) scheduleTimer(code);
    for (const State::ProbeRequest& request : state.probeRequests) sendProbe(request);
    const auto& codes = state.updatedServiceCodes;
    if (!codes.empty() || state.isConnectionLost) d_context.requestProvider->failover({codes.begin(), codes.end()});
    publish(state.serviceNotices);
}

void ServiceConnectionController::scheduleTimer(unsigned serviceCode) {
    qenmt::TimerEventScheduler& scheduler = *d_context.timerScheduler;
    const auto onProbeTimer = [weak = weak_from_this(), serviceCode] {
        if (const auto self = weak.lock()) self->runStrategy(&RequestProbeStrategy::timerCb, serviceCode);
    };
    if (scheduler.scheduleEvent(scheduler.now() + RequestProbeStrategy::RETRY_DELAY, onProbeTimer) == -1) {
        ZRK_LOG_TO(d_category, ERROR) << "Failed to schedule a probe timer. ServiceCode: " << serviceCode;
    }
}

// Where the echo request is refused or lost, the connection's end moves the probe on.
void ServiceConnectionController::sendProbe(const State::ProbeRequest& request) {
    const auto onProbeResponse = [weak = weak_from_this(), code = request.serviceCode](
                                     RequestResult::Type result, const apimsg::MessageProlog& response,
                                     const qenbb::Blob&, int, const ConnectionContext& connection) {
        const bool isAnswer = result == RequestResult::FINAL_RESPONSE || result == RequestResult::PARTIAL_RESPONSE ||
                              result == RequestResult::ERROR_COMM;
        const auto self = weak.lock();
        if (self && isAnswer) self->runStrategy(&RequestProbeStrategy::probeResponseCb, response, code, connection);
    };
    apimsg::MessageProlog header(apimsg::MessageType::ECHO_REQUEST, ServiceStatusUtil::serviceId(request.serviceCode));
    int requestId = 0;
    (void)d_context.platformProxy->sendRequest(&header, {}, request.identity.get(), onProbeResponse, &requestId,
                                               request.connection);
}

// One event, with a message for each service and connection; those that go down come first.
void ServiceConnectionController::publish(const std::vector<State::ServiceNotice>& notices) const {
    struct Group {
        Ref<ServiceImpl> service;
        std::set<unsigned> codes;
    };
    std::map<std::tuple<bool, const ServiceImpl*, ConnectionContext>, Group> groups;
    for (const auto& [isDown, code, connection] : notices) {
        const Ref<ServiceImpl> service = code == 0 ? nullptr : findService(code, isDown);
        if (!service) continue;
        Group& group = groups[{!isDown, service.get(), connection}];
        group.service = service;
        group.codes.insert(code);
    }

    const auto event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SERVICE_STATUS);
    for (const auto& [key, group] : groups) {
        const auto& [isUp, service, connection] = key;
        const Ref<MessageImpl> message = ServiceStatusUtil::createMessage(
            *d_context.adminServiceHolder, !isUp, *service, std::vector(group.codes.begin(), group.codes.end()),
            isUp ? "" : d_context.platformProxy->transportDescription(connection));
        if (!message) continue;
        ZRK_LOG_TO(d_category, DEBUG) << "Publishing message: " << ServiceStatusUtil::print(*message, 4);
        event->addMessage(message);
    }
    if (event->hasMessages()) d_context.statusPublisher(event);
}

}  // namespace Tarnwell
