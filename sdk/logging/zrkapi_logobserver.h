// Where the library's log records go: to the file observer, and to the function that the application has registered.
#pragma once

#include <zrkapi.h>

#include <atomic>
#include <memory>
#include <string>

#include "qormt_condition.h"
#include "qutl_fileobserver.h"

namespace Tarnwell {

class LogObserver : public qutl::Observer {
public:
    // Made on first use, together with the logger manager, and never destroyed, as library threads log to the last
    // moment. Null if somebody else has made the manager.
    static LogObserver* instance();

    // Once, for an observer that stays.
    void setFileObserver(qutl::FileObserver* observer, int threshold);

    // The first call ends printing on standard output for good, even if it registers nothing. Returns when the function
    // before runs no more, except on a thread that is inside it.
    void setCallback(zrkapi_LogCallback function, int threshold);

    // Keeps so many of the files before the current one: app.1.log is the newest of them.
    void enableRotation(int numBackups, int kilobytes);

    using qutl::Observer::publish;
    void publish(const qutl::Record& record, const qutl::Transmission::Context& context) override;

private:
    struct Callback {
        zrkapi_LogCallback function;
        int threshold;
        int numRunning = 0;
    };

    void close();          // at the end of the process, when the application's objects go
    void forgetThreads();  // in a new child process, which has only the thread that made it
    // Returns the one whose calls are to be waited for, if any.
    std::shared_ptr<Callback> replaceCallback(zrkapi_LogCallback function, int threshold) REQUIRES(d_mutex);
    void updateLevels() REQUIRES(d_mutex);

    std::atomic<qutl::FileObserver*> d_fileObserver{nullptr};
    std::atomic<int> d_fileThreshold{qutl::Severity::OFF};

    qormt::Mutex d_mutex;
    qormt::Condition d_callbackEnded{qors::SystemClockType::e_MONOTONIC};  // of one that has been replaced
    std::shared_ptr<Callback> d_callback GUARDED_BY(d_mutex);              // null before the first registration
    bool d_isClosed GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
