// The configuration service, which tells programs on leased lines their servers.
#pragma once

#include "a_cfgrelaymsg_schema.h"
#include "network_server.h"

namespace Tarnwell::network {

class ConfigurationService : public Subject {
public:
    static constexpr int CODE = 126;
    static inline const Filter REQUESTS{MessageType::CLIENTREQUEST, CODE};

    explicit ConfigurationService(Server* server);  // its playlist names that server

    // For tests that answer in its place.
    static a_cfgrelaymsg::Response responseWith(const std::vector<a_cfgrelaymsg::Host>& hosts);
};

}  // namespace Tarnwell::network
