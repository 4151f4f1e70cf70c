/*
 * Puts one consuming session under load with a random mix of requests, subscriptions,
 * resubscriptions and snapshots. A new request or subscription is first entered in the ledger,
 * whose ticket carries the id for the library call; the return code then decides whether the
 * ticket counts as accepted. Entering comes first because a message may arrive on another thread
 * before the call returns. At the end the session must also show that it can still hold plain
 * subscriptions.
 */
#include "stress_consumer.h"

#include "stress_chance.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

// These are the topics numbered directly after the provided ones. The final check subscribes to
// all ten, and snapshots use the first four.
constexpr int NUM_CALM_TOPICS = 10;

}  // namespace

int Consumer::startSession(bool isAsync) {
    return isAsync ? WATCHED(zrkapi_Session_startAsync(d_session)) : WATCHED(zrkapi_Session_start(d_session));
}

void Consumer::stopSession(bool isAsync) {
    isAsync ? WATCHED(zrkapi_Session_stopAsync(d_session)) : WATCHED(zrkapi_Session_stop(d_session));
}

// The pointer keeps its value afterwards, so the caller must see to it that no other thread still
// uses the session.
void Consumer::destroySession() { WATCHED(zrkapi_Session_destroy(d_session)); }

zrkapi_Event* Consumer::nextEvent(unsigned timeoutMs) {
    zrkapi_Event* event = nullptr;
    kit::require(WATCHED(zrkapi_Session_nextEvent(d_session, &event, timeoutMs)));
    return event;
}

std::string Consumer::whatIsMissing() {
    const std::string missing = Client::whatIsMissing();
    if (!missing.empty() || hasEnded()) return missing;
    bool hasAll = true;
    // A topic without an open subscription is subscribed to here, and the call still reports it as
    // missing. So the caller has to ask again: if none is open, the first call makes ten
    // subscriptions, and only a later one can return an empty string.
    for (int topic = NUM_PROVIDED_TOPICS; topic < NUM_PROVIDED_TOPICS + NUM_CALM_TOPICS; ++topic) {
        if (d_ledger.hasOpen(SUBSCRIPTION, topic)) continue;
        subscribeTo({topic}, nullptr, nullptr);
        hasAll = false;
    }
    return hasAll ? "" : "Subscriptions fail though all is calm";
}

void Consumer::actInOwnWay() {
    // Of twelve equal chances, five go to requests (0 to 4), four to subscriptions (5 to 8), two
    // to resubscriptions (9 and 10) and one to snapshots (11).
    const int choice = below(12);
    if (choice < 5) return request(nullptr);
    if (choice < 9) return subscribe(nullptr);
    choice < 11 ? resubscribe() : takeSnapshots();
}

void Consumer::onCancelled(const Ticket& ticket) {
    // One cancelled ticket in six leads to a request and one in six to a subscription, which take
    // over its pointer under a new operation number.
    if (oneIn(3)) oneIn(2) ? request(&ticket) : subscribe(&ticket);
}

void Consumer::request(const Ticket* predecessor) {
    const bool isForProvider = oneIn(3);
    const char* const name = isForProvider ? "//zrk/quotes" : "//zrk/refdata";
    zrkapi_Service* const service = findService(name);
    // Opening the service is then all that this turn does. The ledger has no entry for it, and a
    // predecessor goes unused.
    if (!service) {
        kit::Id id;
        return (void)WATCHED(zrkapi_Session_openServiceAsync(d_session, name, &id));
    }
    const kit::Request request =
        isForProvider ? kit::Request(service, "History").set("symbol", "ALDR")
                      : kit::Request(service, "Echo").set("text", "?").set("numPartials", std::to_string(below(3)));
    zrkapi_Identity* const identity = anyOrNoIdentity();
    const std::string what = std::string("ask ") + name + (identity ? " with an identity" : "");
    beginWithAnyQueue(d_ledger.enter(REQUEST, what, 0, predecessor), [&](kit::Id* id, zrkapi_EventQueue* queue) {
        return WATCHED(zrkapi_Session_sendRequest(d_session, request, id, identity, queue, nullptr, 0));
    });
}

void Consumer::subscribe(const Ticket* predecessor) {
    // The number drawn is the size of the vector: one topic mostly, otherwise three. A topic may
    // occur twice in a list, each time with its own ticket.
    std::vector<int> topics(anyOf({1, 1, 3}));
    for (int& topic : topics) topic = below(anyOf({2 * NUM_PROVIDED_TOPICS, 1000}));
    subscribeTo(topics, anyOrNoIdentity(), predecessor);
}

// The predecessor's id becomes that of the first topic.
void Consumer::subscribeTo(const std::vector<int>& topics, zrkapi_Identity* identity, const Ticket* predecessor) {
    const kit::SubscriptionList list;
    std::vector<Ticket> tickets;
    for (const int topic : topics) {
        const std::string what = "subscribe to " + topicNamed(topic) + (identity ? " with an identity" : "");
        // The exchange leaves null behind, so the second and third topic get pointers of their
        // own.
        tickets.push_back(d_ledger.enter(SUBSCRIPTION, what, topic, std::exchange(predecessor, nullptr)));
        list.add(topicNamed(topic), tickets.back().id);
    }
    // One code stands for the whole list, so a refusal marks every ticket in it as refused.
    const int code = WATCHED(zrkapi_Session_subscribe(d_session, list, identity, nullptr, 0));
    for (const Ticket& ticket : tickets) d_ledger.noteResult(ticket, code);
}

void Consumer::resubscribe() {
    // While the ticket is out, no other thread can take it to cancel it. Whatever its kind, it
    // must be put back below, or it would be lost to later turns.
    const std::optional<Ticket> ticket = d_ledger.takeAny();
    if (!ticket) return;
    if (ticket->kind == SUBSCRIPTION) {
        const std::string topic = topicNamed(ticket->subject) + anyOf({"", "?fields=bid", "?fields=ask"});
        const kit::SubscriptionList list{{topic, ticket->id}};
        d_ledger.note("resubscribe to " + topic, &*ticket);
        WATCHED(zrkapi_Session_resubscribeWithId(d_session, list, 1 + below(1000), nullptr, 0));
    }
    d_ledger.putBack(*ticket);
}

// The template ends with the last of them.
void Consumer::takeSnapshots() {
    const std::string topic = topicNamed(NUM_PROVIDED_TOPICS + below(4));
    Ticket status = d_ledger.enter(TEMPLATE, "make a template of " + topic);
    // Excused from the start, the template's status is never waited for. Its messages are still
    // checked, since an excused operation has not ended.
    d_ledger.excuse(status);
    zrkapi_RequestTemplate* made = nullptr;
    const int code = WATCHED(
        zrkapi_Session_createSnapshotRequestTemplate(&made, d_session, topic.c_str(), anyOrNoIdentity(), &status.id));
    d_ledger.noteResult(status, code);
    if (code != 0) return;
    for (int count = below(3); count > 0; --count) {
        Ticket ticket = d_ledger.enter(REQUEST, "take a snapshot of " + topic);
        d_ledger.noteResult(ticket, WATCHED(zrkapi_Session_sendRequestTemplate(d_session, made, &ticket.id)));
    }
    // The release doesn't wait for the answers to the snapshots, which have tickets of their own.
    WATCHED(zrkapi_RequestTemplate_release(made));
}

}  // namespace Tarnwell::stress
