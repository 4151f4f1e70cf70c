// Names one connection of one platform: a platform is a server that the session was given, and gets a new connection id
// at every start. Goes with every message, response and event between the session and its connections.
#pragma once

#include <compare>
#include <iosfwd>
#include <string>

namespace Tarnwell {

class ConnectionContext {
public:
    ConnectionContext(int platformId, int connectionId);

    int platformId() const { return d_platformId; }
    int connectionId() const { return d_connectionId; }
    const std::string& name() const { return d_name; }  // [platformId/connectionId]

    static int nextConnectionId();  // never the same twice in a process

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = -1) const;  // the name alone

    friend bool operator==(const ConnectionContext& a, const ConnectionContext& b) { return (a <=> b) == 0; }
    friend std::strong_ordering operator<=>(const ConnectionContext& a, const ConnectionContext& b) {
        if (const auto order = a.d_platformId <=> b.d_platformId; order != 0) return order;
        return a.d_connectionId <=> b.d_connectionId;
    }

private:
    int d_platformId;
    int d_connectionId;
    std::string d_name;
};

std::ostream& operator<<(std::ostream& stream, const ConnectionContext& context);

// Whichever connection is the primary one at the moment.
const ConnectionContext& primaryConnection();
// Of what is bound to no connection.
const ConnectionContext& noConnection();

}  // namespace Tarnwell
