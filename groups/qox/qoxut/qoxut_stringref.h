// A std::string_view that takes a null pointer for an empty text, counts its bytes as signed when it orders them, and
// hashes alike on every machine.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace Tarnwell::qoxut {

class StringRef : public std::string_view {
public:
    using std::string_view::string_view;
    constexpr StringRef(const char* text) : std::string_view(text ? std::string_view(text) : std::string_view()) {}
    constexpr StringRef(std::string_view text) : std::string_view(text) {}
    StringRef(const std::string& text) : std::string_view(text) {}

    constexpr uint64_t hash() const {
        uint64_t result = 0;
        for (const signed char byte : *this) result = (result ^ static_cast<uint64_t>(byte)) * 1664525 + 1013904223;
        return result;
    }

    friend constexpr std::strong_ordering operator<=>(const StringRef& a, const StringRef& b) {
        return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(),
                                                      [](signed char x, signed char y) { return x <=> y; });
    }
    friend std::string operator+(const StringRef& a, const StringRef& b) { return std::string(a).append(b); }
};

}  // namespace Tarnwell::qoxut

template <>
struct std::hash<Tarnwell::qoxut::StringRef> {
    size_t operator()(Tarnwell::qoxut::StringRef text) const { return static_cast<size_t>(text.hash()); }
};
