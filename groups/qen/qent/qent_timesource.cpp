/*
 * Reads the system clock and zone by default, and combines the two replaceable functions into
 * local time: the clock gives UTC, and the offset is asked for at that same moment.
 */
#include "qent_timesource.h"

#include <time.h>

#include "qent_epochutil.h"
#include "qors_systemtime.h"

namespace Tarnwell::qent {

// Being constinit, both pointers are set before any dynamic initialiser runs and could ask for the
// time.
constinit std::atomic<CurrentTimeSource::Function> CurrentTimeSource::s_function{&CurrentTimeSource::defaultNow};
constinit std::atomic<LocalTimeOffsetSource::Function> LocalTimeOffsetSource::s_function{
    &LocalTimeOffsetSource::defaultOffset};

qors::TimeInterval CurrentTimeSource::defaultNow() { return qors::SystemTime::nowRealtimeClock(); }

Datetime CurrentTimeSource::nowAsDatetimeUtc() { return EpochUtil::fromTimeInterval(now()); }

DatetimeTz CurrentTimeSource::nowAsDatetimeTz() {
    Datetime datetime = nowAsDatetimeUtc();
    const int64_t seconds = LocalTimeOffsetSource::offset(datetime).seconds();
    // The offset is passed on in whole minutes: -5400 seconds gives -90.
    return {datetime.addMicroseconds(seconds * MICROSECONDS_PER_SECOND), int(seconds / 60)};
}

qors::TimeInterval LocalTimeOffsetSource::defaultOffset(const Datetime& utc) {
    const time_t seconds = EpochUtil::toTimeInterval(utc).seconds();
    tm local{};
    // Falls back to offset 0 when localtime_r fails.
    return {localtime_r(&seconds, &local) ? local.tm_gmtoff : 0, 0};
}

}  // namespace Tarnwell::qent
