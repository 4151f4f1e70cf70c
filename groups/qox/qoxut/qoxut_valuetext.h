// Typed values from text, by the conventions of ParseUtil: a number that is too large leaves its last digits unread.
#pragma once

#include <concepts>
#include <limits>

#include "qoxut_parseutil.h"

namespace Tarnwell::qoxut {

struct ValueText {
    // Digits after an optional sign.
    [[nodiscard]] static int parseShort(std::string_view* text, short* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }
    [[nodiscard]] static int parseInt(std::string_view* text, int* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }
    [[nodiscard]] static int parseInt64(std::string_view* text, int64_t* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }

private:
    template <std::signed_integral Integer>
    static int parseInteger(std::string_view* text, Integer* value, int radix) {
        using Limits = std::numeric_limits<Integer>;
        int64_t wide = 0;
        if (ParseUtil::parseSigned(text, &wide, radix, Limits::min(), Limits::max())) return 1;
        *value = static_cast<Integer>(wide);
        return 0;
    }
};

}  // namespace Tarnwell::qoxut
