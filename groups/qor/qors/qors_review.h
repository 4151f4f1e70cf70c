// Checks of what should be true and that the program can live with: a failed one is reported, and execution goes on.
#pragma once

#include <atomic>

#include "qors_assert.h"

// Reports that something wrong was found here. Each place counts for itself.
#define QORS_REVIEW_INVOKE(comment)                                                                           \
    do {                                                                                                      \
        static std::atomic<int> qorsReviewCount{0};                                                           \
        ::Tarnwell::qors::Review::invokeHandler(                                                              \
            {comment, __FILE__, __LINE__, "R-INV", ::Tarnwell::qors::Review::updateCount(&qorsReviewCount)}); \
    } while (false)

namespace Tarnwell::qors {

class ReviewViolation : public AssertViolation {
public:
    ReviewViolation(const char* comment, const char* fileName, int lineNumber, const char* reviewLevel, int count)
        : AssertViolation(comment, fileName, lineNumber, reviewLevel), d_count(count) {}

    int count() const { return d_count; }

private:
    int d_count;
};

struct Review : HandlerHolder<ReviewViolation> {
    // Counts one more occurrence. Counts stay below 2^30 by going back to 2^29.
    static int updateCount(std::atomic<int>* count);
    static void invokeHandler(const ReviewViolation& violation) { handler()(violation); }

    // The first handler: logs the 1st, 2nd, 4th, 8th ... occurrence.
    static void logHandler(const ReviewViolation& violation);
    [[noreturn]] static void abortHandler(const ReviewViolation& violation);
    [[noreturn]] static void sleepHandler(const ReviewViolation& violation);  // waits for a debugger
    [[noreturn]] static void throwHandler(const ReviewViolation& violation);
    static void printViolation(const ReviewViolation& violation);
};
template <>
std::atomic<Review::ViolationHandler> HandlerHolder<ReviewViolation>::s_handler;

using ReviewHandlerGuard = HandlerGuard<Review>;

}  // namespace Tarnwell::qors
