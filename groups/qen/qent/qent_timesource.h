// What time it is, and how far local time is from UTC: two functions that a program or a test can replace.
#pragma once

#include <atomic>

#include "qent_datetimetz.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qent {

class CurrentTimeSource {
public:
    using Function = qors::TimeInterval (*)();  // since 1970-01-01T00:00:00 UTC

    static qors::TimeInterval now() { return s_function.load(std::memory_order_relaxed)(); }
    static Datetime nowAsDatetimeUtc();
    static Datetime nowAsDatetimeLocal() { return nowAsDatetimeTz().local(); }
    static DatetimeTz nowAsDatetimeTz();

    static qors::TimeInterval defaultNow();
    static Function install(Function function) { return s_function.exchange(function); }  // returns the one before

private:
    static constinit std::atomic<Function> s_function;
};

class LocalTimeOffsetSource {
public:
    using Function = qors::TimeInterval (*)(const Datetime& utc);  // local minus UTC at that moment, whole seconds

    static qors::TimeInterval offset(const Datetime& utc) { return s_function.load(std::memory_order_relaxed)(utc); }

    static qors::TimeInterval defaultOffset(const Datetime& utc);
    static Function install(Function function) { return s_function.exchange(function); }

private:
    static constinit std::atomic<Function> s_function;
};

}  // namespace Tarnwell::qent
