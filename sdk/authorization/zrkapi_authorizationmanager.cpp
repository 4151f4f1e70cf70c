#include "zrkapi_authorizationmanager.h"

#include "zrkapi_export.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qenbb::Blob;
using qormt::LockGuard;

namespace {

constexpr int RETRY_DELAY_SECONDS = 10;

int checkRequest(const RequestImpl& request, const Ref<UserHandleImpl>& identity) {
    if (!request.operation().isAuthorizationRequest) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                    "Attempt to send authorization request for non authorization operation '%s' on service '%s'.",
                    request.operation().name.c_str(), request.service()->name.string().c_str());
    }
    if (identity) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempt to send authorization request with an invalid user handle");
}

}  // namespace

AuthorizationManager::AuthorizationManager(const SessionContext& context,
                                           std::shared_ptr<TokenGenerator> tokenGenerator, Settings settings)
    : d_context(context),
      d_tokenGenerator(std::move(tokenGenerator)),
      d_settings(std::move(settings)),
      d_authorizations(
          this, [this] { return d_context.platformProxy->numPlatforms(); }, d_category) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.authorizationmanager", context.sessionId);
}

// A callback that calls the handler, which may use `this`, unless the manager is gone.
template <class Handler>
auto AuthorizationManager::weakly(Handler handler) {
    return [weakSelf = weak_from_this(), handler = std::move(handler)](const auto&... arguments) {
        if (const auto self = weakSelf.lock()) handler(arguments...);
    };
}

// The jobs are handed over under the mutex, which keeps their order. They hold the application's ids and queues, so
// they never go under it.
template <class Transition>
void AuthorizationManager::change(Transition transition) {
    std::shared_ptr<const std::vector<Job>> jobs;
    LockGuard guard(d_mutex);
    transition(d_authorizations);
    if (d_jobs.empty()) return;
    jobs = std::make_shared<std::vector<Job>>(std::exchange(d_jobs, {}));
    if (d_isStopped) return;
    (void)d_context.internalDispatcher->enqueueOnDispatchQueue(weakly([jobs] {
        for (const Job& job : *jobs) job();
    }));
}

void AuthorizationManager::post(Job job) NO_THREAD_SAFETY_ANALYSIS { d_jobs.push_back(std::move(job)); }

void AuthorizationManager::stop() {
    LockGuard guard(d_mutex);
    d_isStopped = true;
    while (d_numWithdrawing != 0) d_withdrawalEnded.wait(d_mutex);
}

bool AuthorizationManager::isIdle() const {
    LockGuard guard(d_mutex);
    return d_authorizations.numIdentities() == 0 && d_requests.empty() && d_undoings.empty();
}

// ---- The application

int AuthorizationManager::sendAuthorizationRequest(const RequestImpl& request, const Ref<UserHandleImpl>& identity,
                                                   const OwnedCorrelationId& id, Ref<EventQueueImpl> queue) {
    if (const int rc = checkRequest(request, identity)) {
        d_context.correlationRegistry->release(id);
        return rc;
    }
    const auto added = std::make_shared<UserRequest>(id, std::move(queue), identity, d_protocol.describe(request, id));
    {
        LockGuard guard(d_mutex);
        d_requests[id] = added;
    }
    change([&](Authorizations& all) {
        // A purge finds the request from here on, and waits for the mutex.
        added->cancelOnPurge(weakly([this, weakRequest = std::weak_ptr(added)] {
            ZRK_LOG_CATEGORY("zrkapi.session.authorizationmanager");
            ZRK_LOG(TRACE) << "Cancel called";
            if (const RequestPtr purged = weakRequest.lock()) cancel(purged);
        }));
        all.add(added);
    });
    return 0;
}

std::shared_ptr<const Canceller> AuthorizationManager::canceller() {
    LockGuard guard(d_mutex);
    if (d_canceller) return d_canceller;
    return d_canceller = std::make_shared<Canceller>(weakly([this](std::span<const OwnedCorrelationId> ids) {
               for (const OwnedCorrelationId& id : ids) {
                   if (const RequestPtr request = find(id)) cancel(request);
               }
           }));
}

AuthorizationManager::RequestPtr AuthorizationManager::find(const OwnedCorrelationId& id) const {
    LockGuard guard(d_mutex);
    const auto found = d_requests.find(id);
    return found != d_requests.end() && found->second->id.isCopyOf(id) ? found->second : nullptr;
}

void AuthorizationManager::cancel(const RequestPtr& request) {
    request->isCancelled = true;
    bool isWithdrawn = false;
    change([&](Authorizations& all) { isWithdrawn = all.cancel(request); });
    if (isWithdrawn) {
        endUsesAtOnce(request->identity);
        change([&](Authorizations& all) { all.resume(*request->identity); });
    }
    forget(request);
}

// A job would also end those that the application makes after its cancel has returned.
void AuthorizationManager::endUsesAtOnce(const Ref<UserHandleImpl>& identity) {
    LockGuard guard(d_mutex);
    if (d_isStopped) return;
    ++d_numWithdrawing;
    guard.unlock();
    exported([&] { d_settings.onWithdrawn(identity); });
    guard.lock();
    if (--d_numWithdrawing == 0) d_withdrawalEnded.broadcast();
}

void AuthorizationManager::forget(const RequestPtr& request) {
    LockGuard guard(d_mutex);
    const auto found = d_requests.find(request->id);
    if (found != d_requests.end() && found->second == request) d_requests.erase(found);
    d_context.correlationRegistry->release(request->id);
}

// ---- The network

void AuthorizationManager::connectionUp(const ConnectionContext& connection, std::function<void()> onDone) {
    {
        LockGuard guard(d_mutex);
        d_onReady[connection] = std::move(onDone);
    }
    bool isReady = false;
    change([&](Authorizations& all) { isReady = all.connectionUp(connection); });
    if (!isReady) return;
    if (const Job done = takeOnReady(connection)) done();
}

void AuthorizationManager::connectionDown(const ConnectionContext& connection) {
    takeOnReady(connection);
    change([&](Authorizations& all) { all.connectionDown(connection); });
}

AuthorizationManager::Job AuthorizationManager::takeOnReady(const ConnectionContext& connection) {
    LockGuard guard(d_mutex);
    auto entry = d_onReady.extract(connection);
    return entry ? std::move(entry.mapped()) : nullptr;
}

void AuthorizationManager::processAuthorizationUpdate(const MessageProlog& header, const Blob& payload,
                                                      const ConnectionContext& connection) {
    AuthorizationUpdate update;
    const auto status = d_protocol.readUpdate(&update, header, payload);
    if (status == AuthorizationProtocol::EMPTY) d_events.tellDamagedUpdate("Invalid authorization update response.");
    if (status != AuthorizationProtocol::READ) return;
    change([&](Authorizations& all) {
        if (auto audience = all.onUpdate(update, connection)) {
            post([this, audience = std::move(*audience), update] { d_events.tellUpdate(audience, update); });
        }
    });
}

void AuthorizationManager::handleAnswer(const Attempt& attempt, const AuthorizationAnswer& answer) {
    change([&](Authorizations& all) { all.onAnswer(attempt, answer); });
}

AuthorizationAnswer AuthorizationManager::read(const Authorizations::BackEndRequest& request,
                                               const AuthorizationProtocol::Response& response) const {
    const AuthorizationSource& source = *request.source;
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << " --> response " << (source.isV2() ? "AUTHv2" : "VC"))
                                         .addAttribute(LabelUtil::connectionContextLabel(response.connection))
                                         .addAttribute(LabelUtil::requestResultLabel(response.result))
                                         .addAttribute(LabelUtil::correlationIdLabel(request.id));
    if (!source.isV2()) return d_protocol.readVc(response);
    AuthorizationAnswer answer = d_protocol.readV2(response);
    d_events.logAnswer(source, answer);
    return answer;
}

void AuthorizationManager::handleClones(const Attempt& attempt, const AuthorizationSource& source,
                                        const zrkapi_CorrelationId& cloneId, const DetailedResult* failure,
                                        std::span<const std::string> tokens) {
    const auto logIgnored = [&](const char* what) {
        ZRK_LOG_TO(d_category, INFO) << (LogMessage() << "Clone token request  for auth request is not pending, "
                                                      << what << " ignored.")
                                            .addAttribute(LabelUtil::correlationIdLabel(cloneId))
                                            .addAttribute(LabelUtil::correlationIdLabel(source.id));
    };
    if (failure) {
        ZRK_LOG_TO(d_category, WARN) << (LogMessage()
                                         << "Error while cloning tokens for auth request: " << failure->description)
                                            .addAttribute(LabelUtil::correlationIdLabel(source.id));
        return change([&](Authorizations& all) {
            if (!all.onNoTokens(attempt, failure->code, failure->description)) logIgnored("error response");
        });
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Cloned " << tokens.size() << " tokens for auth request")
                                         .addAttribute(LabelUtil::correlationIdLabel(source.id));
    std::vector<Blob> payloads;
    for (const std::string& token : tokens) payloads.push_back(d_protocol.encodeWithToken(source, token));
    change([&](Authorizations& all) {
        if (!all.onTokens(attempt, std::move(payloads))) logIgnored("response");
    });
}

// ---- Effects

void AuthorizationManager::send(const Attempt& attempt, const Ref<UserHandleImpl>& identity,
                                const Authorizations::BackEndRequest& request) {
    struct Login {
        std::atomic<bool> isOpen{true};       // after that its id may be another's
        std::atomic<bool> isAnswered{false};  // not by what comes after the attempt was abandoned
    };
    post([=, this] {
        const auto login = std::make_shared<Login>();
        const auto onResponse = [=, this](RequestResult::Type result, const MessageProlog& header, const Blob& payload,
                                          int, const ConnectionContext& connection) {
            if (result != RequestResult::PARTIAL_RESPONSE) login->isOpen = false;
            const AuthorizationAnswer answer = read(request, {result, header, payload, connection});
            change([&](Authorizations& all) { login->isAnswered = all.onAnswer(attempt, answer); });
        };
        MessageProlog header = AuthorizationProtocol::makeHeader(*request.source, *identity, request.payload);
        int requestId = 0;
        if (const int rc = d_context.platformProxy->sendRequest(&header, request.payload, nullptr, weakly(onResponse),
                                                                &requestId, attempt.connection)) {
            ZRK_LOG_TO(d_category, ERROR)
                << (LogMessage() << "Failed to send request").addAttribute(LabelUtil::resultCodeLabel(rc));
            return handleAnswer(attempt, {AuthorizationAnswer::MISSING});
        }
        d_undoings[attempt.number] = [=, this] {
            if (login->isOpen && d_context.platformProxy->cancelRequest(requestId, attempt.connection) == 0) return;
            // An answer has come that nobody reads any more. It may have logged the user in.
            if (request.source->isV2() && !login->isAnswered)
                logOut(*identity, attempt.connection, request.source->operation.serviceId);
        };
    });
}

void AuthorizationManager::askPermissions(const Attempt& attempt, const Ref<UserHandleImpl>& identity) {
    post([=, this] {
        const std::optional<RequestPart> packet = d_protocol.makePermissionRequest(*identity, attempt.connection);
        if (!packet) {
            return handleAnswer(attempt, {.kind = AuthorizationAnswer::FAILED,
                                          .failure = {.message = "Failed to encode permission request."}});
        }
        const auto onResponse = [=, this](RequestResult::Type result, const MessageProlog& header,
                                          const Blob& payload) {
            handleAnswer(attempt, d_protocol.readPermissions({result, header, payload, attempt.connection}));
        };
        const OwnedCorrelationId id = CorrelationIdUtil::generate();
        if (d_context.requestProvider->send({&*packet, 1}, id, weakly(onResponse),
                                            {identity, false, attempt.connection}) != 0) {
            return handleAnswer(attempt, {AuthorizationAnswer::MISSING});
        }
        d_undoings[attempt.number] = [this, id] { d_context.requestProvider->cancelRequest(id); };
    });
}

void AuthorizationManager::wait(const Attempt& attempt) {
    post([=, this] {
        const auto end = [=, this] { change([&](Authorizations& all) { all.onWaitEnded(attempt); }); };
        qenmt::TimerEventScheduler& timers = *d_context.timerScheduler;
        const int handle = timers.scheduleEvent(timers.now() + qors::TimeInterval(RETRY_DELAY_SECONDS, 0), weakly(end),
                                                attempt.number);
        if (handle == -1) return end();
        d_undoings[attempt.number] = [&timers, handle, key = attempt.number] { timers.cancelEvent(handle, key); };
    });
}

void AuthorizationManager::cloneToken(const Attempt& attempt, const SourcePtr& source, size_t numCopies) {
    post([=, this] {
        const OwnedCorrelationId id = CorrelationIdUtil::generate();
        const auto onResult = [=, this](const DetailedResult* failure, std::span<const std::string> tokens) {
            handleClones(attempt, *source, id, failure, tokens);
        };
        d_tokenGenerator->cloneToken(*source->token, static_cast<int>(numCopies), id, weakly(onResult));
        d_undoings[attempt.number] = [this, id] { d_tokenGenerator->cancel(id); };
    });
}

void AuthorizationManager::abandon(uint64_t attemptNumber) {
    post([=, this] {
        if (const auto undoing = d_undoings.extract(attemptNumber)) undoing.mapped()();
    });
}

void AuthorizationManager::sendNodeStatus(const Ref<UserHandleImpl>& identity, const ConnectionContext& connection,
                                          int serviceCode) {
    post([=, this] { logOut(*identity, connection, serviceCode); });
}

// Nobody answers it: as a request it would keep its place among the pending ones for ever.
void AuthorizationManager::logOut(const UserHandleImpl& identity, const ConnectionContext& connection,
                                  int serviceCode) const {
    const std::optional<RequestPart> packet = d_protocol.makeNodeStatus(identity, serviceCode);
    if (packet)
        (void)d_context.platformProxy->sendMessageAsync(packet->header, packet->payload, Loss::HARMLESS, connection);
}

void AuthorizationManager::endUsesOf(const Ref<UserHandleImpl>& identity) {
    post([=, this] { d_settings.onWithdrawn(identity); });
}

void AuthorizationManager::reportProgress() { post(d_settings.onAuthorized); }

void AuthorizationManager::reportReady(const ConnectionContext& connection) {
    post([=, this] {
        if (const Job done = takeOnReady(connection)) done();
    });
}

void AuthorizationManager::tellSuccess(const RequestPtr& request, const SourcePtr& source, const Blob& answer) {
    post([=, this] { d_events.tellSuccess(*request, *source, answer); });
}

void AuthorizationManager::tellFailure(Authorizations::Withdrawal withdrawal) {
    post([this, withdrawal = std::move(withdrawal)] {
        for (const RequestPtr& request : withdrawal.requests) forget(request);
        d_events.tellFailure(withdrawal);
    });
}

}  // namespace Tarnwell
