// The smallest pieces of a text. Each reader takes from the start of the text what it has read, and returns 0; or 1,
// with its result as it was and the text starting where reading failed.
#pragma once

#include <cstdint>
#include <string_view>

namespace Tarnwell::qoxut {

struct ParseUtil {
    // Also comments, as C++ has them. Fails for one that isn't closed.
    [[nodiscard]] static int skipWhiteSpace(std::string_view* text);

    // In a radix up to 36, with letters of either case; -1 for what is no digit of it.
    static int digitValue(char character, int radix);

    // At least one digit, and as many as keep the value within its bounds. A digit that would pass them is left unread,
    // and that is no failure: the caller looks at what follows.
    [[nodiscard]] static int parseUnsigned(std::string_view* text, uint64_t* value, int radix, uint64_t maximum);
    [[nodiscard]] static int parseSigned(std::string_view* text, int64_t* value, int radix, int64_t minimum,
                                         int64_t maximum);
};

}  // namespace Tarnwell::qoxut
