#include "zrkapi_connectioncontext.h"

#include <atomic>
#include <ostream>

namespace Tarnwell {

std::string ConnectionContext::formatId(int platformId, int connectionId) {
    return '[' + std::to_string(platformId) + '/' + std::to_string(connectionId) + ']';
}

int ConnectionContext::nextConnectionId() {
    static std::atomic<int> last{0};
    return ++last;
}

std::ostream& ConnectionContext::print(std::ostream& stream, int, int) const { return stream << name(); }

std::ostream& operator<<(std::ostream& stream, const ConnectionContext& context) { return context.print(stream); }

}  // namespace Tarnwell
