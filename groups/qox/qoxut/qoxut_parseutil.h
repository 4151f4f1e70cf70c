// Reads from the start of a text, and takes away what it has read. 0, or 1 where that is not possible.
#pragma once

#include <string_view>

namespace Tarnwell::qoxut {

struct ParseUtil {
    // Also comments, as C++ has them. Fails for one that isn't closed.
    [[nodiscard]] static int skipWhiteSpace(std::string_view* text);

    // Digits after an optional sign; a number that is too large fails.
    [[nodiscard]] static int parseInt(std::string_view* text, int* value, int radix = 10);
};

}  // namespace Tarnwell::qoxut
