// Who is who: the service "//zrk/apiauth" of apiauth.xml with both its protocols, the permission service and the token
// service. The users are
//
//     ann    1001   entitlements 100, 101   whoever is logged on gets her token
//     bob    1002   entitlement 100
//     desk   an application, 7: entitlements 100 to 102
//
// All may contribute to "//zrk/contrib".
//
// To make one of these services keep silent, time out or answer with a wrong type or with junk, on any or on one
// connection, step in front of it with Server::serve() and one of the filters here.
#pragma once

#include <list>

#include "apimsg_identityrecord.h"
#include "network_server.h"

namespace Tarnwell::network {

class Authorization : public Subject {
public:
    static constexpr const char* NAME = "//zrk/apiauth";
    static constexpr const char* V2 = "AuthorizationRequest";  // the operations
    static constexpr const char* VC = "SessionAuthorizationRequest";
    static constexpr int V2_CODE = 99, VC_CODE = 8200;
    static constexpr std::string_view SECRET = "s3cr3t";  // every token and key begins with it

    static Filter requests(int connection = Filter::ANY) {
        return {MessageType::AUTHORIZATION_REQUEST, Filter::ANY, connection};
    }
    static Filter permissionRequests(int connection = Filter::ANY) {
        return {MessageType::REQUEST, apimsg::ServiceCode::PERMISSIONS, connection};
    }
    static Filter tokenRequests(int connection = Filter::ANY) {
        return {MessageType::REQUEST, apimsg::ServiceCode::TOKENS, connection};
    }

    static void refuse(const Packet& request);  // a handler for requests()

    explicit Authorization(Server* server);

    void answerIn(int encoding);  // of the permission service and the token service

    // These tell the clients that have the user authorized here. After a revocation he can be authorized again.
    void entitle(const std::string& user, std::vector<int> entitlementIds);
    void revoke(const std::string& user, int connection = Filter::ANY);

    // The user in whose name a packet has come; "" for none, or where he isn't authorized on its connection.
    std::string userOf(const Packet& packet) const;

    // Until so many identities are authorized, counted once for each connection; throws after half a minute.
    void awaitGrants(size_t count) const;

    void onSessionEnd(const Peer& peer) override;

private:
    struct User {
        std::string name;
        int number;
        bool isApplication;
        std::vector<int> entitlementIds;
    };
    struct Grant {
        Packet request;
        const User* user;
        std::string userInfo;  // the option by which the client names him on this connection
    };

    std::string readUser(std::istream& arguments, std::ostream& output);  // says so when there is no such user
    User* findUser(std::string_view name);
    User* findUserOfToken(std::string_view token);
    std::string makeToken(const User& user);

    void authorize(const Packet& packet);
    void tellPermissions(const Packet& packet) const;
    void serveTokens(const Packet& packet);
    const Grant* findGrant(const Packet& packet) const;

    Server& d_server;
    std::vector<User> d_users;
    std::list<Grant> d_grants;
    int d_encoding = Encoding::e_BER;
    int d_lastNumber = 0;
};

}  // namespace Tarnwell::network
