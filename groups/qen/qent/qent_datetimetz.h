// Local values with their offset from UTC in minutes, local minus UTC: less than a day either way.
#pragma once

#include <iosfwd>

#include "qent_datetime.h"

namespace Tarnwell::qent {

template <class Local>
class WithOffset {
public:
    constexpr WithOffset() = default;
    constexpr WithOffset(const Local& local, int offset) : d_local(local), d_offset(offset) {}

    static constexpr bool isValidOffset(int minutes) { return minutes > -1440 && minutes < 1440; }

    constexpr const Local& local() const { return d_local; }
    constexpr int offset() const { return d_offset; }
    constexpr Datetime utc() const requires std::same_as<Local, Datetime> {
        return d_offset ? Datetime(d_local).addMicroseconds(-d_offset * MICROSECONDS_PER_MINUTE) : d_local;
    }

    // The local value, then +hhmm.
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // The same local value and the same offset, not merely the same moment.
    friend constexpr bool operator==(const WithOffset&, const WithOffset&) = default;

private:
    Local d_local;
    int d_offset = 0;
};

using DatetimeTz = WithOffset<Datetime>;
using DateTz = WithOffset<Date>;
using TimeTz = WithOffset<Time>;

template <class Local>
std::ostream& operator<<(std::ostream& stream, const WithOffset<Local>& value) {
    return value.print(stream, 0, -1);
}

}  // namespace Tarnwell::qent
