#include "stress_client.h"

#include <algorithm>
#include <climits>

#include "network_authorization.h"
#include "stress_chance.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

using network::Authorization;

constexpr int MAX_OPEN_OPERATIONS = 40;

thread_local std::vector<const Client*> t_handling;  // whose handlers this thread is in

// Handlers must not wait for the end of each other's sessions. So one at a time may touch those of others.
std::atomic_flag s_isHandlerAbroad;

}  // namespace

Client::Client(Stage* stage)
    : d_stage(*stage),
      d_delivery(anyOf({PULLED, OWN_THREAD, SHARED_THREADS})),
      d_meanNumActs(anyOf({3, 10, 10, 30, 30, 100, 100, 500})) {
    for (auto& identity : d_identities) identity = {zrkapi_Session_createIdentity(nullptr), zrkapi_Identity_release};
}

std::unique_ptr<kit::Options> Client::makeOptions() {
    const Network& network = d_stage.network();
    const std::vector<int> ports = network.ports();
    auto made = std::make_unique<kit::Options>(ports[0], network.road());
    kit::Options& options = *made;
    for (int i = 1; i < std::ssize(ports); ++i) options.setServer(ports[i], i);
    if (!oneIn(4)) {
        d_isTireless = oneIn(2);
        zrkapi_SessionOptions_setNumStartAttempts(options.reconnecting(), d_isTireless ? INT_MAX : 2);
    }
    if (oneIn(4)) {
        zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(options, 250);
        zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(options, 250);
    }
    zrkapi_SessionOptions_setConnectTimeout(options, 5000);
    zrkapi_SessionOptions_setAuthenticationOptions(options, "AuthenticationMode=APPLICATION_ONLY;ApplicationName=desk");
    zrkapi_SessionOptions_setAllowMultipleCorrelatorsPerMsg(options, oneIn(2));
    zrkapi_SessionOptions_setMaxEventQueueSize(options, anyOf({100, 1000}));
    zrkapi_SessionOptions_setMaxPendingRequests(options, anyOf({8, 1024}));
    return made;
}

// ---- Life

void Client::start() {
    if (startSession(!oneIn(3)) != 0) d_stage.dismiss(*this);
}

void Client::end() {
    if (oneIn(2) || !d_isStarted) {  // the thread that waits for its start has a seat to attend
        d_ledger.note("stop");
        d_isStopped = true;
        stopSession(oneIn(2));
    }
    if (!d_isStopped || oneIn(2)) d_stage.dismiss(*this);
}

void Client::destroy() {
    {
        const std::lock_guard lock(d_managerMutex);
        d_mayManagerCall = false;
    }
    d_isStopped = true;
    destroySession();
    d_existence = std::ranges::count(t_handling, this) > 0 ? DESTROYED_BY_HANDLER : DESTROYED;
    if (d_existence == DESTROYED && d_numHandlers > 0) fail("A handler still runs after destroy has returned");
}

std::string Client::whatIsMissing() {
    if (d_hasEnded) return "";
    if (d_isStopped) return "A session that was stopped has no last event";
    if (!d_isStarted) return "A session neither starts nor fails";
    // In a cluster, what is done in the name of an identity waits until that is authorized.
    for (int number = 0; number < std::ssize(d_identities); ++number) {
        if (!d_ledger.hasOpen(AUTHORIZATION, number)) authorize(number, "ann");
    }
    return d_ledger.whatIsMissing(d_stage.network().epoch());
}

bool Client::comeToRest() {
    if (d_numHandlers > 0) return false;
    WATCHED(zrkapi_EventQueue_purge(d_queue));
    return d_ledger.numCopiesOfIds() == 0;
}

// ---- Events

void Client::handle(const kit::Event& event) {
    ++d_numHandlers;
    // A handler that destroys its session doesn't wait for one that another thread has just been sent to.
    const int numExcused = d_existence == DESTROYED_BY_HANDLER && d_delivery == SHARED_THREADS;
    if (d_existence != ALIVE && ++d_numLateEvents > numExcused) fail("A handler is called after destroy has returned");
    t_handling.push_back(this);
    take(event);
    if (d_existence == ALIVE && d_stage.isStormy() && oneIn(30) && !s_isHandlerAbroad.test_and_set()) {
        d_stage.actAnywhere();
        s_isHandlerAbroad.clear();
    }
    t_handling.pop_back();
    --d_numHandlers;
}

void Client::read() {
    for (zrkapi_Event* event; zrkapi_EventQueue_tryNextEvent(d_queue, &event) == 0;) {
        for (const kit::Message& message : kit::Event(event).messages()) d_ledger.check(message);
    }
    if (d_delivery != PULLED) return std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const kit::Event event(nextEvent(5));
    if (event.type() != ZRKAPI_EVENTTYPE_TIMEOUT) take(event);
}

void Client::take(const kit::Event& event) {
    for (const kit::Message& message : event.messages()) {
        if (d_hasEnded) fail("A message after the session's last: " + message.text());
        d_ledger.check(message);
        if (message == "SessionStarted") d_isStarted = true;
        if (message == "SessionTerminated" || message == "SessionStartupFailure") {
            if (d_isTireless && !d_isStopped) d_ledger.failWithStory("A session gives up that may try for ever");
            d_hasEnded = true;
        }
        if (d_existence == ALIVE) answer(message);
    }
    const int rarity = event.type() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA ? 30 : 4;
    if (d_existence == ALIVE && d_stage.isStormy() && oneIn(rarity)) act();
}

// The manager of an id may call the session, so the library must hold none of the locks that these calls take.
void Client::callFromManager() {
    const std::shared_lock lock(d_managerMutex, std::try_to_lock);
    if (!lock || !d_mayManagerCall || !oneIn(4)) return;
    const kit::Id unknown = 1;
    WATCHED(zrkapi_AbstractSession_cancel(abstract(), &unknown, 1, nullptr, 0));
    findService(Authorization::NAME);
}

// ---- Acts

void Client::act() {
    if (oneIn(d_isStarted ? d_meanNumActs : 50)) return end();
    if (d_ledger.numOpen() > MAX_OPEN_OPERATIONS) return cancel();
    switch (below(20)) {
        case 0:
            return open();
        case 1:
            return generateToken();
        case 2:
            return authorize(below(d_identities.size()), anyOf({"ann", "bob", "bob", "nobody"}));
        case 3:
        case 4:
            return oneIn(10) ? purge() : cancel();
        default:
            return actInOwnWay();
    }
}

zrkapi_Service* Client::findService(const char* name) const {
    zrkapi_Service* service = nullptr;
    WATCHED(zrkapi_AbstractSession_getService(abstract(), &service, name));
    return service;
}

zrkapi_Identity* Client::anyIdentity() const { return d_identities[below(d_identities.size())].get(); }

zrkapi_Identity* Client::anyOrNoIdentity() const { return oneIn(5) ? anyIdentity() : nullptr; }

std::unique_lock<std::mutex> Client::turnToWait() {
    return oneIn(4) ? std::unique_lock(d_waitingMutex, std::try_to_lock) : std::unique_lock<std::mutex>();
}

void Client::beginWithAnyQueue(Ticket ticket, const std::function<int(kit::Id*, zrkapi_EventQueue*)>& call) {
    if (!oneIn(3)) return d_ledger.noteResult(ticket, call(&ticket.id, nullptr));
    if (oneIn(4)) {
        d_ledger.excuse(ticket);
        return d_ledger.noteResult(ticket, call(&ticket.id, kit::Queue()));
    }
    const std::lock_guard lock(d_queueMutex);
    d_queued.push_back(ticket);
    d_ledger.noteResult(ticket, call(&ticket.id, d_queue));
}

void Client::open() {
    const char* const name = anyOf({"//zrk/refdata", "//zrk/quotes", "//zrk/mktdata", "//zrk/unknown"});
    if (const auto turn = turnToWait()) return (void)WATCHED(zrkapi_AbstractSession_openService(abstract(), name));
    Ticket ticket = d_ledger.enter(OPEN, std::string("open ") + name);
    d_ledger.noteResult(ticket, WATCHED(zrkapi_AbstractSession_openServiceAsync(abstract(), name, &ticket.id)));
}

void Client::generateToken() {
    beginWithAnyQueue(d_ledger.enter(TOKEN, "generate a token"), [&](kit::Id* id, zrkapi_EventQueue* queue) {
        return WATCHED(zrkapi_AbstractSession_generateToken(abstract(), id, queue));
    });
}

void Client::authorize(int identityNumber, const std::string& user) {
    zrkapi_Service* const service = findService(Authorization::NAME);
    if (!service) {
        kit::Id id;
        return (void)WATCHED(zrkapi_AbstractSession_openServiceAsync(abstract(), Authorization::NAME, &id));
    }
    const char* const operation = anyOf({Authorization::V2, Authorization::VC});
    zrkapi_Request* made = nullptr;
    kit::require(zrkapi_Service_createAuthorizationRequest(service, &made, operation));
    const kit::Request request(made);
    request.set("token", std::string(Authorization::SECRET) + ':' + user);
    zrkapi_Identity* const identity = d_identities[identityNumber].get();
    Ticket ticket = d_ledger.enter(AUTHORIZATION, operation + (" for " + user), identityNumber);
    d_ledger.noteResult(ticket, WATCHED(zrkapi_AbstractSession_sendAuthorizationRequest(
                                    abstract(), request, identity, &ticket.id, nullptr, nullptr, 0)));
}

void Client::cancel() {
    const std::optional<Ticket> ticket = d_ledger.takeAny();
    if (!ticket) return;
    d_ledger.excuse(*ticket);
    if (WATCHED(zrkapi_AbstractSession_cancel(abstract(), &ticket->id, 1, nullptr, 0)) == 0) onCancelled(*ticket);
}

void Client::purge() {
    const std::lock_guard lock(d_queueMutex);
    for (const Ticket& ticket : std::exchange(d_queued, {})) d_ledger.excuse(ticket);
    WATCHED(zrkapi_EventQueue_purge(d_queue));
}

}  // namespace Tarnwell::stress
