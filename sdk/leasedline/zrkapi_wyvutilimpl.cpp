#include "zrkapi_wyvutilimpl.h"

#include <algorithm>

#include "qormt_latch.h"
#include "zrkapi_cfgrelayadapter.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_sessionimpl.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.wyvutilimpl.getOptionsForLeasedLines");

constexpr int NUM_ATTEMPTS = 2;
constexpr qors::TimeInterval PATIENCE{5, 0};  // beyond the request's own time-out

// The first outcome of one attempt. Its callback may come when the caller has given up.
struct CfgrelayResponse {
    void complete(RequestResult::Type newResult, const apimsg::MessageProlog& newHeader,
                  const qenbb::Blob& newPayload) {
        if (isComplete.tryWait()) return;
        result = newResult;
        header = newHeader;
        payload = newPayload;
        isComplete.arrive();
    }

    qormt::Latch isComplete{1, qors::SystemClockType::e_MONOTONIC};
    RequestResult::Type result = RequestResult::TIMEOUT;
    apimsg::MessageProlog header;
    qenbb::Blob payload;
};

SessionParametersImpl setupPlaylistSessionOptions(const TlsOptionsImpl& tlsOptions, const WyvUtilImpl::Source& source) {
    ZRK_LOG_CATEGORY("zrkapi.wyvutilimpl.setupPlaylistSessionOptions");
    SessionParametersImpl options;
    options.tlsOptions = tlsOptions;
    options.serverAddresses = source.servers;
    for (const auto& [host, port] : source.servers) {
        ZRK_LOG(DEBUG) << "host: " << host << ", port: " << port << ", taskName: " << source.taskName;
    }
    return options;
}

int downloadServers(std::vector<ServerAddress>* servers, SessionImpl* session, const WyvUtilImpl::Source& source) {
    apimsg::MessageProlog header;
    qenbb::Blob payload(session->context().blobBufferFactory.get());
    if (const int rc = CfgrelayAdapter::makeDownloadRequest(&header, &payload, source.taskName)) return rc;

    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    for (int attempt = 0; attempt < NUM_ATTEMPTS; ++attempt) {
        ZRK_LOG(INFO) << "Sending playlist request.";
        const auto response = std::make_shared<CfgrelayResponse>();
        if (session->sendInternalRequest(header, payload, id, std::bind_front(&CfgrelayResponse::complete, response),
                                         source.timeout) != 0) {
            ZRK_LOG(ERROR) << "Failed to get WYV options. Error: internal session was unexpectedly stopped.";
            return fail(ZRKAPI_ERROR_INTERNAL_ERROR,
                        "Internal session is unexpectedly stopped before request was sent");
        }
        if (response->isComplete.timedWait(qors::SystemTime::nowMonotonicClock() + source.timeout + PATIENCE) != 0) {
            ZRK_LOG(INFO) << "Playlist response timed out";
            return ZRKAPI_ERROR_INTERNAL_ERROR;
        }
        const auto status =
            CfgrelayAdapter::cfgrelayResponseCb(servers, response->result, response->header, response->payload);
        ZRK_LOG(INFO) << "Playlist response received, status: " << status;
        if (status != CfgrelayAdapter::CallbackStatus::recoverableFailure) return static_cast<int>(status);
    }
    return fail(ZRKAPI_ERROR_INTERNAL_ERROR,
                "Internal request timed out as many times as the maximum number of attempts (%d).", NUM_ATTEMPTS);
}

}  // namespace

int WyvUtilImpl::getOptionsForLeasedLines(SessionParametersImpl* options, const TlsOptionsImpl& tlsOptions,
                                          const Source& source) {
    LoggingUtil::initialize();
    const auto session = make<SessionImpl>(SessionImpl::Settings{setupPlaylistSessionOptions(tlsOptions, source)});
    if (const int rc = session->start(false)) {
        ZRK_LOG(ERROR) << "Failed to get WYV options. ERROR: failed to start session.";
        return rc;
    }
    std::vector<ServerAddress> servers;
    if (const int rc = downloadServers(&servers, session.get(), source)) return rc;

    // The caller's servers beyond these stay.
    const std::vector<ServerAddress>& former = options->serverAddresses;
    servers.insert(servers.end(), former.begin() + std::min(servers.size(), former.size()), former.end());
    TlsOptionsImpl copy = tlsOptions;
    options->serverAddresses = std::move(servers);
    options->tlsOptions = std::move(copy);
    return 0;
}

void WyvUtilImpl::rotate(std::vector<ServerAddress>* servers, uint32_t nanoseconds) {
    const uint32_t chance = (nanoseconds * 1103515245 + 12345) / 65536 % 32768;
    std::rotate(servers->begin(), servers->begin() + chance % servers->size(), servers->end());
}

}  // namespace Tarnwell
