// The start of the time that the system's clock counts.
#pragma once

#include "qent_datetime.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qent {

struct EpochUtil {
    // 1970-01-01T00:00:00.000000
    static constexpr const Datetime& epoch() { return s_epoch; }

    // Nanoseconds are cut off.
    static constexpr Datetime fromTimeInterval(const qors::TimeInterval& sinceEpoch) {
        // Works on a copy, since addMicroseconds changes its object and the epoch is constant.
        return Datetime(epoch()).addMicroseconds(sinceEpoch.seconds() * MICROSECONDS_PER_SECOND +
                                                 sinceEpoch.nanoseconds() / 1000);
    }
    static constexpr qors::TimeInterval toTimeInterval(const Datetime& datetime) {
        const int64_t microseconds = datetime.totalMicroseconds() - epoch().totalMicroseconds();
        // Quotient and remainder both take the sign of the whole, so half a second before the
        // epoch gives 0 seconds and -500'000'000 nanoseconds, not -1 second and a positive rest.
        return {microseconds / MICROSECONDS_PER_SECOND, microseconds % MICROSECONDS_PER_SECOND * 1000};
    }

private:
    static constexpr Datetime s_epoch{1970, 1, 1};
};

}  // namespace Tarnwell::qent
