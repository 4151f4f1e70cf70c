// Checks of what must be true. A failed check goes to the violation handler, which reports it and ends the process.
#pragma once

#include <string>

// Checks in every build; QORS_ASSERT only where NDEBUG is not defined.
#define QORS_ASSERT_OPT(expression) QORS_ASSERT_CHECK(expression, "OPT")
#ifdef NDEBUG
#define QORS_ASSERT(expression) (true ? static_cast<void>(0) : static_cast<void>(expression))
#else
#define QORS_ASSERT(expression) QORS_ASSERT_CHECK(expression, "DBG")
#endif
#define QORS_ASSERT_CHECK(expression, level) \
    ((expression) ? static_cast<void>(0)     \
                  : ::Tarnwell::qors::Assert::invokeHandler({#expression, __FILE__, __LINE__, level}))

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

struct Assert {
    using ViolationHandler = void (*)(const AssertViolation& violation);

    static void invokeHandler(const AssertViolation& violation);

    static ViolationHandler handler();
    static void setHandlerRaw(ViolationHandler handler);

    [[noreturn]] static void abortHandler(const AssertViolation& violation);
    [[noreturn]] static void throwHandler(const AssertViolation& violation);
    static void printViolation(const AssertViolation& violation);
};

// Installs a handler for a scope.
class AssertHandlerGuard {
public:
    explicit AssertHandlerGuard(Assert::ViolationHandler handler) : d_previous(Assert::handler()) {
        Assert::setHandlerRaw(handler);
    }
    ~AssertHandlerGuard() { Assert::setHandlerRaw(d_previous); }
    AssertHandlerGuard(const AssertHandlerGuard&) = delete;
    AssertHandlerGuard& operator=(const AssertHandlerGuard&) = delete;

private:
    Assert::ViolationHandler d_previous;
};

}  // namespace Tarnwell::qors
