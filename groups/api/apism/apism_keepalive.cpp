#include "apism_keepalive.h"

#include <algorithm>
#include <ostream>

namespace Tarnwell::apism {
namespace {

int64_t after(int64_t nowMs, int intervalSecs) {
    return intervalSecs > 0 ? nowMs + int64_t{1000} * intervalSecs : KeepAlive::NEVER;
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const AliveCheckConfig& config) {
    return stream << "[ d_inactivityIntervalMS = " << config.inactivityIntervalMs
                  << " d_aliveResponseTimeoutMS = " << config.aliveResponseTimeoutMs
                  << " d_inactivityRetries = " << config.inactivityRetries << " ]";
}

void KeepAlive::start(int64_t nowMs) {
    d_lastReceivedMs = nowMs;
    d_hasReceived = d_hasSent = false;
    d_numRequests = 0;
    if (const auto* const heartbeats = std::get_if<HeartbeatConfig>(&d_config)) {
        d_nextSendMs = after(nowMs, heartbeats->sendIntervalSecs);
        d_nextRecvMs = after(nowMs, heartbeats->recvIntervalSecs);
        d_nextCheckMs = std::min(d_nextSendMs, d_nextRecvMs);
    } else {
        const auto& config = std::get<AliveCheckConfig>(d_config);
        const bool isOn =
            config.inactivityIntervalMs > 0 && config.aliveResponseTimeoutMs > 0 && config.inactivityRetries > 0;
        d_nextCheckMs = isOn ? nowMs + config.inactivityIntervalMs : NEVER;
    }
}

int KeepAlive::check(int64_t nowMs) {
    const auto* const heartbeats = std::get_if<HeartbeatConfig>(&d_config);
    return heartbeats ? checkHeartbeats(*heartbeats, nowMs) : checkAnswers(std::get<AliveCheckConfig>(d_config), nowMs);
}

int KeepAlive::checkHeartbeats(const HeartbeatConfig& config, int64_t nowMs) {
    int actions = 0;
    if (nowMs >= d_nextSendMs) {
        if (!d_hasSent.exchange(false)) actions |= SEND_HEARTBEAT;
        d_nextSendMs = after(nowMs, config.sendIntervalSecs);
    }
    if (nowMs >= d_nextRecvMs) {
        if (!d_hasReceived.exchange(false)) actions |= GIVE_UP;
        d_nextRecvMs = after(nowMs, config.recvIntervalSecs);
    }
    d_nextCheckMs = actions & GIVE_UP ? NEVER : std::min(d_nextSendMs, d_nextRecvMs);
    return actions;
}

int KeepAlive::checkAnswers(const AliveCheckConfig& config, int64_t nowMs) {
    if (d_hasReceived.exchange(false)) {
        d_numRequests = 0;
        d_nextCheckMs = d_lastReceivedMs + config.inactivityIntervalMs;
        return 0;
    }
    int64_t step = std::min(config.inactivityIntervalMs, config.aliveResponseTimeoutMs);
    if (d_numRequests > 0 && (d_answerTimeLeftMs -= step) > 0) {
        d_nextCheckMs = nowMs + std::min(step, d_answerTimeLeftMs);
        return 0;
    }
    if (d_numRequests == config.inactivityRetries) {
        d_nextCheckMs = NEVER;
        return GIVE_UP;
    }
    ++d_numRequests;
    d_answerTimeLeftMs = config.aliveResponseTimeoutMs;
    d_nextCheckMs = nowMs + step;
    return SEND_ALIVE_REQUEST;
}

}  // namespace Tarnwell::apism
