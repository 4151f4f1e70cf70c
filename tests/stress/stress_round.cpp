/*
 * Plays one round: a storm of random calls and failures, calm, maintenance, calm again, and then
 * the check that nothing is left. Threads from repeat tend the seats, send ticks and act on
 * clients; a client that has ended is dismissed and its seat filled anew. Threads share a client
 * through Use, whose last holder destroys it, while d_clients keeps the object so that its ledger
 * can still be read.
 */
#include "stress_round.h"

#include "kit_leftovers.h"
#include "stress_chance.h"
#include "stress_consumer.h"
#include "stress_provider.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

using namespace std::chrono_literals;

// Does the job again and again, until it is destroyed.
std::jthread repeat(std::function<void()> job) {
    return std::jthread([job](const std::stop_token& token) {
        while (!token.stop_requested()) job();
    });
}

}  // namespace

int Round::play(std::chrono::milliseconds stormTime, Tally* tally) {
    const kit::Leftovers before;
    d_dispatcher = zrkapi_EventDispatcher_create(anyOf({1, 3}));
    kit::require(zrkapi_EventDispatcher_start(d_dispatcher));
    {
        // Leaving this block stops and joins the threads, so nobody fills a seat again while the
        // clients are dismissed below.
        std::vector<std::jthread> threads;
        threads.push_back(repeat([this] { d_network.tick(), pauseUpTo(20ms); }));
        for (int seat = 0; seat < NUM_SEATS; ++seat) threads.push_back(repeat([=, this] { attend(seat); }));
        storm(stormTime);
        awaitCalm();
        d_network.maintain();
        awaitCalm();
    }
    for (const auto& client : d_clients) dismiss(*client);
    WATCHED(zrkapi_EventDispatcher_destroy(d_dispatcher));

    awaitNothingMissing([&]() -> std::string {
        if (const auto result = before.noDescriptorsOrThreads(); !result) return result.message();
        for (const auto& client : d_clients) {
            if (!client->comeToRest()) return "Copies of ids have not been given back";
        }
        return "";
    });
    for (const auto& client : d_clients) client->ledger().addTo(tally);
    return static_cast<int>(d_clients.size());
}

void Round::storm(std::chrono::milliseconds time) {
    std::vector<std::jthread> actors;
    for (int i = 0; i < NUM_ACTORS; ++i) actors.push_back(repeat([this] { actAnywhere(), pauseUpTo(4ms); }));

    const auto end = std::chrono::steady_clock::now() + time;
    for (const auto pause = anyOf({10ms, 40ms, 160ms}); std::chrono::steady_clock::now() < end; pauseUpTo(pause)) {
        d_network.misbehave();
    }
    d_isStormy = false;
    // Only asks them to stop. They are joined when the vector goes, after recover, so that calls
    // which wait for the network can return.
    for (std::jthread& actor : actors) actor.request_stop();
    d_network.recover();  // they may be waiting for it
}

// Twice, as the first ticks may have passed a session that hadn't yet heard all of the storm.
void Round::awaitCalm() {
    for (int i = 0; i < 2; ++i) {
        d_network.beginEpoch();
        awaitNothingMissing([&]() -> std::string {
            for (int seat = 0; seat < NUM_SEATS; ++seat) {
                const Use client = useOf(seat);
                const std::string missing = client ? client->whatIsMissing() : "A seat stays empty";
                if (!missing.empty()) return missing;
            }
            // A stream that the servers still feed but no client holds open has been left behind,
            // and keeps the round from being calm.
            for (const int topic : d_network.topicsOfTicks()) {
                if (!isWanted(topic)) return "Nobody closes a stream of " + topicNamed(topic);
            }
            return "";
        });
    }
}

bool Round::isWanted(int topic) {
    for (int seat = 0; seat < NUM_SEATS; ++seat) {
        const Use client = useOf(seat);
        if (client && client->ledger().hasOpen(SUBSCRIPTION, topic)) return true;
    }
    return false;
}

Round::Use Round::useOf(int seat) {
    const std::lock_guard lock(d_mutex);
    return d_seats[seat];
}

void Round::attend(int seat) {
    if (const Use client = useOf(seat)) return client->hasEnded() ? dismiss(*client) : client->read();

    std::unique_ptr<Client> made;
    Stage* const stage = this;
    seat == PROVIDER_SEAT ? made.reset(new Provider(stage)) : made.reset(new Consumer(stage));
    // Calls destroy instead of deleting, as the object belongs to d_clients.
    const Use client(made.get(), std::mem_fn(&Client::destroy));
    {
        const std::lock_guard lock(d_mutex);
        d_clients.push_back(std::move(made));
        d_seats[seat] = client;
    }
    // Outside the lock, so that a slow start holds up no other seat. Others may already act on the
    // client by now.
    client->start();
}

void Round::actAnywhere() {
    if (const Use client = useOf(below(NUM_SEATS))) client->act();
}

// Empties the client's seat. Those who still use it keep it alive; if this was the last use,
// destroy runs once the lock is released.
void Round::dismiss(const Client& client) {
    Use last;  // outlives the lock
    const std::lock_guard lock(d_mutex);
    for (Use& seat : d_seats) {
        if (seat.get() == &client) last.swap(seat);
    }
}

}  // namespace Tarnwell::stress
