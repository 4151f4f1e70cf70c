#include "zrkapi_platformtransporttcp.h"

#include <algorithm>
#include <array>
#include <utility>

#include "apimsgu_messagedumper.h"
#include "qavso_hostresolver.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qavmt::SessionPool;
using qenbb::Blob;
using qormt::LockGuard;

namespace {

constexpr int MAX_PAYLOAD_LENGTH = (12 << 20) - 1;

constexpr std::array PEER_PROPERTIES{"APIVANT_SUPPORTED", "CLUSTER_INSTANCE_ID", "SUBMGMT_SUPPORTED",
                                     "CLUSTER_INFO_SUPPORTED"};

int notConnected() { return fail(ZRKAPI_ERROR_INVALID_SESSION, "sendMessage failed: not connected"); }

}  // namespace

PlatformTransportTcp::PlatformTransportTcp(const ServerAddress& address, ConnectFunction connect,
                                           SessionPool* sessionPool, EventDispatcherImpl* dispatcher, int sessionId,
                                           int platformId)
    : d_connect(std::move(connect)),
      d_sessionPool(sessionPool),
      d_dispatcher(dispatcher),
      d_name(address.toString()),
      d_address(address) {
    LoggingUtil::initCategoryHolder(&d_category, "zrkapi.session.transporttcp.{" + std::to_string(sessionId) + "}.<" +
                                                     d_name + "> { platformId=" + std::to_string(platformId) + " }");
}

void PlatformTransportTcp::setState(State state) {
    static constexpr std::array NAMES{"IDLE", "STARTING", "STARTED", "STOPPING"};
    ZRK_LOG_TO(d_category, INFO) << "Connection to " << d_name << ", state " << NAMES[d_state] << " -> "
                                 << NAMES[state];
    d_state = state;
    d_changed.broadcast();
}

// ---- Start and stop

int PlatformTransportTcp::start(EventCallback eventCallback, MessageCallback messageCallback,
                                const qors::TimeInterval& connectTimeout) {
    LockGuard guard(d_mutex);
    if (d_state != IDLE) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE,
                    "start of a PlatformConnection that is in STARTED, STARTING, or STOPPING states.");
    }
    const int rc =
        d_dispatcher->enqueueJob([self = shared_from_this(), attempt = d_numAttempts + 1, address = d_address,
                                  connectTimeout] { self->connect(attempt, address, connectTimeout); });
    if (rc != 0) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to issue connect").addAttribute("ResultCode", rc);
        return rc;
    }
    ++d_numAttempts;
    d_eventCallback.swap(eventCallback);
    d_messageCallback.swap(messageCallback);
    setState(STARTING);
    return 0;
}

void PlatformTransportTcp::connect(int attempt, const ServerAddress& address, const qors::TimeInterval& timeout) {
    qavso::IPv4Address peer(0, address.port);
    if (peer.setIpAddress(address.host.c_str()) == 0) {
        if (const int rc = qavso::HostResolver::getAddress(&peer, address.host.c_str())) {
            ZRK_LOG_TO(d_category, ERROR) << "Unable to resolve host '" << address.host << '\'';
            return onFailed(attempt, rc);
        }
    }
    {
        LockGuard guard(d_mutex);
        if (d_state == STOPPING) {
            guard.unlock();
            return onFailed(attempt, SessionPool::CONNECT_ABORTED);
        }
    }
    ZRK_LOG_TO(d_category, INFO) << "Connecting to host " << peer;
    CancelFunction cancel = d_connect(
        [self = shared_from_this(), attempt](int state, int handle, qavmt::Session* session, void*) {
            self->onSessionState(attempt, state, handle, session);
        },
        address.toString(), peer, timeout);

    // By now the attempt may have ended, and another one begun; or somebody may have found nothing to cancel.
    LockGuard guard(d_mutex);
    if (attempt != d_numAttempts) return;
    if (d_state == STARTING) d_cancel.swap(cancel);
    const bool isCancelled = d_state == STOPPING && d_handle == 0;
    guard.unlock();
    if (isCancelled) cancel();
}

void PlatformTransportTcp::stop() {
    LockGuard guard(d_mutex);
    if (d_state != STARTING && d_state != STARTED) return;
    setState(STOPPING);
    const CancelFunction cancel = std::exchange(d_cancel, nullptr);
    const int handle = d_handle;
    guard.unlock();
    if (cancel) cancel();
    if (handle != 0) d_sessionPool->closeHandle(handle);
}

void PlatformTransportTcp::onSessionState(int attempt, int state, int handle, qavmt::Session* session) {
    switch (state) {
        case SessionPool::SESSION_UP:
            return onSessionUp(handle, static_cast<ApiInterfaceImpl*>(session));
        case SessionPool::SESSION_DOWN:
            return onSessionDown();
        case SessionPool::SESSION_ALLOCATION_FAILED:
        case SessionPool::SESSION_START_FAILED:
        case SessionPool::CONNECT_FAILED:
        case SessionPool::CONNECT_ABORTED:
            return onFailed(attempt, state);
        case SessionPool::WRITE_CACHE_LOWWAT:
            return sendPending();
        default:
            break;
    }
}

void PlatformTransportTcp::onSessionUp(int handle, ApiInterfaceImpl* session) {
    session->setMessageCallback([self = shared_from_this()](const MessageProlog& header, const Blob& payload) {
        self->onMessage(header, payload);
    });
    session->setTcpNoDelay();
    {
        const qormt::WriteLockGuard sessionGuard(d_sessionLock);
        d_session = session;
    }
    LockGuard guard(d_mutex);
    const bool isUnwanted = d_state == STOPPING;
    if (!isUnwanted) setState(STARTED);
    CancelFunction cancel = std::exchange(d_cancel, nullptr);
    d_handle = handle;
    d_thread = std::this_thread::get_id();
    d_sessionInfo = session->sessionInfo();
    const EventCallback eventCallback = d_eventCallback;
    guard.unlock();
    eventCallback(CONNECTED, 0);
    if (isUnwanted) d_sessionPool->closeHandle(handle);
}

void PlatformTransportTcp::onSessionDown() {
    {
        const qormt::WriteLockGuard sessionGuard(d_sessionLock);
        d_session = nullptr;
    }
    LockGuard guard(d_mutex);
    setState(IDLE);
    d_handle = 0;
    const std::deque<PendingMessage> lost = std::exchange(d_pending, {});
    const EventCallback eventCallback = d_eventCallback;
    guard.unlock();
    eventCallback(TERMINATED, 0);
}

// The pool tells twice of a connection that has come up without a session.
void PlatformTransportTcp::onFailed(int attempt, int reason) {
    LockGuard guard(d_mutex);
    if (attempt != d_numAttempts || d_state == IDLE) return;
    setState(IDLE);
    const CancelFunction cancel = std::exchange(d_cancel, nullptr);
    const EventCallback eventCallback = d_eventCallback;
    guard.unlock();
    eventCallback(FAILED, reason);
}

// ---- Messages

void PlatformTransportTcp::trace(const char* what, const MessageProlog& header, const Blob& payload) const {
    ZRK_LOG_TO(d_category, TRACE) << what << header << ", peer: " << d_name;
    ZRK_LOG_TO(d_category, TRACE) << apimsgu::MessageUtil::MessageHexDumper(&header, &payload);
}

void PlatformTransportTcp::onMessage(const MessageProlog& header, const Blob& payload) {
    trace("Received: ", header, payload);
    d_messageCallback(header, payload);
}

PlatformTransportTcp::SendResult PlatformTransportTcp::send(const MessageProlog& header, const Blob& payload) {
    switch (const int rc = d_session->sendMessage(header, payload)) {
        case 0:
            trace("Sent: ", header, payload);
            return SendResult::SENT;
        case -2:
        case -4:
            return SendResult::FULL;
        default:
            ZRK_LOG_TO(d_category, WARN) << "Fail: " << header << ", peer: " << d_name << ", result: " << rc;
            return rc == -3 || rc == -5 ? SendResult::CLOSED : SendResult::FAILED;
    }
}

int PlatformTransportTcp::sendMessage(const MessageProlog& header, const Blob& payload) {
    if (payload.length() > MAX_PAYLOAD_LENGTH) {
        ZRK_LOG_TO(d_category, WARN) << "Message is too large to send, size = " << payload.length()
                                     << " limit = " << MAX_PAYLOAD_LENGTH + 1;
        return fail(ZRKAPI_ERROR_IO_ERROR, "Message is too large to send.");
    }
    const qormt::ReadLockGuard sessionGuard(d_sessionLock);
    if (!d_session) {
        ZRK_LOG_TO(d_category, WARN) << "sendMessage failed: not connected";
        return notConnected();
    }
    LockGuard guard(d_mutex);
    while (d_pending.empty()) {
        const int numLowWaters = d_numLowWaters;
        guard.unlock();
        const SendResult result = send(header, payload);
        if (result == SendResult::SENT) return 0;
        if (result == SendResult::CLOSED) return notConnected();
        if (result == SendResult::FAILED) return fail(ZRKAPI_ERROR_IO_ERROR, "The connection refuses the message.");
        guard.lock();
        // The connection tells when it takes more. When it has done so since, it won't do it again.
        if (numLowWaters == d_numLowWaters) break;
    }
    d_pending.push_back({header, payload});
    return 0;
}

void PlatformTransportTcp::sendPending() {
    const qormt::ReadLockGuard sessionGuard(d_sessionLock);
    LockGuard guard(d_mutex);
    ++d_numLowWaters;
    while (d_session && !d_pending.empty()) {
        const PendingMessage& next = d_pending.front();  // stays there, so that later messages wait behind it
        guard.unlock();
        const SendResult result = send(next.header, next.payload);
        guard.lock();
        if (result == SendResult::FULL) return;
        d_pending.pop_front();
    }
    d_changed.broadcast();
}

void PlatformTransportTcp::flush() {
    LockGuard guard(d_mutex);
    while (!d_pending.empty() && d_thread != std::this_thread::get_id()) d_changed.wait(d_mutex);
}

int PlatformTransportTcp::writeQueueSize() const {
    const qormt::ReadLockGuard sessionGuard(d_sessionLock);
    return d_session ? d_session->writeQueueSize() : 0;
}

// ---- What is known of the server

void PlatformTransportTcp::setAddress(const ServerAddress& address) {
    LockGuard guard(d_mutex);
    d_address = address;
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
    const bool isEncrypted = d_sessionInfo.tlsState == apism::SessionInfo::e_TLS;
    return EncryptionInfo{d_sessionInfo.tlsState, isEncrypted ? d_sessionInfo.negotiatedCipher : ""};
}

}  // namespace Tarnwell
