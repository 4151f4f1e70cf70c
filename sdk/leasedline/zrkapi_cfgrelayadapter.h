// The protocol of the configuration service: the request for a platform's configuration, and the servers in its answer.
#pragma once

#include <vector>

#include "a_cfgrelaymsg_schema.h"
#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"
#include "zrkapi_requestresult.h"
#include "zrkapi_sessionparametersimpl.h"

namespace Tarnwell {

struct CfgrelayAdapter {
    enum class CallbackStatus { success = 0, recoverableFailure = -1, unrecoverableFailure = 6 };

    // Fills a new header and an empty payload. 0, or 6 and the last error.
    [[nodiscard]] static int makeDownloadRequest(apimsg::MessageProlog* header, qenbb::Blob* payload,
                                                 const std::string& taskName);

    // A success appends at least one server, a failure none. A time-out is recoverable; other failures set the last
    // error.
    static CallbackStatus cfgrelayResponseCb(std::vector<ServerAddress>* servers, RequestResult::Type result,
                                             const apimsg::MessageProlog& header, const qenbb::Blob& payload);

    // Group after group: the best hosts of each, as many as it allows.
    static void collectServerAddresses(std::vector<ServerAddress>* servers,
                                       const a_cfgrelaymsg::Configuration& configuration);
};

std::ostream& operator<<(std::ostream& stream, CfgrelayAdapter::CallbackStatus status);

}  // namespace Tarnwell
