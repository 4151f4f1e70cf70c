// Every thread of the library starts here.
#pragma once

#include <pthread.h>

#include <string>

#include "qor_function.h"
#include "qormt_threadattributes.h"
#include "qors_systemtime.h"

namespace Tarnwell::qormt {

struct ThreadUtil {
    using Handle = pthread_t;
    using ThreadFunction = void* (*)(void* userData);

    static Handle invalidHandle() { return static_cast<Handle>(-1); }

    // 0; -1 when the attributes can't be applied; or the error number of the system. The function is destroyed on the
    // new thread, and at once when there is none.
    [[nodiscard]] static int create(Handle* handle, const ThreadAttributes& attributes, qor::function<void()> function);
    [[nodiscard]] static int create(Handle* handle, const ThreadAttributes& attributes, ThreadFunction function,
                                    void* userData);
    // A thread that leaves signals to the application's own threads, except for those that report a fault of its own.
    [[nodiscard]] static int createWithSignalsBlocked(Handle* handle, const ThreadAttributes& attributes,
                                                      qor::function<void()> function);

    static int join(Handle handle) { return pthread_join(handle, nullptr); }
    static int detach(Handle handle) { return pthread_detach(handle); }
    static Handle self() { return pthread_self(); }

    // The platform's priority for 0.0 (least) to 1.0.
    static int convertToSchedulingPriority(int policy, double normalizedSchedulingPriority);
    static int getMinSchedulingPriority(int policy);
    static int getMaxSchedulingPriority(int policy);

    // Of the calling thread; 15 characters at most.
    static void setThreadName(const std::string& threadName);
    static void getThreadName(std::string* threadName);

    // 0, or -1 when a signal ended the sleep; what is left of it then goes to unsleptTime.
    static int sleep(const qors::TimeInterval& sleepTime, qors::TimeInterval* unsleptTime = nullptr);
    static int microSleep(int microseconds, int seconds = 0, qors::TimeInterval* unsleptTime = nullptr);
    static int sleepUntil(const qors::TimeInterval& absoluteTime, bool retryOnSignalInterrupt = false,
                          qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME);

    static unsigned hardwareConcurrency();  // 0: the system can't tell
};

}  // namespace Tarnwell::qormt
