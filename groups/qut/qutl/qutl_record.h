// What one log statement makes: who said what, when and where.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "qenb_variant.h"
#include "qent_datetimetz.h"

namespace Tarnwell::qutl {

// What the program adds to records of its own.
using UserFieldValue = qenb::Variant<std::monostate, int64_t, double, std::string, qent::DatetimeTz, std::vector<char>>;
std::string toText(const UserFieldValue& value);  // bytes in quotes and with escapes
std::ostream& print(std::ostream& stream, const UserFieldValue& value, int level, int spacesPerLevel);

struct Record {
    std::chrono::sys_time<std::chrono::microseconds> timestamp;
    int processId = 0;
    uint64_t threadId = 0;
    std::string fileName;
    int lineNumber = 0;
    std::string category;
    int severity = 0;
    std::string message;
    std::vector<UserFieldValue> userFields;

    // The moment, the process and the thread of its publication.
    void stamp(int recordSeverity);

    qent::Datetime datetime() const;  // UTC
    size_t memorySize() const;

    // For its next use: strings of usual lengths keep their memory.
    void clear();

    // The fields before the user's.
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    bool operator==(const Record&) const = default;
};

}  // namespace Tarnwell::qutl
