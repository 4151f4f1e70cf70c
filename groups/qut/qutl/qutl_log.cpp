/*
 * Carries a log statement to a logger, or to standard error while there is no manager or the
 * statement has no category. A statement fetches a record when it is constructed, its text goes
 * into that record, and its destructor hands it to logMessage(). Both ends look up the manager
 * anew to choose between the two ways. Holders are linked to categories through the manager as
 * well, which also sets the size of the buffers for formatted texts.
 */
#include "qutl_log.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <mutex>

#include "qutl_loggermanager.h"

namespace Tarnwell::qutl {

namespace {

void writeToStandardError(const Record& record) {
    char time[32];
    record.datetime().printToBuffer(time, sizeof time);
    // The line is written in one call and by its length, so a zero byte in the message doesn't end
    // it.
    const std::string line = std::string(time) + ' ' + std::to_string(record.processId) + ' ' +
                             std::to_string(record.threadId) + ' ' + Severity::toAscii(record.severity) + ' ' +
                             record.fileName + ' ' + std::to_string(record.lineNumber) +
                             " UNINITIALIZED_LOGGER_MANAGER " + record.message + '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

size_t messageBufferSize() {
    const LoggerManager* const manager = LoggerManager::singleton();
    return size_t((manager ? manager->configuration().defaults : LoggerManagerDefaults()).loggerBufferSize());
}

int formatInto(char* buffer, size_t size, const char* format, va_list arguments) {
    const int length = std::vsnprintf(buffer, size, format, arguments);
    // The terminating zero needs a byte, too: with a size of 10, nine digits give 9, while ten
    // give -1 and leave the first nine in the buffer.
    return length >= 0 && size_t(length) < size ? length : -1;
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

const Category* Log::setCategoryHierarchically(CategoryHolder* holder, const char* categoryName) {
    // The category is made with its inherited levels first, so that setCategory() finds it and
    // links the holder.
    if (LoggerManager* const manager = LoggerManager::singleton())
        manager->categories().addCategoryHierarchically(categoryName);
    return setCategory(holder, categoryName);
}

bool Log::isCategoryEnabled(const CategoryHolder& holder, int severity) {
    const LoggerManager* const manager = LoggerManager::singleton();
    const Category* const category = holder.category.load(std::memory_order_acquire);
    // Severer records have smaller numbers, so this lets WARN and worse through.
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

void Log::logMessage(const Category* category, int severity, const char* fileName, int lineNumber,
                     const char* message) {
    LogStream(category, fileName, lineNumber, severity) << message;
}

int Log::format(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = formatInto(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

std::vector<char> Log::obtainMessageBuffer() { return std::vector<char>(messageBufferSize()); }

char* Log::obtainMessageBuffer(qormt::Mutex** mutex, int* size) NO_THREAD_SAFETY_ANALYSIS {
    static constinit qormt::Mutex sharedMutex;
    // Never deleted, so that the buffer can still be lent while static objects are destroyed.
    static std::vector<char>& shared = *new std::vector<char>;
    // Unlocks if resize() throws; otherwise release() hands the locked mutex to the caller, who
    // must give it to releaseMessageBuffer().
    std::unique_lock guard(sharedMutex);
    // Sized under the lock on every call, since a manager that has come or gone may change the
    // size.
    shared.resize(messageBufferSize());
    *size = int(shared.size());
    *mutex = guard.release();
    return shared.data();
}

void Log::releaseMessageBuffer(qormt::Mutex* mutex) NO_THREAD_SAFETY_ANALYSIS { mutex->unlock(); }

Statement::Statement(const Category* category, const char* fileName, int lineNumber, int severity)
    : d_category(category), d_severity(severity), d_record(Log::getRecord(category, fileName, lineNumber)) {}

Statement::~Statement() {
    // Publishing may change errno, which the code around the statement may still want to read.
    const int error = errno;
    try {
        Log::logMessage(d_category, d_severity, std::move(d_record));
    } catch (...) {  // out of memory: this record is lost, the process goes on
    }
    errno = error;
}

int LogFormatter::format(const char* format, ...) {
    std::vector<char> buffer = Log::obtainMessageBuffer();
    va_list arguments;
    va_start(arguments, format);
    const int length = formatInto(buffer.data(), buffer.size(), format, arguments);
    va_end(arguments);
    // Replaces what the message held; a text that was cut is still logged as far as it fit.
    message() = buffer.data();
    return length;
}

}  // namespace Tarnwell::qutl
