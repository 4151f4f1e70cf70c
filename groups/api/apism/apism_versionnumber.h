// A version of up to four numbers, each from 0 to 255: 3.13.1.0.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

namespace Tarnwell::apism {

class VersionNumber {
public:
    constexpr VersionNumber() = default;
    constexpr VersionNumber(uint8_t major, uint8_t minor, uint8_t third = 0, uint8_t fourth = 0)
        : d_parts{major, minor, third, fourth} {}

    constexpr int majorVersion() const { return d_parts[0]; }
    constexpr int minorVersion() const { return d_parts[1]; }
    constexpr const std::array<uint8_t, 4>& parts() const { return d_parts; }

    std::string toString() const;

    // Parts that are missing are 0, a fifth and further ones are ignored. 0; or, with no change of the result, -1 for
    // null, -2 for a text without parts, and -3 - i when part i isn't a number.
    [[nodiscard]] static int parse(VersionNumber* result, const char* text);

    // How peers write it while they connect: "Version 3.13.1.0". Whatever can't be read there is 0.
    std::string toPeerText() const { return "Version " + toString(); }
    static VersionNumber fromPeerText(std::string_view text);

    friend constexpr auto operator<=>(const VersionNumber&, const VersionNumber&) = default;

private:
    std::array<uint8_t, 4> d_parts{};
};

std::ostream& operator<<(std::ostream& stream, const VersionNumber& version);

}  // namespace Tarnwell::apism
