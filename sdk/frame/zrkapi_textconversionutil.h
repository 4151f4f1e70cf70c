// The strict way from texts to numbers and bools. It doesn't follow the host program's locale.
#pragma once

#include <cstdint>
#include <string>

namespace Tarnwell {

// 0, or nothing is written: 1 for a text that is no such value, 2 for a number out of range. Numbers may have blanks
// around them; integers are read as in C: 0x1F is 31, and 010 is 8. Blanks alone are 0.
struct TextConversionUtil {
    [[nodiscard]] static int toInt32(int32_t* value, const char* text);
    [[nodiscard]] static int toInt64(int64_t* value, const char* text);
    [[nodiscard]] static int toFloat32(float* value, const char* text);
    [[nodiscard]] static int toFloat64(double* value, const char* text);

    // true, yes, y and false, no, n in any letter case.
    [[nodiscard]] static int toBool(bool* value, const char* text);
};

struct WireStringUtil {
    // Appends NULs, at least one, up to a multiple of 4 octets. A text that had a NUL at its end gets another 4 where
    // it had such a length already; peers rely on it.
    static void padToWordBoundary(std::string* text);
};

}  // namespace Tarnwell
