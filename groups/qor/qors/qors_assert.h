// Checks of what must be true. A failed check goes to the violation handler, which reports it and ends the process.
#pragma once

#include <atomic>
#include <string>

// Checks in every build; QORS_ASSERT only where NDEBUG is not defined.
#define QORS_ASSERT_OPT(expression) QORS_ASSERT_CHECK(expression, #expression, "OPT")
#ifdef NDEBUG
#define QORS_ASSERT(expression) (true ? static_cast<void>(0) : static_cast<void>(expression))
#else
#define QORS_ASSERT(expression) QORS_ASSERT_CHECK(expression, #expression, "DBG")
#endif
#define QORS_ASSERT_CHECK(expression, comment, level) \
    ((expression) ? static_cast<void>(0)              \
                  : ::Tarnwell::qors::Assert::invokeHandler({comment, __FILE__, __LINE__, level}))

namespace Tarnwell::qors {

class AssertViolation {
public:
    AssertViolation(const char* comment, const char* fileName, int lineNumber, const char* assertLevel)
        : d_comment(comment ? comment : ""),
          d_fileName(fileName ? fileName : ""),
          d_lineNumber(lineNumber),
          d_assertLevel(assertLevel ? assertLevel : "") {}

    const char* comment() const { return d_comment; }
    const char* fileName() const { return d_fileName; }
    int lineNumber() const { return d_lineNumber; }
    const char* assertLevel() const { return d_assertLevel; }

private:
    const char* d_comment;
    const char* d_fileName;
    int d_lineNumber;
    const char* d_assertLevel;
};

// What the throwing handler throws: for tests that a check is made.
class AssertTestException {
public:
    explicit AssertTestException(const AssertViolation& violation)
        : d_expression(violation.comment()),
          d_filename(violation.fileName()),
          d_lineNumber(violation.lineNumber()),
          d_level(violation.assertLevel()) {}

    const std::string& expression() const { return d_expression; }
    const std::string& filename() const { return d_filename; }
    int lineNumber() const { return d_lineNumber; }
    const std::string& level() const { return d_level; }

private:
    std::string d_expression, d_filename;
    int d_lineNumber;
    std::string d_level;
};

// The process's handler of one kind of violation.
template <class Violation>
class HandlerHolder {
public:
    using ViolationHandler = void (*)(const Violation& violation);

    static ViolationHandler handler() { return s_handler; }
    static void setHandler(ViolationHandler handler) {
        if (!s_isLocked) s_handler = handler;
    }
    static void setHandlerRaw(ViolationHandler handler) { s_handler = handler; }  // also after lockHandler()
    static void lockHandler() { s_isLocked = true; }
    static bool isLocked() { return s_isLocked; }

private:
    static std::atomic<ViolationHandler> s_handler;
    static inline std::atomic<bool> s_isLocked{false};
};

struct Assert : HandlerHolder<AssertViolation> {
    // Where the handler returns, the process ends, unless that is permitted: by permitReturningHandler() and by the
    // phrase "zqrm-LetHandlersSkipAbortNow", both.
    static void invokeHandler(const AssertViolation& violation);
    static void invoke(const char* comment, const char* fileName, int lineNumber) {
        invokeHandler({comment, fileName, lineNumber, "INV"});
    }
    [[noreturn]] static void invokeHandlerStrict(const AssertViolation& violation);

    // A handler that takes the parts of a violation. It replaces the other kind, and the other way round.
    using LegacyHandler = void (*)(const char* comment, const char* fileName, int lineNumber);
    static void setLegacyHandler(LegacyHandler handler);
    static void setLegacyHandlerRaw(LegacyHandler handler);
    static LegacyHandler legacyHandler();  // null while one of the other kind is installed

    static void permitReturningHandler();
    static void setReturnPermissionPhrase(const char* phrase);

    [[noreturn]] static void abortHandler(const AssertViolation& violation);  // the first one
    [[noreturn]] static void sleepHandler(const AssertViolation& violation);  // waits for a debugger
    [[noreturn]] static void throwHandler(const AssertViolation& violation);
    static void printViolation(const AssertViolation& violation);
};
template <>
std::atomic<Assert::ViolationHandler> HandlerHolder<AssertViolation>::s_handler;

// Installs a handler for a scope.
template <class Facility>
class HandlerGuard {
public:
    explicit HandlerGuard(typename Facility::ViolationHandler handler) : d_previous(Facility::handler()) {
        Facility::setHandlerRaw(handler);
    }
    ~HandlerGuard() { Facility::setHandlerRaw(d_previous); }
    HandlerGuard(const HandlerGuard&) = delete;
    HandlerGuard& operator=(const HandlerGuard&) = delete;

private:
    typename Facility::ViolationHandler d_previous;
};

class AssertHandlerGuard {
public:
    explicit AssertHandlerGuard(Assert::ViolationHandler handler) : d_guard(handler) {}
    explicit AssertHandlerGuard(Assert::LegacyHandler handler) : d_guard(Assert::handler()) {
        Assert::setLegacyHandlerRaw(handler);
    }
    ~AssertHandlerGuard() {
        if (d_previousLegacy) Assert::setLegacyHandlerRaw(d_previousLegacy);
    }
    AssertHandlerGuard(const AssertHandlerGuard&) = delete;
    AssertHandlerGuard& operator=(const AssertHandlerGuard&) = delete;

private:
    const Assert::LegacyHandler d_previousLegacy = Assert::legacyHandler();
    const HandlerGuard<Assert> d_guard;
};

// The handlers of Assert for those who install the legacy kind.
struct LegacyAssert {
    [[noreturn]] static void abortHandler(const char* comment, const char* fileName, int lineNumber);
    [[noreturn]] static void sleepHandler(const char* comment, const char* fileName, int lineNumber);
    [[noreturn]] static void throwHandler(const char* comment, const char* fileName, int lineNumber);
    static void printViolation(const char* comment, const char* fileName, int lineNumber);
};

}  // namespace Tarnwell::qors
