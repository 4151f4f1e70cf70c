// Prints severe records on standard output, and gives all to a log file.
#pragma once

#include <utility>

#include "qutl_fileobserver2.h"
#include "qutl_severity.h"

namespace Tarnwell::qutl {

class FileObserver : public Observer {
public:
    explicit FileObserver(int stdoutThreshold = Severity::WARN) : d_stdoutThreshold(stdoutThreshold) {}

    FileObserver2& file() { return d_file; }

    void setStdoutThreshold(int severity);  // OFF prints nothing
    int stdoutThreshold() const;

    void setLogFormat(const std::string& fileFormat, const std::string& stdoutFormat);
    std::pair<std::string, std::string> logFormats() const;  // of the file, and of standard output

    // UTC at first.
    void useLocalTime() { setLocalTime(true); }
    void useUtc() { setLocalTime(false); }
    bool isLocalTime() const { return d_file.isLocalTime(); }

    // Date, process and thread, on standard output.
    void enableStdoutPrefix() { setStdoutPrefix(true); }
    void disableStdoutPrefix() { setStdoutPrefix(false); }
    bool isStdoutPrefixEnabled() const;

    // Takes the user fields out of formats that nobody has changed, and puts them back.
    void disableUserFields() { setUserFields(false); }
    void enableUserFields() { setUserFields(true); }
    bool isUserFieldsEnabled() const;

    using Observer::publish;
    void publish(const Record& record, const Transmission::Context& context) override;

private:
    void setLocalTime(bool isLocal);
    void setStdoutPrefix(bool isEnabled);
    void setUserFields(bool isEnabled);

    mutable qormt::Mutex d_mutex;  // also keeps the file's rotations in order
    int d_stdoutThreshold GUARDED_BY(d_mutex);
    RecordStringFormatter d_stdoutFormatter GUARDED_BY(d_mutex);
    std::string d_longStdoutFormat GUARDED_BY(d_mutex) = RecordStringFormatter::DEFAULT_FORMAT;
    bool d_isStdoutPrefixEnabled GUARDED_BY(d_mutex) = true;
    bool d_isUserFieldsEnabled GUARDED_BY(d_mutex) = true;
    FileObserver2 d_file;
};

}  // namespace Tarnwell::qutl
