// What the transports need of their session.
#pragma once

#include <memory>
#include <string>

#include "apism_keepalive.h"
#include "qenbb_blob.h"
#include "qenmt_timereventscheduler.h"
#include "zrkapi_sessionparametersimpl.h"

namespace Tarnwell {

struct TransportConfig {
    enum SessionKind { PROVIDER = 9, CONSUMER = 11 };

    int sessionId = 0;
    SessionKind sessionKind = CONSUMER;
    SessionParametersImpl options;
    std::string features;               // lines that are told to every server
    apism::HeartbeatConfig heartbeats;  // for servers that can't be asked whether they are alive

    std::shared_ptr<qenbb::BlobBufferFactory> blobBufferFactory;
    std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler;
};

}  // namespace Tarnwell
