// What becomes of a record: a severity reaches a level that is no smaller. 0 is never reached.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iosfwd>

namespace Tarnwell::qutl {

struct alignas(uint32_t) ThresholdLevels {  // one word, so that it is read and written as one
    uint8_t record = 0;                     // kept in the logger's record buffer
    uint8_t pass = 0;                       // published at once
    uint8_t trigger = 0;                    // publishes the buffered records of its logger
    uint8_t triggerAll = 0;                 // publishes those of all loggers

    // -1, and no change, unless all are within 0 to 255.
    [[nodiscard]] int setLevels(int recordLevel, int passLevel, int triggerLevel, int triggerAllLevel);

    void raiseTo(const ThresholdLevels& other) {
        *this = {std::max(record, other.record), std::max(pass, other.pass), std::max(trigger, other.trigger),
                 std::max(triggerAll, other.triggerAll)};
    }

    constexpr int maxLevel() const { return std::max({record, pass, trigger, triggerAll}); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    bool operator==(const ThresholdLevels&) const = default;
};

}  // namespace Tarnwell::qutl
