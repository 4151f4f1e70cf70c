// Work that a thread leaves for when it has released its locks: a call of the system, as a rule, that wakes a thread or
// writes to a socket. That takes many times as long as all that is done under the locks, and whom it wakes would only
// find them taken.
#pragma once

#include <new>
#include <utility>
#include <vector>

#include "qor_function.h"

namespace Tarnwell::qormt {

// Whoever sends under locks makes one of these before he takes them: the work is done when it ends. Inside another one
// it does nothing, as there are more locks to be released. Nobody waits for an answer meanwhile.
class AfterUnlocking {
public:
    using Job = qor::function<void()>;

    AfterUnlocking() {
        if (!t_outermost) t_outermost = this;
    }
    ~AfterUnlocking() {
        if (t_outermost != this) return;
        t_outermost = nullptr;
        for (const Job& job : d_jobs) job();
    }
    AfterUnlocking(const AfterUnlocking&) = delete;
    AfterUnlocking& operator=(const AfterUnlocking&) = delete;

    // Whether this thread has somebody who will do it. Otherwise, and where there is no memory to note it, the caller
    // does it at once.
    template <class Work>
    [[nodiscard]] static bool leave(Work&& work) {
        if (!t_outermost) return false;
        try {
            t_outermost->d_jobs.emplace_back(std::forward<Work>(work));
        } catch (const std::bad_alloc&) {
            return false;
        }
        return true;
    }

private:
    static inline thread_local AfterUnlocking* t_outermost = nullptr;
    std::vector<Job> d_jobs;
};

}  // namespace Tarnwell::qormt
