// How a thread is to be started, and the process-wide default of its stack.
#pragma once

#include <climits>
#include <string>

namespace Tarnwell::qormt {

struct ThreadAttributes {
    enum DetachedState { e_CREATE_JOINABLE, e_CREATE_DETACHED };
    enum SchedulingPolicy {
        e_SCHED_OTHER,
        e_SCHED_FIFO,
        e_SCHED_RR,
        e_SCHED_DEFAULT,
        e_SCHED_MIN = e_SCHED_OTHER,
        e_SCHED_MAX = e_SCHED_DEFAULT
    };
    static constexpr int UNSET_SIZE = -1;
    static constexpr int UNSET_PRIORITY = INT_MIN;
    static constexpr int MIN_STACK_SIZE = 16384;

    DetachedState detachedState = e_CREATE_JOINABLE;
    int guardSize = UNSET_SIZE;   // bytes; unset: the platform's
    bool inheritSchedule = true;  // from the creator; the next two don't count then
    int schedulingPolicy = e_SCHED_DEFAULT;
    int schedulingPriority = UNSET_PRIORITY;
    int stackSize = UNSET_SIZE;  // bytes; unset: that of Configuration, or the platform's
    std::string threadName;      // the first 15 characters count

    bool operator==(const ThreadAttributes&) const = default;
};

struct Configuration {
    static int defaultThreadStackSize();  // -1: never set
    static void setDefaultThreadStackSize(int numBytes);
    static int recommendedDefaultThreadStackSize() { return 2 * 1024 * 1024; }

    static int nativeDefaultThreadStackSize();
    static int nativeDefaultThreadGuardSize();
};

}  // namespace Tarnwell::qormt
