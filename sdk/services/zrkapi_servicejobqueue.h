// Lets the openings and registrations of one service run one after the other, and ends each of them exactly once.
// Openings that wait together share one outcome. Services don't wait for each other. It knows nothing of what the jobs
// do.
#pragma once

#include <list>
#include <map>

#include "qormt_condition.h"
#include "qutl_log.h"
#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_servicemanager.h"
#include "zrkapi_serviceregistry.h"

namespace Tarnwell {

// Lives in a shared_ptr. Any thread may call it. The functions of jobs run with no lock of the queue held.
class ServiceJobQueue : public std::enable_shared_from_this<ServiceJobQueue> {
public:
    enum JobType { OPEN, REGISTER };

    struct Job;
    using JobPtr = std::shared_ptr<Job>;

    struct Work {
        OwnedCorrelationId id;
        std::function<void(const JobPtr&)> start;  // on the dispatcher; it leads to complete()
        std::function<void()> cancel;  // makes a started job complete soon; without it the queue ends the job
        ServiceManager::Completion completion;
        bool takesAnyVersion = false;  // of an opening: one that another has fetched meanwhile will do
    };

    ServiceJobQueue(Ref<EventDispatcherImpl> dispatcher, int sessionId);

    // Once the queue is stopped, the completion runs inside this call.
    void addJob(const std::string& serviceName, JobType type, Work work);

    // For a job that has started. Only the first outcome counts; the next job starts after the completion has run.
    void complete(const JobPtr& job, const DetailedResult& result, const Ref<ServiceImpl>& service = nullptr);

    // Whether it has started, and has neither ended nor been taken. Under any lock.
    bool isActive(const JobPtr& job) const;

    // Cancelling takes two steps, so that the first can be made under a lock. A job is taken only once, and not after
    // its outcome is known.
    JobPtr takeJob(const OwnedCorrelationId& id);
    std::vector<JobPtr> takeRegisterJobs(std::string_view serviceName);
    void cancel(const JobPtr& taken);

    // Cancels all jobs, and refuses new ones. A second caller waits for the first.
    void stop();

    // How a job ends that has started and has no cancel function.
    static DetailedResult interrupted(JobType type, const std::string& serviceName);

private:
    struct Queue {
        uint64_t number = 0;     // for the log
        std::list<JobPtr> jobs;  // the first one runs, or is about to
    };

    bool post(const JobPtr& job);
    void start(const JobPtr& job);
    bool take(Job* job) REQUIRES(d_mutex);
    static bool isShared(const Job& job, const DetailedResult& result, const Job& next);
    void finish(const JobPtr& job, Work work, const DetailedResult& result, const Ref<ServiceImpl>& service);
    JobPtr unlink(const JobPtr& job) REQUIRES(d_mutex);
    DetailedResult refusal(const Job& job) const;

    qutl::ObjectCategory d_category;
    const Ref<EventDispatcherImpl> d_dispatcher;

    mutable qormt::Mutex d_mutex;  // also guards the jobs
    qormt::Condition d_hasStopped;
    enum { RUNNING, STOPPING, STOPPED } d_state GUARDED_BY(d_mutex) = RUNNING;
    std::map<std::string, Queue, IsBeforeInAnyCase> d_queues GUARDED_BY(d_mutex);  // none is empty
    uint64_t d_lastJobId GUARDED_BY(d_mutex) = 0;
    uint64_t d_numQueuesMade GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell
