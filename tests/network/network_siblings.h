// Further servers in the program simulated_network, which its first one starts, stops and passes commands to.
#pragma once

#include "network_server.h"

namespace Tarnwell::network {

class Siblings : public Subject {
public:
    explicit Siblings(Server* server);

private:
    void start(std::istream& arguments, std::ostream& output);

    std::map<int, std::unique_ptr<Server>> d_servers;  // by port
};

}  // namespace Tarnwell::network
