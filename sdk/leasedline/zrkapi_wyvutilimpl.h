// Asks the configuration service for the servers of a leased line, through a session that lives as long as the call.
#pragma once

#include <vector>

#include "qors_timeinterval.h"
#include "zrkapi_sessionparametersimpl.h"

namespace Tarnwell {

struct WyvUtilImpl {
    struct Source {
        std::vector<ServerAddress> servers;  // of the configuration service; one that is up will do
        std::string taskName;
        qors::TimeInterval timeout{60, 0};  // of each of the two attempts
    };

    // 0, and the options have the servers, best first, and the TLS options; or a code, and they are as they were.
    [[nodiscard]] static int getOptionsForLeasedLines(SessionParametersImpl* options, const TlsOptionsImpl& tlsOptions,
                                                      const Source& source);

    // Lets another server come first, by chance, so that programs spread over them.
    static void rotate(std::vector<ServerAddress>* servers, uint32_t nanoseconds);
};

}  // namespace Tarnwell
