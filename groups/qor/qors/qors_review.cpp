#include "qors_review.h"

#include <bit>

#include "qors_log.h"

namespace Tarnwell::qors {

namespace {

std::atomic<Review::ViolationHandler> s_handler{&Review::logHandler};

}  // namespace

int Review::updateCount(std::atomic<int>* count) {
    constexpr int limit = 1 << 30;
    const int updated = count->fetch_add(1) + 1;
    if (updated == limit) count->fetch_sub(limit / 2);
    return updated;
}

Review::ViolationHandler Review::handler() { return s_handler; }
void Review::setHandlerRaw(ViolationHandler handler) { s_handler = handler; }

void Review::logHandler(const ReviewViolation& violation) {
    if (!std::has_single_bit(unsigned(violation.count()))) return;
    const int skipped = violation.count() - violation.count() / 2 - 1;
    const char* const comment = *violation.comment() ? violation.comment() : "(* Empty Comment Text *)";
    if (skipped > 0) {
        Log::logFormattedMessage(LogSeverity::ERROR, violation.fileName(), violation.lineNumber(),
                                 "QORS_REVIEW failure: (level:%s skipped:%d) '%s'", violation.assertLevel(), skipped,
                                 comment);
    } else {
        Log::logFormattedMessage(LogSeverity::ERROR, violation.fileName(), violation.lineNumber(),
                                 "QORS_REVIEW failure: (level:%s) '%s'", violation.assertLevel(), comment);
    }
}

}  // namespace Tarnwell::qors
