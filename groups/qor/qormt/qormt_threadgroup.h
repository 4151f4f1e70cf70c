// Started threads that are joined together.
#pragma once

#include <vector>

#include "qormt_mutex.h"
#include "qormt_threadutil.h"

namespace Tarnwell::qormt {

class ThreadGroup {
public:
    ThreadGroup() = default;
    ~ThreadGroup();  // threads that were never joined keep running
    ThreadGroup(const ThreadGroup&) = delete;
    ThreadGroup& operator=(const ThreadGroup&) = delete;

    void addThread(ThreadUtil::Handle handle);
    void joinAll();  // not on a thread of the group
    int numThreads();

private:
    Mutex d_mutex;
    std::vector<ThreadUtil::Handle> d_threads GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qormt
