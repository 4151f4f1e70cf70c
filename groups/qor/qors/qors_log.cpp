/*
 * Formats printf-style messages and passes those within the threshold to one handler for the whole
 * process. logFormattedMessage makes the text, on the stack if it fits, and hands it to
 * logMessage, which does the filtering and calls the handler. Handler and threshold are separate
 * atomics, so either can change while other threads log.
 */
#include "qors_log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <string>

namespace Tarnwell::qors {

namespace {

std::atomic<Log::MessageHandler> s_handler{&Log::defaultHandler};
std::atomic<int> s_threshold{LogSeverity::WARN};

void write(FILE* stream, int severity, const char* file, int line, const char* message) {
    std::fprintf(stream, "%s %s:%d %s\n", Log::severityName(severity), file, line, message);
    // Flushed at once, so that the text is out even if the process aborts next.
    std::fflush(stream);
}

}  // namespace

const char* Log::severityName(int severity) {
    static const char* const names[] = {"FATAL", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
    return severity >= LogSeverity::FATAL && severity <= LogSeverity::TRACE ? names[severity] : "(* UNKNOWN *)";
}

void Log::logFormattedMessage(int severity, const char* file, int line, const char* format, ...) {
    char shortText[1024];
    va_list arguments;
    va_start(arguments, format);
    // The result is the length of the whole text without its terminator, even if it was cut: 1023
    // characters still fit, 1024 need the second pass.
    int length = std::vsnprintf(shortText, sizeof shortText, format, arguments);
    va_end(arguments);

    std::string longText;
    if (length >= int{sizeof shortText}) {
        const int expected = length;
        try {
            longText.resize(length);
            // The first pass has used up the argument list, so it has to be started anew.
            va_start(arguments, format);
            length = std::vsnprintf(longText.data(), longText.size() + 1, format, arguments);
            va_end(arguments);
            // Another length means that an argument changed between the passes.
            if (length != expected) length = -1;
        } catch (...) {
            // Running out of memory must not throw out of a log call; it becomes the failure
            // message below.
            length = -1;
        }
    }
    if (length < 0) return logMessage(LogSeverity::ERROR, __FILE__, __LINE__, "Low-level log failure.");
    // longText is empty exactly when the stack buffer held everything.
    logMessage(severity, file, line, longText.empty() ? shortText : longText.c_str());
}

void Log::logMessage(int severity, const char* file, int line, const char* message) {
    if (severity <= s_threshold) s_handler.load()(severity, file, line, message);
}

void Log::defaultHandler(int severity, const char* file, int line, const char* message) {
    stderrHandler(severity, file, line, message);
}

void Log::stderrHandler(int severity, const char* file, int line, const char* message) {
    write(stderr, severity, file, line, message);
}

void Log::stdoutHandler(int severity, const char* file, int line, const char* message) {
    write(stdout, severity, file, line, message);
}

Log::MessageHandler Log::logMessageHandler() { return s_handler; }
void Log::setLogMessageHandler(MessageHandler handler) { s_handler = handler; }
int Log::severityThreshold() { return s_threshold; }
void Log::setSeverityThreshold(int severity) { s_threshold = severity; }

}  // namespace Tarnwell::qors
