#include "zrkapi_authorizations.h"

#include "zrkapi_labelutil.h"

namespace Tarnwell {

using Answer = AuthorizationAnswer;

namespace {

constexpr const char* NO_ANSWER = "authorization failed (ERROR_COMM), likely due to backend timeout";

LogMessage about(const zrkapi_CorrelationId& id, LogMessage message) {
    return message.addAttribute(LabelUtil::correlationIdLabel(id));
}

LogMessage on(const ConnectionContext& connection, LogMessage message) {
    return message.addAttribute(LabelUtil::connectionContextLabel(connection));
}

LogMessage about(const Authorizations::BackEndRequest& request, const char* text) {
    return on(request.connection, about(request.source->id, about(request.id, LogMessage() << text)));
}

}  // namespace

// ---- Attempts

Authorizations::Authorization* Authorizations::find(uint32_t identityNumber) {
    const auto found = d_authorizations.find(identityNumber);
    return found == d_authorizations.end() ? nullptr : &found->second;
}

Authorizations::Exchange* Authorizations::findExchange(const Attempt& attempt, Authorization** authorization) {
    *authorization = find(attempt.identityNumber);
    if (!*authorization) return nullptr;
    const auto found = (*authorization)->exchanges.find(attempt.connection);
    return found == (*authorization)->exchanges.end() ? nullptr : &found->second;
}

Authorizations::Attempt Authorizations::renew(uint64_t* number, const Authorization& authorization,
                                              const ConnectionContext& connection) {
    abandon(number);
    *number = ++d_lastAttempt;
    return {*number, authorization.identity->number(), connection};
}

void Authorizations::abandon(uint64_t* number) {
    if (*number != NONE) d_effects.abandon(std::exchange(*number, NONE));
}

void Authorizations::abandon(Exchange& exchange) {
    abandon(&exchange.authorizationAttempt);
    abandon(&exchange.permissionAttempt);
    abandon(&exchange.waitAttempt);
}

// ---- The application's requests

void Authorizations::add(const RequestPtr& request) {
    Authorization& authorization = d_authorizations[request->identity->number()];
    authorization.identity = request->identity;
    authorization.requests.push_back(request);
    if (authorization.isAuthorized) {
        ZRK_LOG_TO(d_category, INFO) << about(
            request->id, LogMessage() << "Immediate success delivered for authorization (identity already authorized)");
        d_effects.tellSuccess(request, authorization.source, *authorization.success);
    } else if (!authorization.source && !authorization.isPaused) {
        start(authorization);
    }
}

bool Authorizations::cancel(const RequestPtr& request) {
    Authorization* const authorization = find(request->identity->number());
    if (!authorization || authorization->requests.empty()) return false;
    const bool isFirst = authorization->requests.front() == request;
    std::erase(authorization->requests, request);
    if (!authorization->source || !(authorization->isAuthorized ? authorization->requests.empty() : isFirst))
        return false;
    withdraw(*authorization, NO_CONNECTION);
    authorization->isPaused = true;
    return true;
}

void Authorizations::resume(const UserHandleImpl& identity) {
    Authorization& authorization = d_authorizations.at(identity.number());
    authorization.isPaused = false;
    for (const auto& [connection, unready] : d_connections) leaveUnready(authorization, connection);
    startNext(authorization);
}

// ---- Sending

void Authorizations::start(Authorization& authorization) {
    authorization.source = authorization.requests.front()->source;
    for (const auto& [connection, unready] : d_connections) authorization.awaited.insert(connection);
    authorization.identity->suppressEncryptedAuthInfo(!authorization.source->isV2());
    const size_t count = std::max(d_connections.size(), static_cast<size_t>(d_numPlatforms()));
    authorization.source->token ? cloneTokens(authorization, count) : sendOnAll(authorization, count);
}

void Authorizations::startNext(Authorization& authorization) {
    if (authorization.requests.empty()) {
        d_authorizations.erase(authorization.identity->number());
        return;
    }
    ZRK_LOG_TO(d_category, INFO) << about(authorization.requests.front()->id, LogMessage()
                                                                                  << "Sending queued user request");
    start(authorization);
}

// A token serves once, so each connection needs its own.
void Authorizations::cloneTokens(Authorization& authorization, size_t count) {
    uint64_t number = NONE;
    d_effects.cloneToken(renew(&number, authorization, NO_CONNECTION), authorization.source, count);
    authorization.clones[number] = count;
}

// False where a token is lacking.
bool Authorizations::sendOn(Authorization& authorization, const ConnectionContext& connection) {
    qenbb::Blob payload = authorization.source->payload;
    if (authorization.source->token) {
        if (authorization.spare.empty()) return false;
        payload = std::move(authorization.spare.back());
        authorization.spare.pop_back();
    }
    Exchange exchange{{authorization.source, std::move(payload), connection}};
    sendCurrent(authorization, authorization.exchanges.emplace(connection, std::move(exchange)).first->second);
    return true;
}

// On those that haven't been asked. So many could be.
void Authorizations::sendOnAll(Authorization& authorization, size_t count) {
    ZRK_LOG_TO(d_category, DEBUG) << "Sending " << count << (authorization.source->isV2() ? " V2" : " VC")
                                  << " authorization protocol request" << (count > 1 ? "s" : "");
    size_t numSent = 0;
    for (const auto& [connection, unready] : d_connections) {
        if (!authorization.exchanges.contains(connection)) numSent += sendOn(authorization, connection);
    }
    for (; numSent < count; ++numSent) {
        ZRK_LOG_TO(d_category, DEBUG)
            << "No connection is available for this authorization request. It may be because "
               "there are no connections or all connections are authorized for this identity.";
    }
}

// What the phase awaits an answer to.
void Authorizations::sendCurrent(Authorization& authorization, Exchange& exchange) {
    abandon(&exchange.waitAttempt);
    if (exchange.phase == Exchange::AUTHORIZING) {
        ZRK_LOG_TO(d_category, DEBUG) << about(exchange.id,
                                               on(exchange.connection, LogMessage() << " <-- Auth request"));
        d_effects.send(renew(&exchange.authorizationAttempt, authorization, exchange.connection),
                       authorization.identity, exchange);
    } else {
        Attempt attempt = renew(&exchange.permissionAttempt, authorization, exchange.connection);
        attempt.asksPermissions = true;
        d_effects.askPermissions(attempt, authorization.identity);
    }
}

// ---- Connections

bool Authorizations::connectionUp(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, INFO) << "Authorization (or failover) starting.";
    std::unordered_set<uint32_t>& unready = d_connections[connection];
    for (auto& [number, authorization] : d_authorizations) {
        if (!authorization.source) continue;
        if (sendOn(authorization, connection)) {
            unready.insert(number);
            continue;
        }
        // It may be used before the token comes. So a success that is still to be told waits for its answer.
        authorization.awaited.insert(connection);
        size_t numTokens = authorization.exchanges.size();
        for (const auto& [attempt, count] : authorization.clones) numTokens += count;
        if (numTokens < d_connections.size()) cloneTokens(authorization, 1);
    }
    if (unready.empty()) ZRK_LOG_TO(d_category, INFO) << "Session not authorized. Sending authorization is not needed.";
    return unready.empty();
}

void Authorizations::connectionDown(const ConnectionContext& connection) {
    d_connections.erase(connection);
    for (auto& [number, authorization] : d_authorizations) {
        if (auto exchange = authorization.exchanges.extract(connection)) {
            abandon(exchange.mapped());
            if (authorization.source->token) authorization.spare.push_back(exchange.mapped().payload);
        }
        authorization.identity->removeConnection(connection);
        authorization.awaited.erase(connection);
        settle(authorization);
    }
}

void Authorizations::leaveUnready(const Authorization& authorization, const ConnectionContext& connection) {
    std::unordered_set<uint32_t>& unready = d_connections.at(connection);
    if (unready.erase(authorization.identity->number()) == 0 || !unready.empty()) return;
    ZRK_LOG_TO(d_category, INFO) << "Authorization failover or resending on timeout completed";
    d_effects.reportReady(connection);
}

// ---- Answers

bool Authorizations::onAnswer(const Attempt& attempt, const Answer& answer) {
    Authorization* authorization = nullptr;
    Exchange* const exchange = findExchange(attempt, &authorization);
    if (attempt.asksPermissions && (!exchange || attempt.number != exchange->permissionAttempt)) {
        ZRK_LOG_TO(d_category, WARN) << "Received an unexpected permission response, ignored.";
        return false;
    }
    if (!exchange) {
        ZRK_LOG_TO(d_category, INFO) << on(attempt.connection, LogMessage()
                                                                   << " --> response on non-existing authorization");
        return false;
    }
    if (!attempt.asksPermissions && attempt.number != exchange->authorizationAttempt) {
        ZRK_LOG_TO(d_category, WARN) << on(
            attempt.connection, LogMessage() << "Authorization response was not expected for this request ID");
        return false;
    }
    apply(*authorization, *exchange, answer, attempt.asksPermissions);
    return true;
}

void Authorizations::apply(Authorization& authorization, Exchange& exchange, const Answer& answer,
                           bool isOfPermissions) {
    // A request that has had a partial answer stays open, and may hear more.
    const bool isAwaited = exchange.phase == (isOfPermissions ? Exchange::ASKING_PERMISSIONS : Exchange::AUTHORIZING);

    switch (answer.kind) {
        case Answer::GRANTED:
            return succeed(authorization, exchange, answer);
        case Answer::OPENED:
            authorization.identity->setAuthorization(exchange.connection, *answer.header);
            exchange.answer = answer.payload;
            exchange.phase = Exchange::ASKING_PERMISSIONS;
            exchange.numRetries = 0;
            return sendCurrent(authorization, exchange);
        case Answer::FAILED:
            if (answer.failure.kind == AuthorizationFailure::REFUSED && exchange.source->isV2()) {
                ZRK_LOG_TO(d_category, DEBUG)
                    << about(exchange, "Authorization request  failed for user request  on connection ");
            }
            if (!isOfPermissions) logVcFailure(exchange);
            return fail(authorization, exchange, answer.failure);
        case Answer::MISSING:
            if (exchange.phase != Exchange::DONE) return retryOrFail(authorization, exchange, false);
            ZRK_LOG_TO(d_category, INFO) << "Error processing: " << NO_ANSWER << "  -- no retry set";
            if (!isOfPermissions) logVcFailure(exchange);
            return fail(authorization, exchange, {.message = std::string(NO_ANSWER) + ' '});
        case Answer::LOST:
            if (isAwaited) retryOrFail(authorization, exchange, true);
            return;
        case Answer::UNKNOWN:
            if (isAwaited) fail(authorization, exchange, answer.failure);
            return;
        case Answer::IRRELEVANT:
            return;
    }
}

void Authorizations::retryOrFail(Authorization& authorization, Exchange& exchange, bool isLost) {
    const bool isWaiting = exchange.waitAttempt != NONE;
    const bool givesUp = !isWaiting && ++exchange.numRetries > MAX_RETRIES;
    if (isLost && !givesUp) {
        ZRK_LOG_TO(d_category, DEBUG) << on(exchange.connection,
                                            LogMessage() << " --> authorization failed with IO_ERROR and is cached.");
    } else {
        ZRK_LOG_TO(d_category, INFO) << on(exchange.connection,
                                           LogMessage() << " --> " << NO_ANSWER << (givesUp ? "" : "; scheduled retry")
                                                        << " (retries: " << exchange.numRetries << ")");
    }
    if (givesUp) {
        if (exchange.phase == Exchange::AUTHORIZING) logVcFailure(exchange);
        return fail(authorization, exchange, {.message = NO_ANSWER});
    }
    if (!isWaiting) d_effects.wait(renew(&exchange.waitAttempt, authorization, exchange.connection));
}

void Authorizations::logVcFailure(const BackEndRequest& request) const {
    if (request.source->isV2()) return;
    ZRK_LOG_TO(d_category, INFO) << about(request, "Authorization request for user request on connection failed");
}

void Authorizations::onWaitEnded(const Attempt& attempt) {
    Authorization* authorization = nullptr;
    Exchange* const exchange = findExchange(attempt, &authorization);
    if (exchange && exchange->waitAttempt == attempt.number) sendCurrent(*authorization, *exchange);
}

void Authorizations::succeed(Authorization& authorization, Exchange& exchange, const Answer& answer) {
    UserHandleImpl& identity = *authorization.identity;
    if (answer.token) identity.setEncryptedAuthInfo(answer.token->first, answer.token->second);
    identity.setEntitlements(answer.entitlements);
    if (answer.header) {  // of V2: in VC that has come before
        identity.setAuthorization(exchange.connection, *answer.header);
        exchange.answer = answer.payload;
    }
    exchange.phase = Exchange::DONE;
    abandon(&exchange.waitAttempt);
    ZRK_LOG_TO(d_category, DEBUG) << about(
        authorization.source->id, on(exchange.connection, LogMessage() << "Authorization completed for cid: "));

    authorization.awaited.erase(exchange.connection);
    if (!authorization.isAuthorized) authorization.success = exchange.answer;
    leaveUnready(authorization, exchange.connection);
    d_effects.reportProgress();
    settle(authorization);
}

void Authorizations::settle(Authorization& authorization) {
    if (authorization.isAuthorized || !authorization.success || !authorization.awaited.empty()) return;
    authorization.isAuthorized = true;
    ZRK_LOG_TO(d_category, INFO) << about(authorization.source->id,
                                          LogMessage() << "Publishing Authorization Success for cid: ");
    for (const RequestPtr& request : authorization.requests) {
        d_effects.tellSuccess(request, authorization.source, *authorization.success);
    }
}

bool Authorizations::onTokens(const Attempt& attempt, std::vector<qenbb::Blob> payloads) {
    Authorization* const authorization = find(attempt.identityNumber);
    if (!authorization || !authorization->clones.contains(attempt.number)) return false;
    if (const size_t expected = authorization->clones[attempt.number]; payloads.size() != expected) {
        ZRK_LOG_TO(d_category, ERROR) << "Token cloning returned " << payloads.size() << " tokens, but expected "
                                      << expected << " tokens; response being ignored";
        return onNoTokens(attempt, -1, "Invalid cloneToken response received.");
    }
    authorization->clones.erase(attempt.number);
    d_effects.abandon(attempt.number);
    authorization->spare.insert(authorization->spare.end(), payloads.rbegin(), payloads.rend());
    sendOnAll(*authorization, payloads.size());
    return true;
}

bool Authorizations::onNoTokens(const Attempt& attempt, int code, const std::string& description) {
    Authorization* const authorization = find(attempt.identityNumber);
    if (!authorization || !authorization->clones.contains(attempt.number)) return false;
    fail(*authorization, {authorization->source, {}},
         {AuthorizationFailure::NO_TOKENS, code, "Error getting additional tokens for authorization: " + description});
    return true;
}

std::optional<Authorizations::Audience> Authorizations::onUpdate(const AuthorizationUpdate& update,
                                                                 const ConnectionContext& connection) {
    using Info = apimsg::AuthorizationUpdateInfo;
    Authorization* authorization = nullptr;
    const Exchange* const exchange = findExchange({NONE, update.identityNumber, connection}, &authorization);
    if (!exchange) {
        ZRK_LOG_TO(d_category, WARN) << "Authorization update for identity " << update.identityNumber
                                     << " on connection " << connection
                                     << " which does not have an active authorization request; update ignored.";
        return std::nullopt;
    }
    Audience audience{authorization->source, authorization->requests, nullptr};
    if (update.content.data.selectionId() == Info::revoked) {
        if (!authorization->isAuthorized) audience.unanswered = audience.requests.front();
        fail(*authorization, *exchange, {AuthorizationFailure::REVOKED});
    } else if (update.content.data.selectionId() == Info::eidChanged) {
        const apimsg::AuthorizationEidChangedValue& change = update.content.data.get<Info::eidChanged>();
        const UserHandleImpl::Entitlements entitlements{change.consumesvcs, {}, change.neweids};
        UserHandleImpl& identity = *authorization->identity;
        change.removeall ? identity.setEntitlements(entitlements) : identity.addEntitlements(entitlements);
    }
    return audience;
}

// ---- The end

void Authorizations::fail(Authorization& authorization, BackEndRequest failed, const AuthorizationFailure& failure) {
    if (failed.connection != NO_CONNECTION) {
        ZRK_LOG_TO(d_category, INFO) << about(failed, "Authorization request  for user request  failed.");
    }
    std::vector<RequestPtr>& requests = authorization.requests;
    const auto waiting = authorization.isAuthorized ? requests.end() : requests.begin() + 1;
    Withdrawal withdrawal{failure, std::move(failed), authorization.isAuthorized, {requests.begin(), waiting}};
    requests.erase(requests.begin(), waiting);

    // A connection that becomes ready would carry the identity's subscriptions again, without its options: so these end
    // first.
    withdraw(authorization, withdrawal.failed.connection);
    d_effects.endUsesOf(authorization.identity);
    for (const auto& [connection, unready] : d_connections) leaveUnready(authorization, connection);
    d_effects.tellFailure(std::move(withdrawal));
    startNext(authorization);
}

void Authorizations::withdraw(Authorization& authorization, const ConnectionContext& failedConnection) {
    const Ref<UserHandleImpl>& identity = authorization.identity;
    for (auto& [connection, exchange] : authorization.exchanges) {
        abandon(exchange);
        if (authorization.source->isV2() && connection != failedConnection && identity->isAuthorizedOn(connection)) {
            d_effects.sendNodeStatus(identity, connection, identity->authorizationServiceCode());
        }
        identity->removeConnection(connection);
    }
    for (const auto& [attempt, count] : authorization.clones) d_effects.abandon(attempt);
    identity->withdrawAuthorization();
    static_cast<Progress&>(authorization) = {};
}

}  // namespace Tarnwell
