/*
 * Handles failed reviews. The macro counts a failure through updateCount and passes the count in
 * the violation to the installed handler, at first logHandler, which logs at ERROR and returns so
 * that the program goes on. The other handlers don't return: they abort, sleep for ever or throw.
 */
#include "qors_review.h"

#include <unistd.h>

#include <bit>
#include <cstdlib>
#include <exception>

#include "qors_log.h"
#include "qors_stacktracetext.h"

namespace Tarnwell::qors {

template <>
std::atomic<Review::ViolationHandler> HandlerHolder<ReviewViolation>::s_handler{&Review::logHandler};

namespace {

void log(const ReviewViolation& violation, const std::string& skipped, const std::string& stack) {
    Log::logFormattedMessage(LogSeverity::ERROR, orElse(violation.fileName(), "(* Empty File Name *)"),
                             violation.lineNumber(), "QORS_REVIEW failure: (level:%s%s) '%s'%s",
                             orElse(violation.assertLevel(), "(* Empty Level *)"), skipped.c_str(),
                             orElse(violation.comment(), "(* Empty Comment Text *)"), stack.c_str());
}

}  // namespace

int Review::updateCount(std::atomic<int>* count) {
    constexpr int limit = 1 << 30;
    const int updated = count->fetch_add(1) + 1;
    // Each fetch_add yields a different number, so one thread alone meets the limit and subtracts.
    // Others may count on meanwhile without losing an occurrence.
    if (updated == limit) count->fetch_sub(limit / 2);
    return updated;
}

void Review::logHandler(const ReviewViolation& violation) {
    // Only powers of two have a single bit.
    if (!std::has_single_bit(unsigned(violation.count()))) return;
    char stack[1024];
    StackTraceText::format(stack, sizeof stack);
    // Those since the last power of two: at 8 it is 8 - 4 - 1 = 3, for 5, 6 and 7; at 1 and 2 it
    // is 0.
    const int skipped = violation.count() - violation.count() / 2 - 1;
    if (skipped > 0) {
        log(violation, " skipped:" + std::to_string(skipped), std::string(" ") + stack + " ");
    } else {
        log(violation, "", std::string(" ") + stack);
    }
}

void Review::abortHandler(const ReviewViolation& violation) {
    printViolation(violation);
    std::abort();
}

void Review::sleepHandler(const ReviewViolation& violation) {
    printViolation(violation);
    for (;;) sleep(1);
}

void Review::throwHandler(const ReviewViolation& violation) {
    // A second exception that escapes during unwinding would end in std::terminate, without a word
    // about this violation.
    if (std::uncaught_exceptions() > 0) {
        Log::logMessage(LogSeverity::ERROR, violation.fileName(), violation.lineNumber(),
                        "QORS_REVIEW: An uncaught exception is pending; cannot throw 'AssertTestException'.");
        abortHandler(violation);
    }
    throw AssertTestException(violation);
}

void Review::printViolation(const ReviewViolation& violation) { log(violation, "", ""); }

}  // namespace Tarnwell::qors
