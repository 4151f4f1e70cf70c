/*
 * Starts POSIX threads with chosen attributes, and covers priorities, names and sleeping. The
 * create() overloads wrap their function so that start() can put it with the name into a heap
 * record, translate the attributes and pass the record to run() on the new thread. Ownership of
 * the record moves only when pthread_create() succeeds; until then the creator destroys it.
 * Failures of the system come back as return values, while a policy out of range goes to
 * QORS_ASSERT_OPT.
 */
#include "qormt_threadutil.h"

#include <errno.h>
#include <sched.h>
#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>

#include "qormt_timeconversionutil.h"
#include "qors_assert.h"

namespace Tarnwell::qormt {

namespace {

// What a new thread starts with, and owns.
struct StartRecord {
    std::string threadName;
    qor::function<void*()> function;
};

// Owns the record from here on, so the function is destroyed on this thread, after its result has
// been taken.
void* run(void* argument) {
    const std::unique_ptr<StartRecord> record(static_cast<StartRecord*>(argument));
    if (!record->threadName.empty()) ThreadUtil::setThreadName(record->threadName);
    return record->function();
}

class SignalBlock {
public:
    SignalBlock() {
        sigset_t blocked;
        sigfillset(&blocked);
        // These stay open because a fault raised while its signal is blocked can kill the process
        // without running the application's handler.
        for (int fault : {SIGILL, SIGTRAP, SIGABRT, SIGBUS, SIGFPE, SIGSEGV, SIGSYS}) sigdelset(&blocked, fault);
        pthread_sigmask(SIG_SETMASK, &blocked, &d_previous);
    }
    ~SignalBlock() { pthread_sigmask(SIG_SETMASK, &d_previous, nullptr); }

private:
    sigset_t d_previous;
};

int toPosixPolicy(int policy) {
    switch (policy) {
        case ThreadAttributes::e_SCHED_FIFO:
            return SCHED_FIFO;
        case ThreadAttributes::e_SCHED_RR:
            return SCHED_RR;
        default:
            return SCHED_OTHER;
    }
}

int setSchedule(pthread_attr_t* native, const ThreadAttributes& attributes) {
    // Without this the attributes below are ignored and the creator's policy is used.
    int error = pthread_attr_setinheritsched(native, PTHREAD_EXPLICIT_SCHED);
    error |= pthread_attr_setschedpolicy(native, toPosixPolicy(attributes.schedulingPolicy));
    if (attributes.schedulingPriority != ThreadAttributes::UNSET_PRIORITY) {
        sched_param parameters{};
        error |= pthread_attr_getschedparam(native, &parameters);
        parameters.sched_priority = attributes.schedulingPriority;
        error |= pthread_attr_setschedparam(native, &parameters);
    }
    return error;
}

int setStackSize(pthread_attr_t* native, int stackSize) {
    // The thread's own size wins, then the process-wide default; if both are -1 the native
    // attribute is left as the platform set it.
    if (stackSize == ThreadAttributes::UNSET_SIZE) stackSize = Configuration::defaultThreadStackSize();
    if (stackSize == ThreadAttributes::UNSET_SIZE) return 0;
    QORS_ASSERT_OPT(stackSize > 0);
    return pthread_attr_setstacksize(native, std::max(stackSize, ThreadAttributes::MIN_STACK_SIZE));
}

template <class Function>
int start(ThreadUtil::Handle* handle, const ThreadAttributes& attributes, Function function) try {
    auto record = std::make_unique<StartRecord>(StartRecord{attributes.threadName, std::move(function)});
    pthread_attr_t native;
    if (pthread_attr_init(&native) != 0) return -1;

    const bool detached = attributes.detachedState == ThreadAttributes::e_CREATE_DETACHED;
    int error = pthread_attr_setdetachstate(&native, detached ? PTHREAD_CREATE_DETACHED : PTHREAD_CREATE_JOINABLE);
    if (attributes.guardSize != ThreadAttributes::UNSET_SIZE) {
        error |= pthread_attr_setguardsize(&native, static_cast<size_t>(attributes.guardSize));
    }
    if (!attributes.inheritSchedule) error |= setSchedule(&native, attributes);
    error |= setStackSize(&native, attributes.stackSize);

    const int result = error ? -1 : pthread_create(handle, &native, run, record.get());
    // The new thread may already have deleted the record; release() only drops the pointer and
    // doesn't touch it.
    if (result == 0) record.release();
    pthread_attr_destroy(&native);
    return result;
} catch (const std::bad_alloc&) {
    return ENOMEM;
}

// A -1 from the system means failure and becomes UNSET_PRIORITY.
int schedulingPriority(int policy, int (*read)(int)) {
    if (policy < ThreadAttributes::e_SCHED_MIN || policy > ThreadAttributes::e_SCHED_MAX) QORS_ASSERT_OPT(0);
    const int priority = read(toPosixPolicy(policy));
    return priority == -1 ? ThreadAttributes::UNSET_PRIORITY : priority;
}

}  // namespace

int ThreadUtil::create(Handle* handle, const ThreadAttributes& attributes, qor::function<void()> function) {
    return start(handle, attributes, [function = std::move(function)]() -> void* {
        function();
        return nullptr;
    });
}

int ThreadUtil::create(Handle* handle, const ThreadAttributes& attributes, ThreadFunction function, void* userData) {
    return start(handle, attributes, [function, userData] { return function(userData); });
}

int ThreadUtil::createWithSignalsBlocked(Handle* handle, const ThreadAttributes& attributes,
                                         qor::function<void()> function) {
    // Lives until create() has returned, as the mask is copied at pthread_create(); then the
    // caller gets its own mask back, also after a failure.
    const SignalBlock block;  // the new thread inherits the mask
    return create(handle, attributes, std::move(function));
}

int ThreadUtil::convertToSchedulingPriority(int policy, double normalizedSchedulingPriority) {
    QORS_ASSERT_OPT(policy >= ThreadAttributes::e_SCHED_MIN);
    QORS_ASSERT_OPT(policy <= ThreadAttributes::e_SCHED_MAX);
    QORS_ASSERT_OPT(normalizedSchedulingPriority >= 0.0);
    QORS_ASSERT_OPT(normalizedSchedulingPriority <= 1.0);
    const int least = getMinSchedulingPriority(policy), most = getMaxSchedulingPriority(policy);
    if (least == ThreadAttributes::UNSET_PRIORITY || most == ThreadAttributes::UNSET_PRIORITY) {
        return ThreadAttributes::UNSET_PRIORITY;
    }
    // Rounds to the nearest priority, halves upwards; floor() keeps that right below zero, where
    // the cast alone would cut towards zero. With limits 1 and 99, 0.5 gives 49 + 1 + 0.5 = 50.5,
    // so 50.
    return static_cast<int>(std::floor(normalizedSchedulingPriority * (most - least) + least + 0.5));
}

int ThreadUtil::getMinSchedulingPriority(int policy) { return schedulingPriority(policy, sched_get_priority_min); }
int ThreadUtil::getMaxSchedulingPriority(int policy) { return schedulingPriority(policy, sched_get_priority_max); }

void ThreadUtil::setThreadName(const std::string& threadName) {
    // Linux takes 16 bytes with the terminating null and rejects longer names instead of cutting
    // them.
    pthread_setname_np(pthread_self(), threadName.substr(0, 15).c_str());
}

void ThreadUtil::getThreadName(std::string* threadName) {
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    *threadName = name;
}

int ThreadUtil::sleep(const qors::TimeInterval& sleepTime, qors::TimeInterval* unsleptTime) {
    timespec time{}, left{};
    TimeConversionUtil::toTimeSpec(&time, sleepTime);
    const int result = nanosleep(&time, &left);
    // nanosleep() fills left only when a signal interrupts it; after a full sleep unsleptTime is
    // not touched.
    if (result != 0 && unsleptTime) *unsleptTime = qors::TimeInterval(left.tv_sec, left.tv_nsec);
    return result;
}

int ThreadUtil::microSleep(int microseconds, int seconds, qors::TimeInterval* unsleptTime) {
    // Widened first: 3'000'000 microseconds are 3'000'000'000 nanoseconds, too many for a 32-bit
    // int.
    return sleep(qors::TimeInterval(seconds, int64_t{microseconds} * 1000), unsleptTime);
}

int ThreadUtil::sleepUntil(const qors::TimeInterval& absoluteTime, bool retryOnSignalInterrupt,
                           qors::SystemClockType::Enum clockType) {
    // Times before zero are past on either clock, and the system call would reject them as
    // invalid.
    if (absoluteTime < qors::TimeInterval()) return 0;
    timespec time{};
    TimeConversionUtil::toTimeSpec(&time, absoluteTime);
    const clockid_t clock = clockType == qors::SystemClockType::e_MONOTONIC ? CLOCK_MONOTONIC : CLOCK_REALTIME;
    int result = 0;
    do {
        // Returns the error instead of setting errno. The time is absolute, so a retry does not
        // lengthen the sleep.
        result = clock_nanosleep(clock, TIMER_ABSTIME, &time, nullptr);
    } while (result == EINTR && retryOnSignalInterrupt);
    return result == EINTR ? 0 : result;
}

unsigned ThreadUtil::hardwareConcurrency() {
    // Turns the -1 of a failed sysconf() into 0 before the cast would make it a huge number.
    return static_cast<unsigned>(std::max(0L, sysconf(_SC_NPROCESSORS_ONLN)));
}

}  // namespace Tarnwell::qormt
