#include "network_thread.h"

#include <cstdlib>
#include <future>
#include <list>

namespace Tarnwell::network {
namespace {

struct Waiter {
    const std::function<bool()>* condition;
    std::promise<void> holds;
};

std::list<Waiter>& waiters() {
    static auto& waiters = *new std::list<Waiter>;
    return waiters;
}

}  // namespace

qavmt::TcpTimerEventManager& eventManager() {
    static auto& manager = *[] {
        auto* const manager = new qavmt::TcpTimerEventManager(false);
        if (manager->enable() != 0) std::abort();
        return manager;
    }();
    return manager;
}

void runJob(const std::function<void()>& job) {
    if (eventManager().isDispatcherThread()) return job();
    const auto isDone = std::make_shared<std::promise<void>>();
    const std::future<void> done = isDone->get_future();
    eventManager().execute([&job, isDone] {
        job();
        noteChange();
        isDone->set_value();
    });
    done.wait();
}

bool waitUntil(const std::function<bool()>& condition) {
    const std::future<void> holds = run([&] {
        return waiters().emplace_back(Waiter{&condition, {}}).holds.get_future();
    });
    if (holds.wait_for(std::chrono::seconds(30)) == std::future_status::ready) return true;
    return run(
        [&] { return waiters().remove_if([&](const Waiter& each) { return each.condition == &condition; }) == 0; });
}

void noteChange() {
    waiters().remove_if([](Waiter& waiter) {
        if (!(*waiter.condition)()) return false;
        waiter.holds.set_value();
        return true;
    });
}

}  // namespace Tarnwell::network
