#include "network_authorization.h"

#include <istream>
#include <iterator>

#include "apimsg_authorization.h"
#include "apimsg_partlist.h"
#include "apips_permsvc.h"
#include "apitkns_messages.h"
#include "network_contributions.h"
#include "network_metadata.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::network {
namespace {

enum EventId { REVOKED = 1, ENTITLEMENT_CHANGED };
constexpr int NOT_KNOWN = 101;
const std::vector<int> SERVICE_CODES = {Contributions::QUOTE_CODE, Contributions::HINT_CODE};  // of every user

// The types of apiauth.xml.

struct AuthorizationRequest {
    std::optional<int> uuid;
    std::optional<std::string> ipAddress;
    std::optional<std::string> token;

    ATTRIBUTES(AuthorizationRequest) = {ATTRIBUTE(uuid), ATTRIBUTE(ipAddress), ATTRIBUTE(token)};
};

struct Success {
    NO_ATTRIBUTES(Success);
};

struct Reason {
    int code;
    std::string source, category, subcategory, message;

    ATTRIBUTES(Reason) = {ATTRIBUTE(code), ATTRIBUTE(source), ATTRIBUTE(category), ATTRIBUTE(subcategory),
                          ATTRIBUTE(message)};
};

struct Refusal {
    Reason reason;

    ATTRIBUTES(Refusal) = {ATTRIBUTE(reason)};
};

struct EntitlementChange {
    std::vector<int> eids;

    ATTRIBUTES(EntitlementChange) = {ATTRIBUTE(eids)};
};

struct AuthorizationResponse : qenat::Choice<Success, Refusal> {
    enum { success, failure };

    SELECTIONS(AuthorizationResponse) = {SELECTION(success), SELECTION(failure)};
};

Refusal refusal(const std::string& message) { return {{NOT_KNOWN, "apiauth", "NO_AUTH", "N/A", message}}; }

Payload partsOf(std::initializer_list<Payload> parts) {  // labelled 1, 2, 3
    static auto& factory = *new qenbb::PooledBlobBufferFactory(1024);
    apimsg::PartListBuilder builder(&factory);
    for (const Payload& part : parts) builder.addPart(part.bytes, builder.numParts() + 1, 0);
    return {builder.blob(), Encoding::e_MULTIPART};
}

void sendUpdate(const Packet& request, const apimsg::AuthorizationUpdate& update, const Payload& event) {
    MessageProlog header(MessageType::AUTHORIZATION_UPDATE, request.serviceCode());
    (void)header.addOption(OptionType::PROTOCOL_OPTION_DEST_ADDR,
                           request.option(OptionType::PROTOCOL_OPTION_SRC_ADDR).value_or(""));
    request.peer.send(header, partsOf({update, event}));
}

}  // namespace

Authorization::Authorization(Server* server)
    : d_server(*server),
      d_users{{"ann", 1001, false, {100, 101}}, {"bob", 1002, false, {100}}, {"desk", 7, true, {100, 101, 102}}} {
    server->subject<Metadata>().define(definitionOf("apiauth"));
    server->serve(requests(), [this](const Packet& packet) { authorize(packet); });
    server->serve(permissionRequests(), [this](const Packet& packet) { tellPermissions(packet); });
    server->serve(tokenRequests(), [this](const Packet& packet) { serveTokens(packet); });

    // An identity of V2 says when it goes; one of VC cancels its request, which has stayed open.
    server->serve({MessageType::NODE_STATUS}, [this](const Packet& packet) {
        constexpr int address = OptionType::PROTOCOL_OPTION_SRC_ADDR;
        d_grants.remove_if([&](const Grant& grant) {
            return grant.request.peer == packet.peer && grant.request.option(address) == packet.option(address);
        });
    });
    server->serve({MessageType::CANCEL}, [this](const Packet& packet) {
        d_grants.remove_if([&](const Grant& grant) {
            return grant.request.peer == packet.peer && grant.request.header.contextId() == packet.header.contextId();
        });
        d_server.passOn(packet);
    });

    server->addCommand("entitle USER [ID...]", "gives a user these entitlements, in place of his others",
                       [this](std::istream& arguments, std::ostream& output) {
                           const std::string user = readUser(arguments, output);
                           entitle(user, {std::istream_iterator<int>(arguments), {}});
                       });
    server->addCommand("revoke USER", "ends a user's authorizations",
                       [this](std::istream& arguments, std::ostream& output) { revoke(readUser(arguments, output)); });
}

// ---- Users and their tokens, which every server of the network knows by their text

std::string Authorization::readUser(std::istream& arguments, std::ostream& output) {
    std::string name;
    arguments >> name;
    if (findUser(name)) return name;
    output << "There is no such user, only";
    for (const User& user : d_users) output << ' ' << user.name;
    output << '\n';
    return name;
}

Authorization::User* Authorization::findUser(std::string_view name) {
    const auto found = std::ranges::find(d_users, name, &User::name);
    return found == d_users.end() ? nullptr : &*found;
}

Authorization::User* Authorization::findUserOfToken(std::string_view token) {
    return token.starts_with(SECRET) ? findUser(token.substr(token.rfind(':') + 1)) : nullptr;
}

std::string Authorization::makeToken(const User& user) {
    return std::string(SECRET) + std::to_string(++d_lastNumber) + ':' + user.name;
}

void Authorization::serveTokens(const Packet& packet) {
    using namespace apitkns;
    const std::optional<Request> request = packet.payload.decode<Request>();
    const ErrorInfo unknown{NOT_KNOWN, "tokens", "NO_AUTH", "No such user", ""};
    Response response;
    if (request && request->selectionId() == Request::generateTokenRequest) {
        const auto& [address, userInfo, appInfo, addresses, userAddress] =
            request->get<Request::generateTokenRequest>();
        const User* user = nullptr;
        if (userInfo) {
            const bool isNamed = userInfo->selectionId() == UserInfo::userSpecified;
            user = findUser(isNamed ? userInfo->get<UserInfo::userSpecified>().userName : "ann");
        } else if (appInfo && appInfo->selectionId() == AppInfo::appNameAndKey) {
            user = findUser(appInfo->get<AppInfo::appNameAndKey>().appName);
        }
        GenerateTokenResponse& answer = response.make<Response::generateTokenResponse>();
        answer.make<GenerateTokenResponse::errorInfo>(unknown);
        if (user) answer.make<GenerateTokenResponse::token>(makeToken(*user));
    } else if (request && request->selectionId() == Request::cloneTokenRequest) {
        const auto& [original, numCopies] = request->get<Request::cloneTokenRequest>();
        CloneTokenResponse& answer = response.make<Response::cloneTokenResponse>();
        answer.make<CloneTokenResponse::errorInfo>(unknown);
        if (const User* const user = findUserOfToken(original)) {
            std::generate_n(std::back_inserter(answer.make<CloneTokenResponse::token>()), numCopies,
                            [&] { return makeToken(*user); });
        }
    } else {
        return packet.fail();
    }
    packet.answer(MessageType::RESPONSE, {response, d_encoding});
}

// ---- Authorization

void Authorization::refuse(const Packet& request) {
    AuthorizationResponse response;
    response.make<AuthorizationResponse::failure>(refusal("No such user"));
    const apimsg::AuthorizationResponseControl control{NOT_KNOWN, 0, {}, {}, {}};
    request.answer(MessageType::AUTHORIZATION_RESPONSE,
                   request.serviceCode() == V2_CODE
                       ? partsOf({control, apimsg::AuthorizationResponsePrivileges(), response})
                       : response);
}

void Authorization::authorize(const Packet& packet) {
    const AuthorizationRequest request = packet.payload.decode<AuthorizationRequest>().value_or(AuthorizationRequest());
    const User* user = request.token ? findUserOfToken(*request.token) : nullptr;
    for (const User& known : d_users) {
        if (!request.token && request.ipAddress && !known.isApplication && known.number == request.uuid) user = &known;
    }
    if (!user) return refuse(packet);

    apimsg::IdentityRecord record{.sessionId = std::to_string(d_server.port()) + '-' + std::to_string(++d_lastNumber)};
    record.fields.seatType = user->isApplication ? 0 : 1;
    (user->isApplication ? record.fields.applicationNumber : record.fields.userNumber) = user->number;
    (user->isApplication ? record.fields.applicationName : record.fields.userName) = user->name;

    const bool isV2 = packet.serviceCode() == V2_CODE;
    MessageProlog header =
        packet.answerHeader(isV2 ? MessageType::AUTHORIZATION_RESPONSE : MessageType::DOWNSTREAM_SESSION_MSG);
    (void)header.addOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO, *record.store());
    d_grants.push_back(
        {packet, user, std::string(header.findOption(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO)->data())});

    AuthorizationResponse response;
    response.make<AuthorizationResponse::success>();
    if (!isV2) return packet.peer.send(header, response);
    const std::string key = makeToken(*user);
    apimsg::AuthorizationResponsePrivileges privileges;
    privileges.eids = user->entitlementIds;
    privileges.consumesvcs = SERVICE_CODES;
    const apimsg::AuthorizationResponseControl control{0, 1, std::vector(key.begin(), key.end()), {}, {}};
    packet.peer.send(header, partsOf({control, privileges, response}));
}

const Authorization::Grant* Authorization::findGrant(const Packet& packet) const {
    const std::optional<std::string> userInfo = packet.option(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO);
    for (const Grant& grant : d_grants) {
        if (grant.request.peer == packet.peer && grant.userInfo == userInfo) return &grant;
    }
    return nullptr;
}

void Authorization::tellPermissions(const Packet& packet) const {
    using namespace apips_permsvc;
    Response response;
    if (const Grant* const grant = findGrant(packet)) {
        UserPermissions& permissions = response.make<Response::permissionResponse>().permissions.emplace_back();
        permissions.consumeEids = grant->user->entitlementIds;
        permissions.publishServices = SERVICE_CODES;
    } else {
        response.make<Response::errorInfo>({NOT_KNOWN, "Not authorized here", "NO_AUTH", "N/A", "permissions"});
    }
    packet.answer(MessageType::RESPONSE, {response, d_encoding});
}

void Authorization::onSessionEnd(const Peer& peer) {
    d_grants.remove_if([&](const Grant& grant) { return grant.request.peer == peer; });
}

// ---- For tests and people

void Authorization::answerIn(int encoding) {
    run([&] { d_encoding = encoding; });
}

void Authorization::entitle(const std::string& name, std::vector<int> entitlementIds) {
    run([&] {
        User* const user = findUser(name);
        if (!user) return;
        user->entitlementIds = entitlementIds;
        apimsg::AuthorizationUpdate update{ENTITLEMENT_CHANGED, {}};
        auto& change = update.data.make<apimsg::AuthorizationUpdateInfo::eidChanged>();
        change.removeall = true;
        change.neweids = entitlementIds;
        change.consumesvcs = SERVICE_CODES;
        for (const Grant& grant : d_grants) {
            if (grant.user == user) sendUpdate(grant.request, update, EntitlementChange{entitlementIds});
        }
    });
}

void Authorization::revoke(const std::string& name, int connection) {
    run([&] {
        apimsg::AuthorizationUpdate update{REVOKED, {}};
        update.data.make<apimsg::AuthorizationUpdateInfo::revoked>();
        d_grants.remove_if([&](const Grant& grant) {
            if (grant.user->name != name || !requests(connection).matches(grant.request)) return false;
            sendUpdate(grant.request, update, refusal("The user has logged on elsewhere"));
            return true;
        });
    });
}

std::string Authorization::userOf(const Packet& packet) const {
    return run([&] {
        const Grant* const grant = findGrant(packet);
        return grant ? grant->user->name : "";
    });
}

void Authorization::awaitGrants(size_t count) const {
    if (!waitUntil([&] { return d_grants.size() == count; }))
        throw std::runtime_error("Another number of identities is authorized");
}

}  // namespace Tarnwell::network
