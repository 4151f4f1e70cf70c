#include "zrkapi_servicemanagercomm.h"

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_registrationparts.h"

namespace Tarnwell {

using namespace apimsg;
using qenat::printed;

// A kind of request with its response. Its texts are made of the name.
struct ServiceManagerComm::Exchange {
    std::string_view name;
    int requestType;
    int responseType;
    bool isRepeated;

    qutl::Severity::Level errorSeverity() const { return isRepeated ? qutl::Severity::DEBUG : qutl::Severity::ERROR; }
    bool isResolve() const { return requestType == MessageType::REGISTER_RESOLVE_SERVICE_REQUEST; }
    std::string text(const char* before, const char* after) const { return before + std::string(name) + after; }
};

namespace {

DetailedResult commFailure(int code, std::string description, const char* category = "UNCLASSIFIED") {
    return {code, std::move(description), "ServiceManagerCommV3", category};
}

std::vector<SubServiceCodeRangePriority> toRangePriorities(ServiceManagerComm::Ranges ranges) {
    std::vector<SubServiceCodeRangePriority> priorities;
    for (const auto& [begin, end, priority] : ranges) priorities.push_back({{begin, end}, uint64_t(priority)});
    return priorities;
}

}  // namespace

std::vector<apisc::RangeSet::Range> listRanges(const apisc::RangeSet& ranges) {
    std::vector<apisc::RangeSet::Range> list;
    ranges.forEach([&](const auto& range) { list.push_back(range); });
    return list;
}

ServiceManagerComm::ServiceManagerComm(const SessionContext& context)
    : d_platformProxy(context.platformProxy), d_blobBufferFactory(context.blobBufferFactory) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.servicemanagercommv3", context.sessionId);
}

template <class Message>
int ServiceManagerComm::encode(RequestPart* packet, int messageType, int serviceCode, const Message& message,
                               const char* failureText) const {
    *packet = {MessageProlog(messageType, serviceCode), qenbb::Blob(d_blobBufferFactory.get())};
    packet->header.setEncoding(Encoding::e_BER);
    const int rc = PayloadUtil::encodeMessage(&packet->payload, &packet->header, message);
    if (rc != 0) ZRK_LOG_TO(d_category, ERROR) << failureText << rc;
    return rc;
}

// ---- Requests

std::optional<ServiceManagerComm::Outcome> ServiceManagerComm::registerPart(
    int part, const Ref<ServiceImpl>& service, const UserHandleImpl* identity,
    const ServiceRegistrationOptionsImpl& options, const ConnectionContext& connection, bool isRepeated,
    Callback callback, int* requestId) {
    const Exchange subscription{"RegisterSubscriptionService", MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST,
                                MessageType::REGISTER_SUBSCRIPTION_SERVICE_RESPONSE, isRepeated};
    const Exchange resolve{"RegisterResolveService", MessageType::REGISTER_RESOLVE_SERVICE_REQUEST,
                           MessageType::REGISTER_RESOLVE_SERVICE_RESPONSE, isRepeated};
    const Exchange operations{"RegisterRequestService", MessageType::REGISTER_REQUEST_SERVICE_REQUEST,
                              MessageType::REGISTER_REQUEST_SERVICE_RESPONSE, isRepeated};

    const std::vector<int> codes = RegistrationParts::serviceCodes(part, *service);
    std::string_view name;
    int rc = 0;
    if (part == RegistrationParts::PUBLISHING) {
        RegisterSubscriptionServiceRequest request{service->name.string(), codes.front(), options.groupId,
                                                   options.servicePriority, std::nullopt};
        if (const auto ranges = listRanges(options.activeSubServiceCodes); !ranges.empty()) {
            request.subServiceCodes = {toRangePriorities(ranges), {}};
        }
        name = subscription.name;
        rc = sendRequest<RegisterSubscriptionServiceResponse>(subscription, codes.front(), request, service, identity,
                                                              connection, std::move(callback), requestId);
    } else if (part == RegistrationParts::OPERATIONS) {
        RegisterRequestServiceRequest request;
        for (const int code : codes) request.list.push_back({code});
        name = operations.name;
        rc = sendRequest<RegisterRequestServiceResponse>(operations, 0, request, service, identity, connection,
                                                         std::move(callback), requestId);
    } else {
        name = part == RegistrationParts::SUBSCRIBER_RESOLUTION ? "RegisterSubscriberResolveService"
                                                                : "RegisterPublisherResolveService";
        rc = sendRequest<RegisterResolveServiceResponse>(resolve, 0, RegisterResolveServiceRequest{codes.front()},
                                                         service, identity, connection, std::move(callback), requestId);
    }
    if (rc == 0) return std::nullopt;
    return Outcome{commFailure(1, "Failed to send " + std::string(name)), Outcome::LOST};
}

template <class Response, class Request>
int ServiceManagerComm::sendRequest(const Exchange& exchange, int serviceCode, const Request& request,
                                    const Ref<ServiceImpl>& service, const UserHandleImpl* identity,
                                    const ConnectionContext& connection, Callback callback, int* requestId) {
    ZRK_LOG_TO(d_category, DEBUG) << connection << " <-- " << exchange.name << "Request = " << printed(request);
    const bool isSubscription = exchange.requestType == MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST;
    const std::string encodeFailed =
        exchange.text("", isSubscription ? "Request encode failed" : "Request encode failed ");
    RequestPart packet;
    if (encode(&packet, exchange.requestType, serviceCode, request, encodeFailed.c_str()) != 0) return 1;

    auto onAnswer = [self = weak_from_this(), exchange, service, callback = std::move(callback)](
                        RequestResult::Type type, const MessageProlog& header, const qenbb::Blob& payload, int,
                        const ConnectionContext& from) {
        const auto comm = self.lock();
        if (!comm) return;
        if (const auto failed = comm->checkAnswer(exchange, type, header.messageType())) return callback(*failed);
        Response response;
        qenbb::InBlobStreamBuf input(&payload);
        if (const int rc = PayloadUtil::decodePayload(&response, header.encoding(), &input)) {
            const std::string text = exchange.text("", "Response decoding failed");
            ZRK_LOG_AT(comm->d_category, exchange.errorSeverity()) << text << (exchange.isResolve() ? " " : "") << rc;
            return callback({commFailure(4, text, "IO_ERROR")});
        }
        ZRK_LOG_TO(comm->d_category, DEBUG) << from << " --> " << exchange.name << "Response = " << printed(response);
        callback(comm->read(response, *service, exchange));
    };
    return d_platformProxy->sendRequest(&packet.header, packet.payload, identity, std::move(onAnswer), requestId,
                                        connection);
}

// ---- Their answers

std::optional<ServiceManagerComm::Outcome> ServiceManagerComm::checkAnswer(const Exchange& exchange,
                                                                           RequestResult::Type type,
                                                                           int messageType) const {
    if (type != RequestResult::FINAL_RESPONSE) {
        const std::string text = exchange.text("Failed to send ", exchange.isResolve() ? "Request" : "");
        const bool isError = exchange.requestType == MessageType::REGISTER_REQUEST_SERVICE_REQUEST;
        ZRK_LOG_AT(d_category, isError ? exchange.errorSeverity() : qutl::Severity::DEBUG)
            << text << " (status = " << int(type) << ")";
        return Outcome{commFailure(1, text), type == RequestResult::IO_ERROR ? Outcome::LOST : Outcome::REFUSED};
    }
    if (messageType == exchange.responseType) return std::nullopt;
    const std::string received =
        exchange.isResolve() ? '(' + std::string(MessageType::toString(messageType)) + ") " : "";
    ZRK_LOG_AT(d_category, exchange.errorSeverity())
        << "Invalid response type " << received << exchange.text("for ", "Request");
    return Outcome{commFailure(3, exchange.text("Invalid response type for ", "Request"))};
}

ServiceManagerComm::Outcome ServiceManagerComm::read(const RegisterSubscriptionServiceResponse& response,
                                                     const ServiceImpl& service, const Exchange&) const {
    if (response.resultCode.result.value() == 0) {
        ZRK_LOG_TO(d_category, INFO) << "Service " << service.name.string() << " registration successful!";
        return {};
    }
    ZRK_LOG_TO(d_category, DEBUG) << "Service " << service.name.string()
                                  << " registration failed with error: " << printed(response.resultCode);
    return {DetailedResult(response.resultCode)};
}

ServiceManagerComm::Outcome ServiceManagerComm::read(const RegisterResolveServiceResponse& response, const ServiceImpl&,
                                                     const Exchange&) const {
    if (response.resultCode.result.value() == 0) return {};
    ZRK_LOG_TO(d_category, DEBUG) << "RegisterResolveServiceResponse failed with error :"
                                  << printed(response.resultCode);
    return {DetailedResult(response.resultCode)};
}

// Entries belong to the codes by their positions. A code without one counts as registered.
ServiceManagerComm::Outcome ServiceManagerComm::read(const RegisterRequestServiceResponse& response,
                                                     const ServiceImpl& service, const Exchange& exchange) const {
    const std::vector<int> codes = service.getOperationServiceIds();
    Outcome outcome;
    for (size_t i = 0; i < std::min(codes.size(), response.list.size()); ++i) {
        const ResultCode& entry = response.list[i].resultCode;
        if (entry.result.value() == 0) {
            outcome.acceptedCodes.push_back(codes[i]);
            continue;
        }
        ZRK_LOG_AT(d_category, exchange.errorSeverity())
            << "Request service registration for serviceCode=" << codes[i] << " failed with error: " << printed(entry);
        if (outcome.result.code == 0) outcome.result = DetailedResult(entry);
    }
    if (outcome.result.code != 0) return outcome;
    ZRK_LOG_TO(d_category, INFO) << "Request service registration successful!";
    return {};
}

// ---- Messages

template <class Message>
void ServiceManagerComm::sendMessage(int messageType, const Message& message, const char* name, const char* failureText,
                                     const ConnectionContext& connection) {
    RequestPart packet;
    if (encode(&packet, messageType, 0, message, failureText) != 0) return;
    ZRK_LOG_TO(d_category, DEBUG) << connection << " <-- " << name << " = " << printed(message);
    (void)d_platformProxy->sendMessageAsync(packet.header, packet.payload, Loss::HARMLESS, connection);
}

void ServiceManagerComm::deregister(const std::vector<int>& serviceCodes, const ConnectionContext& connection) {
    if (serviceCodes.empty()) return;
    DeregisterService message;
    for (const int code : serviceCodes) message.list.push_back({code});
    sendMessage(MessageType::DEREGISTER_SERVICE, message, "DeregisterRequest",
                "DeregisterRequestServiceRequest encode failed ", connection);
}

void ServiceManagerComm::sendSubServiceCodeStatus(int serviceCode, Ranges added, Ranges removed,
                                                  const ConnectionContext& connection) {
    SubServiceCodeStatus message{{{serviceCode, toRangePriorities(added), {}}}};
    for (const auto& range : removed) message.list.front().badRanges.push_back({range.begin, range.end});
    sendMessage(MessageType::SUB_SERVICE_CODE_STATUS, message, "SubServiceCodeStatus",
                "sendSubServiceCodeStatus encode failed", connection);
}

}  // namespace Tarnwell
