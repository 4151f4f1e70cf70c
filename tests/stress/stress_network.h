// Two servers, what goes wrong with them, and a source of ticks that tell where they belong.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "kit_options.h"
#include "network_server.h"

namespace Tarnwell::stress {

// What the four fields of a Quote say here.
struct Stamp {
    int topic;         // bid
    int stream;        // ask: within it the sequence has no gaps
    int epoch;         // last: the network's, when it was sent
    int64_t sequence;  // sequence: a recap has that of the tick before it
};

// The first few topics are a provider's, all others the servers' own.
constexpr int NUM_PROVIDED_TOPICS = 4;
std::string topicNamed(int number);
int numberOfTopic(const std::string& topic);

// A contribution is one number, which says whose it is.
constexpr int64_t MAX_CONTRIBUTIONS = 1'000'000'000;  // of a stream

class Network {
public:
    Network(bool isClustered, kit::Road road);

    // Of one server or both, in any order. Two ports lead to each server, of which one may be blocked at any time.
    std::vector<int> ports() const;
    kit::Road road() const { return d_road; }

    void tick();                          // once in every stream of the servers' own
    std::set<int> topicsOfTicks() const;  // that have such streams

    bool awaitContributions(int64_t first, int64_t last) const;  // false when one doesn't come

    void misbehave();  // in one way, or no longer
    void recover();    // from everything that keeps clients away
    void maintain();   // as an operator does when all is calm

    // Tells the ticks from now on from those that are under way.
    int epoch() const { return d_epoch.load(std::memory_order_relaxed); }
    void beginEpoch() { ++d_epoch; }

private:
    const bool d_isClustered;
    const kit::Road d_road;
    std::array<std::unique_ptr<network::Server>, 2> d_servers;
    std::array<int, 2> d_secondPorts;  // of the servers
    std::atomic<int> d_epoch = 0;
};

}  // namespace Tarnwell::stress
