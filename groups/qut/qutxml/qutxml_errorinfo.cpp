#include "qutxml_errorinfo.h"

#include <ostream>

namespace Tarnwell::qutxml {

void ErrorInfo::setIfMoreSevere(const ErrorInfo& other) {
    if (other.severity > severity) *this = other;
}

std::ostream& operator<<(std::ostream& stream, const ErrorInfo& error) {
    static constexpr const char* SEVERITY_NAMES[] = {"", "Warning", "Error", "Fatal Error"};
    if (error.severity == ErrorInfo::e_NO_ERROR) return stream;
    return stream << error.source << ':' << error.lineNumber << '.' << error.columnNumber << ": "
                  << SEVERITY_NAMES[error.severity] << ": " << error.message;
}

}  // namespace Tarnwell::qutxml
