#include "zrkapi_tokengenerator.h"

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apitkns::Response;
using qenbb::Blob;

namespace {

constexpr const char* SOURCE = "Session";
constexpr const char* UNCLASSIFIED = "UNCLASSIFIED";
constexpr const char* NOT_SENT = "Failed to send token request.";

int decode(Response* response, const MessageProlog& header, const Blob& payload) {
    qenbb::InBlobStreamBuf stream(&payload);
    return apimsg::PayloadUtil::decodePayload(response, header.encoding(), &stream, true);
}

}  // namespace

TokenGenerator::TokenGenerator(const SessionContext& context)
    : d_context(context), d_canceller(OpenRequest::makeCanceller(context)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.tokengenerator", context.sessionId);
}

int TokenGenerator::encode(std::vector<RequestPart>* parts, const Request& request) const {
    auto& [header, payload] =
        parts->emplace_back(RequestPart{MessageProlog(apimsg::MessageType::REQUEST, apimsg::ServiceCode::TOKENS),
                                        Blob(d_context.blobBufferFactory.get())});
    header.setEncoding(apimsg::Encoding::e_BER);
    return apimsg::PayloadUtil::encodeMessage(&payload, &header, request);
}

// ---- New tokens

int TokenGenerator::createRequest(Request* request, std::string_view authenticationOptions,
                                  const std::string& addressHint, const std::optional<ManualUser>& manualUser) const {
    std::string error;
    const int rc = TokenUtil::createTokenRequest(&request->make<Request::generateTokenRequest>(), &error,
                                                 authenticationOptions, addressHint, manualUser);
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_category, ERROR) << error;
    return fail(rc, "%s", error.c_str());
}

int TokenGenerator::generateToken(const Request& request, const OwnedCorrelationId& id, Ref<EventQueueImpl> queue) {
    std::vector<RequestPart> parts;
    if (const int rc = encode(&parts, request)) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "Unable to encode GenerateToken request").addAttribute(LabelUtil::resultCodeLabel(rc));
        d_context.correlationRegistry->release(id);
        return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Unable to encode GenerateToken request, rc = %d", rc);
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                      << " <-- token request " << qenat::printed(request) << " with cid=" << id);

    const auto open = std::make_shared<OpenRequest>(id, std::move(queue));
    const auto onResult = [weakSelf = weak_from_this(), open](RequestResult::Type result, const MessageProlog& header,
                                                              const Blob& payload) {
        const auto self = weakSelf.lock();
        if (!self) return;
        if (result == RequestResult::PARTIAL_RESPONSE) self->cancel(open->id);
        self->finish(*open, self->readToken(open->id, result, header, payload));
    };
    const auto onPurged = [] {
        ZRK_LOG_CATEGORY("zrkapi.AuthorizationManager");
        ZRK_LOG(TRACE) << "Cancel called";
    };
    if (open->send(d_context, parts, {}, onResult, onPurged) != 0) {
        finish(*open, createFailure(id, {SOURCE, UNCLASSIFIED, -1, NOT_SENT}));
    }
    return 0;
}

Ref<MessageImpl> TokenGenerator::readToken(const OwnedCorrelationId& id, RequestResult::Type result,
                                           const MessageProlog& header, const Blob& payload) const {
    using Answer = apitkns::GenerateTokenResponse;
    if (result != RequestResult::FINAL_RESPONSE) {
        ZRK_LOG_TO(d_category, DEBUG) << "GenerateToken request failed with status " << result;
        return createFailure(id, {SOURCE, UNCLASSIFIED, -1, "Unknown error"});
    }
    Response response;
    if (const int rc = decode(&response, header, payload)) {
        return createFailure(id, {SOURCE, UNCLASSIFIED, rc, "Failed to decode generateToken response message."});
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " --> token response " << qenat::printed(response))
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    if (response.selectionId() != Response::generateTokenResponse) {
        return createFailure(id, {SOURCE, UNCLASSIFIED, -1, "Invalid generateToken response received."});
    }
    const Answer& answer = response.get<Response::generateTokenResponse>();
    if (answer.selectionId() == Answer::errorInfo) {
        const apitkns::ErrorInfo& error = answer.get<Answer::errorInfo>();
        return createFailure(id, {error.source, error.category, error.code, error.message, error.subcategory});
    }
    if (answer.selectionId() != Answer::token) {
        return createFailure(id, {SOURCE, UNCLASSIFIED, -1, "Failed to generate token response.", ""});
    }

    Ref<MessageImpl> message =
        d_context.adminServiceHolder->createAdminMessage(AdminMessageType::TOKEN_GENERATION_SUCCESS, id);
    const auto setToken = [&](const std::string& token) {
        (void)AdminDictionaryUtil::elements(*message).setElement(Name("token"), token, true);
    };
    setToken("***");
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publishing message: " << *message);
    setToken(answer.get<Answer::token>());
    return message;
}

Ref<MessageImpl> TokenGenerator::createFailure(const OwnedCorrelationId& id, const ErrorReason& reason) const {
    Ref<MessageImpl> message =
        d_context.adminServiceHolder->createReasonMessage(AdminMessageType::TOKEN_GENERATION_FAILURE, reason, id);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publishing message: " << *message);
    return message;
}

void TokenGenerator::finish(const OpenRequest& request, Ref<MessageImpl> message) const {
    d_context.correlationRegistry->release(request.id);
    request.publish(d_context, make<SimpleEvent>(ZRKAPI_EVENTTYPE_TOKEN_STATUS, std::move(message)), true);
}

// ---- Copies

void TokenGenerator::cloneToken(const std::string& token, int numCopies, const OwnedCorrelationId& id,
                                CloneCallback callback) {
    const DetailedResult notSent(-1, NOT_SENT, SOURCE, UNCLASSIFIED);
    Request request;
    request.make<Request::cloneTokenRequest>({token, numCopies});
    std::vector<RequestPart> parts;
    if (const int rc = encode(&parts, request)) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "Unable to encode CloneToken request, ").addAttribute(LabelUtil::resultCodeLabel(rc));
        return callback(&notSent, {});
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " <-- clone token request " << qenat::printed(request))
                                         .addAttribute(LabelUtil::correlationIdLabel(id));

    const auto onResult = [weakSelf = weak_from_this(), id, callback](
                              RequestResult::Type result, const MessageProlog& header, const Blob& payload) {
        const auto self = weakSelf.lock();
        if (!self) return;
        if (result == RequestResult::PARTIAL_RESPONSE) self->cancel(id);
        std::vector<std::string> tokens;
        const std::optional<DetailedResult> failure = self->readClones(&tokens, id, result, header, payload);
        callback(failure ? &*failure : nullptr, tokens);
    };
    if (d_context.requestProvider->send(parts, id, onResult, {.retryOnFailover = true}) != 0) callback(&notSent, {});
}

std::optional<DetailedResult> TokenGenerator::readClones(std::vector<std::string>* tokens, const OwnedCorrelationId& id,
                                                         RequestResult::Type result, const MessageProlog& header,
                                                         const Blob& payload) const {
    using Answer = apitkns::CloneTokenResponse;
    Response response;
    if (result == RequestResult::IO_ERROR || result == RequestResult::ERROR_COMM) {
        ZRK_LOG_TO(d_category, DEBUG) << "cloneToken request failed with status " << result;
        return DetailedResult(-1,
                              result == RequestResult::IO_ERROR ? "Failed: Most likely due to connection down"
                                                                : "Failed: Most likely due to timeout in the back-end",
                              SOURCE, "IO_ERROR");
    }
    if (result != RequestResult::FINAL_RESPONSE && result != RequestResult::PARTIAL_RESPONSE) {
        ZRK_LOG_TO(d_category, ERROR) << "Unexpected clone token response status: " << result;
    } else if (const int rc = decode(&response, header, payload)) {
        ZRK_LOG_TO(d_category, DEBUG) << "Error while decoding cloneToken response";
        return DetailedResult(rc, "Failed to decode cloneToken response message.", SOURCE, "IO_ERROR");
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " --> clone token response " << qenat::printed(response))
                                         .addAttribute(LabelUtil::correlationIdLabel(id));

    const Answer answer = response.selectionId() == Response::cloneTokenResponse
                              ? response.get<Response::cloneTokenResponse>()
                              : Answer();
    if (answer.selectionId() == Answer::token) {
        *tokens = answer.get<Answer::token>();
        return std::nullopt;
    }
    if (answer.selectionId() != Answer::errorInfo) {
        return DetailedResult(-1, "Invalid cloneToken response received.", SOURCE, UNCLASSIFIED);
    }
    const apitkns::ErrorInfo& error = answer.get<Answer::errorInfo>();
    return DetailedResult(error.code, error.message, error.source, error.category, error.subcategory);
}

}  // namespace Tarnwell
