#include "zrkapi_sessionutil.h"

#include <cstdlib>

#include "qutl_log.h"

namespace Tarnwell {

namespace {

int readDeadPeerTimeout() {
    ZRK_LOG_CATEGORY("SessionUtil::getDeadPeerTimeout");
    const char* const text = std::getenv("ZRKAPI_DEAD_PEER_TIMEOUT");
    if (!text) return 0;
    ZRK_LOG(INFO) << "Environment variable ZRKAPI_DEAD_PEER_TIMEOUT = " << text;
    const int seconds = static_cast<int>(std::strtoll(text, nullptr, 10));
    if (seconds >= 0) return seconds;
    ZRK_LOG(WARN) << "Property ZRKAPI_DEAD_PEER_TIMEOUT cannnot be parsed into positive integer.";
    return 0;
}

}  // namespace

int SessionUtil::getDeadPeerTimeout() {
    static const int seconds = readDeadPeerTimeout();
    return seconds;
}

}  // namespace Tarnwell
