// Decides when a quiet connection needs a sign of life, and when its peer counts as dead. It has neither a thread nor a
// clock: its session asks it at the times that it names. All times are milliseconds of the monotonic clock.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iosfwd>
#include <optional>
#include <variant>

#include "qavso_ipv4address.h"
#include "qavso_socketimputil.h"

namespace Tarnwell::apism {

// Heartbeats when nothing else is sent; the peer is dead when an interval passes in which nothing comes. 0 is never.
struct HeartbeatConfig {
    int sendIntervalSecs = 0;
    int recvIntervalSecs = 0;
};

// After an interval in which nothing has come the peer is asked, so many times, for an answer. 0 anywhere is never.
struct AliveCheckConfig {
    int inactivityIntervalMs = 0;
    int aliveResponseTimeoutMs = 0;
    unsigned inactivityRetries = 0;
    int rttSamplingIntervalMs = 0;  // so often the time of a round trip is measured; 0 here turns off only that
};

std::ostream& operator<<(std::ostream& stream, const AliveCheckConfig& config);

class KeepAlive {
public:
    using Config = std::variant<HeartbeatConfig, AliveCheckConfig>;

    // What the connection shows beside whole packets. Bytes are counted since it was made.
    struct Traffic {
        bool isHandling = false;  // a packet is still in the hands of the program
        int64_t numBytesRead = 0;
        int64_t numBytesWritten = 0;                 // that the own system has taken
        std::optional<qavso::TcpProgress> progress;  // where the system tells; the channel's queue is unsent too
    };

    enum Action { SEND_HEARTBEAT = 1, SEND_ALIVE_REQUEST = 2, MEASURE_ROUND_TRIP = 4, GIVE_UP = 8 };

    static constexpr int64_t NEVER = INT64_MAX;

    // The addresses are for the log.
    explicit KeepAlive(const qavso::IPv4Address& local = {}, const qavso::IPv4Address& peer = {})
        : d_local(local), d_peer(peer) {}

    // ---- On any thread

    void onReceived(int64_t nowMs) {
        d_lastReceivedMs.store(nowMs, std::memory_order_relaxed);
        d_hasReceived.store(true, std::memory_order_release);
    }
    void onSent() {
        // Senders on several threads would pass the flag from core to core if each of them wrote it.
        if (!d_hasSent.load(std::memory_order_relaxed)) d_hasSent.store(true, std::memory_order_relaxed);
    }

    // ---- One at a time

    // Each settles the time of the next check, and check() returns what is to be done: a sum of actions.
    void start(const Config& config, int64_t nowMs);
    int check(int64_t nowMs);
    int64_t nextCheckMs() const { return std::min({d_nextSendMs, d_nextJudgementMs, d_nextRoundTripMs}); }
    bool judgesPeerAt(int64_t nowMs) const { return nowMs >= d_nextJudgementMs; }
    void noteTraffic(const Traffic& traffic, int64_t nowMs);  // before each judgement

private:
    int checkHeartbeats(const HeartbeatConfig& config, int64_t nowMs);
    int checkAnswers(const AliveCheckConfig& config, int64_t nowMs);

    const qavso::IPv4Address d_local, d_peer;
    std::atomic<int64_t> d_lastReceivedMs{0};
    std::atomic<bool> d_hasReceived{false}, d_hasSent{false};

    Config d_config;
    Traffic d_traffic;  // at the last judgement
    int64_t d_nextSendMs = NEVER, d_nextJudgementMs = NEVER, d_nextRoundTripMs = NEVER;
    unsigned d_numRequests = 0;  // without an answer
    int64_t d_answerTimeLeftMs = 0;
};

}  // namespace Tarnwell::apism
