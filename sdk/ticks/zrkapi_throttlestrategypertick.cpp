#include "zrkapi_throttlestrategypertick.h"

#include "apimu_timecache.h"

namespace Tarnwell {
namespace {

constinit std::atomic<ThrottleStrategyPerTick::Clock> s_clock{nullptr};

}  // namespace

void ThrottleStrategyPerTick::setClock(Clock clock) { s_clock = clock; }

int64_t ThrottleStrategyPerTick::nowMs() {
    const Clock clock = s_clock.load(std::memory_order_relaxed);
    return clock ? clock() : apimu::TimeCache::currentMs();
}

bool ThrottleStrategyPerTick::admits(int64_t lastMs, int64_t nowMs) const {
    if (lastMs == NEVER || nowMs - lastMs > d_intervalMs) return true;
    d_numSkipped.fetch_add(1, std::memory_order_relaxed);
    return false;
}

void ThrottleStrategyPerTick::log(const qutl::Category* category, int severity, const char* fileName, int lineNumber,
                                  const LogMessage& message) {
    const int64_t now = nowMs();
    int64_t last = d_lastMs.load(std::memory_order_relaxed);
    do {
        if (!admits(last, now)) return;
    } while (!d_lastMs.compare_exchange_weak(last, now, std::memory_order_relaxed));
    qutl::LogStream(category, fileName, lineNumber, severity)
        << message << "Events skipped since last log: " << d_numSkipped.exchange(0, std::memory_order_relaxed);
}

}  // namespace Tarnwell
