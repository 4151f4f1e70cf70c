#include "zrkapi_platformtransporttcp.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qavmt::SessionPool;
using qenbb::Blob;
using qormt::LockGuard;
using qutl::Severity;

namespace {

constexpr std::array STATE_NAMES{"IDLE",    "STARTING", "STARTED",     "STOPPING",
                                 "STOPPED", "FAILED",   "HIWATERMARK", "WAITING_TO_CLOSE"};

constexpr std::array PEER_PROPERTIES{"APIVANT_SUPPORTED", "CLUSTER_INSTANCE_ID", "SUBMGMT_SUPPORTED",
                                     "CLUSTER_INFO_SUPPORTED"};

// The one behind the last that was tried, so that each has its turn.
qavso::IPv4Address nextAddress(const HostLookup::Addresses& addresses, const qavso::IPv4Address& last) {
    const auto tried = std::find(addresses.begin(), addresses.end(), last);
    return tried == addresses.end() || tried + 1 == addresses.end() ? addresses.front() : tried[1];
}

// In whole seconds, and one more: the system's resolver turns to the second name server after 5 s, which is also the
// default time-out.
qors::TimeInterval lookupTimeout(const qors::TimeInterval& connectTimeout) {
    return {(connectTimeout.totalMilliseconds() + 999) / 1000 + 1, 0};
}

int notConnected() { return fail(ZRKAPI_ERROR_INVALID_SESSION, "sendMessage failed: not connected"); }

}  // namespace

PlatformTransportTcp::PlatformTransportTcp(const ServerAddress& address, ConnectFunction connect,
                                           SessionPool* sessionPool, EventDispatcherImpl* dispatcher,
                                           qenmt::TimerEventScheduler* timerScheduler, int sessionId, int platformId)
    : d_connect(std::move(connect)),
      d_sessionPool(sessionPool),
      d_dispatcher(dispatcher),
      d_queue(dispatcher->createQueue()),
      d_timerScheduler(timerScheduler),
      d_address(address) {
    LoggingUtil::initCategoryHolder(&d_category, "zrkapi.session.transporttcp.{" + std::to_string(sessionId) + "}.<" +
                                                     address.toString() +
                                                     "> { platformId=" + std::to_string(platformId) + " }");
}

// ---- The log

std::string PlatformTransportTcp::peer() const {
    LockGuard guard(d_mutex);
    return d_peer.empty() ? "Not connected" : d_peer;
}

std::string PlatformTransportTcp::describeConnection() const {
    return d_peer.empty() ? "Not connected" : "Connection to " + d_peer;
}

void PlatformTransportTcp::setState(State state) {
    ZRK_LOG_TO(d_category, INFO) << describeConnection() << ", state " << STATE_NAMES[d_state] << " -> "
                                 << STATE_NAMES[state];
    d_state = state;
    d_isFull = state == HIWATERMARK;
    d_changed.broadcast();
}

void PlatformTransportTcp::logPoolState(int severity, const std::string& text) const {
    ZRK_LOG_AT(d_category, severity) << peer() << ", session pool state=" << text;
}

void PlatformTransportTcp::logIgnored(int severity, const char* reason) const {
    ZRK_LOG_AT(d_category, severity) << describeConnection() << ", state=" << STATE_NAMES[d_state]
                                     << ", the event is being ignored, reason: " << reason;
}

// ---- Start and stop

int PlatformTransportTcp::start(EventCallback eventCallback, MessageCallback messageCallback,
                                const qors::TimeInterval& connectTimeout) {
    LockGuard guard(d_mutex);
    if (d_state != IDLE && d_state != STOPPED && d_state != CONNECT_FAILED) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE,
                    "start of a PlatformConnection that is in STARTED, STARTING, or STOPPING states.");
    }
    const std::shared_ptr<Attempt> attempt(
        new Attempt{std::move(eventCallback), std::move(messageCallback), d_address, connectTimeout});
    const int rc =
        d_dispatcher->enqueueOnQueue([self = shared_from_this(), attempt] { self->findHost(attempt); }, d_queue);
    setState(rc == 0 ? STARTING : CONNECT_FAILED);
    if (rc != 0) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to issue connect").addAttribute("ResultCode", rc);
    }
    return rc;
}

void PlatformTransportTcp::findHost(const std::shared_ptr<Attempt>& attempt) {
    const std::string& host = attempt->address.host;
    qavso::IPv4Address address;
    if (address.setIpAddress(host.c_str())) return connect(attempt, address);

    LockGuard guard(d_mutex);
    const bool isStopped = d_state != STARTING;
    // An answer that came too late for one attempt is there for the next.
    const bool isUseful = d_lookup && d_lookup->host() == host && !d_lookup->hasFailed();
    if (!isStopped && !isUseful) d_lookup = HostLookup::begin(host);
    const std::shared_ptr<HostLookup> lookup = d_lookup;
    if (isStopped || !lookup) {
        guard.unlock();
        return onFailed(*attempt, isStopped ? SessionPool::CONNECT_ABORTED : SessionPool::CONNECT_FAILED);
    }
    const auto end = [weak = weak_from_this(), attempt](int failure, const HostLookup::Addresses& answer) {
        if (const auto self = weak.lock()) self->endLookup(attempt, failure, answer);
    };
    d_lookingUp = attempt;
    d_cancel = [end] { end(SessionPool::CONNECT_ABORTED, {}); };
    d_lookupTimer = d_timerScheduler->scheduleEvent(d_timerScheduler->now() + lookupTimeout(attempt->connectTimeout),
                                                    [end] { end(SessionPool::CONNECT_FAILED, {}); });
    guard.unlock();
    lookup->await([end](const HostLookup::Addresses& answer) { end(-1, answer); });
}

// The answer, the time-out or a stop: the first to come decides. Any thread can bring it, so the attempt goes on where
// it has begun.
void PlatformTransportTcp::endLookup(const std::shared_ptr<Attempt>& attempt, int failure,
                                     const HostLookup::Addresses& answer) {
    std::shared_ptr<HostLookup> used;  // these outlive the guard
    CancelFunction cancel;
    LockGuard guard(d_mutex);
    if (d_lookingUp != attempt) return;
    d_lookingUp = nullptr;
    d_timerScheduler->cancelEvent(d_lookupTimer);
    cancel.swap(d_cancel);
    const bool isFound = !answer.empty();
    if (isFound) {
        used.swap(d_lookup);
        d_hostAddress = nextAddress(answer, d_hostAddress);
    }
    (void)d_dispatcher->enqueueOnQueue(
        [self = shared_from_this(), attempt, failure, isFound, address = d_hostAddress] {
            if (isFound) return self->connect(attempt, address);
            if (failure != SessionPool::CONNECT_ABORTED) {
                ZRK_LOG_TO(self->d_category, ERROR) << "Unable to resolve host '" << attempt->address.host << '\'';
            }
            self->onFailed(*attempt, failure);
        },
        d_queue);
}

void PlatformTransportTcp::connect(const std::shared_ptr<Attempt>& attempt, qavso::IPv4Address peer) {
    peer.setPort(attempt->address.port);
    LockGuard guard(d_mutex);
    if (d_state == WAITING_TO_CLOSE) {
        guard.unlock();
        return onFailed(*attempt, SessionPool::CONNECT_ABORTED);
    }
    ZRK_LOG_TO(d_category, INFO) << "Connecting to host " << peer;
    char peerText[qavso::IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
    peer.formatAddressAndPort(peerText);
    d_peer = peerText;
    guard.unlock();
    CancelFunction cancel = d_connect(
        [self = shared_from_this(), attempt](int state, int handle, qavmt::Session* session, void*) {
            self->onSessionState(attempt, state, handle, session);
        },
        attempt->address.toString(), peer, attempt->connectTimeout);

    // By now the attempt may have its outcome, and another one may have begun; or a stop has found nothing to cancel.
    guard.lock();
    const bool isUnderWay = !attempt->hasFailed && !attempt->hasConnected;
    if (isUnderWay && d_state == STARTING) return d_cancel.swap(cancel);
    guard.unlock();
    if (isUnderWay) cancel();
}

void PlatformTransportTcp::stop() {
    LockGuard guard(d_mutex);
    if (d_state == STARTING) {
        setState(WAITING_TO_CLOSE);
        const CancelFunction cancel = std::exchange(d_cancel, nullptr);
        guard.unlock();
        if (cancel) cancel();
    } else if (d_state == STARTED || d_state == HIWATERMARK) {
        setState(STOPPING);
        const int handle = d_handle;
        guard.unlock();
        d_sessionPool->closeHandle(handle);
    }
}

void PlatformTransportTcp::onSessionState(const std::shared_ptr<Attempt>& attempt, int state, int handle,
                                          qavmt::Session* session) {
    const auto ignore = [this](const char* reason) {
        LockGuard guard(d_mutex);
        logIgnored(Severity::DEBUG, reason);
    };
    if (attempt->hasFailed) {  // the pool tells twice of a connection that has come up without a session
        if (state == SessionPool::SESSION_UP) d_sessionPool->closeHandle(handle);
        return ignore("Ignoring redundant connection failure");
    }
    switch (state) {
        case SessionPool::SESSION_UP:
            logPoolState(Severity::INFO, "SESSION_UP. Connection started");
            return onSessionUp(attempt, handle, static_cast<ApiInterfaceImpl*>(session));
        case SessionPool::SESSION_DOWN:
            logPoolState(Severity::INFO, "SESSION_DOWN. Connection terminated");
            return onSessionDown(*attempt);
        case SessionPool::SESSION_ALLOCATION_FAILED:
        case SessionPool::SESSION_START_FAILED:
        case SessionPool::CONNECT_FAILED:
        case SessionPool::CONNECT_ABORTED:
            logPoolState(Severity::WARN, state == SessionPool::CONNECT_ABORTED ? "Aborted" : "Failed");
            return onFailed(*attempt, state);
        case SessionPool::WRITE_CACHE_LOWWAT:
            logPoolState(Severity::INFO, "WRITE_CACHE_LOWWAT reached");
            return sendPending();
        case SessionPool::WRITE_CACHE_HIWAT:  // the sender who was refused knows it already
            return logPoolState(Severity::INFO, "WRITE_CACHE_HIWAT reached");
        case SessionPool::ACCEPT_FAILED:
            logPoolState(Severity::WARN,
                         "Unexpected session state=" + std::to_string(state) + " for handle=" + std::to_string(handle));
            return ignore("unexpected session state update");
        case SessionPool::CONNECT_ATTEMPT_FAILED:
            logPoolState(Severity::WARN, "CONNECT_ATTEMPT_FAILED");
            return ignore("no action needed");
        default:
            logPoolState(Severity::INFO, "Received unexpected SessionPool state " + std::to_string(state) +
                                             " for handle " + std::to_string(handle));
    }
}

void PlatformTransportTcp::onSessionUp(const std::shared_ptr<Attempt>& attempt, int handle, ApiInterfaceImpl* session) {
    ZRK_LOG_TO(d_category, DEBUG) << "I/O thread id = " << std::this_thread::get_id();
    ZRK_LOG_TO(d_category, INFO) << "ProtocolVersion: " << session->sessionInfo().protocolVersion;
    session->setMessageCallback([self = shared_from_this(), attempt](const MessageProlog& header, const Blob& payload) {
        if (qutl::isWanted(self->d_category, Severity::TRACE)) {
            traceMessage(self->d_category, Severity::TRACE, "Received: ", header, payload, self->peer());
        }
        attempt->messageCallback(header, payload);
    });
    session->setTcpNoDelay();
    CancelFunction cancel;  // outlives the guard
    bool isWanted = false;
    {
        LockGuard guard(d_mutex);
        attempt->hasConnected = true;
        cancel.swap(d_cancel);
        isWanted = d_state == STARTING;
        setState(isWanted ? STARTED : STOPPING);
        d_session = session;
        d_handle = handle;
        d_thread = std::this_thread::get_id();
        d_sessionInfo = session->sessionInfo();
    }
    attempt->eventCallback(CONNECTED, 0);
    if (!isWanted) d_sessionPool->closeHandle(handle);
}

void PlatformTransportTcp::onSessionDown(const Attempt& attempt) {
    LockGuard guard(d_mutex);
    if (hasLostOutput()) ++d_numLosses;
    d_session = nullptr;
    setState(STOPPED);
    const std::deque<PendingMessage> lost = std::exchange(d_pending, {});
    d_isTellingEnd = true;
    guard.unlock();
    attempt.eventCallback(TERMINATED, 0);
    guard.lock();
    d_isTellingEnd = false;
}

void PlatformTransportTcp::onFailed(Attempt& attempt, int reason) {
    LockGuard guard(d_mutex);
    if (attempt.hasConnected || attempt.hasFailed.exchange(true)) {
        return logIgnored(Severity::WARN, "unexpected callback");
    }
    setState(CONNECT_FAILED);
    const CancelFunction cancel = std::exchange(d_cancel, nullptr);
    guard.unlock();
    attempt.eventCallback(FAILED, reason);
}

// ---- Messages

PlatformTransportTcp::SendResult PlatformTransportTcp::send(const MessageProlog& header, const Blob& payload,
                                                            Loss loss) {
    const int rc = d_session->sendMessage(header, payload, INT_MAX, loss);
    if (rc == -2 || rc == -4) return SendResult::FULL;
    if (const int severity = rc == 0 ? Severity::TRACE : Severity::WARN; qutl::isWanted(d_category, severity)) {
        traceMessage(d_category, severity, rc == 0 ? "Sent: " : "Fail: ", header, payload, d_peer);
    }
    return rc == 0 ? SendResult::SENT : rc == -3 || rc == -5 ? SendResult::CLOSED : SendResult::REFUSED;
}

int PlatformTransportTcp::sendMessage(const MessageProlog& header, const Blob& payload, Loss loss) {
    if (isTooLarge(payload, d_category)) return fail(ZRKAPI_ERROR_IO_ERROR, "Message is too large to send.");
    if (d_dispatcher->isInherited()) return notConnected();  // in a forked child, which has its parent's socket
    LockGuard guard(d_mutex);
    if (!d_session) {
        ZRK_LOG_TO(d_category, WARN) << "sendMessage failed: not connected";
        return notConnected();
    }
    if (d_pending.empty()) {
        const SendResult result = send(header, payload, loss);
        if (result == SendResult::SENT) return 0;
        if (result == SendResult::CLOSED) return notConnected();
        if (result == SendResult::REFUSED) return fail(ZRKAPI_ERROR_IO_ERROR, "The connection refuses the message.");
    }
    if (d_state == STOPPING) return notConnected();
    d_pending.push_back({header, payload, loss});
    ++d_numKept;
    if (d_state == STARTED) setState(HIWATERMARK);
    return 0;
}

void PlatformTransportTcp::sendPending() {
    LockGuard guard(d_mutex);
    if (d_state == STOPPING) logIgnored(Severity::DEBUG, "waiting for a DOWN");
    if (d_state != HIWATERMARK) return;

    const size_t numQueued = d_pending.size();
    size_t numSent = 0;
    while (!d_pending.empty()) {
        const PendingMessage& next = d_pending.front();
        const SendResult result = send(next.header, next.payload, next.loss);
        if (result == SendResult::FULL || result == SendResult::CLOSED) break;
        numSent += result == SendResult::SENT;
        d_pending.pop_front();
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "PlatformTransportTcp::flushPendingMessageQueue: sent " << numSent
                                                   << " of " << numQueued << " messages")
                                         .addAttribute("ResultCode", d_pending.empty() ? 0 : -2);
    if (d_pending.empty() && d_state == HIWATERMARK) setState(STARTED);
}

void PlatformTransportTcp::flush() {
    if (!d_isFull) return;
    LockGuard guard(d_mutex);
    while (d_state == HIWATERMARK && d_thread != std::this_thread::get_id()) {
        ZRK_LOG_TO(d_category, DEBUG) << "Blocking on flush";
        d_changed.wait(d_mutex);
    }
}

// Messages that are kept here come to their place in the connection's output later.
PlatformTransport::Arrival PlatformTransportTcp::arrivalOfOutput() {
    LockGuard guard(d_mutex);
    std::optional<qavmt::Channel::Place> end;
    if (d_session && d_pending.empty()) end = d_session->outputEnd(Loss::HARMLESS);
    return [this, handle = d_handle, numKept = d_numKept, end]() mutable {
        LockGuard guard(d_mutex);
        if (!d_session || d_handle != handle) return !d_isTellingEnd;
        if (!end && d_numKept - std::ssize(d_pending) >= numKept) end = d_session->outputEnd(Loss::HARMLESS);
        return end && d_session->hasArrived(&*end);
    };
}

bool PlatformTransportTcp::hasLostOutput() const {
    qavmt::Channel::Place end = d_session->outputEnd(Loss::FINAL);
    return !d_session->hasArrived(&end) ||
           std::ranges::any_of(d_pending, [](const auto& message) { return message.loss == Loss::FINAL; });
}

// ---- What is known of the server

int PlatformTransportTcp::setAddress(const std::string& address) {
    const size_t colon = address.find(':');
    if (colon == std::string::npos) return -1;
    const char* const end = address.data() + address.size();
    unsigned short port = 0;
    if (std::from_chars(&address[colon + 1], end, port).ptr != end || port == 0) return -1;
    LockGuard guard(d_mutex);
    d_address = {address.substr(0, colon), port};
    return 0;
}

std::string PlatformTransportTcp::description() const {
    LockGuard guard(d_mutex);
    return d_address.toString();
}

std::optional<std::string> PlatformTransportTcp::getProperty(const std::string& name) const {
    LockGuard guard(d_mutex);
    if (name == "LOCAL_IPADDRESS" && d_sessionInfo.localAddress.address() != 0) {
        char address[qavso::IPv4Address::IP_TEXT_SIZE];
        d_sessionInfo.localAddress.formatIpAddress(address);
        return address;
    }
    if (std::find(PEER_PROPERTIES.begin(), PEER_PROPERTIES.end(), name) == PEER_PROPERTIES.end()) return std::nullopt;
    const std::string* const value = d_sessionInfo.findFeature(name);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<PlatformTransport::EncryptionInfo> PlatformTransportTcp::sessionInfo() const {
    LockGuard guard(d_mutex);
    if (d_state != STARTED) return std::nullopt;
    const bool isEncrypted = d_sessionInfo.tlsState == apism::SessionInfo::e_TLS;
    return EncryptionInfo{d_sessionInfo.tlsState, isEncrypted ? d_sessionInfo.negotiatedCipher : ""};
}

}  // namespace Tarnwell
