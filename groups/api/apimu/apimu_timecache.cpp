/*
 * Keeps one shared object whose scheduler stores the time of both clocks at regular intervals.
 */
#include "apimu_timecache.h"

#include "qormt_mutex.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apimu {

TimeCache::TimeCache() {
    ZRK_LOG_CATEGORY("apimu::TimeCache");
    // Fills both values before anybody can read them; if the thread doesn't start, they stay as
    // they are here.
    refresh();
    d_scheduler.scheduleRecurringEvent(std::chrono::milliseconds(REFRESH_INTERVAL_MS), [this] { refresh(); });
    if (d_scheduler.start() != 0) ZRK_LOG(ERROR) << "There is no thread to refresh the time";
}

void TimeCache::refresh() {
    d_realtimeNs.store(qors::SystemTime::nowRealtimeClock().totalNanoseconds(), std::memory_order_relaxed);
    d_monotonicMs.store(currentMs(), std::memory_order_relaxed);
}

int64_t TimeCache::currentMs() { return qors::SystemTime::nowMonotonicClock().totalMilliseconds(); }

std::shared_ptr<const TimeCache> TimeCache::instance() {
    static constinit qormt::Mutex mutex;
    // Never deleted, so it stays usable while static objects are destroyed. Being weak, it doesn't
    // keep the cache alive itself.
    static auto& current = *new std::weak_ptr<const TimeCache>;
    const qormt::LockGuard lock(mutex);
    std::shared_ptr<const TimeCache> cache = current.lock();
    if (!cache) current = cache = std::shared_ptr<const TimeCache>(new TimeCache);
    return cache;
}

}  // namespace Tarnwell::apimu
