#include "zrkapi_servicejobqueue.h"

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

std::string describe(ServiceJobQueue::JobType type, const std::string& serviceName) {
    return std::to_string(type) + " for service " + serviceName;
}

DetailedResult jobFailure(std::string description, const char* category) {
    return {1, std::move(description), "ServiceManager", category};
}

}  // namespace

struct ServiceJobQueue::Job {
    const std::string serviceName;
    const JobType type;
    Work work;
    uint64_t id = 0;
    uint64_t newestAtStart = 0;  // the job that was added last before this one started
    enum { PENDING, RUNNING, FINISHED } state = PENDING;
    bool isTaken = false;

    std::string description() const { return describe(type, serviceName); }

    // Whoever does this reports the outcome.
    Work end() {
        state = FINISHED;
        return std::exchange(work, {});
    }
};

ServiceJobQueue::ServiceJobQueue(Ref<EventDispatcherImpl> dispatcher, int sessionId)
    : d_dispatcher(std::move(dispatcher)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.servicemanager", sessionId);
}

// ---- Starting

void ServiceJobQueue::addJob(const std::string& serviceName, JobType type, Work work) {
    const JobPtr job(new Job{serviceName, type, std::move(work)});
    std::list<JobPtr> place{job};
    LockGuard guard(d_mutex);
    const uint64_t id = job->id = ++d_lastJobId;
    Queue& queue = d_queues[serviceName];
    if (queue.jobs.empty()) queue.number = d_numQueuesMade++;
    queue.jobs.splice(queue.jobs.end(), place);
    ZRK_LOG_TO(d_category, DEBUG) << "Adding Job " << type << " Job ID " << id << " for service " << serviceName
                                  << " to queue : " << queue.number;
    if (d_state == RUNNING && queue.jobs.size() > 1) {
        ZRK_LOG_TO(d_category, DEBUG) << "Deferring Job " << job->description() << " Job ID " << id << " due to "
                                      << queue.jobs.front()->description();
        return;
    }
    if (d_state == RUNNING) {
        ZRK_LOG_TO(d_category, DEBUG) << "Starting first Job " << job->description() << " Job ID " << id
                                      << " in queue : " << queue.number;
        if (post(job)) return;
    }
    work = job->end();
    guard.unlock();
    finish(job, std::move(work), refusal(*job), nullptr);
}

// False where it is refused, or memory has run out.
bool ServiceJobQueue::post(const JobPtr& job) {
    try {
        return d_dispatcher->enqueueOnDispatchQueue([weak = weak_from_this(), job] {
            if (const auto self = weak.lock()) self->start(job);
        }) == 0;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

void ServiceJobQueue::start(const JobPtr& job) {
    LockGuard guard(d_mutex);
    if (job->state != Job::PENDING || job->isTaken) return;
    job->state = Job::RUNNING;
    job->newestAtStart = d_lastJobId;
    const auto start = std::exchange(job->work.start, nullptr);
    guard.unlock();
    start(job);
}

bool ServiceJobQueue::isActive(const JobPtr& job) const {
    LockGuard guard(d_mutex);
    return job->state == Job::RUNNING && !job->isTaken;
}

// ---- Ending

void ServiceJobQueue::complete(const JobPtr& job, const DetailedResult& result, const Ref<ServiceImpl>& service) {
    LockGuard guard(d_mutex);
    if (job->state != Job::RUNNING) return;
    Work work = job->end();
    guard.unlock();
    finish(job, std::move(work), result, service);
}

// Whether the outcome of an opening is also that of the next one, which spares it a round trip or a time-out. One
// that wants the newest version must have come before the other started. A server may know the service by one spelling
// of its name only.
bool ServiceJobQueue::isShared(const Job& job, const DetailedResult& result, const Job& next) {
    return job.type == OPEN && next.type == OPEN && next.serviceName == job.serviceName && !job.isTaken &&
           (next.id <= job.newestAtStart || (next.work.takesAnyVersion && result.code == 0));
}

// Reports a job that has ended, and then all those behind it that share its outcome or that the dispatcher refuses.
void ServiceJobQueue::finish(const JobPtr& job, Work work, const DetailedResult& result,
                             const Ref<ServiceImpl>& service) {
    if (work.completion) work.completion(result, service);
    for (JobPtr ended = job;;) {
        work = {};
        LockGuard guard(d_mutex);
        const JobPtr next = unlink(ended);
        if (!next) return;
        const bool sharesOutcome = isShared(*job, result, *next);
        if (!sharesOutcome && post(next)) return;
        work = next->end();
        guard.unlock();
        if (work.completion) {
            sharesOutcome ? work.completion(result, service) : work.completion(refusal(*next), nullptr);
        }
        ended = next;
    }
}

// The job whose turn it is now, if there is one.
ServiceJobQueue::JobPtr ServiceJobQueue::unlink(const JobPtr& job) {
    const auto found = d_queues.find(job->serviceName);
    auto& [number, jobs] = found->second;
    const bool wasFirst = jobs.front() == job;
    jobs.erase(std::ranges::find(jobs, job));
    if (!wasFirst) return nullptr;
    ZRK_LOG_TO(d_category, DEBUG) << "Completed Job " << job->description() << " in queue : " << number;
    if (jobs.empty()) {
        ZRK_LOG_TO(d_category, DEBUG) << "No more pending Jobs in queue " << number;
        d_queues.erase(found);
        return nullptr;
    }
    if (d_state != RUNNING) {
        ZRK_LOG_TO(d_category, DEBUG) << "Not starting next pending Job in queue" << number;
        return nullptr;
    }
    const JobPtr& next = jobs.front();
    if (next->isTaken) return nullptr;  // its end comes here too
    ZRK_LOG_TO(d_category, DEBUG) << "Starting next pending Job " << next->description() << " in queue : " << number;
    return next;
}

DetailedResult ServiceJobQueue::refusal(const Job& job) const {
    const DetailedResult result = jobFailure("Job " + job.description() + " cannot be submitted.", "UNCLASSIFIED");
    ZRK_LOG_TO(d_category, DEBUG) << result.description;
    return result;
}

// ---- Cancelling

bool ServiceJobQueue::take(Job* job) { return job->state != Job::FINISHED && !std::exchange(job->isTaken, true); }

ServiceJobQueue::JobPtr ServiceJobQueue::takeJob(const OwnedCorrelationId& id) {
    LockGuard guard(d_mutex);
    for (const auto& [name, queue] : d_queues) {
        for (const JobPtr& job : queue.jobs) {
            if (job->work.id.isCopyOf(id) && take(job.get())) return job;
        }
    }
    return nullptr;
}

std::vector<ServiceJobQueue::JobPtr> ServiceJobQueue::takeRegisterJobs(std::string_view serviceName) {
    std::vector<JobPtr> taken;
    LockGuard guard(d_mutex);
    if (const auto found = d_queues.find(serviceName); found != d_queues.end()) {
        for (const JobPtr& job : found->second.jobs) {
            if (job->type == REGISTER && take(job.get())) taken.push_back(job);
        }
    }
    return taken;
}

void ServiceJobQueue::cancel(const JobPtr& job) {
    LockGuard guard(d_mutex);
    if (job->state == Job::FINISHED) return;
    const bool isRunning = job->state == Job::RUNNING;
    if (isRunning && job->work.cancel) {
        const auto cancel = std::exchange(job->work.cancel, nullptr);
        guard.unlock();
        return cancel();
    }
    Work work = job->end();
    guard.unlock();
    finish(job, std::move(work),
           isRunning ? interrupted(job->type, job->serviceName)
                     : jobFailure("Pending job " + job->description() + " cancelled.", "CANCELED"),
           nullptr);
}

DetailedResult ServiceJobQueue::interrupted(JobType type, const std::string& serviceName) {
    return jobFailure("Active job " + describe(type, serviceName) + " interrupted.", "CANCELED");
}

void ServiceJobQueue::stop() {
    std::vector<JobPtr> first, others;
    LockGuard guard(d_mutex);
    if (d_state == RUNNING) {
        d_state = STOPPING;
        for (const auto& [name, queue] : d_queues) {
            for (const JobPtr& job : queue.jobs) {
                if (take(job.get())) (job == queue.jobs.front() ? first : others).push_back(job);
            }
        }
        guard.unlock();
        for (const JobPtr& job : first) {
            ZRK_LOG_TO(d_category, DEBUG) << "Job " << job->description() << " cancelled on stop.";
            cancel(job);
        }
        for (const JobPtr& job : others) cancel(job);
        guard.lock();
        d_state = STOPPED;
        d_hasStopped.broadcast();
    }
    while (d_state != STOPPED) d_hasStopped.wait(d_mutex);
    ZRK_LOG_TO(d_category, TRACE) << "ServiceManagerImpl_JobManager stopped.";
}

}  // namespace Tarnwell
