#include "qutl_severity.h"

namespace Tarnwell::qutl {

const char* Severity::toAscii(int severity) {
    switch (severity) {
        case OFF:
            return "OFF";
        case FATAL:
            return "FATAL";
        case ERROR:
            return "ERROR";
        case WARN:
            return "WARN";
        case INFO:
            return "INFO";
        case DEBUG:
            return "DEBUG";
        case TRACE:
            return "TRACE";
        case NONE:
            return "NONE";
        default:
            return "(* UNKNOWN *)";
    }
}

}  // namespace Tarnwell::qutl
