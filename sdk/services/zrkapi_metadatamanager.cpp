#include "zrkapi_metadatamanager.h"

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qormt::LockGuard;

namespace {

constexpr const char* STOPPED_TEXT = "MetadataManager was stopped";

DetailedResult metadataFailure(int code, std::string description, const char* category = "UNCLASSIFIED") {
    return {code, std::move(description), "MetadataManager", category};
}

DetailedResult refusal(const std::string& serviceName, std::string description) {
    return {5, std::move(description), serviceName, "MetadataManager"};
}

DetailedResult serverError(int code, const char* step, const std::string& serviceName, const apims::ErrorInfo& error) {
    return metadataFailure(code,
                           step + (" for " + serviceName) + " failed! errorCode = " + std::to_string(error.errorCode) +
                               " - " + error.errorMessage,
                           "BAD_ARGS");
}

}  // namespace

struct MetadataManager::Request {
    const std::string serviceName;
    const Callback callback;
    const std::optional<apism::VersionNumber> presentVersion;
    const OwnedCorrelationId correlationId = CorrelationIdUtil::generate();
    RequestId id = 0;

    // Only for the handlers of responses, which run one after the other.
    std::optional<int> serviceCatalogId{};
    qenbb::Blob schema{};
};

MetadataManager::MetadataManager(const SessionContext& context, Timeouts timeouts)
    : d_requestProvider(context.requestProvider), d_blobBufferFactory(context.blobBufferFactory), d_timeouts(timeouts) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.metadatamanager", context.sessionId);
}

// ---- Which version is the current one

DetailedResult MetadataManager::resolveService(RequestId* requestId, const std::string& serviceName, Callback callback,
                                               std::optional<apism::VersionNumber> presentVersion) {
    apims::Request message;
    const auto& question = message.make<apims::Request::resolveRequest>({serviceName, "Library:C++", {}});
    ZRK_LOG_TO(d_category, DEBUG) << "apims::ResolveRequest = " << qenat::printed(question);
    RequestPart packet;
    if (encode(&packet, message) != 0) {
        return refusal(serviceName, "Encoding error for resolve request for object '" + serviceName + "'");
    }
    const RequestPtr request(new Request{serviceName, std::move(callback), presentVersion});

    LockGuard guard(d_mutex);
    request->id = ++d_lastRequestId;
    if (d_isStopped || send(request, std::move(packet), &MetadataManager::onResolveResponse,
                            d_timeouts.serviceDownloadTimeoutMs) != 0) {
        return refusal(serviceName, STOPPED_TEXT);
    }
    d_requests.emplace(request->id, request);
    if (requestId) *requestId = request->id;
    return {};
}

void MetadataManager::onResolveResponse(const RequestPtr& request, RequestResult::Type type,
                                        const MessageProlog& header, const qenbb::Blob& payload) {
    ZRK_LOG_TO(d_category, TRACE) << "In resolve Call back ";
    if (type == RequestResult::TIMEOUT)
        return complete(request, metadataFailure(1, "Resolve request timed out", "IO_ERROR"));
    if (type != RequestResult::FINAL_RESPONSE) {
        return complete(request, metadataFailure(2, "Failed to send resolve request", "IO_ERROR"));
    }
    apims::Response response;
    if (!decode(&response, request, "resolve", header, payload)) return;
    if (response.selectionId() == apims::Response::errorResponse) {
        const apims::ErrorInfo& error = response.get<apims::Response::errorResponse>();
        return failAndLog(request, serverError(2, "Resolve", request->serviceName, error));
    }
    if (response.selectionId() != apims::Response::resolveResponse) {
        const DetailedResult result = metadataFailure(5, "Received unknown response to resolve request!");
        ZRK_LOG_TO(d_category, ERROR) << result.description << qenat::printed(response);
        return complete(request, result);
    }
    const apims::ResolveResponse& answer = response.get<apims::Response::resolveResponse>();
    ZRK_LOG_TO(d_category, DEBUG) << "apims::ResolveResponse = " << qenat::printed(answer);
    if (answer.resolveInformation.empty())
        return failAndLog(request, metadataFailure(2, "No resolve information available"));

    const apims::ResolveInformation& information = answer.resolveInformation.front();
    request->serviceCatalogId = information.serviceCatalogId;
    ZRK_LOG_TO(d_category, INFO) << "Requesting object " << request->serviceName
                                 << " resolved name: " << information.objectName;
    apism::VersionNumber version;
    if (request->presentVersion && apism::VersionNumber::parse(&version, information.version.c_str()) == 0 &&
        *request->presentVersion >= version) {
        ZRK_LOG_TO(d_category, TRACE) << "Same or better schema already present";
        return complete(request, {});
    }
    download(request, information);
}

// ---- Its download

void MetadataManager::download(const RequestPtr& request, const apims::ResolveInformation& information) {
    apims::Request message;
    const auto& question =
        message.make<apims::Request::downloadRequest>({information.objectName, {}, information.version, false});
    ZRK_LOG_TO(d_category, DEBUG) << "apims::DownloadRequest = " << qenat::printed(question);
    RequestPart packet;
    if (const int rc = encode(&packet, message)) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "Failed to encode download request!").addAttribute(LabelUtil::resultCodeLabel(rc));
        return complete(request, metadataFailure(5, "Failed to encode download request"));
    }
    request->schema = qenbb::Blob(d_blobBufferFactory.get());

    LockGuard guard(d_mutex);
    if (!d_requests.contains(request->id)) return;
    const int rc =
        send(request, std::move(packet), &MetadataManager::onDownloadResponse, d_timeouts.serviceCheckTimeoutMs);
    guard.unlock();
    if (rc != 0) complete(request, metadataFailure(6, STOPPED_TEXT));
}

void MetadataManager::onDownloadResponse(const RequestPtr& request, RequestResult::Type type,
                                         const MessageProlog& header, const qenbb::Blob& payload) {
    const std::string& name = request->serviceName;
    if (type != RequestResult::FINAL_RESPONSE && type != RequestResult::PARTIAL_RESPONSE) {
        const DetailedResult result =
            metadataFailure(type == RequestResult::TIMEOUT ? 3 : 4, "Download request timed out");
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << result.description << " for object " << name)
                                             .addAttribute(LabelUtil::requestResultLabel(type));
        return complete(request, result);
    }
    apims::Response response;
    if (!decode(&response, request, "download", header, payload)) return;
    if (response.selectionId() == apims::Response::errorResponse) {
        return failAndLog(request, serverError(4, "Download", name, response.get<apims::Response::errorResponse>()));
    }
    if (response.selectionId() != apims::Response::downloadResponse) {
        const DetailedResult result = metadataFailure(5, "Received unknown response to download request", "IO_ERROR");
        ZRK_LOG_TO(d_category, ERROR) << result.description << " for " << name << ": " << qenat::printed(response);
        return complete(request, result);
    }
    const apims::FileData& chunk = response.get<apims::Response::downloadResponse>().fileData;
    if (chunk.data.empty()) {
        ZRK_LOG_TO(d_category, ERROR) << "FileData size is zero! object = " << name;
        return complete(request, metadataFailure(4, "FileData size is zero", "IO_ERROR"));
    }
    // After a final response nothing more comes, whatever its header says.
    const bool isPartial = header.flags() & MessageProlog::e_PARTIAL && type == RequestResult::PARTIAL_RESPONSE;
    ZRK_LOG_TO(d_category, DEBUG) << "Received " << (isPartial ? "Partial" : "Final") << " Response for " << name
                                  << " Appending " << chunk.data.size() << " bytes to blob.";
    if (chunk.chunkNumber == 0) request->schema.setLength(0);
    qenbb::BlobUtil::append(&request->schema, chunk.data.data(), 0, int(chunk.data.size()));
    if (!isPartial) complete(request, {}, &request->schema);
}

// ---- Packets

int MetadataManager::encode(RequestPart* packet, const apims::Request& message) const {
    *packet = {MessageProlog(apimsg::MessageType::REQUEST, apimsg::ServiceCode::RESOLUTION),
               qenbb::Blob(d_blobBufferFactory.get())};
    packet->header.setEncoding(apimsg::Encoding::e_BER);
    return apimsg::PayloadUtil::encodeMessage(&packet->payload, &packet->header, message);
}

int MetadataManager::send(const RequestPtr& request, RequestPart packet, Handler handler, int timeoutMs) {
    const auto callback = [weak = weak_from_this(), id = request->id, handler](
                              RequestResult::Type type, const MessageProlog& header, const qenbb::Blob& payload) {
        const auto self = weak.lock();
        if (const RequestPtr open = self ? self->find(id) : nullptr) (*self.*handler)(open, type, header, payload);
    };
    return d_requestProvider->send({&packet, 1}, request->correlationId, callback,
                                   {.retryOnFailover = true, .timeout = std::chrono::milliseconds(timeoutMs)});
}

// False when the request has failed for it.
bool MetadataManager::decode(apims::Response* response, const RequestPtr& request, const char* step,
                             const MessageProlog& header, const qenbb::Blob& payload) {
    qenbb::InBlobStreamBuf input(&payload);
    const int rc = apimsg::PayloadUtil::decodePayload(response, header.encoding(), &input);
    if (rc == 0) return true;
    const std::string text = std::string("Failed to decode ") + step + " response";
    ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << text << '!').addAttribute(LabelUtil::resultCodeLabel(rc));
    complete(request, metadataFailure(5, text, "IO_ERROR"));
    return false;
}

// ---- Ends. Whoever takes a request out of the table reports it.

MetadataManager::RequestPtr MetadataManager::find(RequestId requestId) {
    LockGuard guard(d_mutex);
    const auto found = d_requests.find(requestId);
    return found == d_requests.end() ? nullptr : found->second;
}

MetadataManager::RequestPtr MetadataManager::take(RequestId requestId) {
    LockGuard guard(d_mutex);
    const auto taken = d_requests.extract(requestId);
    guard.unlock();
    if (!taken) return nullptr;
    d_requestProvider->cancelRequest(taken.mapped()->correlationId);  // more packets may be on their way
    return taken.mapped();
}

void MetadataManager::complete(const RequestPtr& request, const DetailedResult& result, const qenbb::Blob* schema) {
    if (take(request->id)) request->callback(result, schema, request->serviceCatalogId);
}

void MetadataManager::failAndLog(const RequestPtr& request, const DetailedResult& result) {
    ZRK_LOG_TO(d_category, ERROR) << result.description;
    complete(request, result);
}

DetailedResult MetadataManager::cancelled() { return metadataFailure(6, "Cancel called on the request"); }

int MetadataManager::cancel(RequestId requestId) {
    const RequestPtr request = take(requestId);
    if (request) request->callback(cancelled(), nullptr, std::nullopt);
    return request ? 0 : 1;
}

void MetadataManager::stop() {
    LockGuard guard(d_mutex);
    d_isStopped = true;
    const auto requests = std::exchange(d_requests, {});
    guard.unlock();
    for (const auto& [id, request] : requests) {
        d_requestProvider->cancelRequest(request->correlationId);
        request->callback(metadataFailure(6, STOPPED_TEXT), nullptr, std::nullopt);
    }
}

}  // namespace Tarnwell
