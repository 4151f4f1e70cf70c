// For log statements that may run for every tick: each writes at most one record a minute, which says how many it has
// left out. What is left out isn't composed.
//
//     logPerTick(zrkLogScope, Severity::ERROR, [&](LogMessage& message) { message << "Bad field " << id; });
#pragma once

#include <atomic>
#include <cstdint>

#include "zrkapi_throttlestrategy.h"

namespace Tarnwell {

// All threads that pass a statement share its throttle, and none waits.
class ThrottleStrategyPerTick final : public zrklog::ThrottleStrategy {
public:
    explicit ThrottleStrategyPerTick(int64_t intervalMs = 60'000) : d_intervalMs(intervalMs) {}

    // The clock of all throttles, in milliseconds; null for the monotonic one.
    using Clock = int64_t (*)();
    static void setClock(Clock clock);

    // Both count a refusal.
    bool isEnabled() const override { return admits(d_lastMs.load(std::memory_order_relaxed), nowMs()); }
    void log(const qutl::Category* category, int severity, const char* fileName, int lineNumber,
             const LogMessage& message) override;

    // A whole statement: calls compose(LogMessage&) where both the category and the throttle want the record.
    template <class Compose>
    void logIfWanted(const qutl::CategoryScope& scope, int severity, Compose compose,
                     const char* fileName = __builtin_FILE(), int lineNumber = __builtin_LINE()) {
        const qutl::CategoryHolder& holder = scope.linked();
        if (!qutl::isWanted(holder, severity) || !isEnabled()) return;
        LogMessage message;
        compose(message);
        log(holder.category, severity, fileName, lineNumber, message);
    }

private:
    static constexpr int64_t NEVER = INT64_MIN;

    static int64_t nowMs();
    bool admits(int64_t lastMs, int64_t nowMs) const;

    const int64_t d_intervalMs;
    alignas(8) std::atomic<int64_t> d_lastMs{NEVER};
    alignas(8) mutable std::atomic<int64_t> d_numSkipped{0};
};

// Each lambda has a type of its own, and so each statement its throttle. That is never destroyed.
template <class Compose>
void logPerTick(const qutl::CategoryScope& scope, int severity, Compose compose,
                const char* fileName = __builtin_FILE(), int lineNumber = __builtin_LINE()) {
    static ThrottleStrategyPerTick& throttle = *new ThrottleStrategyPerTick;
    throttle.logIfWanted(scope, severity, compose, fileName, lineNumber);
}

}  // namespace Tarnwell
