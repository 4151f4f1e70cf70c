/*
 * Plays a connection second by second against KeepAlive and compares the actions with tables.
 * run() stands in for the session: it passes simulated times, reports traffic before each
 * judgement, and collects every check that asks for something. No real time passes, so a hundred
 * seconds cost nothing.
 */
#include "apism_keepalive.h"

#include <gmock/gmock.h>

#include <optional>
#include <vector>

namespace Tarnwell::apism {
namespace {

using Actions = std::vector<std::pair<int, int>>;  // second, and what is done then

constexpr int HEARTBEAT = KeepAlive::SEND_HEARTBEAT, ASK = KeepAlive::SEND_ALIVE_REQUEST, DEAD = KeepAlive::GIVE_UP,
              MEASURE = KeepAlive::MEASURE_ROUND_TRIP;

using Seconds = std::vector<int>;

// What happens on a connection until a second, when something comes and something else is sent at these seconds. In
// others the peer's system takes bytes, of which so many wait.
Actions run(const KeepAlive::Config& config, int end, Seconds received = {}, Seconds sent = {}, Seconds taken = {},
            int numUnsent = 0) {
    constexpr int64_t start = 1'000'000'000;
    KeepAlive keepAlive;
    keepAlive.start(config, start);
    // Counts the events before this second and the time since the latest, or since the start if
    // there is none. Each second in taken stands for one acknowledged byte. The bytes read stay 0,
    // so packets show only through onReceived() and the time since data.
    const auto traffic = [&](int second) {
        const auto last = [&](const Seconds& seconds) {
            const auto next = std::ranges::upper_bound(seconds, second - 1);
            return std::pair(next - seconds.begin(), 1000 * (second - (next == seconds.begin() ? 0 : next[-1])));
        };
        const auto [numTaken, quietMs] = last(taken);
        return KeepAlive::Traffic{.progress = qavso::TcpProgress{numTaken, numUnsent, last(received).second, quietMs}};
    };
    Actions actions;
    for (int second = 0; second <= end; ++second) {
        const int64_t now = start + 1000 * second;
        // A check may find that the next one is due at once, so this repeats until the next time
        // lies ahead.
        while (keepAlive.nextCheckMs() <= now) {
            if (keepAlive.judgesPeerAt(now)) keepAlive.noteTraffic(traffic(second), now);
            if (const int action = keepAlive.check(now)) actions.emplace_back(second, action);
        }
        // Comes after the checks, so a packet in the second of a judgement is too late for it.
        if (std::count(received.begin(), received.end(), second) != 0) keepAlive.onReceived(now);
        if (std::count(sent.begin(), sent.end(), second) != 0) keepAlive.onSent();
    }
    return actions;
}

// In the third case the packet of second 12 answers the request of second 10. The check at 15
// notices it and counts 10 s from 12, hence the next request at 22.
TEST(KeepAlive, asksASilentPeerBeforeItGivesUp) {
    const struct {
        AliveCheckConfig config;
        std::vector<int> received;
        Actions expected;
    } cases[] = {{{10'000, 5'000, 3}, {}, {{10, ASK}, {15, ASK}, {20, ASK}, {25, DEAD}}},
                 {{10'000, 25'000, 1}, {}, {{10, ASK}, {35, DEAD}}},
                 {{10'000, 5'000, 1}, {12}, {{10, ASK}, {22, ASK}, {27, DEAD}}},
                 {{10'000, 5'000, 1}, {3, 9}, {{19, ASK}, {24, DEAD}}},
                 {{10'000, 5'000, 1, 7'000}, {}, {{7, MEASURE}, {10, ASK}, {14, MEASURE}, {15, DEAD}}},
                 {{0, 5'000, 1, 7'000}, {}, {}},
                 {{10'000, 0, 1}, {}, {}},
                 {{10'000, 5'000, 0}, {}, {}}};
    for (const auto& c : cases) EXPECT_EQ(run(c.config, 100, c.received), c.expected) << &c - cases;
}

// In the last case the bytes taken at 18 put the question off to 38. Those taken at 39 count as an
// answer, so the next one follows at 59.
TEST(KeepAlive, givesAPeerTimeThatTakesWhatHoldsUpTheQuestion) {
    const AliveCheckConfig config{20'000, 5'000, 1};
    const struct {
        int numUnsent;
        Seconds taken;
        Actions expected;
    } cases[] = {{0, {5, 18, 25}, {{23, ASK}, {28, DEAD}}},
                 {1, {}, {{23, ASK}, {28, DEAD}}},
                 {1, {5, 18}, {{38, ASK}, {43, DEAD}}},
                 {1, {5, 18, 39}, {{38, ASK}, {59, ASK}, {64, DEAD}}}};
    for (const auto& c : cases) {
        EXPECT_EQ(run(config, 100, {3}, {}, c.taken, c.numUnsent), c.expected) << &c - cases;
    }
}

TEST(KeepAlive, sendsHeartbeatsWhenNothingElseIsSent) {
    // Packets sent at 7 and 8 make the heartbeat at 10 unnecessary, but not the one at 15.
    EXPECT_EQ(run(HeartbeatConfig{5, 0}, 20, {}, {7, 8}), (Actions{{5, HEARTBEAT}, {15, HEARTBEAT}, {20, HEARTBEAT}}));
    EXPECT_EQ(run(HeartbeatConfig{0, 30}, 200, {29, 31}), (Actions{{90, DEAD}}));
    EXPECT_EQ(run(HeartbeatConfig{5, 7}, 20), (Actions{{5, HEARTBEAT}, {7, DEAD}}));
    EXPECT_EQ(run(HeartbeatConfig{}, 100), Actions());
}

}  // namespace
}  // namespace Tarnwell::apism
