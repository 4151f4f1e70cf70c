#include "qors_assert.h"

#include <atomic>
#include <cstdlib>
#include <exception>

#include "qors_log.h"

namespace Tarnwell::qors {

namespace {

std::atomic<Assert::ViolationHandler> s_handler{&Assert::abortHandler};

const char* orElse(const char* text, const char* substitute) { return *text ? text : substitute; }

}  // namespace

void Assert::invokeHandler(const AssertViolation& violation) {
    handler()(violation);
    abortHandler(violation);
}

Assert::ViolationHandler Assert::handler() { return s_handler; }
void Assert::setHandlerRaw(ViolationHandler handler) { s_handler = handler; }

void Assert::abortHandler(const AssertViolation& violation) {
    printViolation(violation);
    std::abort();
}

void Assert::throwHandler(const AssertViolation& violation) {
    if (std::uncaught_exceptions() > 0) {
        Log::logMessage(LogSeverity::FATAL, violation.fileName(), violation.lineNumber(),
                        "QORS_ASSERT: An uncaught exception is pending; cannot throw 'AssertTestException'.");
        abortHandler(violation);
    }
    throw AssertTestException(violation);
}

void Assert::printViolation(const AssertViolation& violation) {
    Log::logFormattedMessage(LogSeverity::FATAL, orElse(violation.fileName(), "(* Empty File Name *)"),
                             violation.lineNumber(), "Assertion failed: %s",
                             orElse(violation.comment(), "(* Empty Comment Text *)"));
}

}  // namespace Tarnwell::qors
