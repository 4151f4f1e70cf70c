// The one thread on which all servers of a process live, with their connections and their subjects. So these need no
// locks, also where one server calls another. Everybody else comes in through run() and waitUntil().
#pragma once

#include <functional>
#include <optional>
#include <type_traits>

#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::network {

qavmt::TcpTimerEventManager& eventManager();  // starts with its first use, and is never stopped

void runJob(const std::function<void()>& job);

// Calls the job on the network's thread, waits for it, and returns its result. On that thread it is a plain call.
template <class Job>
auto run(Job&& job) {
    if constexpr (std::is_void_v<std::invoke_result_t<Job>>) {
        runJob(std::ref(job));
    } else {
        std::optional<std::invoke_result_t<Job>> result;
        runJob([&] { result.emplace(job()); });
        return std::move(*result);
    }
}

// For other threads: waits until the condition holds, which is asked on the network's thread whenever something has
// happened there. False when that takes longer than half a minute.
[[nodiscard]] bool waitUntil(const std::function<bool()>& condition);

// On the network's thread: something has happened. Servers say so after every packet, timer and change of connections.
void noteChange();

}  // namespace Tarnwell::network
