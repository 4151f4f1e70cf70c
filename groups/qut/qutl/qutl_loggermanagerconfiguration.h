// What a logger manager is made with.
#pragma once

#include <functional>
#include <iosfwd>
#include <string>

#include "qutl_record.h"
#include "qutl_severity.h"
#include "qutl_thresholdlevels.h"

namespace Tarnwell::qutl {

class LoggerManagerDefaults {
public:
    int recordBufferSize() const { return d_recordBufferSize; }  // bytes of the records that a logger keeps
    int loggerBufferSize() const { return d_loggerBufferSize; }  // bytes of a formatted message
    const ThresholdLevels& levels() const { return d_levels; }   // of new categories

    // These return -1, and change nothing, for sizes that are not positive and levels outside 0 to 255.
    [[nodiscard]] int setRecordBufferSize(int numBytes) { return setSize(&d_recordBufferSize, numBytes); }
    [[nodiscard]] int setLoggerBufferSize(int numBytes) { return setSize(&d_loggerBufferSize, numBytes); }
    [[nodiscard]] int setLevels(int recordLevel, int passLevel, int triggerLevel, int triggerAllLevel) {
        return d_levels.setLevels(recordLevel, passLevel, triggerLevel, triggerAllLevel);
    }
    void setLevels(const ThresholdLevels& levels) { d_levels = levels; }
    [[nodiscard]] int setPassLevel(int passLevel) { return setLevels(0, passLevel, 0, 0); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    bool operator==(const LoggerManagerDefaults&) const = default;

private:
    static int setSize(int* size, int numBytes) {
        if (numBytes <= 0) return -1;
        *size = numBytes;
        return 0;
    }

    int d_recordBufferSize = 32'768;
    int d_loggerBufferSize = 8192;
    ThresholdLevels d_levels{.record = 0, .pass = Severity::ERROR, .trigger = 0, .triggerAll = 0};
};

struct LoggerManagerConfiguration {
    enum LogOrder { FIFO, LIFO };  // of the kept records when they are published
    enum TriggerMarkers { NO_MARKERS, BEGIN_END_MARKERS };
    using ThresholdCallback = std::function<ThresholdLevels(std::string_view name)>;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // Of the functions it compares only whether they are there.
    bool operator==(const LoggerManagerConfiguration& other) const;

    LoggerManagerDefaults defaults;
    std::function<void(std::vector<UserFieldValue>* fields)> userFieldsPopulator;  // for every record
    std::function<std::string(std::string_view name)> categoryNameFilter;          // for every name that comes in
    ThresholdCallback defaultThresholdCallback;                                    // in place of the defaults
    LogOrder logOrder = LIFO;
    TriggerMarkers triggerMarkers = BEGIN_END_MARKERS;
};

}  // namespace Tarnwell::qutl
