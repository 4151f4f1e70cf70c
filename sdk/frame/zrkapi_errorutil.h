// How every exported function fails: it returns a code, and the calling thread keeps that code with a text.
#pragma once

#include <zrkapi.h>

namespace Tarnwell {

// Keeps the code and the formatted text, at most 511 characters, as the thread's last error; returns the code.
int fail(int code, const char* format, ...) __attribute__((format(printf, 2, 3)));

}  // namespace Tarnwell
