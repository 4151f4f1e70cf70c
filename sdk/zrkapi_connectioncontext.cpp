/*
 * Gives connections their printable names and ids, and holds the two fixed contexts that stand for
 * no particular connection.
 */
#include "zrkapi_connectioncontext.h"

#include <atomic>
#include <ostream>

namespace Tarnwell {

ConnectionContext::ConnectionContext(int platformId, int connectionId)
    : d_platformId(platformId),
      d_connectionId(connectionId),
      d_name('[' + std::to_string(platformId) + '/' + std::to_string(connectionId) + ']') {}

int ConnectionContext::nextConnectionId() {
    static std::atomic<int> last{0};
    // Atomic, so threads can draw ids at once. The first is 1, which leaves 0 to the fixed
    // contexts.
    return ++last;
}

std::ostream& ConnectionContext::print(std::ostream& stream, int, int) const { return stream << d_name; }

std::ostream& operator<<(std::ostream& stream, const ConnectionContext& context) { return context.print(stream); }

const ConnectionContext& primaryConnection() {
    // Never deleted, so it stays usable while other statics are destroyed at exit.
    static const auto& context = *new ConnectionContext(-1, 0);
    return context;
}

const ConnectionContext& noConnection() {
    static const auto& context = *new ConnectionContext(-2, 0);
    return context;
}

}  // namespace Tarnwell
