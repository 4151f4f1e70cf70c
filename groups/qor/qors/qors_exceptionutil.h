// Raises the standard exceptions out of line, for inline functions that seldom have to.
#pragma once

namespace Tarnwell::qors {

struct ExceptionUtil {
    [[noreturn]] static void throwBadAlloc();
    [[noreturn]] static void throwBadCast();
    [[noreturn]] static void throwBadException();
    [[noreturn]] static void throwBadTypeid();
    [[noreturn]] static void throwException();
};

}  // namespace Tarnwell::qors
