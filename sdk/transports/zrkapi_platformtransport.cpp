#include "zrkapi_platformtransport.h"

#include <ostream>

#include "apimsgu_messagedumper.h"

namespace Tarnwell {

void PlatformTransport::traceMessage(const qutl::CategoryHolder& category, int severity, const char* label,
                                     const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                     const std::string& peer) {
    ZRK_LOG_AT(category, severity) << label << header << ", peer: " << peer;
    ZRK_LOG_TO(category, TRACE) << apimsgu::MessageUtil::MessageHexDumper(&header, &payload);
}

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
