// The log of the library, from a severity on, while it lives. There is one at a time.
#pragma once

#include <zrkapi.h>

#include <mutex>
#include <string>
#include <vector>

namespace Tarnwell::kit {

class Log {
public:
    explicit Log(int severity) {
        s_current = this;
        zrkapi_Logging_registerCallback(note, severity);
    }
    ~Log() { zrkapi_Logging_registerCallback(nullptr, ZRKAPI_LOGGING_OFF); }

    std::vector<std::string> recordsWith(const std::string& text) {
        const std::lock_guard lock(d_mutex);
        std::vector<std::string> found;
        for (const std::string& record : d_records) {
            if (record.find(text) != record.npos) found.push_back(record);
        }
        return found;
    }

private:
    static void note(uint64_t, int, zrkapi_Datetime, const char*, const char* message) {
        const std::lock_guard lock(s_current->d_mutex);
        s_current->d_records.push_back(message);
    }

    static inline Log* s_current;
    std::mutex d_mutex;
    std::vector<std::string> d_records;
};

}  // namespace Tarnwell::kit
