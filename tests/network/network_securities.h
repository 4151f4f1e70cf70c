// The made-up securities that the services of the simulated network know.
#pragma once

#include <string_view>

namespace Tarnwell::network {

struct Security {
    std::string_view symbol;
    std::string_view name;
    double close;
};

inline constexpr Security SECURITIES[] = {{"ALDR", "Alder Timber", 41.25},    {"ASPN", "Aspen Paper", 17.5},
                                          {"BRCH", "Birch Instruments", 102}, {"CEDR", "Cedar Shipping", 8.75},
                                          {"ELMS", "Elms Insurance", 63.5},   {"HAZL", "Hazel Foods", 29},
                                          {"LRCH", "Larch Railways", 240.25}, {"ROWN", "Rowan Energy", 55.75}};

// Null for a symbol that isn't listed.
constexpr const Security* findSecurity(std::string_view symbol) {
    for (const Security& security : SECURITIES) {
        if (security.symbol == symbol) return &security;
    }
    return nullptr;
}

}  // namespace Tarnwell::network
