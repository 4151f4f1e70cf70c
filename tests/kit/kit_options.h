// The options of a session that talks to servers of the simulated network, and the settings of such a server.
#pragma once

#include <zrkapi.h>

#include <string>
#include <vector>

#include "network_connection.h"

namespace Tarnwell::kit {

// For SESSION_POOL a test also sets ZRKAPI_USEAPICM to "0".
enum Road { CONNECTOR, SESSION_POOL, TLS };

class Options {
public:
    explicit Options(int port, Road road = CONNECTOR);
    ~Options() { zrkapi_SessionOptions_destroy(d_options); }
    Options(const Options&) = delete;
    operator zrkapi_SessionOptions*() const { return d_options; }

    Options& setServer(int port, int index);
    Options& reconnecting();  // lost connections are made again

private:
    zrkapi_SessionOptions* const d_options = zrkapi_SessionOptions_create();
};

network::Settings serverSettings(Road road);

// For the command line of a program: the file with the key of "client" or "server", its password, and whom it trusts.
std::vector<std::string> credentials(const std::string& owner);

// The client's for an example, which finds the password in the environment.
std::vector<std::string> exampleCredentials();

}  // namespace Tarnwell::kit
