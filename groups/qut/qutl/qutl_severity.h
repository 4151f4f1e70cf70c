// How severe a record is: the smaller the number, the more severe. A severity reaches a threshold that is no smaller.
#pragma once

#include <string_view>

namespace Tarnwell::qutl {

struct Severity {
    enum Level { OFF = 0, FATAL = 32, ERROR = 64, WARN = 96, INFO = 128, DEBUG = 160, TRACE = 192, NONE = 224 };
    static const char* toAscii(int severity);  // "(* UNKNOWN *)" for other values

    // In any case of the letters. -1, and no change, for other names.
    [[nodiscard]] static int fromAscii(Level* result, std::string_view name);
    static bool isValid(std::string_view name) {
        Level ignored;
        return fromAscii(&ignored, name) == 0;
    }
};

}  // namespace Tarnwell::qutl
