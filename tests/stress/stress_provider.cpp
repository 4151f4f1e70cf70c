#include "stress_provider.h"

#include "stress_chance.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

constexpr const char* QUOTES = "//zrk/quotes";

// At any moment the service or the topic may be gone, and then the library refuses to fill an event.
void unlessRefused(const std::function<void()>& job) {
    try {
        job();
    } catch (const std::runtime_error&) {
    }
}

}  // namespace

Provider::Provider(Stage* stage)
    : Client(stage), d_session(create<zrkapi_ProviderSession>(zrkapi_ProviderSession_create)) {}

int Provider::nextStream() {
    static std::atomic<int> last;
    return ++last;
}

int Provider::startSession(bool isAsync) {
    return isAsync ? WATCHED(zrkapi_ProviderSession_startAsync(d_session))
                   : WATCHED(zrkapi_ProviderSession_start(d_session));
}

void Provider::stopSession(bool isAsync) {
    isAsync ? WATCHED(zrkapi_ProviderSession_stopAsync(d_session)) : WATCHED(zrkapi_ProviderSession_stop(d_session));
}

void Provider::destroySession() { WATCHED(zrkapi_ProviderSession_destroy(d_session)); }

zrkapi_Event* Provider::nextEvent(unsigned timeoutMs) {
    zrkapi_Event* event = nullptr;
    kit::require(WATCHED(zrkapi_ProviderSession_nextEvent(d_session, &event, timeoutMs)));
    return event;
}

std::string Provider::whatIsMissing() {
    const std::string missing = Client::whatIsMissing();
    if (!missing.empty()) return missing;
    registerService(false, nullptr);
    for (int number = 0; number < NUM_PROVIDED_TOPICS; ++number) {
        createTopic(number, false);
        publish(number);
    }
    return "";
}

void Provider::actInOwnWay() {
    const int number = below(NUM_PROVIDED_TOPICS);
    int isFlushed = 0;
    switch (below(24)) {
        case 0:
        case 1:
            return registerService(!turnToWait(), anyIdentity());
        case 2:
        case 3:
        case 4:
            return createTopic(number, !turnToWait());
        case 5:
            return deleteTopic(number);
        case 6:
            if (!oneIn(4)) return (void)WATCHED(zrkapi_ProviderSession_flushPublishedEvents(d_session, &isFlushed, 2));
            d_ledger.note("deregister");
            return (void)WATCHED(zrkapi_ProviderSession_deregisterService(d_session, QUOTES));
        default:
            return publish(number, oneIn(10));
    }
}

void Provider::answer(const kit::Message& message) {
    if (message == "SessionStarted") {
        registerService(true, nullptr);
    } else if (message == "TopicSubscribed") {
        createTopic(numberOfTopic(message["topic"].string()), true);
    } else if (message == "TopicCreated") {
        keepTopic(message.handle());
    } else if (message == "TopicRecap") {
        const kit::Id id = zrkapi_Message_correlationId(message.handle(), 0);
        publish(numberOfTopic(message["topic"].string()), true, &id);
    } else if (message.eventType() == ZRKAPI_EVENTTYPE_REQUEST) {
        respond(message);
    }
}

void Provider::registerService(bool isAsync, zrkapi_Identity* identity) {
    if (!isAsync) return (void)WATCHED(zrkapi_ProviderSession_registerService(d_session, QUOTES, identity, nullptr));
    Ticket ticket = d_ledger.enter(REGISTRATION, identity ? "register with an identity" : "register");
    d_ledger.noteResult(
        ticket, WATCHED(zrkapi_ProviderSession_registerServiceAsync(d_session, QUOTES, identity, &ticket.id, nullptr)));
}

void Provider::createTopic(int number, bool isAsync) {
    const std::shared_ptr<zrkapi_TopicList> list(zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy);
    const int mode = anyOf({ZRKAPI_RESOLVEMODE_DONT_REGISTER_SERVICES, ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES});
    const std::string topic = topicNamed(number);
    if (isAsync) {
        const Ticket ticket = d_ledger.enter(TOPIC, "create " + topic);
        kit::require(zrkapi_TopicList_add(list.get(), topic.c_str(), &ticket.id));
        return d_ledger.noteResult(
            ticket, WATCHED(zrkapi_ProviderSession_createTopicsAsync(d_session, list.get(), mode, nullptr)));
    }
    const kit::Id id;
    kit::require(zrkapi_TopicList_add(list.get(), topic.c_str(), &id));
    if (WATCHED(zrkapi_ProviderSession_createTopics(d_session, list.get(), mode, nullptr)) != 0) return;
    int status = 0;
    kit::require(zrkapi_TopicList_statusAt(list.get(), &status, 0));
    if (status == ZRKAPI_TOPICSTATUS_NOT_CREATED) fail("createTopics has returned without an outcome");
    if (zrkapi_Message * created; zrkapi_TopicList_messageAt(list.get(), &created, 0) == 0) keepTopic(created);
}

void Provider::keepTopic(zrkapi_Message* created) {
    zrkapi_Topic* topic = nullptr;
    if (WATCHED(zrkapi_ProviderSession_getTopic(d_session, created, &topic)) != 0 || !topic) return;
    Feed& feed = d_feeds.at(numberOfTopic(kit::Element(zrkapi_Message_elements(created))["topic"].string()));
    const std::lock_guard lock(feed.mutex);
    feed.topic = kit::Topic(topic);
}

void Provider::deleteTopic(int number) {
    Feed& feed = d_feeds[number];
    const std::lock_guard lock(feed.mutex);
    feed.stream = nextStream();  // for the ticks that meet no topic get lost
    zrkapi_Topic* topic = feed.topic;
    for (int count = anyOf({1, 10}); count > 0; --count) {  // it may have been created as often
        oneIn(2) ? WATCHED(zrkapi_ProviderSession_deleteTopics(d_session, &topic, 1))
                 : WATCHED(zrkapi_ProviderSession_terminateSubscriptionsOnTopics(d_session, &topic, 1, "Deleted"));
    }
}

void Provider::publish(int number, bool isRecap, const zrkapi_CorrelationId* recapId) {
    Feed& feed = d_feeds.at(number);
    const std::lock_guard lock(feed.mutex);
    if (!feed.topic) return;
    unlessRefused([&] {
        const kit::Formatter event(zrkapi_Topic_service(feed.topic));
        bool isFlawed = false;
        int64_t sequence = feed.sequence;
        for (int count = isRecap ? 1 : anyOf({1, 5}); count > 0; --count) {
            if (oneIn(10)) {
                event.message("Book", feed.topic).push("levels").pushItem().pop().pop();  // of a level without a price
                isFlawed = true;
            }
            isRecap ? event.recap(feed.topic, recapId) : event.message("Quote", feed.topic);
            event.set("bid", int64_t{number}).set("ask", int64_t{feed.stream});
            event.set("last", int64_t{d_stage.network().epoch()}).set("sequence", isRecap ? sequence : ++sequence);
        }
        const int code = WATCHED(zrkapi_ProviderSession_publish(d_session, event));
        if (isFlawed && code == 0) fail("A message that can't be sent is taken");
        feed.sequence = sequence;  // the others have left all the same
    });
}

void Provider::respond(const kit::Message& request) {
    const kit::Id id = zrkapi_Message_correlationId(request.handle(), 0);
    unlessRefused([&] {
        const auto response = kit::Formatter::response(zrkapi_Message_service(request.handle()), &id, "History");
        response.push("closes").append("1").pop();
        for (int numLeft = below(3); numLeft >= 0; --numLeft) {
            WATCHED(zrkapi_ProviderSession_sendResponse(d_session, response, numLeft > 0));
        }
    });
}

}  // namespace Tarnwell::stress
