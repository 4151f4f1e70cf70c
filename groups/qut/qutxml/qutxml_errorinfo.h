// One problem of an XML document, and where it is.
#pragma once

#include <iosfwd>
#include <string>

namespace Tarnwell::qutxml {

struct ErrorInfo {
    enum Severity : int { e_NO_ERROR, e_WARNING, e_ERROR, e_FATAL_ERROR };

    Severity severity = e_NO_ERROR;
    int lineNumber = 0;  // from 1, as the column, which counts bytes
    int columnNumber = 0;
    std::string source;
    std::string message;

    // The first problem of the highest severity stays.
    void setIfMoreSevere(const ErrorInfo& other);
    void clear() { *this = {}; }

    // "STREAM.xml:1.27: Error: No root element"; nothing where there is no error.
    std::string toString() const;

    bool operator==(const ErrorInfo&) const = default;
};

std::ostream& operator<<(std::ostream& stream, const ErrorInfo& error);

}  // namespace Tarnwell::qutxml
