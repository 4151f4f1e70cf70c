// Authorizes a session's identities on all its connections, and keeps them so. Any thread may call it.
//
// What is decided under its mutex is carried out, in that order and with no lock held, by the session's internal
// dispatcher: sends, cancellations, events and callbacks.
#pragma once

#include <unordered_map>

#include "qormt_condition.h"
#include "zrkapi_authorizationevents.h"
#include "zrkapi_tokengenerator.h"

namespace Tarnwell {

class AuthorizationManager final : public std::enable_shared_from_this<AuthorizationManager>,
                                   private Authorizations::Effects {
public:
    struct Settings {
        // The identity has failed, is revoked or is cancelled: end what was made with it. The ids of its authorization
        // requests are the manager's to release. A cancel or a purge calls this itself, before it returns; so it may
        // run under the session's mutex.
        std::function<void(const Ref<UserHandleImpl>&)> onWithdrawn;

        std::function<void()> onAuthorized;  // some identity, on one more connection
        bool responseCompatibility = false;
    };

    AuthorizationManager(const SessionContext& context, std::shared_ptr<TokenGenerator> tokenGenerator,
                         Settings settings);

    // Under the lock under which the id was entered; never waits and never calls back. 0, and then the id stays in use
    // until the request fails, is revoked or is cancelled; or a code and the last error, and the id is released.
    [[nodiscard]] int sendAuthorizationRequest(const RequestImpl& request, const Ref<UserHandleImpl>& identity,
                                               const OwnedCorrelationId& id, Ref<EventQueueImpl> queue);
    std::shared_ptr<const Canceller> canceller();

    // onDone runs once, when the identities are authorized there, unless the connection goes down before. Where none
    // needs it, it runs inside this call.
    void connectionUp(const ConnectionContext& connection, std::function<void()> onDone);
    void connectionDown(const ConnectionContext& connection);

    void processAuthorizationUpdate(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                    const ConnectionContext& connection);

    // Nothing is sent or told of what happens after this. It returns when no cancel or purge is in onWithdrawn, and
    // none calls it any more: a queue may be purged while its session is destroyed.
    void stop();

    bool isIdle() const;  // it keeps nothing of any identity; for tests, once the dispatcher has caught up

private:
    using Attempt = Authorizations::Attempt;
    using RequestPtr = Authorizations::RequestPtr;
    using SourcePtr = Authorizations::SourcePtr;
    using Job = std::function<void()>;

    template <class Transition>
    void change(Transition transition) EXCLUDES(d_mutex);
    template <class Handler>
    auto weakly(Handler handler);

    RequestPtr find(const OwnedCorrelationId& id) const;
    void cancel(const RequestPtr& request);
    void endUsesAtOnce(const Ref<UserHandleImpl>& identity) EXCLUDES(d_mutex);
    void forget(const RequestPtr& request) EXCLUDES(d_mutex);
    Job takeOnReady(const ConnectionContext& connection);
    void handleAnswer(const Attempt& attempt, const AuthorizationAnswer& answer);
    AuthorizationAnswer read(const Authorizations::BackEndRequest& request,
                             const AuthorizationProtocol::Response& response) const;
    void logOut(const UserHandleImpl& identity, const ConnectionContext& connection, int serviceCode) const;
    void handleClones(const Attempt& attempt, const AuthorizationSource& source, const zrkapi_CorrelationId& cloneId,
                      const DetailedResult* failure, std::span<const std::string> tokens);

    // The effects, which are asked for under the mutex.
    void post(Job job);
    void send(const Attempt& attempt, const Ref<UserHandleImpl>& identity,
              const Authorizations::BackEndRequest& request) override;
    void askPermissions(const Attempt& attempt, const Ref<UserHandleImpl>& identity) override;
    void wait(const Attempt& attempt) override;
    void cloneToken(const Attempt& attempt, const SourcePtr& source, size_t numCopies) override;
    void abandon(uint64_t attemptNumber) override;
    void sendNodeStatus(const Ref<UserHandleImpl>& identity, const ConnectionContext& connection,
                        int serviceCode) override;
    void endUsesOf(const Ref<UserHandleImpl>& identity) override;
    void reportProgress() override;
    void reportReady(const ConnectionContext& connection) override;
    void tellSuccess(const RequestPtr& request, const SourcePtr& source, const qenbb::Blob& answer) override;
    void tellFailure(Authorizations::Withdrawal withdrawal) override;

    const SessionContext d_context;
    const std::shared_ptr<TokenGenerator> d_tokenGenerator;
    const Settings d_settings;
    qutl::ObjectCategory d_category;
    const AuthorizationProtocol d_protocol{d_context.blobBufferFactory.get(), d_category};
    const AuthorizationEvents d_events{d_context, d_settings.responseCompatibility, d_category};

    mutable qormt::Mutex d_mutex;
    bool d_isStopped GUARDED_BY(d_mutex) = false;
    int d_numWithdrawing GUARDED_BY(d_mutex) = 0;  // cancels and purges that are in onWithdrawn
    qormt::Condition d_withdrawalEnded;
    Authorizations d_authorizations GUARDED_BY(d_mutex);
    std::vector<Job> d_jobs GUARDED_BY(d_mutex);  // of the transition that runs
    std::unordered_map<CorrelationKey, RequestPtr, CorrelationKey::Hash> d_requests
        GUARDED_BY(d_mutex);  // until their end is told
    std::map<ConnectionContext, std::function<void()>> d_onReady GUARDED_BY(d_mutex);
    std::shared_ptr<const Canceller> d_canceller GUARDED_BY(d_mutex);

    std::unordered_map<uint64_t, Job> d_undoings;  // of the attempts; only the dispatcher touches them
};

}  // namespace Tarnwell
