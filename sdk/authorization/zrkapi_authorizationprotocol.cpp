#include "zrkapi_authorizationprotocol.h"

#include "apimsg_messageoption.h"
#include "apimsg_partlist.h"
#include "apimsg_payloadutil.h"
#include "apimsg_serviceregistration.h"
#include "apimsg_vocabulary.h"
#include "apips_permsvc.h"
#include "qenat_print.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_useragentinfo.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using apimsg::PartList;
using qenbb::Blob;
using Answer = AuthorizationAnswer;

namespace {

enum PartLabel { CONTROL = 1, PRIVILEGES, USER_RESPONSE };

const Name s_token("token");

// An element of the application's request, and what it is sent as. A later one takes the place of an earlier one.
constexpr struct {
    const char *name, *sentAs;
    int datatype;
} SENT_ELEMENTS[] = {
    {"uuid", "uuid", ZRKAPI_DATATYPE_INT32},
    {"ipAddress", "ipAddress", ZRKAPI_DATATYPE_STRING},
    {"requireAsidEquivalence", "requireAsidEquivalence", ZRKAPI_DATATYPE_BOOL},
    {"token", "token", ZRKAPI_DATATYPE_STRING},
    {"qarbId", "authId", ZRKAPI_DATATYPE_STRING},
    {"authId", "authId", ZRKAPI_DATATYPE_STRING},
    {"appName", "appName", ZRKAPI_DATATYPE_STRING},
};

std::optional<Value> findValue(const FieldImpl& parent, Name name, int datatype) {
    const FieldImpl* const element = parent.findElement(name);
    if (!element || element->numValues() == 0) return std::nullopt;
    if (datatype == ZRKAPI_DATATYPE_STRING) {
        const char* text = nullptr;
        return element->getValueAsString(&text, 0) == 0 ? std::optional<Value>(std::string(text)) : std::nullopt;
    }
    Value value;
    return element->getValue(&value, datatype, 0) == 0 ? std::optional(value) : std::nullopt;
}

// Prints a request without its token.
struct Masked {
    friend std::ostream& operator<<(std::ostream& stream, const Masked& masked) {
        stream << masked.request.name().string() << " = {\n";
        IElement* element = nullptr;
        for (size_t i = 0; i < masked.request.numElements() && masked.request.getElementAt(&element, i) == 0; ++i) {
            if (element == masked.request.findElement(s_token)) {
                stream << "    token = \"***\"\n";
            } else {
                element->print(stream, 1, 4);
            }
        }
        return stream << "}\n";
    }

    const FieldImpl& request;
};

// One that can't be encoded goes as far as it got, and the back end refuses it.
Blob encode(const RequestImpl& request, qenbb::BlobBufferFactory* factory) {
    ZRK_LOG_CATEGORY("zrkapi.session.authorizationmanager");
    Blob payload(factory);
    if (SessionUtil::berEncode(&payload, request.root()) != 0) {
        ZRK_LOG(ERROR) << "Error encoding request for service '" << request.service()->name.string() << "' operation '"
                       << request.operation().name << "'.";
    }
    return payload;
}

// Of a packet that has the identity as its sender, so that later packets can be addressed to it.
MessageProlog makeAddressedHeader(int messageType, int serviceCode, const UserHandleImpl& identity,
                                  const Blob& payload) {
    MessageProlog header(messageType, serviceCode);
    header.setEncoding(apimsg::Encoding::e_BER);
    header.setFlags(MessageProlog::e_BUILD_ADDR_STACK);
    header.setPayloadNumBytes(payload.length());
    apimsg::AddressStack source;
    (void)source.push({0, {identity.id().data(), identity.id().size()}});
    (void)header.addOption(OptionType::PROTOCOL_OPTION_SRC_ADDR, source.bytes());
    return header;
}

Answer localFailure(std::string message) {
    return {.kind = Answer::FAILED, .failure = {.message = std::move(message)}};
}

Answer refusal(int code, const Blob& answer) {
    return {.kind = Answer::FAILED, .failure = {.kind = AuthorizationFailure::REFUSED, .code = code, .answer = answer}};
}

UserHandleImpl::Entitlements readEntitlements(const apips_permsvc::PermissionResponse& response,
                                              const qutl::CategoryHolder& category) {
    if (response.permissions.empty()) {
        ZRK_LOG_TO(category, WARN) << "Empty permission response";
        return {};
    }
    const apips_permsvc::UserPermissions& permissions = response.permissions.front();
    if (permissions.serviceInfos.empty()) {
        ZRK_LOG_TO(category, DEBUG) << "No catalog IDs in permission response. Original protocol assumed.";
        return {permissions.consumeServices, {}, permissions.consumeEids, permissions.publishServices};
    }
    ZRK_LOG_TO(category, DEBUG) << "Catalog IDs present in permission response.";
    UserHandleImpl::Entitlements entitlements{.entitlementIds = permissions.consumeEids};
    for (const apips_permsvc::ServiceInformation& service : permissions.serviceInfos) {
        const auto log = [&](const char* right) {
            ZRK_LOG_TO(category, TRACE) << "Appending catalog ID: " << service.catalogId
                                        << " with service code: " << service.serviceCode << " and " << right
                                        << " = true";
        };
        if (service.canConsume) {
            log("canConsume");
            entitlements.catalogIds.push_back(service.catalogId);
            entitlements.serviceCodes.push_back(service.serviceCode);
        }
        if (service.canPublish) {
            log("canPublish");
            entitlements.publishedServiceCodes.push_back(service.serviceCode);
        }
    }
    return entitlements;
}

}  // namespace

// ---- What is sent

AuthorizationSource AuthorizationProtocol::describe(const RequestImpl& request, const zrkapi_CorrelationId& id) const {
    RequestImpl sent(request.service(), request.operation());
    for (const auto& [name, sentAs, datatype] : SENT_ELEMENTS) {
        if (const auto value = findValue(request.elements(), Name(name), datatype)) {
            (void)sent.elements().setElement(Name(sentAs), *value, true);
        }
    }
    AuthorizationSource source{request.service(), request.operation(), encode(sent, d_factory), std::nullopt, id};
    if (id.valueType == ZRKAPI_CORRELATION_POINTER) source.id.value.pointerValue.manager = nullptr;
    if (const auto token = findValue(request.elements(), s_token, ZRKAPI_DATATYPE_STRING)) {
        source.token = std::get<std::string>(*token);
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Created request " << Masked{request.elements()})
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    return source;
}

Blob AuthorizationProtocol::encodeWithToken(const AuthorizationSource& source, const std::string& token) const {
    const RequestImpl request(source.service, source.operation);
    (void)request.elements().setElement(s_token, token);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Created back-end auth request " << Masked{request.elements()})
                                         .addAttribute(LabelUtil::correlationIdLabel(source.id));
    return encode(request, d_factory);
}

MessageProlog AuthorizationProtocol::makeHeader(const AuthorizationSource& source, const UserHandleImpl& identity,
                                                const Blob& payload) {
    const ServiceImplOperation& operation = source.operation;
    MessageProlog header =
        makeAddressedHeader(MessageType::AUTHORIZATION_REQUEST, operation.serviceId, identity, payload);
    if (operation.timeout != 0)
        (void)header.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, uint32_t(operation.timeout));
    (void)header.addOption(OptionType::PROTOCOL_OPTION_USER_AGENT_INFO, UserAgentInfo::userAgentString());
    return header;
}

std::optional<RequestPart> AuthorizationProtocol::makePermissionRequest(const UserHandleImpl& identity,
                                                                        const ConnectionContext& connection) const {
    const apimsg::IdentityFields fields = identity.fields();
    apips_permsvc::Request request;
    apips_permsvc::PermissionRequest& names = request.make<apips_permsvc::Request::permissionRequest>();
    names.userName = fields.userName;
    names.appName = fields.applicationName;

    RequestPart packet{MessageProlog(MessageType::REQUEST, apimsg::ServiceCode::PERMISSIONS), Blob(d_factory)};
    packet.header.setEncoding(apimsg::Encoding::e_BER);
    if (apimsg::PayloadUtil::encodeMessage(&packet.payload, &packet.header, request) != 0) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to encode permission request.";
        return std::nullopt;
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " <-- V3 Permission Request: " << qenat::printed(request))
                                         .addAttribute(LabelUtil::connectionContextLabel(connection));
    return packet;
}

std::optional<RequestPart> AuthorizationProtocol::makeNodeStatus(const UserHandleImpl& identity,
                                                                 int serviceCode) const {
    Blob payload(d_factory);
    if (SessionUtil::berEncode(&payload, apimsg::NodeStatus{false}) != 0) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to encode node status for authorization cancel";
        return std::nullopt;
    }
    return RequestPart{makeAddressedHeader(MessageType::NODE_STATUS, serviceCode, identity, payload), payload};
}

// ---- What comes

std::optional<Answer> AuthorizationProtocol::readAbsence(RequestResult::Type result) const {
    if (result == RequestResult::FINAL_RESPONSE || result == RequestResult::PARTIAL_RESPONSE) return std::nullopt;
    if (result == RequestResult::SEND_FAILURE) ZRK_LOG_TO(d_category, WARN) << "Failed to send request";
    return Answer{result == RequestResult::IO_ERROR ? Answer::LOST : Answer::MISSING};
}

Answer AuthorizationProtocol::readV2(const Response& response) const {
    if (auto absence = readAbsence(response.result)) return std::move(*absence);
    if (response.header.messageType() != MessageType::AUTHORIZATION_RESPONSE) {
        constexpr const char* text = "Wrong message type for V2 authorization response";
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << " --> " << text)
                                             .addAttribute(LabelUtil::connectionContextLabel(response.connection))
                                             .addAttribute(LabelUtil::prologMessageTypeLabel(
                                                 MessageType::toString(response.header.messageType())));
        return localFailure(text);
    }
    const PartList parts(response.payload);
    if (parts.size() == 0) return localFailure("Invalid authorization response.");

    apimsg::AuthorizationResponseControl control;
    apimsg::AuthorizationResponsePrivileges privileges;
    std::optional<Blob> userResponse;
    for (const Blob& part : parts) {
        const uint32_t label = PartList::partType(part);
        const Blob data = PartList::partData(part);
        if (label == CONTROL && SessionUtil::berDecode(&control, data) != 0) {
            ZRK_LOG_TO(d_category, ERROR) << "Failed to decode auth token data.";
            return localFailure("Failed to parse token data");
        }
        if (label == PRIVILEGES && SessionUtil::berDecode(&privileges, data) != 0) {
            ZRK_LOG_TO(d_category, ERROR) << "Failed to decode privilege data.";
            return localFailure("Failed to parse privilege data.");
        }
        if (label == USER_RESPONSE) userResponse = data;
    }
    if (!userResponse) return localFailure("Failed to parse user response");
    if (control.status != 0) return refusal(control.status, *userResponse);

    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " --> response privileges: " << qenat::printed(privileges))
                                         .addAttribute(LabelUtil::connectionContextLabel(response.connection));
    Answer answer{Answer::GRANTED, &response.header, *userResponse};
    if (control.token)
        answer.token.emplace(control.tokenType, std::string(control.token->begin(), control.token->end()));
    answer.entitlements = {std::move(privileges.consumesvcs), {}, std::move(privileges.eids)};
    return answer;
}

Answer AuthorizationProtocol::readVc(const Response& response) const {
    if (auto absence = readAbsence(response.result)) return std::move(*absence);
    const int messageType = response.header.messageType();
    if (messageType == MessageType::DOWNSTREAM_SESSION_MSG) return {Answer::OPENED, &response.header, response.payload};
    if (messageType == MessageType::AUTHORIZATION_RESPONSE) return refusal(-1, response.payload);

    constexpr const char* text = "Message of unknown type received";
    ZRK_LOG_TO(d_category, INFO)
        << (LogMessage() << text).addAttribute(LabelUtil::prologMessageTypeLabel(MessageType::toString(messageType)));
    return {.kind = response.result == RequestResult::PARTIAL_RESPONSE ? Answer::IRRELEVANT : Answer::UNKNOWN,
            .failure = {.message = text}};
}

Answer AuthorizationProtocol::readPermissions(const Response& response) const {
    using Content = apips_permsvc::Response;
    if (auto absence = readAbsence(response.result)) return std::move(*absence);
    Content content;
    qenbb::InBlobStreamBuf stream(&response.payload);
    if (const int rc = apimsg::PayloadUtil::decodePayload(&content, response.header.encoding(), &stream)) {
        ZRK_LOG_TO(d_category, ERROR)
            << (LogMessage() << "Failed to decode permission response!").addAttribute(LabelUtil::resultCodeLabel(rc));
        return localFailure("Failed to decode permission response! rc = " + std::to_string(rc));
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " --> V3 Permission Response: " << qenat::printed(content))
                                         .addAttribute(LabelUtil::connectionContextLabel(response.connection));
    if (content.selectionId() == Content::permissionResponse) {
        return {.kind = Answer::GRANTED,
                .entitlements = readEntitlements(content.get<Content::permissionResponse>(), d_category)};
    }
    if (content.selectionId() == Content::errorInfo) {
        const apips_permsvc::ErrorInfo& error = content.get<Content::errorInfo>();
        ZRK_LOG_TO(d_category, WARN) << qenat::printed(error);
        return {.kind = Answer::FAILED,
                .failure = {AuthorizationFailure::PERMISSION_ERROR, error.code, error.message, error.source,
                            error.category, error.subcategory}};
    }
    const std::string text = "Wrong permission response! selection = " + std::to_string(content.selectionId());
    ZRK_LOG_TO(d_category, ERROR) << text;
    return localFailure(text);
}

AuthorizationProtocol::UpdateStatus AuthorizationProtocol::readUpdate(AuthorizationUpdate* update,
                                                                      const MessageProlog& header,
                                                                      const Blob& payload) const {
    bool isAddressed = false;
    for (const MessageProlog::Option& option : header.options()) {
        if (option.type() != OptionType::PROTOCOL_OPTION_DEST_ADDR) continue;
        apimsg::AddressStack addresses(option.data());
        apimsg::AddressStack::Item address;
        if (addresses.pop(&address) == 0 && address.role == 0 && address.data.size() == sizeof(UserHandleImpl::Id)) {
            update->identityNumber = qors::loadBigEndian<uint32_t>(address.data.data());
            isAddressed = true;
        } else {
            ZRK_LOG_TO(d_category, ERROR) << "Invalid destination address";
        }
    }
    if (!isAddressed) {
        ZRK_LOG_TO(d_category, ERROR) << "PROTOCOL_OPTION_DEST_ADDR not found: ";
        return UNREADABLE;
    }
    const PartList parts(payload);
    if (parts.size() == 0) return EMPTY;
    if (SessionUtil::berDecode(&update->content, PartList::partData(parts.begin()[0])) != 0) {
        ZRK_LOG_TO(d_category, ERROR) << "Failed to decode entitlement update message.";
        return UNREADABLE;
    }
    if (parts.size() > 1) update->event = PartList::partData(parts.begin()[1]);
    return READ;
}

}  // namespace Tarnwell
