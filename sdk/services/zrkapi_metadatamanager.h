// Fetches the definitions of services from the network's metadata service: asks which version is the current one, and
// downloads it, in as many chunks as the server likes.
#pragma once

#include <map>

#include "apims_messages.h"
#include "apism_versionnumber.h"
#include "qutl_log.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

// Lives in a shared_ptr. Any thread may call it.
class MetadataManager : public std::enable_shared_from_this<MetadataManager> {
public:
    using RequestId = uint64_t;  // never 0, and never the same twice

    // Runs once, with no lock held: on the thread that has the outcome, or inside cancel or stop. A success has no
    // schema where the present version will do.
    using Callback =
        std::function<void(const DetailedResult&, const qenbb::Blob* schema, std::optional<int> serviceCatalogId)>;

    struct Timeouts {
        int serviceDownloadTimeoutMs;  // for the answer that names the version
        int serviceCheckTimeoutMs;     // for the download
    };

    MetadataManager(const SessionContext& context, Timeouts timeouts);

    // Success, and then the callback runs, maybe before this returns but never inside it; or a failure, and no
    // callback.
    [[nodiscard]] DetailedResult resolveService(RequestId* requestId, const std::string& serviceName, Callback callback,
                                                std::optional<apism::VersionNumber> presentVersion);

    int cancel(RequestId requestId);  // 0, or 1 for a request that has ended
    void stop();

    static DetailedResult cancelled();

private:
    struct Request;
    using RequestPtr = std::shared_ptr<Request>;
    using Handler = void (MetadataManager::*)(const RequestPtr&, RequestResult::Type, const apimsg::MessageProlog&,
                                              const qenbb::Blob&);

    [[nodiscard]] int encode(RequestPart* packet, const apims::Request& message) const;
    [[nodiscard]] int send(const RequestPtr& request, RequestPart packet, Handler handler, int timeoutMs)
        REQUIRES(d_mutex);
    bool decode(apims::Response* response, const RequestPtr& request, const char* step,
                const apimsg::MessageProlog& header, const qenbb::Blob& payload);

    void onResolveResponse(const RequestPtr& request, RequestResult::Type type, const apimsg::MessageProlog& header,
                           const qenbb::Blob& payload);
    void download(const RequestPtr& request, const apims::ResolveInformation& information);
    void onDownloadResponse(const RequestPtr& request, RequestResult::Type type, const apimsg::MessageProlog& header,
                            const qenbb::Blob& payload);

    RequestPtr find(RequestId requestId);
    RequestPtr take(RequestId requestId);
    void complete(const RequestPtr& request, const DetailedResult& result, const qenbb::Blob* schema = nullptr);
    void failAndLog(const RequestPtr& request, const DetailedResult& result);

    qutl::ObjectCategory d_category;
    const std::shared_ptr<RequestProvider> d_requestProvider;
    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
    const Timeouts d_timeouts;

    qormt::Mutex d_mutex;  // held while a request is sent: none goes out for one that has ended
    std::map<RequestId, RequestPtr> d_requests GUARDED_BY(d_mutex);
    RequestId d_lastRequestId GUARDED_BY(d_mutex) = 0;
    bool d_isStopped GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
