// One client of the simulated network, from the greeting to the end of its session.
#pragma once

#include "apism_apisession.h"
#include "apism_kavmuxsessionnegotiator.h"
#include "network_moodychannel.h"

namespace Tarnwell::network {

// What the server is like towards all its clients.
struct Settings {
    int port = 0;  // 0: any that is free
    std::string features = "ALIVE_REQUEST_SUPPORTED: 1\r\n";
    apism::KeepAlive::Config keepAlive = apism::HeartbeatConfig{30, 0};
};

// Lives on the thread of its channel.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    // All of these outlive the connection.
    Connection(std::shared_ptr<MoodyChannel> channel, const Settings& settings, qenmt::TimerEventScheduler* scheduler)
        : d_settings(settings), d_scheduler(scheduler), d_channel(std::move(channel)) {}
    ~Connection() { d_channel->cancelRead(); }

    void start();
    MoodyChannel& channel() const { return *d_channel; }

private:
    void beginSession(const apism::SessionInfo& info);

    const Settings& d_settings;
    qenmt::TimerEventScheduler* const d_scheduler;
    const std::shared_ptr<MoodyChannel> d_channel;
    std::unique_ptr<apism::ApiSession> d_session;
};

}  // namespace Tarnwell::network
