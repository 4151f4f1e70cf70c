/*
 * Hands failed checks to the handler installed for the process and aborts if it returns, unless
 * both permissions to return were given. A legacy handler is reached through callLegacyHandler(),
 * which is itself installed as the ordinary handler, so one slot decides which kind is active. The
 * state is kept in atomics, as a check may fail on any thread.
 */
#include "qors_assert.h"

#include <unistd.h>

#include <bit>
#include <cstdlib>
#include <exception>
#include <string_view>

#include "qors_log.h"
#include "qors_review.h"

namespace Tarnwell::qors {

// Constant-initialized, so checks that fail in constructors of static objects already find a
// handler.
template <>
std::atomic<Assert::ViolationHandler> HandlerHolder<AssertViolation>::s_handler{&Assert::abortHandler};

namespace {

std::atomic<bool> s_isReturnPermitted{false};
std::atomic<const char*> s_returnPermissionPhrase{"No"};
std::atomic<int> s_numReturns{0};
std::atomic<Assert::LegacyHandler> s_legacyHandler{nullptr};

void callLegacyHandler(const AssertViolation& violation) {
    s_legacyHandler.load()(violation.comment(), violation.fileName(), violation.lineNumber());
}

// Null gets a text of its own; AssertViolation would make it an empty string, which
// printViolation() words differently.
AssertViolation legacyViolation(const char* comment, const char* fileName, int lineNumber) {
    return {comment ? comment : "(* Unspecified Comment Text *)", fileName ? fileName : "(* Unspecified File Name *)",
            lineNumber, "LEGACY"};
}

}  // namespace

void Assert::invokeHandler(const AssertViolation& violation) {
    // Read once, so the address logged below is that of the handler that ran, even if another is
    // installed meanwhile.
    const ViolationHandler called = handler();
    called(violation);
    // The string_view makes this compare the characters, not the pointers.
    if (!s_isReturnPermitted || s_returnPermissionPhrase.load() != std::string_view("zqrm-LetHandlersSkipAbortNow")) {
        abortHandler(violation);
    }
    const int numReturns = Review::updateCount(&s_numReturns);
    // Reports only returns 1, 2, 4, 8 and so on, so a check that keeps failing doesn't flood the
    // log.
    if (!std::has_single_bit(static_cast<unsigned>(numReturns))) return;
    Log::logFormattedMessage(LogSeverity::FATAL, violation.fileName(), violation.lineNumber(),
                             "QORS_ASSERT failure: '%s'", violation.comment());
    Log::logFormattedMessage(LogSeverity::FATAL, __FILE__, __LINE__,
                             "Bad 'qors_assert' configuration: violation handler at 0x%llx must not return.",
                             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(called)));
}

void Assert::invokeHandlerStrict(const AssertViolation& violation) {
    handler()(violation);
    abortHandler(violation);
}

void Assert::setLegacyHandler(LegacyHandler handler) {
    if (!isLocked()) setLegacyHandlerRaw(handler);
}
void Assert::setLegacyHandlerRaw(LegacyHandler handler) {
    // Stored before the adapter is installed; the other way round a violation in between could
    // call a null pointer.
    s_legacyHandler = handler;
    setHandlerRaw(callLegacyHandler);
}
Assert::LegacyHandler Assert::legacyHandler() {
    // s_legacyHandler keeps its old value after another kind is installed, so the active handler
    // must be looked at.
    return handler() == callLegacyHandler ? s_legacyHandler.load() : nullptr;
}

void Assert::permitReturningHandler() { s_isReturnPermitted = true; }
void Assert::setReturnPermissionPhrase(const char* phrase) { s_returnPermissionPhrase = phrase; }

void Assert::abortHandler(const AssertViolation& violation) {
    printViolation(violation);
    std::abort();
}

void Assert::sleepHandler(const AssertViolation& violation) {
    printViolation(violation);
    for (;;) sleep(1);
}

void Assert::throwHandler(const AssertViolation& violation) {
    // Throwing from a destructor during unwinding would end in std::terminate(), so the violation
    // is logged and the process aborted instead.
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

void LegacyAssert::abortHandler(const char* comment, const char* fileName, int lineNumber) {
    Assert::abortHandler(legacyViolation(comment, fileName, lineNumber));
}

void LegacyAssert::sleepHandler(const char* comment, const char* fileName, int lineNumber) {
    Assert::sleepHandler(legacyViolation(comment, fileName, lineNumber));
}

void LegacyAssert::throwHandler(const char* comment, const char* fileName, int lineNumber) {
    Assert::throwHandler(legacyViolation(comment, fileName, lineNumber));
}

void LegacyAssert::printViolation(const char* comment, const char* fileName, int lineNumber) {
    Assert::printViolation(legacyViolation(comment, fileName, lineNumber));
}

}  // namespace Tarnwell::qors
