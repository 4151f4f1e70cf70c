// The event managers over epoll and, for systems without it, over poll.
#pragma once

#include <poll.h>
#include <sys/epoll.h>

#include <array>

#include "qavso_eventmanager.h"

namespace Tarnwell::qavso {

enum class Platform { EPOLL, POLL };

template <Platform>
class DefaultEventManager;

template <>
class DefaultEventManager<Platform::EPOLL> : public EventManager {
public:
    explicit DefaultEventManager(TimeMetrics* timeMetrics = nullptr);
    ~DefaultEventManager() override;

private:
    friend struct DefaultEventManagerUtil;

    DefaultEventManager(TimeMetrics* timeMetrics, int epoll);

    bool watch(int handle, uint32_t serial, unsigned before, unsigned after) override;
    int wait(std::vector<ReadySocket>* ready, int milliseconds) override;

    const int d_epoll;
    std::array<epoll_event, 256> d_events;  // ready sockets beyond these come with the next wait
};

template <>
class DefaultEventManager<Platform::POLL> : public EventManager {
public:
    explicit DefaultEventManager(TimeMetrics* timeMetrics = nullptr) : EventManager(timeMetrics) {}

private:
    bool watch(int handle, uint32_t serial, unsigned before, unsigned after) override;
    int wait(std::vector<ReadySocket>* ready, int milliseconds) override;

    bool d_hasChanged = false;  // since the next two were made
    std::vector<pollfd> d_sockets;
    std::vector<uint32_t> d_serials;  // of the sockets at the same places
};

struct DefaultEventManagerUtil {
    static bool isEpollAvailable();
    static std::unique_ptr<EventManager> create(TimeMetrics* timeMetrics);  // the best one of this system
};

}  // namespace Tarnwell::qavso
