/*
 * Converts a double to an interval, and prints intervals as a pair of numbers.
 */
#include "qors_timeinterval.h"

#include <cmath>
#include <cstdlib>
#include <ostream>
#include <string>

namespace Tarnwell::qors {

void TimeInterval::setSecondsFromDouble(double seconds) {
    if (std::isnan(seconds)) return setInterval(0);
    // From 2^63 on, infinity included, the cast below would be undefined.
    if (std::fabs(seconds) >= 0x1p63) return saturate(seconds < 0);
    const double whole = std::trunc(seconds);
    // Rounding may yield a full second: 1.9999999996 becomes 1 second and 1'000'000'000
    // nanoseconds, which setInterval carries to 2 seconds.
    setInterval(static_cast<int64_t>(whole), std::llround((seconds - whole) * NANOSECONDS_PER_SECOND));
}

std::ostream& TimeInterval::print(std::ostream& stream, int level, int spacesPerLevel) const {
    if (level > 0) stream << std::string(size_t(level) * std::abs(spacesPerLevel), ' ');
    // Without the stream's own number format, which may group digits.
    stream << '(' + std::to_string(d_seconds) + ", " + std::to_string(d_nanoseconds) + ')';
    if (spacesPerLevel >= 0) stream << '\n';
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const TimeInterval& interval) { return interval.print(stream, 0, -1); }

}  // namespace Tarnwell::qors
