#include "zrkapi_platformtransport.h"

#include <ostream>

namespace Tarnwell {

std::ostream& operator<<(std::ostream& stream, PlatformTransport::EventType type) {
    switch (type) {
        case PlatformTransport::CONNECTED:
            return stream << "CONNECTED";
        case PlatformTransport::FAILED:
            return stream << "FAILED";
        case PlatformTransport::TERMINATED:
            return stream << "TERMINATED";
    }
    return stream << '?' << int(type) << '?';
}

}  // namespace Tarnwell
