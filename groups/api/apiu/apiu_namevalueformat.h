// Pairs of a name and a value as a text, "a:1;b:2". A character that would be taken for a separator is written as '?'
// and two hexadecimal digits.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Tarnwell::apiu {

using NameValuePairs = std::vector<std::pair<std::string, std::string>>;

struct NameValueFormat {
    std::string encode(const NameValuePairs& pairs) const;

    // Appends the pairs and returns 0; or appends none, and says why: -1 for a pair without a name, -2 for one without
    // a value, -3 for one with more. A run of separators counts as one.
    [[nodiscard]] int parse(NameValuePairs* pairs, std::string* error, std::string_view text) const;

    char pairSeparator;
    char nameSeparator;
    std::string_view escapedInNames;
    std::string_view escapedInValues;
};

}  // namespace Tarnwell::apiu
