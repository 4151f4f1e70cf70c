// Where the authorization of each identity stands, and what follows from each thing that happens. It has no lock, sends
// nothing and tells nobody: all that is asked of its Effects.
//
// An identity is authorized as a whole. One of its requests, the source, is sent on every connection; the others wait.
// Success is told when all connections that were up at the start, or have come without a token for them, have answered
// or gone, and from then on at once. The first failure on any connection withdraws the identity from all. A back-end
// request always awaits an answer, awaits its next sending, or is done; anything else is a failure, and is told.
#pragma once

#include <map>
#include <set>
#include <unordered_set>

#include "zrkapi_authorizationprotocol.h"
#include "zrkapi_openrequest.h"

namespace Tarnwell {

struct UserRequest : OpenRequest {
    UserRequest(const OwnedCorrelationId& id, Ref<EventQueueImpl> queue, Ref<UserHandleImpl> identity,
                AuthorizationSource source)
        : OpenRequest(id, std::move(queue)),
          identity(std::move(identity)),
          source(std::make_shared<AuthorizationSource>(std::move(source))) {}

    const Ref<UserHandleImpl> identity;
    const std::shared_ptr<const AuthorizationSource> source;
    std::atomic<bool> isCancelled{false};  // then it hears nothing more, not even what is on its way
};

class Authorizations {
public:
    using RequestPtr = std::shared_ptr<UserRequest>;
    using SourcePtr = std::shared_ptr<const AuthorizationSource>;

    static constexpr int MAX_RETRIES = 10;

    // One sending, or one wait for the next. Its number is never used again, so what comes late finds it outdated.
    struct Attempt {
        uint64_t number;
        uint32_t identityNumber;
        ConnectionContext connection;
        bool asksPermissions = false;
    };

    // What one connection is asked.
    struct BackEndRequest {
        SourcePtr source;
        qenbb::Blob payload;
        ConnectionContext connection = NO_CONNECTION;
        zrkapi_CorrelationId id = CorrelationIdUtil::generate();  // for logs and texts
    };

    struct Withdrawal {
        AuthorizationFailure failure;
        BackEndRequest failed;  // has no connection where tokens were lacking
        bool wasAuthorized;
        std::vector<RequestPtr> requests;  // that have ended
    };

    // In the order in which they must happen. None may call back.
    class Effects {
    public:
        // Each attempt is abandoned once, also one that has been answered.
        virtual void send(const Attempt& attempt, const Ref<UserHandleImpl>& identity,
                          const BackEndRequest& request) = 0;
        virtual void askPermissions(const Attempt& attempt, const Ref<UserHandleImpl>& identity) = 0;
        virtual void wait(const Attempt& attempt) = 0;
        virtual void cloneToken(const Attempt& attempt, const SourcePtr& source, size_t numCopies) = 0;
        virtual void abandon(uint64_t attemptNumber) = 0;

        virtual void sendNodeStatus(const Ref<UserHandleImpl>& identity, const ConnectionContext& connection,
                                    int serviceCode) = 0;
        virtual void endUsesOf(const Ref<UserHandleImpl>& identity) = 0;
        virtual void reportProgress() = 0;  // an identity is authorized on one more connection
        virtual void reportReady(const ConnectionContext& connection) = 0;
        virtual void tellSuccess(const RequestPtr& request, const SourcePtr& source, const qenbb::Blob& answer) = 0;
        virtual void tellFailure(Withdrawal withdrawal) = 0;

    protected:
        ~Effects() = default;
    };

    Authorizations(Effects* effects, std::function<int()> numPlatforms, const qutl::CategoryHolder& category)
        : d_effects(*effects), d_numPlatforms(std::move(numPlatforms)), d_category(category) {}

    void add(const RequestPtr& request);

    // True when that has withdrawn the identity. The caller then ends its uses himself, and resumes; until then nothing
    // happens to it.
    [[nodiscard]] bool cancel(const RequestPtr& request);
    void resume(const UserHandleImpl& identity);

    // True when the connection is ready at once; else that is reported, unless it goes down before.
    [[nodiscard]] bool connectionUp(const ConnectionContext& connection);
    void connectionDown(const ConnectionContext& connection);

    void onWaitEnded(const Attempt& attempt);

    // These are false where nobody awaits them any more.
    bool onAnswer(const Attempt& attempt, const AuthorizationAnswer& answer);
    bool onTokens(const Attempt& attempt, std::vector<qenbb::Blob> payloads);
    bool onNoTokens(const Attempt& attempt, int code, const std::string& description);

    // Who is to hear of the update: all requests that the identity had. None where it isn't known on the connection.
    struct Audience {
        SourcePtr source;
        std::vector<RequestPtr> requests;
        RequestPtr unanswered;  // that which it has ended before its success
    };
    std::optional<Audience> onUpdate(const AuthorizationUpdate& update, const ConnectionContext& connection);

    size_t numIdentities() const { return d_authorizations.size(); }

private:
    static constexpr uint64_t NONE = 0;

    struct Exchange : BackEndRequest {
        enum Phase { AUTHORIZING, ASKING_PERMISSIONS, DONE };

        Phase phase = AUTHORIZING;
        int numRetries = 0;  // in this phase
        uint64_t authorizationAttempt = NONE;
        uint64_t permissionAttempt = NONE;
        uint64_t waitAttempt = NONE;
        qenbb::Blob answer{};  // for the application
    };

    // All of it goes when the identity is withdrawn.
    struct Progress {
        SourcePtr source;  // of the first request, which stays the first until success is told
        bool isAuthorized = false;
        std::set<ConnectionContext> awaited;
        std::optional<qenbb::Blob> success;
        std::map<ConnectionContext, Exchange> exchanges;
        std::vector<qenbb::Blob> spare;     // payloads with tokens that no connection uses
        std::map<uint64_t, size_t> clones;  // the number of tokens that each attempt brings
    };

    struct Authorization : Progress {
        Ref<UserHandleImpl> identity;
        std::vector<RequestPtr> requests;  // in the order of their arrival
        bool isPaused = false;             // between cancel and resume
    };

    Authorization* find(uint32_t identityNumber);
    Exchange* findExchange(const Attempt& attempt, Authorization** authorization);
    Attempt renew(uint64_t* number, const Authorization& authorization, const ConnectionContext& connection);
    void abandon(uint64_t* number);
    void abandon(Exchange& exchange);

    void start(Authorization& authorization);
    void cloneTokens(Authorization& authorization, size_t count);
    bool sendOn(Authorization& authorization, const ConnectionContext& connection);
    void sendOnAll(Authorization& authorization, size_t count);
    void sendCurrent(Authorization& authorization, Exchange& exchange);

    void apply(Authorization& authorization, Exchange& exchange, const AuthorizationAnswer& answer,
               bool isOfPermissions);
    void retryOrFail(Authorization& authorization, Exchange& exchange, bool isLost);
    void logVcFailure(const BackEndRequest& request) const;
    void succeed(Authorization& authorization, Exchange& exchange, const AuthorizationAnswer& answer);
    void settle(Authorization& authorization);
    void leaveUnready(const Authorization& authorization, const ConnectionContext& connection);

    // These may end the life of the authorization.
    void fail(Authorization& authorization, BackEndRequest failed, const AuthorizationFailure& failure);
    void startNext(Authorization& authorization);

    void withdraw(Authorization& authorization, const ConnectionContext& failedConnection);

    Effects& d_effects;
    const std::function<int()> d_numPlatforms;
    const qutl::CategoryHolder& d_category;

    std::map<uint32_t, Authorization> d_authorizations;  // by the identity's number; only those with requests
    std::map<ConnectionContext, std::unordered_set<uint32_t>>
        d_connections;  // that are up, with who keeps them unready
    uint64_t d_lastAttempt = NONE;
};

}  // namespace Tarnwell
