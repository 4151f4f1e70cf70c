// Names one connection of one platform: a platform is a server that the session was given, and gets a new connection id
// at every start. Goes with every message, response and event between the session and its connections.
#pragma once

#include <compare>
#include <iosfwd>
#include <string>

namespace Tarnwell {

class ConnectionContext {
public:
    constexpr ConnectionContext(int platformId, int connectionId)
        : d_platformId(platformId), d_connectionId(connectionId) {}

    int platformId() const { return d_platformId; }
    int connectionId() const { return d_connectionId; }
    std::string name() const { return formatId(d_platformId, d_connectionId); }

    static std::string formatId(int platformId, int connectionId);  // [platformId/connectionId]
    static int nextConnectionId();                                  // never the same twice in a process

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = -1) const;  // the name alone

    auto operator<=>(const ConnectionContext&) const = default;

private:
    int d_platformId;
    int d_connectionId;
};

std::ostream& operator<<(std::ostream& stream, const ConnectionContext& context);

inline constexpr ConnectionContext PRIMARY_CONNECTION(-1, 0);  // whichever is the primary one at the moment
inline constexpr ConnectionContext NO_CONNECTION(-2, 0);       // of what is bound to no connection

}  // namespace Tarnwell
