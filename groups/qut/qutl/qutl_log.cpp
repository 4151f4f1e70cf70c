#include "qutl_log.h"

#include <pthread.h>
#include <unistd.h>

#include <cstdio>
#include <locale>

#include "qent_epochutil.h"

namespace Tarnwell::qutl {

namespace {

void writeToStandardError(const Record& record) {
    char time[32];
    qent::EpochUtil::fromTimeInterval(record.timestamp.time_since_epoch()).printToBuffer(time, sizeof time);
    std::fprintf(stderr, "%s %d %llu %s %s %d UNINITIALIZED_LOGGER_MANAGER %s\n", time, record.processId,
                 static_cast<unsigned long long>(record.threadId), Severity::toAscii(record.severity),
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
