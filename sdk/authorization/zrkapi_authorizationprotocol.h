// The packets by which an identity is authorized on one connection. There are two protocols. In V2 one answer holds
// everything. In VC the answer only opens the identity; its entitlements then come from the permission service, and the
// request stays open for what the back end may say later.
#pragma once

#include "apimsg_authorization.h"
#include "qutl_log.h"
#include "zrkapi_requestimpl.h"
#include "zrkapi_requestprovider.h"

namespace Tarnwell {

// What an application's request says. It holds nothing of the application's, so it may outlive that request.
struct AuthorizationSource {
    bool isV2() const { return operation.serviceId == 99; }

    Ref<ServiceImpl> service;
    const ServiceImplOperation& operation;
    qenbb::Blob payload;
    std::optional<std::string> token;  // then only copies of this are sent
    zrkapi_CorrelationId id;           // for logs: it has no manager
};

// Why an identity isn't authorized, or isn't any more.
struct AuthorizationFailure {
    enum Kind {
        LOCAL,             // found by the library
        REFUSED,           // by the back end, whose answer is for the application
        PERMISSION_ERROR,  // by the permission service
        NO_TOKENS,
        REVOKED  // by an update, which has an event of its own
    };

    Kind kind = LOCAL;
    int code = -1;
    std::string message{};
    std::string source = "AuthorizationManager";
    std::string category = "NO_AUTH";
    std::string subcategory = "N/A";
    qenbb::Blob answer{};
};

struct AuthorizationAnswer {
    enum Kind {
        GRANTED,
        OPENED,  // by VC
        FAILED,
        MISSING,     // the back end may answer another time
        LOST,        // the same, but as a rule the end of the connection follows
        IRRELEVANT,  // and more may come
        UNKNOWN      // and nothing more comes
    };

    Kind kind = MISSING;
    const apimsg::MessageProlog* header = nullptr;       // where it may say who the identity is
    qenbb::Blob payload{};                               // for the application
    std::optional<std::pair<int, std::string>> token{};  // with its type
    UserHandleImpl::Entitlements entitlements{};
    AuthorizationFailure failure{};
};

struct AuthorizationUpdate {
    uint32_t identityNumber = 0;
    apimsg::AuthorizationUpdate content;
    std::optional<qenbb::Blob> event;  // for the application
};

// It has no state: any thread may use it.
class AuthorizationProtocol {
public:
    AuthorizationProtocol(qenbb::BlobBufferFactory* factory, const qutl::CategoryHolder& category)
        : d_factory(factory), d_category(category) {}

    // Only the elements that back ends know reach the payload.
    AuthorizationSource describe(const RequestImpl& request, const zrkapi_CorrelationId& id) const;
    qenbb::Blob encodeWithToken(const AuthorizationSource& source, const std::string& token) const;

    static apimsg::MessageProlog makeHeader(const AuthorizationSource& source, const UserHandleImpl& identity,
                                            const qenbb::Blob& payload);
    // None, and a log record, where they can't be encoded.
    std::optional<RequestPart> makePermissionRequest(const UserHandleImpl& identity,
                                                     const ConnectionContext& connection) const;
    std::optional<RequestPart> makeNodeStatus(const UserHandleImpl& identity, int serviceCode) const;

    struct Response {
        RequestResult::Type result;
        const apimsg::MessageProlog& header;
        const qenbb::Blob& payload;
        ConnectionContext connection;
    };
    AuthorizationAnswer readV2(const Response& response) const;
    AuthorizationAnswer readVc(const Response& response) const;
    AuthorizationAnswer readPermissions(const Response& response) const;

    enum UpdateStatus { READ, UNREADABLE, EMPTY };
    UpdateStatus readUpdate(AuthorizationUpdate* update, const apimsg::MessageProlog& header,
                            const qenbb::Blob& payload) const;

private:
    std::optional<AuthorizationAnswer> readAbsence(RequestResult::Type result) const;

    qenbb::BlobBufferFactory* const d_factory;
    const qutl::CategoryHolder& d_category;
};

}  // namespace Tarnwell
