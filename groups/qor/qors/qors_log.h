// The log of last resort: assertions report through it, and so does logging itself when it can't log. The logging
// framework takes its messages over while it runs.
#pragma once

namespace Tarnwell::qors {

struct LogSeverity {
    enum Enum { FATAL, ERROR, WARN, INFO, DEBUG, TRACE };
};

struct Log {
    // May be called from any thread, also while locks are held.
    using MessageHandler = void (*)(int severity, const char* file, int line, const char* message);

    static void logFormattedMessage(int severity, const char* file, int line, const char* format, ...)
        __attribute__((format(printf, 4, 5)));
    static void logMessage(int severity, const char* file, int line, const char* message);

    static void defaultHandler(int severity, const char* file, int line, const char* message);
    static void stderrHandler(int severity, const char* file, int line, const char* message);
    static void stdoutHandler(int severity, const char* file, int line, const char* message);

    static const char* severityName(int severity);  // "(* UNKNOWN *)" for other values

    static MessageHandler logMessageHandler();
    static void setLogMessageHandler(MessageHandler handler);

    // Messages of a greater number are dropped; WARN at first.
    static int severityThreshold();
    static void setSeverityThreshold(int severity);
};

// For a part of a message that may be empty.
inline const char* orElse(const char* text, const char* substitute) { return *text ? text : substitute; }

}  // namespace Tarnwell::qors
