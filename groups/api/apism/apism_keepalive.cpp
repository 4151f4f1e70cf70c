/*
 * Keeps three due times, for sending, judging the peer and measuring a round trip, and works out
 * from them what a session has to do. After start() the session calls check() when nextCheckMs()
 * is reached, with noteTraffic() before it if a judgement is due. Other threads only leave flags
 * and the time of the last packet, which the checks take and clear. Heartbeats and alive requests
 * are separate modes, chosen by the type of the configuration.
 */
#include "apism_keepalive.h"

#include <ostream>
#include <utility>

#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

// 64 bits wide, so that multiplying a long interval in seconds doesn't overflow an int.
constexpr int64_t SECOND_MS = 1000;
constexpr int64_t HEARTBEAT_LENGTH = 24;

int64_t after(int64_t nowMs, int64_t intervalMs) { return intervalMs > 0 ? nowMs + intervalMs : KeepAlive::NEVER; }

// Zero or less as soon as one of the two is, which lets start() test both at once.
int stepMsOf(const AliveCheckConfig& config) {
    return std::min(config.inactivityIntervalMs, config.aliveResponseTimeoutMs);
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const AliveCheckConfig& config) {
    return stream << "[ d_inactivityIntervalMS = " << config.inactivityIntervalMs
                  << " d_aliveResponseTimeoutMS = " << config.aliveResponseTimeoutMs
                  << " d_inactivityRetries = " << config.inactivityRetries
                  << " d_rttSamplingIntervalMS = " << config.rttSamplingIntervalMs << " ]";
}

void KeepAlive::start(const Config& config, int64_t nowMs) {
    ZRK_LOG_CATEGORY("ApiSession::startKeepAlives");
    d_config = config;
    d_lastReceivedMs = nowMs;
    d_hasReceived = d_hasSent = false;
    d_numRequests = 0;
    // The early returns below rely on this: whatever isn't set afterwards is never due. The byte
    // counts in d_traffic stay, as they run since the connection was made.
    d_nextSendMs = d_nextJudgementMs = d_nextRoundTripMs = NEVER;
    if (const auto* const heartbeats = std::get_if<HeartbeatConfig>(&config)) {
        d_nextSendMs = after(nowMs, SECOND_MS * heartbeats->sendIntervalSecs);
        d_nextJudgementMs = after(nowMs, SECOND_MS * heartbeats->recvIntervalSecs);
        return;
    }
    const auto& requests = std::get<AliveCheckConfig>(config);
    // This leaves round trips unscheduled as well, even if they have an interval.
    if (stepMsOf(requests) <= 0 || requests.inactivityRetries == 0) return;
    ZRK_LOG(DEBUG) << "AliveCheckConfig: " << requests << ". Scheduling clock every " << stepMsOf(requests)
                   << " milliseconds ";
    d_nextJudgementMs = nowMs + requests.inactivityIntervalMs;
    d_nextRoundTripMs = after(nowMs, requests.rttSamplingIntervalMs);
    if (d_nextRoundTripMs == NEVER) return;
    ZRK_LOG(DEBUG) << "Scheduling rtt measurement clock every " << requests.rttSamplingIntervalMs << " milliseconds ";
}

// Where no packet has come, a part of one counts as life, and so does a packet that is still handled. Bytes that the
// own system took do too, but for a lone heartbeat, though it takes them long after the peer is gone. So a peer that
// answers questions is judged by that, unless the question is stuck behind others: then bytes count that its system has
// taken.
void KeepAlive::noteTraffic(const Traffic& traffic, int64_t nowMs) {
    ZRK_LOG_CATEGORY("Apisession.channelActivityCheck");
    // Stored before any return, so that the next judgement sees only what has moved since this
    // one.
    const Traffic before = std::exchange(d_traffic, traffic);
    const int64_t numRead = traffic.numBytesRead - before.numBytesRead;
    const int64_t numWritten = traffic.numBytesWritten - before.numBytesWritten;
    ZRK_LOG(TRACE) << "Channel metrics show delta of  Num written " << numWritten << " Num read " << numRead
                   << " RecvActivity: " << d_hasReceived;
    bool hasTraffic = numRead > 0 || numWritten > HEARTBEAT_LENGTH;
    bool isTaking = false;
    int64_t quietMs = 0;
    if (traffic.progress && std::holds_alternative<AliveCheckConfig>(d_config)) {
        const auto& [numAcknowledged, numUnsent, msSinceData, msSinceAcknowledgement] = *traffic.progress;
        isTaking = numUnsent > 0 && numAcknowledged > (before.progress ? before.progress->numBytesAcknowledged : 0);
        hasTraffic = numRead > 0 || isTaking;
        quietMs = isTaking ? std::min(msSinceData, msSinceAcknowledgement) : msSinceData;
    }
    // A packet has already left its own time, which is kept unless newer acknowledgements may move
    // it forward.
    if ((d_hasReceived && !isTaking) || (!hasTraffic && !traffic.isHandling)) return;
    ZRK_LOG(DEBUG) << (hasTraffic ? "Channel metrics caused activity" : "In message callback wait until next timeout");
    // Dated back to when the sign came: one that is 4 s old at second 43 counts for second 39, and
    // the next interval runs from there.
    onReceived(traffic.isHandling ? nowMs : nowMs - quietMs);
}

int KeepAlive::check(int64_t nowMs) {
    int actions = 0;
    if (const auto* const heartbeats = std::get_if<HeartbeatConfig>(&d_config)) {
        actions = checkHeartbeats(*heartbeats, nowMs);
    } else {
        const auto& requests = std::get<AliveCheckConfig>(d_config);
        if (judgesPeerAt(nowMs)) actions = checkAnswers(requests, nowMs);
        if (nowMs >= d_nextRoundTripMs) {
            actions |= MEASURE_ROUND_TRIP;
            d_nextRoundTripMs = after(nowMs, requests.rttSamplingIntervalMs);
        }
    }
    // With nothing due any more, a dead peer is reported once, until start() sets new times.
    if (actions & GIVE_UP) d_nextSendMs = d_nextJudgementMs = d_nextRoundTripMs = NEVER;
    return actions;
}

int KeepAlive::checkHeartbeats(const HeartbeatConfig& config, int64_t nowMs) {
    int actions = 0;
    if (nowMs >= d_nextSendMs) {
        // Reads and clears in one step, so a packet sent at this moment counts for the next
        // interval instead of being lost.
        if (!d_hasSent.exchange(false)) actions |= SEND_HEARTBEAT;
        d_nextSendMs = after(nowMs, SECOND_MS * config.sendIntervalSecs);
    }
    if (judgesPeerAt(nowMs)) {
        // The intervals don't restart with each packet. With 30 s and a last packet at second 31,
        // the judgement at 60 passes and the one at 90 gives up.
        if (!d_hasReceived.exchange(false)) actions |= GIVE_UP;
        d_nextJudgementMs = after(nowMs, SECOND_MS * config.recvIntervalSecs);
    }
    return actions;
}

int KeepAlive::checkAnswers(const AliveCheckConfig& config, int64_t nowMs) {
    ZRK_LOG_CATEGORY("Apisession.aliveCheck");
    // onReceived() stores the time before it releases the flag, so whoever sees the flag reads a
    // time at least that new.
    if (d_hasReceived.exchange(false)) {
        d_numRequests = 0;
        d_nextJudgementMs = d_lastReceivedMs + config.inactivityIntervalMs;
        // That time may have come already. Nothing is decided then: the next check is due at once,
        // finds the flag clear and asks.
        if (judgesPeerAt(nowMs)) return 0;
        ZRK_LOG(DEBUG) << "Read activity happened in the last interval [" << d_peer << " -> " << d_local
                       << "]. Next Alive Check at " << d_nextJudgementMs - nowMs << " milliseconds from now...";
        return 0;
    }
    const int64_t stepMs = stepMsOf(config);
    // Takes off a whole step per check, so checks have to come when they are due. With 10 s of
    // inactivity and 25 s for the answer, a request at second 10 has 15 s left at 20 and 5 s at
    // 30; the check at 35 finds the time used up.
    if (d_numRequests > 0 && (d_answerTimeLeftMs -= stepMs) > 0) {
        ZRK_LOG(DEBUG) << "No read activity on [" << d_peer << " -> " << d_local
                       << "], Response Time Left For Last Alive Request: " << d_answerTimeLeftMs
                       << " mS, InactivityRetryCount: " << d_numRequests;
        d_nextJudgementMs = nowMs + std::min(stepMs, d_answerTimeLeftMs);
        return 0;
    }
    // Compares before it counts: with 3 retries, the counts 0, 1 and 2 send a request and 3 gives
    // up.
    if (d_numRequests++ == config.inactivityRetries) {
        ZRK_LOG(WARN) << "Alive Request Retries exhausted (" << d_numRequests << ") on [" << d_peer << " -> " << d_local
                      << ']';
        return GIVE_UP;
    }
    ZRK_LOG(DEBUG) << "No read activity on [" << d_peer << " -> " << d_local
                   << "], Time: " << qors::SystemTime::nowRealtimeClock() << ", InactivityRetryCount: " << d_numRequests
                   << "! Sending an Alive Request...";
    d_answerTimeLeftMs = config.aliveResponseTimeoutMs;
    d_nextJudgementMs = nowMs + stepMs;
    return SEND_ALIVE_REQUEST;
}

}  // namespace Tarnwell::apism
