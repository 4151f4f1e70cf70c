// How a request ended. Whoever sends one gets any number of partial responses, then exactly one other result.
#pragma once

#include <array>
#include <ostream>

namespace Tarnwell {

struct RequestResult {
    enum Type {
        FINAL_RESPONSE,
        PARTIAL_RESPONSE,
        TIMEOUT,
        IO_ERROR,      // lost with its connection
        ERROR_COMM,    // refused by the server
        AUTH_FAILURE,  // its identity has lost its authorization
        SEND_FAILURE
    };
};

inline std::ostream& operator<<(std::ostream& stream, RequestResult::Type type) {
    static constexpr std::array NAMES{"FINAL_RESPONSE", "PARTIAL_RESPONSE", "TIMEOUT",     "IO_ERROR",
                                      "ERROR_COMM",     "AUTH_FAILURE",     "SEND_FAILURE"};
    return size_t(type) < NAMES.size() ? stream << NAMES[type] : stream;
}

}  // namespace Tarnwell
