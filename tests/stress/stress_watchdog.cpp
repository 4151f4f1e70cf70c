#include "stress_watchdog.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

namespace Tarnwell::stress {
namespace {

constexpr int PATIENCE_SECS = 60;
constexpr auto RELAXED = std::memory_order_relaxed;

struct Slot {
    std::atomic<const char*> call;
    std::atomic<int> ageSecs;
};
std::array<Slot, 256> s_slots;
std::atomic<int> s_nowSecs;

void lookAtCalls() {
    std::string calls;
    bool hangs = false;
    for (Slot& slot : s_slots) {
        const char* const call = slot.call.load(RELAXED);
        if (!call) continue;
        const int ageSecs = slot.ageSecs.fetch_add(1, RELAXED);
        hangs |= ageSecs >= PATIENCE_SECS;
        calls += "\n  for " + std::to_string(ageSecs) + " s: " + call;
    }
    if (hangs) fail("A call hangs. These are under way:" + calls);
}

}  // namespace

void fail(const std::string& finding) {
    std::fprintf(stderr, "FAILED: %s\n", finding.c_str());
    std::abort();
}

void awaitNothingMissing(const std::function<std::string()>& whatIsMissing) {
    const int deadline = s_nowSecs + PATIENCE_SECS + 5;  // a call that hangs says more
    for (std::string missing; !(missing = whatIsMissing()).empty();) {
        if (s_nowSecs > deadline) fail(missing);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

void startWatchdog() {
    std::thread([] {
        for (;; s_nowSecs.fetch_add(1, RELAXED)) {
            std::this_thread::sleep_for(std::chrono::seconds(1));
            lookAtCalls();
        }
    }).detach();
}

Watched::Watched(const char* call) {
    for (const char* none = nullptr; !s_slots.at(d_slot).call.compare_exchange_strong(none, call, RELAXED); ++d_slot) {
        none = nullptr;
    }
    s_slots[d_slot].ageSecs.store(0, RELAXED);
}

Watched::~Watched() { s_slots[d_slot].call.store(nullptr, RELAXED); }

}  // namespace Tarnwell::stress
