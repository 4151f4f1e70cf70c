// What the public header calls an identity: the user or application that the network has authorized, and what it may
// use. Any thread may ask while the network's answers change it, and under any lock: it calls nobody.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "apimsg_identityrecord.h"
#include "apimsg_messageoptionapiidentwireformat.h"
#include "apimsg_messageprolog.h"
#include "qormt_readerwriterlock.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_handles.h"

namespace Tarnwell {

class UserHandleImpl : public zrkapi_Identity {
public:
    // What it may consume. What it may publish is the network's to check, but for contributions by request.
    struct Entitlements {
        std::vector<int> serviceCodes{};
        std::vector<int> catalogIds{};
        std::vector<int> entitlementIds{};
        std::vector<int> publishedServiceCodes{};
    };

    // How the network knows it: a number that no other identity of the process has, and a random one, as they travel.
    using Id = std::array<char, 8>;
    const Id& id() const { return d_id; }
    uint32_t number() const { return qors::loadBigEndian<uint32_t>(d_id.data()); }

    // ---- What the network has said

    // With the header of a success. One that doesn't say who the identity is changes nothing.
    void setAuthorization(const ConnectionContext& connection, const apimsg::MessageProlog& header);
    void setEncryptedAuthInfo(int type, std::string_view token);
    void suppressEncryptedAuthInfo(bool isSuppressed);
    void setEntitlements(const Entitlements& entitlements);
    void addEntitlements(const Entitlements& entitlements);

    // Several sessions may authorize it, each on its own connections. Who withdraws it removes his first: with the last
    // go entitlements and token.
    void removeConnection(const ConnectionContext& connection);  // it stays authorized, even without any
    void withdrawAuthorization();                                // unless others still have it on a connection

    // ---- Questions

    bool isAuthorized() const;
    bool isAuthorizedOn(const ConnectionContext& connection) const;
    bool mayBeUsedOn(const ConnectionContext& connection) const;   // not where it is authorized on others only
    std::vector<ConnectionContext> authorizedConnections() const;  // ascending
    int authorizationServiceCode() const;                          // of who has authorized it last; -1 at first
    int seatType() const;
    apimsg::IdentityFields fields() const;
    bool hasServiceCode(int serviceCode) const;  // it is authorized, and may consume or publish that very code

    // Services that stand in a catalog are granted by their catalog id to identities that have any; all others are free
    // for every authorized identity, unless a bit of the service id says that the id itself must be granted.
    bool isAuthorizedForService(int serviceId, std::optional<int> catalogId) const;

    // Whether the identity is authorized for the service and has all these entitlements. Only if it is authorized,
    // those that it hasn't go into `failed` while there is room, and numFailed, if not null, becomes their number.
    bool checkEntitlements(int serviceId, std::optional<int> catalogId, std::span<const int> ids, std::span<int> failed,
                           int* numFailed) const;

    // ---- Headers

    // Writes who it is on that connection into a request's header, in place of what that says so far. False: it isn't
    // authorized there, and the header names nobody.
    bool replaceAuthorization(apimsg::MessageProlog* header, const ConnectionContext& connection) const;

    // For senders that name the identity by credentials of its own.
    struct Credentials {
        std::optional<std::string> apiKey{};
        std::optional<apimsg::MessageOptionApiIdentWireFormat> apiIdent{};
        bool wantsDatabaseFlags = false;
    };
    void setCredentials(Credentials credentials);
    void appendKeyOption(apimsg::MessageProlog* header) const;
    void appendAppCredentials(apimsg::MessageProlog* header) const;
    void appendIdentOptions(apimsg::MessageProlog* header) const;

private:
    static Id generateId();

    bool grants(int serviceId, std::optional<int> catalogId) const REQUIRES_SHARED(d_lock);
    void replace(const Entitlements& entitlements) REQUIRES(d_lock);
    void insert(const Entitlements& entitlements) REQUIRES(d_lock);

    const Id d_id = generateId();

    mutable qormt::ReaderWriterMutex d_lock;
    bool d_isAuthorized GUARDED_BY(d_lock) = false;
    int d_authorizationServiceCode GUARDED_BY(d_lock) = -1;
    apimsg::IdentityFields d_fields GUARDED_BY(d_lock);
    std::map<ConnectionContext, std::string> d_userInfos GUARDED_BY(d_lock);  // as each connection has given it
    std::string d_encryptedAuthInfo GUARDED_BY(d_lock);
    bool d_suppressesEncryptedAuthInfo GUARDED_BY(d_lock) = false;
    std::unordered_set<int> d_serviceCodes GUARDED_BY(d_lock);
    std::unordered_set<int> d_publishedServiceCodes GUARDED_BY(d_lock);
    std::unordered_set<int> d_catalogIds GUARDED_BY(d_lock);
    std::unordered_set<int> d_entitlementIds GUARDED_BY(d_lock);
    Credentials d_credentials GUARDED_BY(d_lock);
};

}  // namespace Tarnwell
