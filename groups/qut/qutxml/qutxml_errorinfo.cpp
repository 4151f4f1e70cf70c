/*
 * Keeps the worst problem reported so far and turns it into one line of text.
 */
#include "qutxml_errorinfo.h"

#include <ostream>

namespace Tarnwell::qutxml {

void ErrorInfo::setIfMoreSevere(const ErrorInfo& other) {
    // The comparison is strict, so an equal severity changes nothing, and neither does an
    // ErrorInfo without an error: e_NO_ERROR is 0, the lowest.
    if (other.severity > severity) *this = other;
}

std::string ErrorInfo::toString() const {
    if (severity == e_NO_ERROR) return {};
    const char* name = severity == e_WARNING       ? "Warning"
                       : severity == e_ERROR       ? "Error"
                       : severity == e_FATAL_ERROR ? "Fatal Error"
                                                   : "Unknown Error";
    return source + ':' + std::to_string(lineNumber) + '.' + std::to_string(columnNumber) + ": " + name + ": " +
           message;
}

std::ostream& operator<<(std::ostream& stream, const ErrorInfo& error) { return stream << error.toString(); }

}  // namespace Tarnwell::qutxml
