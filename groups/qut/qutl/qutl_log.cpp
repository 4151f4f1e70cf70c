#include "qutl_log.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "qutl_loggermanager.h"

namespace Tarnwell::qutl {

namespace {

void writeToStandardError(const Record& record) {
    char time[32];
    record.datetime().printToBuffer(time, sizeof time);
    std::fprintf(stderr, "%s %d %llu %s %s %d UNINITIALIZED_LOGGER_MANAGER %s\n", time, record.processId,
                 static_cast<unsigned long long>(record.threadId), Severity::toAscii(record.severity),
                 record.fileName.c_str(), record.lineNumber, record.message.c_str());
}

}  // namespace

ObjectCategory::~ObjectCategory() {
    LoggerManager* const manager = LoggerManager::singleton();
    if (manager && category) manager->categories().releaseCategory(*category);
}

const Category* Log::setCategory(CategoryHolder* holder, const char* categoryName) {
    LoggerManager* const manager = LoggerManager::singleton();
    return manager ? &manager->categories().setCategory(categoryName, holder) : nullptr;
}

bool Log::isCategoryEnabled(const CategoryHolder& holder, int severity) {
    const LoggerManager* const manager = LoggerManager::singleton();
    const Category* const category = holder.category.load(std::memory_order_acquire);
    return manager && category ? manager->isCategoryEnabled(*category, severity) : severity <= Severity::WARN;
}

std::shared_ptr<Record> Log::getRecord(const Category* category, const char* fileName, int lineNumber) {
    LoggerManager* const manager = LoggerManager::singleton();
    std::shared_ptr<Record> record =
        manager && category ? manager->getLogger().getRecord() : std::make_shared<Record>();
    record->fileName = fileName;
    record->lineNumber = lineNumber;
    return record;
}

void Log::logMessage(const Category* category, int severity, std::shared_ptr<Record> record) {
    LoggerManager* const manager = LoggerManager::singleton();
    if (manager && category) return manager->getLogger().logMessage(*category, severity, std::move(record));
    record->stamp(severity);
    writeToStandardError(*record);
}

Statement::Statement(const Category* category, const char* fileName, int lineNumber, int severity)
    : d_category(category), d_severity(severity), d_record(Log::getRecord(category, fileName, lineNumber)) {}

Statement::~Statement() {
    try {
        Log::logMessage(d_category, d_severity, std::move(d_record));
    } catch (...) {  // out of memory: this record is lost, the process goes on
    }
}

int LogFormatter::format(const char* format, ...) {
    const LoggerManager* const manager = LoggerManager::singleton();
    const LoggerManagerDefaults defaults = manager ? manager->configuration().defaults : LoggerManagerDefaults();
    const int room = defaults.loggerBufferSize() - 1;
    message().resize(size_t(room));
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(message().data(), size_t(room) + 1, format, arguments);
    va_end(arguments);
    message().resize(size_t(std::clamp(length, 0, room)));
    return length <= room ? length : -1;
}

}  // namespace Tarnwell::qutl
