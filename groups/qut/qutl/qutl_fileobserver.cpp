#include "qutl_fileobserver.h"

#include "qutl_standardoutput.h"

namespace Tarnwell::qutl {

namespace {

constexpr const char* SHORT_FORMAT = "\n%s %f:%l %c %m %u\n";

std::string withUserFields(const std::string& format, bool areWanted) {
    for (const std::string full : {RecordStringFormatter::DEFAULT_FORMAT, SHORT_FORMAT}) {
        const std::string bare = full.substr(0, full.size() - 4) + '\n';
        if (format == (areWanted ? bare : full)) return areWanted ? full : bare;
    }
    return format;
}

}  // namespace

void FileObserver::setStdoutThreshold(int severity) {
    const qormt::LockGuard guard(d_mutex);
    d_stdoutThreshold = severity;
}

int FileObserver::stdoutThreshold() const {
    const qormt::LockGuard guard(d_mutex);
    return d_stdoutThreshold;
}

void FileObserver::setLogFormat(const std::string& fileFormat, const std::string& stdoutFormat) {
    const qormt::LockGuard guard(d_mutex);
    d_file.setFormat(fileFormat);
    d_stdoutFormatter.setFormat(stdoutFormat);
    d_longStdoutFormat = stdoutFormat;
    d_isStdoutPrefixEnabled = true;
}

std::pair<std::string, std::string> FileObserver::logFormats() const {
    const qormt::LockGuard guard(d_mutex);
    return {d_file.format(), d_stdoutFormatter.format()};
}

void FileObserver::setLocalTime(bool isLocal) {
    const qormt::LockGuard guard(d_mutex);
    d_stdoutFormatter.useLocalTime(isLocal);
    isLocal ? d_file.useLocalTime() : d_file.useUtc();
}

void FileObserver::setStdoutPrefix(bool isEnabled) {
    const qormt::LockGuard guard(d_mutex);
    if (isEnabled == d_isStdoutPrefixEnabled) return;
    d_isStdoutPrefixEnabled = isEnabled;
    d_stdoutFormatter.setFormat(isEnabled ? d_longStdoutFormat : SHORT_FORMAT);
}

bool FileObserver::isStdoutPrefixEnabled() const {
    const qormt::LockGuard guard(d_mutex);
    return d_isStdoutPrefixEnabled;
}

void FileObserver::setUserFields(bool isEnabled) {
    const qormt::LockGuard guard(d_mutex);
    if (isEnabled == d_isUserFieldsEnabled) return;
    d_isUserFieldsEnabled = isEnabled;
    d_stdoutFormatter.setFormat(withUserFields(d_stdoutFormatter.format(), isEnabled));
    d_file.setFormat(withUserFields(d_file.format(), isEnabled));
}

bool FileObserver::isUserFieldsEnabled() const {
    const qormt::LockGuard guard(d_mutex);
    return d_isUserFieldsEnabled;
}

void FileObserver::publish(const Record& record, const Transmission::Context& context) {
    const qormt::LockGuard guard(d_mutex);
    if (d_stdoutThreshold >= record.severity) StandardOutput::print(d_stdoutFormatter(record));
    d_file.publish(record, context);
}

}  // namespace Tarnwell::qutl
