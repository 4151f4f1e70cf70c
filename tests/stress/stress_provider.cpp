/*
 * Plays a client that offers quotes and contributions through a provider session, in the storm and
 * after it. While the storm lasts, actInOwnWay makes calls drawn by chance and answer reacts to
 * messages; once all is calm, whatIsMissing goes through the same steps with calls that wait. They
 * meet in d_feeds, where publishing, contributing, keeping a topic and deleting it hold the feed's
 * mutex. At the end destroySession checks with the network that what was flushed has arrived.
 */
#include "stress_provider.h"

#include "stress_chance.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

constexpr const char* QUOTES = "//zrk/quotes";
constexpr const char* CONTRIBUTIONS = "//zrk/contrib";

// At any moment the service or the topic may be gone, and then the library refuses to fill an event.
void unlessRefused(const std::function<void()>& job) {
    // Jobs store their results in the feed last, so an event that is refused while being filled
    // uses up no numbers.
    try {
        job();
    } catch (const std::runtime_error&) {
    }
}

}  // namespace

Provider::Provider(Stage* stage)
    : Client(stage), d_session(create<zrkapi_ProviderSession>(zrkapi_ProviderSession_create)) {}

// Counts over all providers and feeds, from 1. Atomic, as feeds are deleted under different
// mutexes.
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

// When all is calm, what a flush says to have arrived does so, though the session ends at once. Of what is answered
// nothing has been lost in the storm either, unless an identity was.
void Provider::destroySession() {
    const bool isFlushed = d_isAtRest && contribute(QUOTE) && contribute(HINT) && flush(1000);
    // Doesn't wait for the end, and the session is destroyed next: only the flush vouches for what
    // has been sent.
    if (isFlushed) stopSession(true);
    WATCHED(zrkapi_ProviderSession_destroy(d_session));
    if (!isFlushed) return;
    for (const int number : {QUOTE, HINT}) {
        const Feed& feed = d_feeds[number];
        // Quotes are answered, and sent again while the answer is missing, so all from number 1
        // must have come. Of hints, and of quotes after an authorization was lost, only the last
        // is awaited. With stream 7 and sequence 12 that means 7'000'000'001 to 7'000'000'012, or
        // the latter alone.
        const int64_t first = number == QUOTE && !d_ledger.hasLost(AUTHORIZATION) ? 1 : feed.sequence;
        const int64_t stream = feed.stream * MAX_CONTRIBUTIONS;
        if (!d_stage.network().awaitContributions(stream + first, stream + feed.sequence)) {
            d_ledger.failWithStory("A flush has told of a contribution that doesn't arrive");
        }
    }
}

zrkapi_Event* Provider::nextEvent(unsigned timeoutMs) {
    zrkapi_Event* event = nullptr;
    kit::require(WATCHED(zrkapi_ProviderSession_nextEvent(d_session, &event, timeoutMs)));
    return event;
}

// Asked again and again until nothing is missing, so each call publishes anew and thereby sends
// ticks of the current epoch. It uses the calls that wait, for a topic must have been created
// before anything can be published on it.
std::string Provider::whatIsMissing() {
    const std::string missing = Client::whatIsMissing();
    if (!missing.empty()) return missing;
    registerService(QUOTES, false, nullptr);
    registerService(CONTRIBUTIONS, false, anyIdentity());
    for (int number = 0; number < NUM_FEEDS; ++number) {
        createTopic(number, false);
        if (number < NUM_PROVIDED_TOPICS) {
            publish(number);
        } else if (!contribute(number)) {
            return "Contributions are refused though all is calm";
        }
    }
    d_isAtRest = flush(1000);
    return d_isAtRest ? "" : "No flush succeeds though all is calm";
}

void Provider::actInOwnWay() {
    const int number = below(NUM_FEEDS);
    const bool contributes = number >= NUM_PROVIDED_TOPICS;
    const char* const service = contributes ? CONTRIBUTIONS : QUOTES;
    // Mostly sends: 17 cases of 24 publish or contribute, while a service is deregistered only
    // once in 96 turns.
    switch (below(24)) {
        case 0:
        case 1:
            return registerService(service, !turnToWait(), contributes ? anyIdentity() : anyOrNoIdentity());
        case 2:
        case 3:
        case 4:
            return createTopic(number, !turnToWait());
        case 5:
            return deleteTopic(number);
        case 6:
            if (!oneIn(4)) return (void)flush(2);
            d_ledger.note(std::string("deregister ") + service);
            return (void)WATCHED(zrkapi_ProviderSession_deregisterService(d_session, service));
        default:
            return contributes ? (void)contribute(number) : publish(number, oneIn(10));
    }
}

void Provider::answer(const kit::Message& message) {
    // One message leads to the next: the start registers the quotes and authorizes, the
    // authorization registers the contributions, and each registration creates the contributed
    // topics, whose TopicCreated brings the handle. As this may create a topic more than once,
    // deleteTopic may delete it repeatedly.
    if (message == "SessionStarted") {
        registerService(QUOTES, true, nullptr);
        authorize(0, "ann");
    } else if (message == "ServiceOpened") {
        authorize(0, "ann");
    } else if (message == "AuthorizationSuccess") {
        registerService(CONTRIBUTIONS, true, anyIdentity());
    } else if (message == "ServiceRegistered") {
        for (const int number : {QUOTE, HINT}) createTopic(number, true);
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

void Provider::registerService(const char* name, bool isAsync, zrkapi_Identity* identity) {
    if (!isAsync) return (void)WATCHED(zrkapi_ProviderSession_registerService(d_session, name, identity, nullptr));
    // Entered before the call, as another thread may read the answer before the call returns.
    Ticket ticket =
        d_ledger.enter(REGISTRATION, std::string("register ") + name + (identity ? " with an identity" : ""));
    d_ledger.noteResult(
        ticket, WATCHED(zrkapi_ProviderSession_registerServiceAsync(d_session, name, identity, &ticket.id, nullptr)));
}

void Provider::createTopic(int number, bool isAsync) {
    const std::shared_ptr<zrkapi_TopicList> list(zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy);
    const int mode = anyOf({ZRKAPI_RESOLVEMODE_DONT_REGISTER_SERVICES, ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES});
    const std::string topic =
        number < NUM_PROVIDED_TOPICS ? topicNamed(number) : CONTRIBUTIONS + ("/" + std::to_string(number));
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

// Leaves stream and sequence alone: a topic that is created again without having been deleted goes
// on counting where it was.
void Provider::keepTopic(zrkapi_Message* created) {
    zrkapi_Topic* topic = nullptr;
    if (WATCHED(zrkapi_ProviderSession_getTopic(d_session, created, &topic)) != 0 || !topic) return;
    Feed& feed = d_feeds.at(numberOfTopic(kit::Element(zrkapi_Message_elements(created))["topic"].string()));
    const std::lock_guard lock(feed.mutex);
    feed.topic = kit::Topic(topic);
}

// The feed keeps the old handle and counts on in the new stream. If ticks 1 to 3 then meet no
// topic, a subscriber begins that stream with 4, which is no gap within it.
void Provider::deleteTopic(int number) {
    Feed& feed = d_feeds[number];
    const std::lock_guard lock(feed.mutex);
    feed.stream = nextStream();  // for the ticks that meet no topic get lost
    feed.sequence = 0;
    zrkapi_Topic* topic = feed.topic;
    for (int count = anyOf({1, 10}); count > 0; --count) {  // it may have been created as often
        oneIn(2) ? WATCHED(zrkapi_ProviderSession_deleteTopics(d_session, &topic, 1))
                 : WATCHED(zrkapi_ProviderSession_terminateSubscriptionsOnTopics(d_session, &topic, 1, "Deleted"));
    }
}

// Sends one or five ticks with new numbers, or one recap that repeats the last: after 7, five
// ticks take 8 to 12, and a recap then says 12. A Book without a price must make the call fail,
// though the sound ticks beside it leave, so the sequence moves on either way.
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

// Here an event is taken as a whole or not at all, unlike in publish. In stream 7 after number 3,
// five contributions carry 7'000'000'004 to 7'000'000'008; if they are refused, the sequence stays
// 3 and the next try uses the same numbers.
bool Provider::contribute(int number) {
    Feed& feed = d_feeds.at(number);
    const char* const type = number == QUOTE ? "Quote" : "Hint";
    const std::lock_guard lock(feed.mutex);
    bool isTaken = false;
    if (!feed.topic) return false;
    unlessRefused([&] {
        const kit::Formatter event(zrkapi_Topic_service(feed.topic));
        int64_t sequence = feed.sequence;
        for (int count = anyOf({1, 5}); count > 0; --count) {
            event.message(type, feed.topic).set("last", feed.stream * MAX_CONTRIBUTIONS + ++sequence);
        }
        // Only in the storm, for whatIsMissing and destroySession need a contribution that is
        // taken.
        const bool isFlawed = d_stage.isStormy() && oneIn(10);
        if (isFlawed) event.message(type, feed.topic);  // lacks its price
        const int code = WATCHED(zrkapi_ProviderSession_publish(d_session, event));
        isTaken = code == 0;
        if (isFlawed && isTaken) fail("A contribution that can't be sent is taken");
        if (!isFlawed && !isTaken && code != ZRKAPI_ERROR_ILLEGAL_STATE) fail("A sound contribution is refused");
        if (isTaken) feed.sequence = sequence;
    });
    return isTaken;
}

bool Provider::flush(int timeoutMs) {
    int isFlushed = 0;
    WATCHED(zrkapi_ProviderSession_flushPublishedEvents(d_session, &isFlushed, timeoutMs));
    return isFlushed;
}

void Provider::respond(const kit::Message& request) {
    const kit::Id id = zrkapi_Message_correlationId(request.handle(), 0);
    unlessRefused([&] {
        const auto response = kit::Formatter::response(zrkapi_Message_service(request.handle()), &id, "History");
        response.push("closes").append("1").pop();
        // One to three parts: with 2 drawn, the flag for more to come is true, true, false.
        for (int numLeft = below(3); numLeft >= 0; --numLeft) {
            WATCHED(zrkapi_ProviderSession_sendResponse(d_session, response, numLeft > 0));
        }
    });
}

}  // namespace Tarnwell::stress
