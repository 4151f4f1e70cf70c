#include "apism_keepalive.h"

#include <gmock/gmock.h>

#include <optional>
#include <vector>

namespace Tarnwell::apism {
namespace {

using Actions = std::vector<std::pair<int, int>>;  // second, and what is done then

constexpr int HEARTBEAT = KeepAlive::SEND_HEARTBEAT, ASK = KeepAlive::SEND_ALIVE_REQUEST, DEAD = KeepAlive::GIVE_UP,
              MEASURE = KeepAlive::MEASURE_ROUND_TRIP;

// What happens on a connection until a second, when something comes and something else is sent at these seconds.
Actions run(const KeepAlive::Config& config, int end, std::vector<int> received = {}, std::vector<int> sent = {}) {
    constexpr int64_t start = 1'000'000'000;
    KeepAlive keepAlive;
    keepAlive.start(config, start);
    Actions actions;
    for (int second = 0; second <= end; ++second) {
        const int64_t now = start + 1000 * second;
        while (keepAlive.nextCheckMs() <= now) {
            if (const int action = keepAlive.check(now)) actions.emplace_back(second, action);
        }
        if (std::count(received.begin(), received.end(), second) != 0) keepAlive.onReceived(now);
        if (std::count(sent.begin(), sent.end(), second) != 0) keepAlive.onSent();
    }
    return actions;
}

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

TEST(KeepAlive, sendsHeartbeatsWhenNothingElseIsSent) {
    EXPECT_EQ(run(HeartbeatConfig{5, 0}, 20, {}, {7, 8}), (Actions{{5, HEARTBEAT}, {15, HEARTBEAT}, {20, HEARTBEAT}}));
    EXPECT_EQ(run(HeartbeatConfig{0, 30}, 200, {29, 31}), (Actions{{90, DEAD}}));
    EXPECT_EQ(run(HeartbeatConfig{5, 7}, 20), (Actions{{5, HEARTBEAT}, {7, DEAD}}));
    EXPECT_EQ(run(HeartbeatConfig{}, 100), Actions());
}

}  // namespace
}  // namespace Tarnwell::apism
