#include "zrkapi_sessionimpl.h"

#include <algorithm>

#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_export.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_platformproxyimpl.h"
#include "zrkapi_serviceregistrarimpl.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_useragentinfo.h"

namespace Tarnwell {

using qormt::LockGuard;
using qors::TimeInterval;
using std::chrono::milliseconds;

namespace {

SessionEventManager::Settings makeEventManagerSettings(const SessionImpl::Settings& session) {
    const SessionParametersImpl& options = session.options;
    return {session.sessionId, options.maxEventQueueSize, options.slowConsumerWarningHiWaterMark,
            options.slowConsumerWarningLoWaterMark};
}

SessionEventManager::Messages makeSlowConsumerMessages(const SessionStatusEvents& events) {
    return {[&events] { return events.slowConsumerWarning(); },
            [&events](uint64_t numDropped) { return events.slowConsumerWarningCleared(numDropped); }};
}

PlatformController::Settings makePlatformControllerSettings(int sessionId, const SessionParametersImpl& options) {
    PlatformController::Settings settings;
    settings.sessionId = sessionId;
    settings.numConfiguredPlatforms = static_cast<int>(options.serverAddresses.size());
    settings.connectTimeout = milliseconds(options.connectTimeout);
    settings.reconnectionInterval = milliseconds(options.reconnectionInterval);
    settings.autoRestart = options.autoRestartOnDisconnection;
    settings.numStartAttempts = options.numStartAttempts;
    return settings;
}

// As they are used: with the environment's limit to the silence of servers, and one server where there can't be more.
SessionParametersImpl optionsInUse(SessionParametersImpl options, const qutl::CategoryHolder& category) {
    if (const int64_t secs = SessionUtil::getDeadPeerTimeout()) {
        const auto limit = [](int* ms, int64_t maxMs) { *ms = static_cast<int>(std::min<int64_t>(*ms, maxMs)); };
        limit(&options.defaultKeepAliveInactivityTime, secs * 1000);
        limit(&options.defaultKeepAliveResponseTimeout, secs * 250);
    }
    if (options.clientMode == 1 && options.serverAddresses.size() > 1) {
        options.serverAddresses.resize(1);
        ZRK_LOG_TO(category, WARN) << "Multiple hosts are not supported for VLOC mode. Using host "
                                   << options.serverAddresses.front().toString();
    }
    return options;
}

template <class Own, class Given>
std::shared_ptr<Given> givenOr(const std::shared_ptr<Given>& given) {
    return given ? given : std::make_shared<Own>();
}

}  // namespace

int SessionImpl::nextSessionId() {
    static std::atomic<int> lastId{0};
    return ++lastId;
}

SessionImpl::Category::Category(const Settings& settings) {
    LoggingUtil::initialize();
    LoggingUtil::initInstanceCategory(this, "zrkapi.session", settings.sessionId);
    ZRK_LOG_TO(*this, INFO) << UserAgentInfo::userAgentString().c_str();  // without its padding
    ZRK_LOG_TO(*this, INFO) << settings.options;
}

SessionImpl::SessionImpl(const Settings& settings)
    : d_category(settings),
      d_options(optionsInUse(settings.options, d_category)),
      d_isProvider(settings.kind == PlatformProxyConfig::PROVIDER),
      d_departureHook(settings.departureHook),
      d_terminationHook(settings.terminationHook),
      d_internalDispatcher(make<EventDispatcherImpl>(1)),
      d_ownsTimerScheduler(!settings.timerScheduler),
      d_timerScheduler(givenOr<qenmt::TimerEventScheduler>(settings.timerScheduler)),
      d_adminServiceHolder(std::make_shared<AdminServiceHolder>()),
      d_blobBufferFactory(std::make_shared<qenbb::PooledBlobBufferFactory>(1000)),
      d_platformProxy(makePlatformProxy(settings)),
      d_statusEvents(d_adminServiceHolder, d_platformProxy, d_category),
      d_eventManager(std::make_unique<SessionEventManager>(
          makeEventManagerSettings(settings), makeSlowConsumerMessages(d_statusEvents),
          makeHandler(settings.eventHandler), settings.eventDispatcher)),
      d_statusPublisher(d_eventManager->statusPublisher()),
      d_platformController(std::make_shared<PlatformController>(
          makePlatformControllerSettings(settings.sessionId, d_options), d_platformProxy, d_timerScheduler,
          d_internalDispatcher, std::make_shared<PointOfPresenceIdList>(), std::make_shared<PointOfPresenceIdMap>())),
      d_parts(makeContext(settings.sessionId), d_options, settings.hooks, d_eventManager.get(), d_platformController,
              d_category),
      d_operations(
          d_parts, [this] { return checkStarted(); }, d_category) {
    d_platformController->setStatusCallback(std::bind_front(&SessionImpl::connectionStatusChanged, this));
}

SessionEventManager::Handler SessionImpl::makeHandler(const EventHandler& handler) {
    if (!handler) return nullptr;
    return [this, handler](Ref<EventImpl> event) { handler(std::move(event), this); };
}

std::shared_ptr<PlatformProxy> SessionImpl::makePlatformProxy(const Settings& settings) {
    PlatformProxyConfig config;
    config.sessionId = settings.sessionId;
    config.sessionKind = settings.kind;
    config.options = d_options;
    config.features = settings.features.value_or(
        d_options.keepAliveEnabled ? "FUNCTION: CONSUME\r\nAPIVANT_SUPPORTED:1\r\n"
                                   : "FUNCTION: CONSUME\r\nAPIVANT_SUPPORTED: 1\r\nDisableKeepAlive: 1\r\n");
    config.heartbeats = {settings.keepAliveSendIntervalSecs, SessionUtil::getDeadPeerTimeout()};
    config.messageHandler = settings.messageHandler;
    if (!config.messageHandler) config.messageHandler = std::bind_front(&SessionImpl::processMessage, this);
    config.blobBufferFactory = d_blobBufferFactory;
    config.timerScheduler = d_timerScheduler;
    return givenOr<PlatformProxyImplDefaultFactory>(settings.platformProxyFactory)->create(config);
}

SessionContext SessionImpl::makeContext(int sessionId) const {
    SessionContext context;
    context.sessionId = sessionId;
    context.adminServiceHolder = d_adminServiceHolder;
    context.blobBufferFactory = d_blobBufferFactory;
    context.timerScheduler = d_timerScheduler;
    context.internalDispatcher = d_internalDispatcher;
    context.statusPublisher = d_statusPublisher;
    context.correlationRegistry = std::make_shared<CorrelationRegistry>();
    context.platformProxy = d_platformProxy;
    return context;
}

SessionImpl::~SessionImpl() {
    ZRK_LOG_TO(d_category, INFO) << "In destructor";
    stop(false);
    d_eventManager->stop();
}

// ---- Start

int SessionImpl::start(bool isAsync) {
    ZRK_LOG_TO(d_category, DEBUG) << "Start called with async: " << isAsync;
    {
        LockGuard guard(d_mutex);
        if (d_state != IDLE) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Session is starting or started");
        d_state = STARTING;
        d_isFinalEventDue = true;
    }
    if (const int rc = exported([this] { return startComponents(); })) {
        stopTimerScheduler();
        LockGuard guard(d_mutex);
        if (d_state == STARTING) {
            d_state = IDLE;
            d_isFinalEventDue = false;
            return rc;
        }
        // Another thread has stopped the session, and waits for its last event.
        guard.unlock();
        startResult(rc);
        return rc;
    }
    if (isAsync) return 0;
    LockGuard guard(d_mutex);
    while (!d_startOutcome) d_changed.wait(d_mutex);
    const auto [code, failure] = *d_startOutcome;
    return code == 0 ? 0 : fail(code, "%s", failure);
}

int SessionImpl::startComponents() {
    d_timeCache = apimu::TimeCache::instance();
    if (d_internalDispatcher->start() != 0) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Could not start Dispatcher");
    if (const int rc = d_ownsTimerScheduler ? d_timerScheduler->start() : 0) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "Failed to start local TimerEventScheduler").addAttribute("ResultCode", rc);
        return fail(rc, "Could not start the timers");
    }
    if (const int rc = d_eventManager->start()) return rc;
    return d_platformController->start([this](int code, const ConnectionContext&) { return startResult(code); });
}

// The event of the outcome is in its queue before anybody learns of the outcome.
int SessionImpl::startResult(int code) {
    LockGuard guard(d_mutex);
    if (d_state != STARTING && d_state != STOPPED_WHILE_STARTING) return 0;
    if (code == 0 && d_areConnectionsLost) return -1;
    const char* failure = "";
    if (code == 0 && d_state == STARTING) {
        d_state = STARTED;
        d_statusPublisher(d_statusEvents.sessionStarted());
    } else {
        const bool isCancelled = code == 0;
        failure = isCancelled ? "Session stopped" : "Connection failed";
        if (isCancelled) code = -1;
        ZRK_LOG_TO(d_category, INFO) << (isCancelled ? "Session startup cancelled."
                                                     : "Session startup failure, failed to connect");
        Ref<EventImpl> event = d_statusEvents.sessionStartupFailure(code, failure);
        d_state = STOPPED;
        d_eventManager->enqueueFinalEvent(std::move(event));
    }
    d_startOutcome = {code, failure};
    d_changed.broadcast();
    return 0;
}

// ---- Stop

void SessionImpl::stop(bool isAsync) {
    ZRK_LOG_TO(d_category, DEBUG) << "Stop called with async: " << isAsync;
    const bool waitsForEnd = !isAsync && !d_eventManager->isInHandler();
    const bool mayDiscard = isAsync || !d_isProvider;
    const unsigned flushTimeoutMs = waitsForEnd || !mayDiscard ? d_options.flushPublishedEventsTimeout : 0;
    State previous = IDLE;
    {
        LockGuard guard(d_mutex);
        previous = d_state;
        if (previous == IDLE) {
            d_state = STOPPED;
            d_eventManager->enqueueFinalEvent(nullptr);
        }
        if (previous == STARTING) d_state = STOPPED_WHILE_STARTING;
        if (previous == STARTED) d_state = STOPPING;
    }
    if (previous == STOPPING) (void)flushPublishedEvents(flushTimeoutMs);  // another thread's stop may be at that
    if (previous == STARTED) {
        const bool isFlushed = flushPublishedEvents(flushTimeoutMs);
        d_numDiscards += !isFlushed;
        ZRK_LOG_AT(d_category, isFlushed || mayDiscard ? qutl::Severity::INFO : qutl::Severity::WARN)
            << (isAsync ? "ASYNC" : "SYNC") << " stop: "
            << (isFlushed ? "all published events delivered to the network." : "pending published events discarded.");
    }
    d_parts.stop(!waitsForEnd);
    if (!waitsForEnd) return stopTimerScheduler();

    if (d_stopTimer != -1) d_timerScheduler->cancelEvent(d_stopTimer, reinterpret_cast<uintptr_t>(this), true);
    (void)d_internalDispatcher->stop();
    // From here on nobody reports any more. What is still open ends now.
    if (d_state == STOPPED_WHILE_STARTING) startResult(PlatformController::STOPPED);
    if (d_state == STOPPING) terminate();
    bool isFinalEventDue = false;
    {
        LockGuard guard(d_mutex);
        isFinalEventDue = d_isFinalEventDue;
    }
    if (isFinalEventDue) {
        ZRK_LOG_TO(d_category, INFO) << "Waiting for delivery of last event...";
        d_eventManager->waitForLastEvent();
        ZRK_LOG_TO(d_category, INFO) << "Last event has been delivered.\n";
    }
    stopTimerScheduler();
    ZRK_LOG_TO(d_category, INFO) << "Stop for synchronous session has completed";
}

void SessionImpl::stopTimerScheduler() {
    if (d_ownsTimerScheduler) d_timerScheduler->stop();
}

// The last packet is acknowledged after about 40 ms, which nobody tells: so it looks often.
bool SessionImpl::flushPublishedEvents(unsigned timeoutMs) {
    const TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + milliseconds(timeoutMs);
    const int numLossesBefore = d_platformProxy->numLosses();
    const PlatformTransport::Arrival hasLeft = d_departureHook();
    PlatformTransport::Arrival hasArrived;
    const auto isSending = [&] {
        if (hasLeft()) {
            if (!hasArrived) hasArrived = d_platformProxy->arrivalOfOutput();
            if (!hasArrived()) return true;
            if (hasLeft()) return false;  // else it has come back meanwhile
        }
        hasArrived = nullptr;
        return true;
    };
    for (milliseconds pause(1); isSending(); pause = std::min(2 * pause, milliseconds(8))) {
        const TimeInterval now = qors::SystemTime::nowMonotonicClock();
        if (now >= deadline) return false;
        LockGuard guard(d_mutex);
        (void)d_changed.timedWait(d_mutex, std::min(deadline, now + pause));
    }
    return d_platformProxy->numLosses() == numLossesBefore;
}

void SessionImpl::terminate() {
    // Before anybody hears of it: a program may stop the session at once, which drops the rest.
    d_terminationHook();
    const bool isAllSent = d_departureHook()();
    bool isUnexpected = false;
    {
        LockGuard guard(d_mutex);
        if (d_state == STARTING || d_state == STOPPED_WHILE_STARTING) d_areConnectionsLost = true;
        if (d_state != STARTED && d_state != STOPPING) return;
        ZRK_LOG_TO(d_category, INFO) << "Session terminated, last connection dropped";
        Ref<EventImpl> event = d_statusEvents.sessionTerminated();
        isUnexpected = d_state == STARTED;
        d_numDiscards += isUnexpected && !isAllSent;
        d_state = STOPPED;
        d_eventManager->enqueueFinalEvent(std::move(event));
    }
    if (!isUnexpected) return;
    // Not here: the parts are waiting for this report to return.
    const auto stopLater = [this] { d_parts.stop(true); };
    d_stopTimer = d_timerScheduler->scheduleEvent({}, stopLater, reinterpret_cast<uintptr_t>(this));
}

// ---- Connections

void SessionImpl::connectionStatusChanged(const ConnectionContext& context, PlatformController::Status status) {
    switch (status) {
        case PlatformController::CONNECTION_UP:
            d_statusPublisher(d_statusEvents.connectionUp(context));
            return d_parts.connectionUp(context);
        case PlatformController::CONNECTION_DOWN:
            d_statusPublisher(d_statusEvents.connectionDown(context));
            return d_parts.connectionDown(context, d_state >= STOPPING);
        case PlatformController::CONNECTION_FAILED:
            return d_parts.connectionFailed(context);
        case PlatformController::TERMINATED:
            return terminate();
    }
}

// ---- Operations

std::shared_ptr<ServiceManager> SessionImpl::serviceManager() const { return d_parts.serviceManager(); }
std::shared_ptr<ServiceRegistrar> SessionImpl::serviceRegistrar() const { return d_parts.serviceRegistrar(); }

int SessionImpl::sendInternalRequest(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                     const OwnedCorrelationId& id, RequestProvider::ResponseCallback callback,
                                     const TimeInterval& timeout) {
    return context().requestProvider->sendRequest(header, payload, id, std::move(callback),
                                                  {.retryOnFailover = true, .timeout = timeout});
}

int SessionImpl::checkStarted() const {
    return d_state == STARTED && !isInherited() ? 0 : fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Session Not Started");
}

}  // namespace Tarnwell
