#include "qutl_log.h"

#include <pthread.h>
#include <time.h>
#include <unistd.h>

#include <cstdio>
#include <locale>

namespace Tarnwell::qutl {

namespace {

// 26DEC2026_08:20:16.123456
std::string toText(std::chrono::sys_time<std::chrono::microseconds> timestamp) {
    static const char months[][4] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                     "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
    const int64_t microseconds = timestamp.time_since_epoch().count();
    const time_t seconds = microseconds / 1'000'000;
    tm fields{};
    gmtime_r(&seconds, &fields);
    char text[64];
    std::snprintf(text, sizeof text, "%02d%s%04d_%02d:%02d:%02d.%06d", fields.tm_mday, months[fields.tm_mon],
                  fields.tm_year + 1900, fields.tm_hour, fields.tm_min, fields.tm_sec, int(microseconds % 1'000'000));
    return text;
}

void writeToStandardError(const Record& record) {
    std::fprintf(stderr, "%s %d %llu %s %s %d UNINITIALIZED_LOGGER_MANAGER %s\n", toText(record.timestamp).c_str(),
                 record.processId, static_cast<unsigned long long>(record.threadId), Severity::toAscii(record.severity),
                 record.fileName.c_str(), record.lineNumber, record.message.c_str());
}

}  // namespace

// No manager yet: every statement stands for itself.

const Category* Log::setCategory(CategoryHolder*, const char*) { return nullptr; }

bool Log::isCategoryEnabled(const CategoryHolder&, int severity) { return severity <= Severity::WARN; }

void Log::logMessage(const Category*, int severity, std::shared_ptr<Record> record) {
    record->timestamp = std::chrono::time_point_cast<std::chrono::microseconds>(std::chrono::system_clock::now());
    record->processId = getpid();
    record->threadId = uint64_t(pthread_self());
    record->severity = severity;
    writeToStandardError(*record);
}

LogStream::LogStream(const Category* category, const char* fileName, int lineNumber, int severity)
    : d_category(category),
      d_severity(severity),
      d_record(std::make_shared<Record>()),
      d_buffer(&d_record->message),
      d_stream(&d_buffer) {
    d_stream.imbue(std::locale::classic());
    d_record->fileName = fileName;
    d_record->lineNumber = lineNumber;
}

LogStream::~LogStream() {
    try {
        Log::logMessage(d_category, d_severity, std::move(d_record));
    } catch (...) {  // out of memory: this record is lost, the process goes on
    }
}

}  // namespace Tarnwell::qutl
