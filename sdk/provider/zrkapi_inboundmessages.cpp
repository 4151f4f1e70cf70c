/*
 * Sorts incoming packets by message type and turns them into calls on the subscriber and response
 * managers. Subscription packets share one template that decodes and forwards. Service requests
 * are matched first to a registered service by their code, then to one of its operations by their
 * content. Resolve requests are joined with the identity found in the header's options. Nothing is
 * kept between packets: the managers hold the state, and a packet that fails on the way is logged
 * and goes no further.
 */
#include "zrkapi_inboundmessages.h"

#include <algorithm>

#include "apimsg_payloadutil.h"
#include "apimsg_topicstring.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_messageoptionutil.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "qutber_berdecoder.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"

namespace Tarnwell {
namespace {

// A missing value gives NULL, while an empty text stays empty, so the log tells them apart.
template <class T>
std::string textOrNull(const std::optional<T>& value) {
    std::string text = value ? "" : "NULL";
    if (value) qutl::appendText(&text, *value);
    return text;
}

// 0 and negative numbers mean that the sender hasn't told it.
std::optional<int> ifPositive(int number) { return number > 0 ? std::optional(number) : std::nullopt; }

// What the operation's request is within the element that has come; null when that is for another operation.
FieldImpl* findRequestOf(const ServiceImplOperation& operation, FieldImpl* decoded) {
    // Without a selection the whole element is the request. Otherwise the result points into
    // decoded, which must live as long as it is used.
    if (!operation.requestSelection) return decoded;
    if (decoded->datatype() != ZRKAPI_DATATYPE_CHOICE) return nullptr;
    return decoded->findElement(operation.requestSelection);
}

}  // namespace

// Only refers to the arguments of process, so it must not outlive that call.
struct InboundMessages::Packet {
    Requester requester() const { return {header, connection}; }

    const apimsg::MessageProlog& header;
    const qenbb::Blob& payload;
    const ConnectionContext& connection;
};

bool InboundMessages::process(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                              const ConnectionContext& connection) const {
    using Type = apimsg::MessageType;
    const Packet packet{header, payload, connection};
    // The result tells whether the type belongs here, not whether the packet could be used: one
    // that fails to decode still gives true, so the caller doesn't try it elsewhere.
    switch (const int type = header.messageType()) {
        case Type::REQUEST:
            processServiceRequest(packet);
            break;
        case Type::RESOLVE_REQUEST:
            processResolveRequest(packet);
            break;
        case Type::SUBSCRIPTION_REQUEST:
            processForSubscribers(packet, "Subscription request", &SubscriberManager::handleSubscriptionRequest);
            break;
        case Type::RESUBSCRIPTION_REQUEST:
            processForSubscribers(packet, "Resubscription request", &SubscriberManager::handleResubscriptionRequest);
            break;
        case Type::UNSUBSCRIPTION_REQUEST:
            processForSubscribers(packet, "Unsubscription request", &SubscriberManager::handleUnsubscriptionRequest);
            break;
        case Type::KVC_CONTROL_REQ:  // of its commands, these two are the older way to cancel
            // Other service codes are dropped without a log line, and still count as processed.
            if (header.serviceCode() != 2 && header.serviceCode() != 3) break;
            [[fallthrough]];
        case Type::CANCEL:
            d_responseManager.cancelRequest(packet.requester());
            break;
        case Type::ALIVE:
            break;
        case Type::ACTIVATE_TOPIC:
        case Type::DEACTIVATE_TOPIC:
        case Type::TOPIC_SUBSCRIBED:
        case Type::TOPIC_RESUBSCRIBED:
        case Type::TOPIC_UNSUBSCRIBED:
        case Type::RECAP_REQUESTED:
            // These types are claimed as well, so they end here with an error in the log.
            ZRK_LOG_TO(d_category, ERROR)
                << (LogMessage() << "Unsupported message type").addAttribute(LabelUtil::prologMessageTypeLabel(type));
            break;
        default:
            return false;
    }
    return true;
}

template <class Request>
bool InboundMessages::decode(Request* request, const Packet& packet, const char* what) const {
    qenbb::InBlobStreamBuf stream(&packet.payload);
    // Decodes by the encoding that the header names. On failure the request may be filled in part,
    // so callers use it only after true.
    const int rc = apimsg::PayloadUtil::decodePayload(request, packet.header.encoding(), &stream);
    if (rc == 0) return true;
    ZRK_LOG_TO(d_category, ERROR)
        << (LogMessage() << what << " decoding failed").addAttribute(LabelUtil::resultCodeLabel(rc));
    return false;
}

template <class Request>
void InboundMessages::processForSubscribers(const Packet& packet, const char* what,
                                            void (SubscriberManager::*handle)(const Request&, const Requester&)) const {
    // The type follows from the handler that is passed in, so what is decoded always fits what is
    // called.
    Request request;
    if (decode(&request, packet, what)) (d_subscriberManager.*handle)(request, packet.requester());
}

void InboundMessages::processServiceRequest(const Packet& packet) const {
    const int code = packet.header.serviceCode();
    const Ref<ServiceImpl> service = d_registrar.findRegisteredServiceById(code);
    if (!service) {
        ZRK_LOG_TO(d_category, INFO) << "Publisher received unknown service request with serviceCode=" << code;
        return;
    }
    const auto& operations = service->operations();
    // Finds the first operation with this code. Others further on may share it, and the loop below
    // tells them apart.
    auto operation = std::ranges::find(operations, code, &ServiceImplOperation::serviceId);
    if (operation == operations.end()) {
        ZRK_LOG_TO(d_category, ERROR) << "Failed to find operations for request with serviceCode=" << code
                                      << " in service " << service->name.string();
        return;
    }

    // Decoded once, by the element of the first operation, for all that share the code. It is
    // shared because the request handed on may be just a part of it.
    const auto decoded = std::make_shared<FieldImpl>(*(*operation)->requestElement, true);
    qenbb::InBlobStreamBuf stream(&packet.payload);
    qutber::BerDecoder decoder;
    if (const int rc = decoder.decode(&stream, decoded.get())) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "BER decoding of service request failed, loggedMessages: "
                                                       << decoder.loggedMessages())
                                             .addAttribute(LabelUtil::resultCodeLabel(rc));
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Service request for publisher decoding failed")
                                             .addAttribute(LabelUtil::resultCodeLabel(rc));
        return;
    }

    // With two operations under one code, a choice that holds the second's selection gives null
    // for the first and is handled by the second. The first match takes the request and ends the
    // search.
    for (; operation != operations.end(); ++operation) {
        FieldImpl* const request =
            (*operation)->serviceId == code ? findRequestOf(**operation, decoded.get()) : nullptr;
        if (!request) continue;
        d_responseManager.processServiceRequest({decoded, request}, service, **operation, packet.requester());
        return;
    }
    ZRK_LOG_TO(d_category, WARN) << (LogMessage()
                                     << "Failed to find operation for request for publisher: " << *decoded);
}

void InboundMessages::processResolveRequest(const Packet& packet) const {
    // Comes before the decoding, so its log line appears even when the payload turns out to be
    // unreadable.
    PermissionRequest permission = resolveRequesterIdentity(packet.header);
    apimsg::ResolveRequest request;
    if (!decode(&request, packet, "ResolveRequest")) return;
    ZRK_LOG_TO(d_category, DEBUG) << packet.connection << " --> ResolveRequest = " << qenat::printed(request)
                                  << ", uuid = " << textOrNull(permission.uuid)
                                  << ", applicationId = " << textOrNull(permission.applicationId)
                                  << ", seatType = " << textOrNull(permission.seatType)
                                  << ", userName = " << textOrNull(permission.userName)
                                  << ", appName = " << textOrNull(permission.appName)
                                  << ", serviceName = " << textOrNull(permission.serviceName)
                                  << ", deviceName = " << textOrNull(permission.deviceAddress);
    // Without topics there is nothing to decide, and the response manager never hears of the
    // request.
    if (request.topicStringList.empty()) return;
    // Moved only after the log line above has printed the list.
    permission.topics = std::move(request.topicStringList);
    d_responseManager.processPermissionRequest(std::move(permission), packet.header.serviceCode(), packet.requester());
}

// From the best of the three options that may tell who asks.
PermissionRequest InboundMessages::resolveRequesterIdentity(const apimsg::MessageProlog& header) const {
    using apimsgu::MessageOptionUtil;
    // The fullest source goes first. A record that isn't valid is passed over, and the next option
    // gets its turn. A user number of 0 leaves uuid unset, which the caller logs as NULL.
    if (const auto record = MessageOptionUtil::getAuthUserInfo(header); record && record->isValid()) {
        ZRK_LOG_TO(d_category, TRACE) << "Received ResolveRequest with PROTOCOL_OPTION_AUTH_USER_INFO.";
        const apimsg::IdentityFields& user = record->fields;
        return {.topics = {},
                .uuid = ifPositive(user.userNumber),
                .applicationId = ifPositive(user.applicationNumber),
                .seatType = user.seatType,
                .userName = user.userName,
                .appName = user.applicationName,
                .serviceName = user.serviceName,
                .deviceAddress = user.deviceAddress};
    }

    constexpr int desktop = apimsg::ProductSpecific::desktopIdentity;
    apimsg::IdentificationOption sender;
    bool isApiIdent = false;
    // The order matters: sender is looked at only once it has been read successfully. From a
    // desktop identification only the uuid is known.
    if (MessageOptionUtil::getIdentification(&sender, header, &isApiIdent) == 0 && !isApiIdent &&
        sender.productSpecific.selectionId() == desktop) {
        ZRK_LOG_TO(d_category, TRACE)
            << "Received ResolveRequest with PROTOCOL_OPTION_IDENTIFICATION and the product type is Desktop";
        return {.topics = {}, .uuid = sender.productSpecific.get<desktop>().uuid};
    }

    using ApiIdent = apimsg::MessageOptionApiIdentWireFormat;
    // If the option occurs more than once, the last one counts. Both a missing option and one that
    // can't be loaded end in the warning below.
    const auto option = header.findLastOption(apimsg::OptionType::TAIL_OPTION_API_IDENT);
    if (const auto ident = option == header.optionsEnd() ? std::nullopt : ApiIdent::load(option->data())) {
        ZRK_LOG_TO(d_category, TRACE) << "Received ResolveRequest with TAIL_OPTION_API_IDENT.";
        return {.topics = {},
                .uuid = ident->get(ApiIdent::e_UUID),
                .applicationId = ident->get(ApiIdent::e_APPLICATION_ID)};
    }
    ZRK_LOG_TO(d_category, WARN) << "Cant extract uuid, applicationId and seatType from ResolveRequest";
    // All fields are unset, but the caller still adds the topics and passes the request on, so the
    // response manager must cope with an unknown requester.
    return {};
}

}  // namespace Tarnwell
