// For tests of connectors: a place to connect to, and connecting as a call that waits.
#pragma once

#include <gtest/gtest.h>

#include <future>
#include <tuple>

#include "apiso_connector.h"
#include "qavmt_tcptimereventmanager.h"
#include "qavso_socketimputil.h"

namespace Tarnwell::apiso {

// A port at which nobody listens. The system gives it to nobody else; only a server that is told to can listen there.
struct ReservedPort {
    int d_handle = -1;
    qavso::IPv4Address d_address;

    ReservedPort() {
        EXPECT_EQ(qavso::SocketImpUtil::open(&d_handle, SOCK_STREAM), 0);
        const int on = 1;
        EXPECT_EQ(setsockopt(d_handle, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on), 0);
        EXPECT_EQ(qavso::SocketImpUtil::bind(d_handle, qavso::IPv4Address("127.0.0.1", 0)), 0);
        EXPECT_EQ(qavso::SocketImpUtil::getLocalAddress(&d_address, d_handle), 0);
    }
    ~ReservedPort() { qavso::SocketImpUtil::close(d_handle); }
    ReservedPort(const ReservedPort&) = delete;
    ReservedPort& operator=(const ReservedPort&) = delete;
};

struct Listener : ReservedPort {
    explicit Listener(int backlog = 16) { EXPECT_EQ(qavso::SocketImpUtil::listen(d_handle, backlog), 0); }
};

class Connecting : public testing::Test {
public:
    using Outcome = std::tuple<int, int, int>;  // what a connector reports

protected:
    void SetUp() override { ASSERT_EQ(d_eventManager.enable(), 0); }

    template <class... Destination>
    Outcome connect(Connector* connector, const Destination&... destination) {
        auto outcome = std::make_shared<std::promise<Outcome>>();
        connector->connect(
            [outcome](int status, int error, int socket) {
                outcome->set_value({status, error, socket});
            },
            destination...);
        return outcome->get_future().get();
    }

    qavmt::TcpTimerEventManager d_eventManager;
};

}  // namespace Tarnwell::apiso
