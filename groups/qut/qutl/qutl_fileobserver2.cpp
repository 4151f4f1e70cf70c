#include "qutl_fileobserver2.h"

#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <utility>

#include "qens_filesystemutil.h"
#include "qent_timesource.h"
#include "qors_log.h"

namespace Tarnwell::qutl {

namespace {

using qens::FilesystemUtil;

// Logging can't log its own troubles: they go to standard error.
__attribute__((format(printf, 2, 3))) void report(int severity, const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    qors::Log::defaultHandler(severity, __FILE__, __LINE__, text);
}

qent::Datetime toLocal(const qent::Datetime& utc) {
    return utc + qent::DatetimeInterval(
                     0, qent::LocalTimeOffsetSource::offset(utc).seconds() * qent::MICROSECONDS_PER_SECOND);
}

std::string padded(int number, size_t width = 2) {
    const std::string digits = std::to_string(number);
    return std::string(width - std::min(width, digits.size()), '0') + digits;
}

std::string timestamp(const qent::Datetime& datetime) {
    const qent::Date date = datetime.date();
    const qent::Time time = datetime.time();
    return padded(date.year(), 4) + padded(date.month()) + padded(date.day()) + '_' + padded(time.hour()) +
           padded(time.minute()) + padded(time.second());
}

std::string expandField(char field, const qent::Datetime& datetime) {
    switch (field) {
        case 'Y':
            return padded(datetime.date().year(), 4);
        case 'M':
            return padded(datetime.date().month());
        case 'D':
            return padded(datetime.date().day());
        case 'h':
            return padded(datetime.time().hour());
        case 'm':
            return padded(datetime.time().minute());
        case 's':
            return padded(datetime.time().second());
        case 'T':
            return timestamp(datetime);
        case 'p':
            return std::to_string(getpid());
        case '%':
            return "";
        default:
            return {'%', field};
    }
}

std::string expand(const std::string& pattern, const qent::Datetime& datetime) {
    std::string text;
    for (size_t i = 0; i < pattern.size(); ++i) {
        const bool isField = pattern[i] == '%' && i + 1 < pattern.size();
        text += isField ? expandField(pattern[++i], datetime) : std::string(1, pattern[i]);
    }
    return text;
}

bool hasTimeField(const std::string& pattern) {
    for (size_t i = pattern.find('%'); i != std::string::npos; i = pattern.find('%', i + 1)) {
        if (i + 1 < pattern.size() && std::strchr("YMDhms%", pattern[i + 1])) return true;
    }
    return false;
}

// As /dev/stderr does, also where a file stands behind it.
bool leadsToDescriptor(const std::string& fileName) {
    std::error_code error;
    return std::filesystem::read_symlink(fileName, error).native().starts_with("/proc/self/fd/");
}

// Leaves nothing of a record that doesn't fit: the next would begin in its midst.
int append(int descriptor, std::string_view line) {
    size_t numWritten = 0;
    if (FilesystemUtil::writeAll(descriptor, line, &numWritten) == 0) return 0;

    const int error = errno;
    const int64_t end = FilesystemUtil::seek(descriptor, 0, FilesystemUtil::SEEK_FROM_CURRENT);
    if (end == FilesystemUtil::getFileSize(descriptor)) {  // other processes may write to it, too
        [[maybe_unused]] const int isCut = ftruncate(descriptor, end - int64_t(numWritten));
    }
    errno = error;
    return -1;
}

// Keeps the processes that share a file from rotating it at the same time, as each would take the other's files for its
// own. It is the folder that is locked, since the files change their names.
class RotationLock {
public:
    RotationLock() = default;
    RotationLock(const RotationLock&) = delete;
    RotationLock& operator=(const RotationLock&) = delete;
    ~RotationLock() {
        if (d_folder == -1) return;
        flock(d_folder, LOCK_UN);  // closing doesn't, while a child process has the descriptor too
        FilesystemUtil::close(d_folder);
    }

    // False only while another has it: a folder that can't be locked doesn't keep a file from being rotated.
    bool tryToTake(const std::filesystem::path& fileName) {
        d_folder = FilesystemUtil::open(fileName.parent_path().c_str(), FilesystemUtil::OPEN_EXISTING,
                                        FilesystemUtil::READ_ONLY);
        return flock(d_folder, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    }

private:
    int d_folder = -1;
};

}  // namespace

int FileObserver2::enableFileLogging(const std::string& fileNamePattern, bool appendsTimestamp) {
    const qormt::LockGuard guard(d_mutex);
    if (d_descriptor != -1) return 1;
    d_sizeNotRotated = 0;
    d_fileNamePattern = fileNamePattern;
    std::error_code error;
    d_folder = fileNamePattern.starts_with('/') ? "" : std::filesystem::current_path(error) / "";
    if (appendsTimestamp && !hasTimeField(fileNamePattern)) d_fileNamePattern += ".%T";
    setFileName();
    static_cast<void>(FilesystemUtil::getLastModificationTime(&d_openTime, d_fileName.c_str()));
    scheduleRotation();
    return open();
}

void FileObserver2::disableFileLogging() {
    const qormt::LockGuard guard(d_mutex);
    static_cast<void>(close());
}

bool FileObserver2::isFileLoggingEnabled(std::string* fileName) const {
    const qormt::LockGuard guard(d_mutex);
    if (d_descriptor == -1) return false;
    if (fileName) *fileName = d_fileName;
    return true;
}

void FileObserver2::setFormat(const std::string& format) {
    const qormt::LockGuard guard(d_mutex);
    d_formatter.setFormat(format);
}

std::string FileObserver2::format() const {
    const qormt::LockGuard guard(d_mutex);
    return d_formatter.format();
}

void FileObserver2::setRecordFormatFunction(RecordFormatFunction function) {
    const qormt::LockGuard guard(d_mutex);
    d_formatFunction.swap(function);
}

void FileObserver2::setLocalTime(bool isLocal) {
    const qormt::LockGuard guard(d_mutex);
    d_formatter.useLocalTime(isLocal);
}

bool FileObserver2::isLocalTime() const {
    const qormt::LockGuard guard(d_mutex);
    return !d_formatter.timestampOffset();
}

qent::DatetimeInterval FileObserver2::localTimeOffset() const {
    const qormt::LockGuard guard(d_mutex);
    const qent::Datetime time = d_descriptor == -1 ? qent::CurrentTimeSource::nowAsDatetimeUtc() : d_openTime;
    return toLocal(time) - time;
}

void FileObserver2::rotateOnSize(int kilobytes) {
    const qormt::LockGuard guard(d_mutex);
    d_rotationSize = kilobytes;
}

int FileObserver2::rotationSize() const {
    const qormt::LockGuard guard(d_mutex);
    return d_rotationSize;
}

void FileObserver2::rotateOnTimeInterval(const qent::DatetimeInterval& interval,
                                         const std::optional<qent::Datetime>& startTime) {
    const qormt::LockGuard guard(d_mutex);
    d_rotationInterval = interval;
    d_localStartTime = startTime ? *startTime : toLocal(qent::CurrentTimeSource::nowAsDatetimeUtc());
    scheduleRotation();
}

qent::DatetimeInterval FileObserver2::rotationInterval() const {
    const qormt::LockGuard guard(d_mutex);
    return d_rotationInterval;
}

void FileObserver2::forceRotation() {
    std::string rotatedFileName;
    qormt::LockGuard guard(d_mutex);
    const int status = d_descriptor == -1 ? NO_ROTATION : rotate(&rotatedFileName);
    guard.unlock();
    callRotationCallback(status, rotatedFileName);
}

void FileObserver2::setRotationCallback(RotationCallback callback) {
    const qormt::LockGuard guard(d_callbackMutex);
    d_rotationCallback = std::move(callback);
}

void FileObserver2::publish(const Record& record, const Transmission::Context&) {
    std::string rotatedFileName;
    RotationLock rotationLock;  // outlives the callback, which may rename files too
    qormt::LockGuard guard(d_mutex);
    if (d_descriptor == -1) return;
    const auto second = std::chrono::floor<std::chrono::seconds>(record.timestamp);
    if (std::exchange(d_lastLook, second) != second) followFile();
    int status = NO_ROTATION;
    if (isRotationDue(record) && rotationLock.tryToTake(d_fileName)) {
        followFile();  // another may have rotated it a moment ago
        if (isRotationDue(record)) status = rotate(&rotatedFileName);
    }
    if (d_descriptor != -1) write(d_formatFunction ? d_formatFunction(record) : d_formatter(record));
    guard.unlock();
    callRotationCallback(status, rotatedFileName);
}

void FileObserver2::setFileName() {
    d_openTime = qent::CurrentTimeSource::nowAsDatetimeUtc();
    d_fileName = d_folder + expand(d_fileNamePattern, toFileNameTime(d_openTime));
}

int FileObserver2::open() {
    const int descriptor =
        FilesystemUtil::open(d_fileName.c_str(), FilesystemUtil::OPEN_OR_CREATE, FilesystemUtil::READ_APPEND);
    if (descriptor == -1) {
        const bool isDisabled = d_descriptor == -1;
        if (!std::exchange(d_isAway, true) || isDisabled) {
            report(qors::LogSeverity::ERROR, "Cannot open log file %s: %s.%s", d_fileName.c_str(), std::strerror(errno),
                   isDisabled ? " File logging will be disabled!" : "");
        }
        return -1;
    }
    const bool isClosed = close() == 0;
    d_descriptor = descriptor;
    d_isAway = false;
    d_isRegularFile = FilesystemUtil::isRegularFile(d_fileName.c_str(), true) && !leadsToDescriptor(d_fileName);
    d_size = FilesystemUtil::getFileSize(d_descriptor);
    return isClosed ? 0 : 1;
}

// Others may move, delete or shorten it: logrotate, and processes that share it.
void FileObserver2::followFile() {
    if (!d_isRegularFile) return;
    if (FilesystemUtil::isAt(d_descriptor, d_fileName.c_str(), true)) {
        d_isAway = false;
        d_size = FilesystemUtil::getFileSize(d_descriptor);
    } else if (open() >= 0) {
        d_openTime = qent::CurrentTimeSource::nowAsDatetimeUtc();
        scheduleRotation();
    }
    d_sizeNotRotated = std::min(d_sizeNotRotated, d_size);
}

int FileObserver2::close() { return d_descriptor == -1 ? 0 : FilesystemUtil::close(std::exchange(d_descriptor, -1)); }

void FileObserver2::write(const std::string& line) {
    if (append(d_descriptor, line) == 0) {
        d_size += int64_t(line.size());
        d_isFailing = false;
    } else if (!std::exchange(d_isFailing, true)) {
        report(qors::LogSeverity::ERROR, "Error on file stream for %s: %s.", d_fileName.c_str(), std::strerror(errno));
    }
}

bool FileObserver2::isRotationDue(const Record& record) const {
    if (!d_isRegularFile || d_isAway) return false;
    if (d_rotationSize != 0 && d_size > d_sizeNotRotated + int64_t{d_rotationSize} * 1024) return true;
    return d_rotationInterval.totalSeconds() >= 1 && record.datetime() >= d_nextRotationTime;
}

int FileObserver2::rotate(std::string* rotatedFileName) {
    d_sizeNotRotated = 0;
    *rotatedFileName = d_fileName;
    const std::string suffix = '.' + timestamp(toFileNameTime(d_openTime));
    setFileName();
    scheduleRotation();
    if (FilesystemUtil::exists(d_fileName.c_str())) {
        // Two files of one second: the second must not replace the first.
        std::string newName = d_fileName + suffix;
        for (int i = 1; FilesystemUtil::exists(newName.c_str()); ++i) {
            newName = d_fileName + suffix + '.' + std::to_string(i);
        }
        if (FilesystemUtil::rename(d_fileName.c_str(), newName.c_str()) == 0) {
            *rotatedFileName = newName;
        } else {
            report(qors::LogSeverity::WARN, "Cannot rename %s to %s: %s.", d_fileName.c_str(), newName.c_str(),
                   std::strerror(errno));
            d_sizeNotRotated = d_size;
            return -1;
        }
    }
    const int status = open();
    if (status > 0) {
        report(qors::LogSeverity::WARN, "Unable to close old log file: %s.", rotatedFileName->c_str());
    }
    return status < 0 ? -2 : -status;
}

void FileObserver2::scheduleRotation() {
    const int64_t interval = d_rotationInterval.totalMilliseconds();
    if (interval < 1000) return;
    const int64_t sinceStart = (toLocal(d_openTime) - d_localStartTime).totalMilliseconds();
    int64_t timeLeft = interval;  // a whole one for a file that was opened about when one began
    if (std::abs(sinceStart) >= interval / 10) {
        const int64_t intoInterval = sinceStart % interval;
        timeLeft = intoInterval < 0 ? -intoInterval : interval - intoInterval;
    }
    d_nextRotationTime = d_openTime + qent::DatetimeInterval(0, timeLeft * 1000);
}

qent::Datetime FileObserver2::toFileNameTime(const qent::Datetime& utc) const {
    return d_formatter.timestampOffset() ? utc : toLocal(utc);
}

void FileObserver2::callRotationCallback(int status, const std::string& rotatedFileName) {
    if (status == NO_ROTATION) return;
    const qormt::LockGuard guard(d_callbackMutex);
    if (d_rotationCallback) d_rotationCallback(status, rotatedFileName);
}

}  // namespace Tarnwell::qutl
