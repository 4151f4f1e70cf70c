// Decides when a quiet connection needs a sign of life, and when its peer counts as dead. It has neither a thread nor a
// clock: its session asks it at the times that it names. All times are milliseconds of the monotonic clock.
#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <iosfwd>
#include <variant>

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
};

std::ostream& operator<<(std::ostream& stream, const AliveCheckConfig& config);

class KeepAlive {
public:
    using Config = std::variant<HeartbeatConfig, AliveCheckConfig>;

    enum Action { SEND_HEARTBEAT = 1, SEND_ALIVE_REQUEST = 2, GIVE_UP = 4 };

    static constexpr int64_t NEVER = INT64_MAX;

    explicit KeepAlive(const Config& config) : d_config(config) {}

    // On any thread.
    void onReceived(int64_t nowMs) {
        d_lastReceivedMs.store(nowMs, std::memory_order_relaxed);
        d_hasReceived.store(true, std::memory_order_release);
    }
    void onSent() { d_hasSent.store(true, std::memory_order_relaxed); }

    // One at a time. Each settles the time of the next check, and check() returns what is to be done: a sum of actions.
    void start(int64_t nowMs);
    int check(int64_t nowMs);
    int64_t nextCheckMs() const { return d_nextCheckMs; }

private:
    int checkHeartbeats(const HeartbeatConfig& config, int64_t nowMs);
    int checkAnswers(const AliveCheckConfig& config, int64_t nowMs);

    const Config d_config;
    std::atomic<int64_t> d_lastReceivedMs{0};
    std::atomic<bool> d_hasReceived{false}, d_hasSent{false};  // since the last check

    int64_t d_nextCheckMs = NEVER;
    int64_t d_nextSendMs = NEVER, d_nextRecvMs = NEVER;
    unsigned d_numRequests = 0;  // without an answer
    int64_t d_answerTimeLeftMs = 0;
};

}  // namespace Tarnwell::apism
