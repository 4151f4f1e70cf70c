#include "zrkapi_logmessage.h"

#include <ostream>

namespace Tarnwell {

void LogMessage::appendTo(std::string* text) const {
    text->append(d_text);
    if (d_integerAttributes.empty() && d_textAttributes.empty()) return;
    text->append(" { ").append(d_integerAttributes).append(d_textAttributes).append("} ");
}

std::ostream& operator<<(std::ostream& stream, const LogMessage& message) {
    std::string text;
    message.appendTo(&text);
    return stream << text;
}

}  // namespace Tarnwell
