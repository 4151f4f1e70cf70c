// A storm, and the calm after it, on a network of its own. There are seats for a provider and some consumers; when a
// session has left its seat, a new one takes it.
#pragma once

#include <chrono>
#include <thread>

#include "stress_client.h"

namespace Tarnwell::stress {

class Round final : Stage {
public:
    Round(bool isClustered, kit::Road road) : d_network(isClustered, road) {}

    // Returns how many sessions have lived. Nothing is left of them then.
    int play(std::chrono::milliseconds stormTime, Tally* tally);

private:
    using Use = std::shared_ptr<Client>;  // of its session, which the last one destroys

    static constexpr int NUM_SEATS = 5, PROVIDER_SEAT = 0, NUM_ACTORS = 8;

    const Network& network() const override { return d_network; }
    zrkapi_EventDispatcher* sharedDispatcher() const override { return d_dispatcher; }
    bool isStormy() const override { return d_isStormy.load(std::memory_order_relaxed); }
    void actAnywhere() override;
    void dismiss(const Client& client) override;

    Use useOf(int seat);
    void attend(int seat);
    void storm(std::chrono::milliseconds time);
    void awaitCalm();
    bool isWanted(int topic);  // by a subscription

    Network d_network;
    zrkapi_EventDispatcher* d_dispatcher = nullptr;
    std::atomic<bool> d_isStormy = true;

    std::mutex d_mutex;
    std::array<Use, NUM_SEATS> d_seats;
    std::vector<std::unique_ptr<Client>> d_clients;  // all that have lived
};

}  // namespace Tarnwell::stress
