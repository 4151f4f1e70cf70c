// What an application can choose for its sessions. Plain data: a session takes a copy when it is created.
#pragma once

#include <zrkapi.h>

#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "zrkapi_tlsoptionsimpl.h"

namespace Tarnwell {

struct ServerAddress {
    std::string host = "127.0.0.1";
    unsigned short port = 8194;

    bool operator==(const ServerAddress&) const = default;
    std::string toString() const { return host + ':' + std::to_string(port); }
    void print(std::ostream& stream, int level = 0, int spacesPerLevel = -1) const;
};

}  // namespace Tarnwell

struct zrkapi_SessionOptions {
    std::string defaultServices = "//zrk/mktdata;//zrk/refdata";
    std::string defaultSubscriptionService = "//zrk/mktdata";
    std::string defaultTopicPrefix = "/ticker/";               // begins and ends with a slash
    std::vector<Tarnwell::ServerAddress> serverAddresses{{}};  // never empty
    bool allowMultipleCorrelatorsPerMsg = false;
    int connectTimeout = 5'000;  // this and all times below in milliseconds
    int clientMode = 0;
    int maxPendingRequests = 1024;
    size_t maxEventQueueSize = 10'000;
    float slowConsumerWarningHiWaterMark = 0.75;  // of the event queue's size
    float slowConsumerWarningLoWaterMark = 0.5;
    bool autoRestartOnDisconnection = false;
    std::string authenticationOptions;
    int numStartAttempts = 1;
    int reconnectionInterval = 3'000;
    bool compat33x = false;
    int defaultKeepAliveInactivityTime = 20'000;
    int defaultKeepAliveResponseTimeout = 5'000;
    int serviceCheckTimeout = 60'000;
    int serviceDownloadTimeout = 120'000;
    bool keepAliveEnabled = true;
    bool recordSubscriptionDataReceiveTimes = false;
    std::optional<zrkapi_TlsOptions> tlsOptions;
    int flushPublishedEventsTimeout = 2'000;

    void print(std::ostream& stream, int level = 0, int spacesPerLevel = -1) const;
};

namespace Tarnwell {

using SessionParametersImpl = zrkapi_SessionOptions;

}  // namespace Tarnwell

// For log lines.
std::ostream& operator<<(std::ostream& stream, const zrkapi_SessionOptions& options);
