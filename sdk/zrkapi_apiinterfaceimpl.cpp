/*
 * Fits the generic session to the TCP transport: it sets socket options, measures the write queue,
 * and picks a way to keep each new session alive. allocate() passes the peer's features to
 * chooseKeepAlive(), which settles on alive requests or on plain heartbeats, and builds the
 * session with the outcome.
 */
#include "zrkapi_apiinterfaceimpl.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>

#include "qenb_stringutil.h"
#include "qoxut_parseutil.h"
#include "qutl_log.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.session.apiinterfaceimpl");

constexpr const char* SEND_INTERVAL_FEATURE = "KEEPALIVE_SEND_INTERVAL";

// The longest time in which a peer that sends so often may be silent; 0 for never.
int readReceiveInterval(const std::string& sendInterval) {
    // Leading blanks are dropped, but anything behind the number makes the value unreadable: " 10"
    // is accepted, "10s" is not.
    std::string_view text = qenb::StringUtil::ltrim(sendInterval);
    int seconds = 0;
    if (qoxut::ParseUtil::parseInt(&text, &seconds) != 0 || !text.empty()) {
        ZRK_LOG(WARN) << "Failed to parse feature " << SEND_INTERVAL_FEATURE << " value: '" << sendInterval << "'.";
        return 0;
    }
    // Allows three send intervals: 5 gives 15. Zero, negative values and those whose triple would
    // overflow an int give 0, which turns the check off.
    return seconds > 0 && seconds <= INT_MAX / 3 ? 3 * seconds : 0;
}

}  // namespace

void ApiInterfaceImpl::setTcpNoDelay() {
    // A failure is only logged, and the session goes on without the option.
    if (const int rc = channel()->setSocketOption(TCP_NODELAY, IPPROTO_TCP, 1)) {
        ZRK_LOG(WARN)
            << (LogMessage() << "setSocketOption failed for " << sessionInfo()).addAttribute("ResultCode", rc);
    }
}

int ApiInterfaceImpl::writeQueueSize() const {
    const auto* const pooled = dynamic_cast<qavmt::ChannelPoolChannel*>(channel());
    // The queue size is capped at INT_MAX, so that a huge one doesn't turn negative in the cast.
    return pooled ? static_cast<int>(std::min<int64_t>(pooled->channel().writeQueueSize(), INT_MAX)) : 0;
}

apism::KeepAlive::Config ApiInterfaceImplFactory::chooseKeepAlive(const KeepAliveSettings& settings,
                                                                  const apism::SessionInfo& info) {
    if (!settings.enabled) {
        ZRK_LOG(DEBUG) << "Creating session with keepalive disabled.";
        return apism::HeartbeatConfig();
    }
    // Asked before the heartbeat features, so a peer that offers both gets alive requests.
    if (info.findFeature("ALIVE_REQUEST_SUPPORTED")) {  // whatever its value
        const apism::AliveCheckConfig config{settings.inactivityIntervalMS, settings.aliveResponseTimeoutMS,
                                             static_cast<unsigned>(settings.inactivityRetries)};
        ZRK_LOG(DEBUG) << "Creating session with KeepAlive Request: " << config;
        return config;
    }
    const std::string* const sendInterval = info.findFeature(SEND_INTERVAL_FEATURE);
    // Our own sending follows the settings whatever the peer says. The configured receive interval
    // counts only when the peer doesn't send the feature: an unreadable value gives 0, not the
    // configured one.
    const apism::HeartbeatConfig config{settings.sendIntervalSecs,
                                        sendInterval ? readReceiveInterval(*sendInterval) : settings.recvIntervalSecs};
    ZRK_LOG(DEBUG) << "Creating session with keepalive: Send: " << config.sendIntervalSecs
                   << " Recv: " << config.recvIntervalSecs;
    return config;
}

std::unique_ptr<apism::ApiSession> ApiInterfaceImplFactory::allocate(qavmt::AsyncChannel* channel,
                                                                     const apism::SessionInfo& info) {
    return std::make_unique<ApiInterfaceImpl>(channel, info, chooseKeepAlive(d_settings, info), d_scheduler);
}

}  // namespace Tarnwell
