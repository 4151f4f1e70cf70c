// Service codes that go down and come up: a server announces that in route changes, and answers the echo requests by
// which clients look for a working code. To hold echo requests or others back, see Server.
#pragma once

#include <set>
#include <vector>

#include "network_server.h"

namespace Tarnwell::network {

class Routes : public Subject {
public:
    struct Change {
        int serviceCode;
        bool isUp;
    };
    static MessageProlog header();
    static Payload payload(const std::vector<Change>& changes);

    explicit Routes(Server* server);

    // Tells the clients that it has now. While a code is down, its requests and echo requests are refused.
    void announce(const std::vector<Change>& changes);
    void down(int serviceCode) { announce({{serviceCode, false}}); }
    void up(int serviceCode) { announce({{serviceCode, true}}); }

    void refuse(int serviceCode, bool isRefused = true);  // the same, but nobody is told

private:
    Server& d_server;
    std::set<int> d_refused;
};

}  // namespace Tarnwell::network
