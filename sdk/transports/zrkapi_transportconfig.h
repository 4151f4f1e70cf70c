// What the transports need of their session.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "qenbb_blob.h"
#include "qenmt_timereventscheduler.h"
#include "zrkapi_keepalivesettings.h"
#include "zrkapi_tlsoptionsimpl.h"

namespace Tarnwell {

struct TransportConfig {
    enum SessionKind { PROVIDER = 9, CONSUMER = 11 };

    int sessionId = 0;
    SessionKind sessionKind = CONSUMER;
    std::string features;  // lines that are told to every server
    KeepAliveSettings keepAlive;
    std::optional<TlsOptionsImpl> tlsOptions;

    std::shared_ptr<qenbb::BlobBufferFactory> blobBufferFactory;
    std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler;
};

}  // namespace Tarnwell
