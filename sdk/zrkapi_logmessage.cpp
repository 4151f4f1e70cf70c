#include "zrkapi_logmessage.h"

#include <ostream>

namespace Tarnwell {

std::ostream& operator<<(std::ostream& stream, const LogMessage& message) {
    stream << message.d_text;
    if (message.d_integerAttributes.empty() && message.d_textAttributes.empty()) return stream;
    return stream << " { " << message.d_integerAttributes << message.d_textAttributes << "} ";
}

}  // namespace Tarnwell
