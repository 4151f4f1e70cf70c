// Checks of what should be true and that the program can live with: a failed one is reported, and execution goes on.
#pragma once

#include <atomic>

#include "qors_assert.h"

// Checks in every build; QORS_REVIEW only where NDEBUG is not defined. Each place counts its failures for itself.
#define QORS_REVIEW_OPT(expression) QORS_REVIEW_CHECK(expression, #expression, "R-OPT")
#ifdef NDEBUG
#define QORS_REVIEW(expression) QORS_REVIEW_CHECK(true || (expression), #expression, "R-DBG")
#else
#define QORS_REVIEW(expression) QORS_REVIEW_CHECK(expression, #expression, "R-DBG")
#endif
// Reports that something wrong was found here.
#define QORS_REVIEW_INVOKE(comment) QORS_REVIEW_CHECK(false, comment, "R-INV")
#define QORS_REVIEW_CHECK(expression, comment, level)                                                       \
    do {                                                                                                    \
        if (expression) break;                                                                              \
        static std::atomic<int> qorsReviewCount{0};                                                         \
        ::Tarnwell::qors::Review::invokeHandler(                                                            \
            {comment, __FILE__, __LINE__, level, ::Tarnwell::qors::Review::updateCount(&qorsReviewCount)}); \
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
