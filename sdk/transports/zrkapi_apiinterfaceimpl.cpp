#include "zrkapi_apiinterfaceimpl.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "qenb_stringutil.h"
#include "qoxut_valuetext.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {
namespace {

constexpr const char* SEND_INTERVAL_FEATURE = "KEEPALIVE_SEND_INTERVAL";

}  // namespace

void ApiInterfaceImpl::setTcpNoDelay() {
    if (const int rc = setSocketOption(TCP_NODELAY, IPPROTO_TCP, 1)) {
        ZRK_LOG_TO(d_category, WARN)
            << (LogMessage() << "setSocketOption failed for " << sessionInfo()).addAttribute("ResultCode", rc);
    }
}

bool ApiInterfaceImpl::hasArrived(qavmt::Channel::Place* place) const {
    const qavmt::Channel& output = *pooledChannel();
    return d_sessionKind == TransportConfig::PROVIDER ? output.hasArrived(place) : output.isSent(place);
}

ApiInterfaceImplFactory::ApiInterfaceImplFactory(const TransportConfig& config)
    : d_scheduler(config.timerScheduler.get()),
      d_sessionKind(config.sessionKind),
      d_isKeepAliveEnabled(config.options.keepAliveEnabled),
      d_aliveCheck{.inactivityIntervalMs = config.options.defaultKeepAliveInactivityTime,
                   .aliveResponseTimeoutMs = config.options.defaultKeepAliveResponseTimeout,
                   .inactivityRetries = 1},
      d_heartbeats(config.heartbeats) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.apiinterfaceimpl", config.sessionId);
}

// The longest time in which a peer that sends so often may be silent; 0 for never.
int ApiInterfaceImplFactory::readReceiveInterval(const std::string& sendInterval) const {
    std::string_view text = qenb::StringUtil::ltrim(sendInterval);
    int seconds = 0;
    if (qoxut::ValueText::parseInt(&text, &seconds) != 0 || !text.empty()) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to parse feature " << SEND_INTERVAL_FEATURE << " value: '"
                                     << sendInterval << "'.";
        return 0;
    }
    return seconds > 0 && seconds <= INT_MAX / 3 ? 3 * seconds : 0;
}

apism::KeepAlive::Config ApiInterfaceImplFactory::chooseKeepAlive(const apism::SessionInfo& info) const {
    if (!d_isKeepAliveEnabled) {
        ZRK_LOG_TO(d_category, DEBUG) << "Creating session with keepalive disabled.";
        return apism::HeartbeatConfig();
    }
    if (info.findFeature("ALIVE_REQUEST_SUPPORTED")) {  // whatever its value
        ZRK_LOG_TO(d_category, DEBUG) << "Creating session with KeepAlive Request: InactivityInterval: "
                                      << d_aliveCheck.inactivityIntervalMs
                                      << " AliveResponseTimeout: " << d_aliveCheck.aliveResponseTimeoutMs
                                      << " InactivityRetries: " << d_aliveCheck.inactivityRetries;
        return d_aliveCheck;
    }
    const std::string* const sendInterval = info.findFeature(SEND_INTERVAL_FEATURE);
    apism::HeartbeatConfig config = d_heartbeats;
    if (sendInterval) config.recvIntervalSecs = readReceiveInterval(*sendInterval);
    ZRK_LOG_TO(d_category, DEBUG) << "Creating session with keepalive: Send: " << config.sendIntervalSecs
                                  << " Recv: " << config.recvIntervalSecs;
    return config;
}

std::unique_ptr<apism::ApiSession> ApiInterfaceImplFactory::allocate(qavmt::AsyncChannel* channel,
                                                                     const apism::SessionInfo& info) {
    return std::make_unique<ApiInterfaceImpl>(channel, info, chooseKeepAlive(info), d_scheduler, d_category,
                                              d_sessionKind);
}

}  // namespace Tarnwell
