#include "qavso_defaulteventmanager.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "qors_assert.h"
#include "qors_descriptor.h"

namespace Tarnwell::qavso {

namespace {

int openEpoll() { return qors::Descriptor::keepOffStandardStreams(epoll_create1(EPOLL_CLOEXEC)); }

}  // namespace

DefaultEventManager<Platform::EPOLL>::DefaultEventManager(TimeMetrics* timeMetrics)
    : DefaultEventManager(timeMetrics, openEpoll()) {}

DefaultEventManager<Platform::EPOLL>::DefaultEventManager(TimeMetrics* timeMetrics, int epoll)
    : EventManager(timeMetrics), d_epoll(epoll) {
    if (d_epoll == -1) {
        std::perror("epoll_create returned ");
        QORS_ASSERT_OPT("epoll_create() failed" && 0);
    }
}

DefaultEventManager<Platform::EPOLL>::~DefaultEventManager() { close(d_epoll); }

bool DefaultEventManager<Platform::EPOLL>::watch(int handle, uint32_t serial, unsigned before, unsigned after) {
    epoll_event event{};
    event.events = (after & READABLE ? EPOLLIN : 0U) | (after & WRITABLE ? EPOLLOUT : 0U);
    event.data.u64 = uint64_t{serial} << 32 | static_cast<uint32_t>(handle);
    const int operation = !before ? EPOLL_CTL_ADD : after ? EPOLL_CTL_MOD : EPOLL_CTL_DEL;
    return epoll_ctl(d_epoll, operation, handle, &event) == 0;
}

int DefaultEventManager<Platform::EPOLL>::wait(std::vector<ReadySocket>* ready, int milliseconds) {
    const int count = epoll_wait(d_epoll, d_events.data(), static_cast<int>(d_events.size()), milliseconds);
    if (count < 0) return errno;
    for (int i = 0; i < count; ++i) {
        const auto& [events, data] = d_events[static_cast<size_t>(i)];
        ready->push_back({static_cast<int>(data.u64), static_cast<uint32_t>(data.u64 >> 32),
                          (events & (EPOLLIN | EPOLLERR | EPOLLHUP)) != 0,
                          (events & (EPOLLOUT | EPOLLERR | EPOLLHUP)) != 0});
    }
    return 0;
}

bool DefaultEventManager<Platform::POLL>::watch(int, uint32_t, unsigned, unsigned) { return d_hasChanged = true; }

int DefaultEventManager<Platform::POLL>::wait(std::vector<ReadySocket>* ready, int milliseconds) {
    if (d_hasChanged) {
        d_sockets.clear();
        d_serials.clear();
        registry().forEach([this](int handle, uint32_t serial, unsigned mask) {
            const int events = (mask & READABLE ? POLLIN : 0) | (mask & WRITABLE ? POLLOUT : 0);
            d_sockets.push_back({handle, static_cast<short>(events), 0});
            d_serials.push_back(serial);
        });
        d_hasChanged = false;
    }
    if (poll(d_sockets.data(), d_sockets.size(), milliseconds) < 0) return errno;
    for (size_t i = 0; i < d_sockets.size(); ++i) {
        const auto& [handle, requested, events] = d_sockets[i];
        if (!events) continue;
        const bool isBroken = events & (POLLERR | POLLHUP | POLLNVAL);
        ready->push_back({handle, d_serials[i], isBroken || events & POLLIN, isBroken || events & POLLOUT});
    }
    return 0;
}

bool DefaultEventManagerUtil::isEpollAvailable() {
    const int handle = openEpoll();
    if (handle != -1) close(handle);
    return handle != -1;
}

std::unique_ptr<EventManager> DefaultEventManagerUtil::create(TimeMetrics* timeMetrics) {
    const int epoll = openEpoll();  // once: another thread may take the last descriptor after a test
    if (epoll == -1) return std::make_unique<DefaultEventManager<Platform::POLL>>(timeMetrics);
    return std::unique_ptr<EventManager>(new DefaultEventManager<Platform::EPOLL>(timeMetrics, epoll));
}

}  // namespace Tarnwell::qavso
