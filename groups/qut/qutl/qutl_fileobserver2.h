// Writes records to a file, and rotates it: when it has become too large or too old it gets another name, and a new one
// takes its place. A file that others have moved or deleted is opened anew within a second. Records that a full disk
// doesn't take are lost.
#pragma once

#include <functional>
#include <string>

#include "qormt_mutex.h"
#include "qutl_observer.h"
#include "qutl_recordstringformatter.h"

namespace Tarnwell::qutl {

class FileObserver2 : public Observer {
public:
    // 0: the file got the name, and a new one is open. -1: the old one couldn't be closed; or it couldn't be renamed,
    // and goes on. -2: no new one can be opened yet, and the old one goes on.
    using RotationCallback = std::function<void(int status, const std::string& rotatedFileName)>;

    ~FileObserver2() override { disableFileLogging(); }

    // The name may hold %Y %M %D %h %m %s for the parts of the time, %T for all of them and %p for the process; %% is
    // nothing. An existing file is continued. 1: one is open already; -1: it can't be opened.
    [[nodiscard]] int enableFileLogging(const std::string& fileNamePattern, bool appendsTimestamp = false);
    void disableFileLogging();
    bool isFileLoggingEnabled(std::string* fileName = nullptr) const;

    void setFormat(const std::string& format);
    std::string format() const;
    // Makes the lines in place of the format; null: no more.
    using RecordFormatFunction = std::function<std::string(const Record& record)>;
    void setRecordFormatFunction(RecordFormatFunction function);

    // For lines and file names; UTC at first.
    void useLocalTime() { setLocalTime(true); }
    void useUtc() { setLocalTime(false); }
    bool isLocalTime() const;
    qent::DatetimeInterval localTimeOffset() const;  // when the file was opened; now where none is open

    // A file isn't written any more once it is larger. 0: any size. Pipes and devices are never rotated,
    // by size or by time.
    void rotateOnSize(int kilobytes);
    void disableSizeRotation() { rotateOnSize(0); }
    int rotationSize() const;

    // At every multiple of the interval from the local start time on, which is now where none is given. Intervals of
    // less than a second mean never.
    void rotateOnTimeInterval(const qent::DatetimeInterval& interval,
                              const std::optional<qent::Datetime>& startTime = std::nullopt);
    void disableTimeIntervalRotation() { rotateOnTimeInterval({}); }
    qent::DatetimeInterval rotationInterval() const;

    void forceRotation();
    void setRotationCallback(RotationCallback callback);  // called after a rotation with none of the locks for writing

    using Observer::publish;
    void publish(const Record& record, const Transmission::Context& context) override;

private:
    static constexpr int NO_ROTATION = 1;

    void setLocalTime(bool isLocal);
    void setFileName() REQUIRES(d_mutex);
    // In place of the one that is open, which stays if it fails. 1: that one couldn't be closed.
    [[nodiscard]] int open() REQUIRES(d_mutex);
    void followFile() REQUIRES(d_mutex);
    [[nodiscard]] int close() REQUIRES(d_mutex);
    void write(const std::string& line) REQUIRES(d_mutex);
    bool isRotationDue(const Record& record) const REQUIRES(d_mutex);
    int rotate(std::string* rotatedFileName) REQUIRES(d_mutex);
    void scheduleRotation() REQUIRES(d_mutex);
    qent::Datetime toFileNameTime(const qent::Datetime& utc) const REQUIRES(d_mutex);
    void callRotationCallback(int status, const std::string& rotatedFileName) EXCLUDES(d_mutex);

    mutable qormt::Mutex d_mutex;
    int d_descriptor GUARDED_BY(d_mutex) = -1;
    bool d_isRegularFile GUARDED_BY(d_mutex) = false;
    int64_t d_size GUARDED_BY(d_mutex) = 0;        // counted, as asking for it costs a third of a record
    bool d_isFailing GUARDED_BY(d_mutex) = false;  // which is reported once, until a record is written
    std::string d_fileNamePattern GUARDED_BY(d_mutex);
    std::string d_folder GUARDED_BY(d_mutex);  // the process's at the start, as daemons change it; for relative names
    std::string d_fileName GUARDED_BY(d_mutex);
    bool d_isAway GUARDED_BY(d_mutex) = false;                // from that name, where no other can be opened now
    std::chrono::sys_seconds d_lastLook GUARDED_BY(d_mutex);  // whether it is still there
    qent::Datetime d_openTime GUARDED_BY(d_mutex);            // UTC, as are all without another word
    RecordStringFormatter d_formatter GUARDED_BY(d_mutex);
    RecordFormatFunction d_formatFunction GUARDED_BY(d_mutex);

    int d_rotationSize GUARDED_BY(d_mutex) = 0;
    int64_t d_sizeNotRotated GUARDED_BY(d_mutex) = 0;  // of a file that couldn't be renamed: no new try before it grows
    qent::DatetimeInterval d_rotationInterval GUARDED_BY(d_mutex);
    qent::Datetime d_localStartTime GUARDED_BY(d_mutex);
    qent::Datetime d_nextRotationTime GUARDED_BY(d_mutex);

    qormt::Mutex d_callbackMutex;
    RotationCallback d_rotationCallback GUARDED_BY(d_callbackMutex);
};

}  // namespace Tarnwell::qutl
