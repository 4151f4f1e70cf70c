// Provider sessions as a program meets them, and as the consumers of their services do.
#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <latch>
#include <thread>

#include "apimsg_subscriptiondata.h"
#include "kit_all.h"
#include "network_authorization.h"
#include "network_providers.h"

namespace Tarnwell::kit {
namespace {

using network::Providers;

constexpr const char* QUOTES = Providers::QUOTES;
const Filter TICKS{MessageType::SUBSCRIPTION_DATA};

std::string topicNamed(const std::string& symbol) { return QUOTES + ("/" + symbol); }

const zrkapi_CorrelationId* idOf(const Message& message, zrkapi_CorrelationId&& room = {}) {
    room = zrkapi_Message_correlationId(message.handle(), 0);
    return &room;
}

testing::AssertionResult failsWith(int rc, int code, const std::string& text) {
    if (rc == code && text == zrkapi_getLastErrorDescription(rc)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "code " << rc << ": " << zrkapi_getLastErrorDescription(rc);
}

// A provider of quotes, whose subscribers the test plays through the server.
struct Publishing : testing::Test {
    Publishing() {
        publisher.start();
        service = publisher.offer(QUOTES);
    }
    void subscribe(const std::string& symbol) {
        providers.subscribe(providers.awaitRegistration(Providers::QUOTES_CODE), {topicNamed(symbol)});
    }
    Topic createSubscribed(const std::string& symbol) {
        const Topic topic = publisher.create(topicNamed(symbol));
        subscribe(symbol);
        publisher.await("TopicRecap");
        return topic;
    }
    // The event id and the number of each event in the packets of ticks, once there are so many of these.
    std::vector<std::pair<int, int>> awaitTicks(size_t numPackets) const {
        std::vector<std::pair<int, int>> ticks;
        for (const Packet& packet : server.await(TICKS, numPackets)) {
            for (apimsg::SubscriptionDataMsgIterator events(packet.payload.bytes); events.nextEvent();) {
                ticks.emplace_back(events.event().eventId(), events.event().seqno().value());
            }
        }
        return ticks;
    }

    Server server;
    Providers& providers = server.subject<Providers>();
    Publisher publisher{Options(server.port()).reconnecting()};
    zrkapi_Service* service;
};

// A provider of one topic, whose handler answers each request for a recap with a tick and a recap that bids 7.
struct Recapping {
    explicit Recapping(const Server& server, zrkapi_EventDispatcher* dispatcher = nullptr)
        : publisher(Options(server.port()), std::bind_front(&Recapping::answer, this), dispatcher) {
        publisher.start();
        publisher.offer(QUOTES);
        publisher.create(topicNamed("a"));
    }
    void answer(zrkapi_ProviderSession* session, const Message& request) {
        if (request != "TopicRecap") return;
        thread = std::this_thread::get_id();
        zrkapi_Topic* found = nullptr;
        ASSERT_OK(zrkapi_ProviderSession_getTopic(session, request.handle(), &found));
        const Topic topic(found);
        const Formatter event(zrkapi_Topic_service(topic));
        EXPECT_OK(zrkapi_ProviderSession_publish(
            session, event.message("Quote", topic).recap(nullptr, idOf(request)).set("bid", 7)));
    }

    std::atomic<std::thread::id> thread;
    Publisher publisher;
};

TEST(ProviderSession, livesLikeAConsumersAndGivesItsHandlerItsOwnHandle) {
    Server server;
    std::atomic<zrkapi_ProviderSession*> given = nullptr;
    Publisher publisher(Options(server.port()),
                        [&](zrkapi_ProviderSession* session, const Message&) { given = session; });
    EXPECT_TRUE(failsWith(zrkapi_ProviderSession_registerService(publisher, QUOTES, nullptr, nullptr), 0x10009,
                          "Session Not Started"));
    ASSERT_OK(zrkapi_ProviderSession_startAsync(publisher));
    EXPECT_THAT(publisher.next(2), ElementsAre("SessionConnectionUp", "SessionStarted"));
    EXPECT_EQ(given, publisher);
    EXPECT_TRUE(failsWith(zrkapi_ProviderSession_start(publisher), 0x10009, "Session is starting or started"));
    zrkapi_Event* event = nullptr;
    EXPECT_TRUE(failsWith(zrkapi_ProviderSession_nextEvent(publisher, &event, 1), 0x10009,
                          "nextEvent cannot be used in conjunction with a event handler"));

    EXPECT_STREQ(zrkapi_Service_name(publisher.open("//zrk/refdata")), "//zrk/refdata");
    ASSERT_OK(zrkapi_ProviderSession_stopAsync(publisher));
    publisher.await("SessionTerminated");
}

TEST(ProviderSession, mayBeDestroyedByItsOwnHandler) {
    Server server;
    std::promise<int> stopped;
    const auto end = [](zrkapi_Event* event, zrkapi_ProviderSession* session, void* result) {
        if (Event(event).messages().at(0) != "SessionStarted") return;
        const int rc = zrkapi_ProviderSession_stop(session);
        zrkapi_ProviderSession_destroy(session);
        static_cast<std::promise<int>*>(result)->set_value(rc);
    };
    ASSERT_OK(zrkapi_ProviderSession_startAsync(
        zrkapi_ProviderSession_create(Options(server.port()), end, nullptr, &stopped)));
    EXPECT_EQ(stopped.get_future().get(), ZRKAPI_ERROR_ILLEGAL_STATE);
    EXPECT_TRUE(server.waitForConnections(0));
}

TEST(ProviderSession, sharesTheProgramsDispatcherWithAConsumer) {
    Server server;
    zrkapi_EventDispatcher* const dispatcher = zrkapi_EventDispatcher_create(1);
    ASSERT_OK(zrkapi_EventDispatcher_start(dispatcher));
    const Recapping provider(server, dispatcher);
    std::atomic<std::thread::id> thread;
    Session consumer(
        Options(server.port()), [&](zrkapi_Session*, const Message&) { thread = std::this_thread::get_id(); },
        dispatcher);
    zrkapi_EventDispatcher_destroy(dispatcher);
    consumer.start();
    ASSERT_OK(consumer.subscribe({{topicNamed("a"), 1}}));
    consumer.ignore({ZRKAPI_EVENTTYPE_SERVICE_STATUS, ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS});
    EXPECT_EQ(consumer.next(2).back()["bid"].real(), 7);
    EXPECT_EQ(thread, provider.thread);
}

TEST(ProviderSession, givesAConsumersSnapshotAsARecap) {
    network::Settings settings;
    settings.instanceId = "one";
    Server server(settings);
    const Recapping provider(server);
    Session consumer{Options(server.port())};
    consumer.start();
    zrkapi_RequestTemplate* made = nullptr;
    Id id = 1;
    ASSERT_OK(zrkapi_Session_createSnapshotRequestTemplate(&made, consumer, topicNamed("a").c_str(), nullptr, &id));
    const std::shared_ptr<zrkapi_RequestTemplate> quotes(made, zrkapi_RequestTemplate_release);
    consumer.await("RequestTemplateAvailable");
    for (const int number : {2, 3, 4, 5}) {  // more than the recaps that come with the template
        ASSERT_OK(zrkapi_Session_sendRequestTemplate(consumer, quotes.get(), &(id = number)));
        const Message snapshot = consumer.next();
        EXPECT_EQ(snapshot.eventType(), ZRKAPI_EVENTTYPE_RESPONSE);
        EXPECT_EQ(snapshot.id(), number);
        EXPECT_EQ(snapshot["bid"].real(), 7);
    }
}

TEST(ProviderSession, endsARegistrationThatWaitsWhenAnotherThreadDestroysIt) {
    Server server;
    const Filter registrations{MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST};
    server.hold(registrations);
    Publisher publisher{Options(server.port())};
    publisher.start();
    auto outcome = std::async(std::launch::async, zrkapi_ProviderSession_registerService,
                              static_cast<zrkapi_ProviderSession*>(publisher), QUOTES, nullptr, nullptr);
    server.await(registrations);
    publisher.destroy();
    EXPECT_NE(outcome.get(), 0);
}

TEST(ProviderSession, registersUnderAnIdAndAnIdentityWhoseEndWithdrawsTheService) {
    Server server;
    Publisher publisher{Options(server.port())};
    publisher.start();
    const std::shared_ptr<zrkapi_Identity> ann(zrkapi_AbstractSession_createIdentity(publisher.abstract()),
                                               zrkapi_Identity_release);
    zrkapi_Request* request = nullptr;
    ASSERT_OK(
        zrkapi_Service_createAuthorizationRequest(publisher.open(network::Authorization::NAME), &request, nullptr));
    Id authorization = 1, registration = 2;
    ASSERT_OK(zrkapi_AbstractSession_sendAuthorizationRequest(
        publisher.abstract(), Request(request).set("uuid", "1001").set("ipAddress", "10.0.0.1"), ann.get(),
        &authorization, nullptr, nullptr, 0));
    publisher.await("AuthorizationSuccess");

    const auto offer = [&] {
        return zrkapi_ProviderSession_registerServiceAsync(publisher, QUOTES, ann.get(), &registration, nullptr);
    };
    server.hold({MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST});
    ASSERT_OK(offer());
    EXPECT_EQ(offer(), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    server.release();
    EXPECT_EQ(publisher.await("ServiceRegistered").id(), 2);

    ASSERT_OK(zrkapi_AbstractSession_cancel(publisher.abstract(), &authorization, 1, nullptr, 0));
    publisher.await("ServiceDeregistered");
    server.subject<Providers>().awaitRegistrations(0);
}

TEST(ProviderSession, leavesNothingBehind) {
    network::Settings settings;
    settings.recordsPackets = false;
    Server server(settings);
    const auto run = [&](int numCycles) {
        for (int i = 0; i < numCycles; ++i) {
            Publisher publisher(Options(server.port()), i % 2 ? HANDLED : PULLED);
            publisher.start();
            zrkapi_Service* const service = publisher.offer(QUOTES);
            const Topic topic = publisher.create(topicNamed("a"));
            Providers& providers = server.subject<Providers>();
            providers.subscribe(providers.awaitRegistration(Providers::QUOTES_CODE), {topicNamed("a")});
            const Message recap = publisher.await("TopicRecap");
            const Formatter event(service);
            ASSERT_OK(publisher.publish(event.message("Quote", topic).set("sequence", i)));
            publisher.destroy();  // event, topic, service and the id of the recap outlive it
            event.message("Quote", topic);
        }
        ASSERT_TRUE(server.waitForConnections(0));
    };
    run(2);
    const Leftovers atFirst;
    run(10);
    EXPECT_TRUE(leavesNoMemory([&] { run(getenv("EMULATOR") ? 20 : 200); }));
    EXPECT_TRUE(atFirst.noDescriptorsOrThreads());
}

TEST_F(Publishing, findsAndCreatesTheTopicOfAMessage) {
    zrkapi_Topic* topic = nullptr;
    const auto createFrom = [&](const Message& message) {
        return zrkapi_ProviderSession_createTopic(publisher, message.handle(), &topic);
    };
    subscribe("a");
    const Message subscribed = publisher.await("TopicSubscribed");
    EXPECT_EQ(publisher.topicOf(subscribed), nullptr);
    EXPECT_TRUE(failsWith(createFrom(subscribed), 0x20002,
                          "Create topic request could not complete locally, please use "
                          "zrkapi_ProviderSession_createTopicsAsync() or ProviderSession::createTopicsAsync()"));

    const Topic created = publisher.create(topicNamed("a"));
    const Message recap = publisher.await("TopicRecap");
    zrkapi_Topic* deleted[] = {nullptr, created};
    ASSERT_OK(zrkapi_ProviderSession_deleteTopics(publisher, deleted, 2));
    EXPECT_TRUE(failsWith(createFrom(publisher.await("TopicDeleted")), 0x20002, "Invalid message type TopicDeleted"));
    EXPECT_EQ(publisher.topicOf(recap), nullptr);

    publisher.drain();
    for (int i = 0; i < 2; ++i) {
        ASSERT_OK(createFrom(recap));
        EXPECT_EQ(Topic(topic), publisher.topicOf(recap));
    }
    const Messages told = publisher.drain();
    ASSERT_THAT(told, ElementsAre("TopicCreated", "TopicActivated"));
    EXPECT_EQ(told[1]["topic"].string(), topicNamed("a"));

    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, QUOTES));
    EXPECT_TRUE(
        failsWith(zrkapi_ProviderSession_getTopic(publisher, publisher.await("ServiceDeregistered").handle(), &topic),
                  0x10009, "Invalid message type ServiceDeregistered for getTopic request"));
}

TEST_F(Publishing, knowsNoTopicOfAnotherSession) {
    publisher.create(topicNamed("a"));
    Publisher other{Options(server.port())};
    other.start();
    other.offer(QUOTES);
    other.create(topicNamed("b"));
    subscribe("b");  // its registration is the newest
    const Message subscribed = other.await("TopicSubscribed"), recap = other.await("TopicRecap");

    zrkapi_Topic* topic = nullptr;
    EXPECT_EQ(publisher.topicOf(subscribed), nullptr);
    EXPECT_TRUE(failsWith(zrkapi_ProviderSession_getTopic(publisher, recap.handle(), &topic), 0x10009,
                          "Invalid message type TopicRecap for getTopic request"));
    EXPECT_EQ(zrkapi_ProviderSession_createTopic(publisher, recap.handle(), &topic), 0x20002);

    const std::shared_ptr<zrkapi_TopicList> list(zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy);
    const Id id;
    ASSERT_OK(zrkapi_TopicList_addFromMessage(list.get(), subscribed.handle(), &id));
    ASSERT_OK(zrkapi_ProviderSession_createTopics(publisher, list.get(), 0, nullptr));
    EXPECT_EQ(publisher.await("TopicCreated")["topic"].string(), topicNamed("b"));
}

TEST_F(Publishing, goesOnFromSubscriberToSubscriberAndOverANewConnection) {
    using testing::Pair;
    const Topic topic = publisher.create(topicNamed("a"));
    const Formatter event(service);
    event.message("Quote", topic).message("Book", topic);
    ASSERT_OK(publisher.publish(event));  // to nobody

    subscribe("a");
    const Message request = publisher.await("TopicRecap");
    ASSERT_OK(publisher.publish(event));
    std::thread([&] { EXPECT_OK(publisher.publish(Formatter(service).recap(nullptr, idOf(request)))); }).join();
    EXPECT_THAT(awaitTicks(2), ElementsAre(Pair(1, 3), Pair(3, 4), Pair(10000, 4)));

    server.behave({Behaviour::GONE}, 1);
    publisher.await("TopicUnsubscribed");
    EXPECT_FALSE(zrkapi_Topic_isActive(topic));
    server.forgetPackets();
    subscribe("a");
    publisher.await("TopicActivated");
    zrkapi_Event* administrative = nullptr;
    ASSERT_OK(zrkapi_Service_createAdminEvent(service, &administrative));
    ASSERT_OK(publisher.publish(Formatter(administrative).message("TopicUnavailable", topic)));
    EXPECT_THAT(awaitTicks(1), ElementsAre(Pair(2, 5)));

    EXPECT_TRUE(failsWith(publisher.publish(Formatter::response(service, idOf(request), "History")), 0x20002,
                          "Attempted to publish non-publishable event. Event type is '5'"));
    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, QUOTES));
    publisher.await("TopicUnsubscribed");
    providers.awaitRegistrations(0);
    ASSERT_OK(zrkapi_ProviderSession_stop(publisher));
    EXPECT_OK(publisher.publish(event));
}

// The server stops reading at the first tick, for as long as the test wants. The event has a tick of a megabyte.
struct PublishingMuch : Publishing {
    PublishingMuch() {
        server.serve(
            TICKS, [&](const Packet&) { mayRead.wait(); }, 1);
        event.message("Sample", topic).set("string", std::string(1 << 20, 'a'));
    }

    const Topic topic = createSubscribed("a");
    std::latch mayRead{1};
    const Formatter event{service};
};

TEST_F(PublishingMuch, waitsForAServerThatDoesNotReadUntilAnotherThreadStops) {
    constexpr int NUM_MEGABYTES = 100;  // far more than the session and the sockets hold
    std::atomic<int> numPublished = 0;
    std::thread publishing([&] {
        for (; numPublished < NUM_MEGABYTES; ++numPublished) EXPECT_OK(publisher.publish(event));
    });
    while (numPublished < 16) std::this_thread::yield();
    EXPECT_FALSE(publisher.flush(100));
    EXPECT_LT(numPublished, NUM_MEGABYTES);
    EXPECT_OK(zrkapi_ProviderSession_stopAsync(publisher));
    publishing.join();
    EXPECT_OK(zrkapi_ProviderSession_stop(publisher));
    EXPECT_FALSE(publisher.flush()) << "What was waiting went with the connection";
    EXPECT_TRUE(publisher.flush()) << "That is told once";
    mayRead.count_down();
    EXPECT_TRUE(server.waitForConnections(0));
}

TEST_F(PublishingMuch, losesNothingToAServerThatReadsOnlyLater) {
    constexpr int NUM_THREADS = 4, NUM_EACH = 12;  // together more megabytes than the session and the sockets hold
    std::atomic<int> numPublished = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < NUM_THREADS; ++i) {
            threads.emplace_back([&] {
                for (int count = 0; count < NUM_EACH; ++count, ++numPublished) EXPECT_OK(publisher.publish(event));
            });
        }
        // Until they make no progress while output is waiting.
        for (int before = -1; std::exchange(before, numPublished) != numPublished || publisher.flush(100);) {
        }
        EXPECT_LT(numPublished, NUM_THREADS * NUM_EACH);
        mayRead.count_down();
    }
    EXPECT_TRUE(publisher.flush());
    int number = 0;
    for (const auto& tick : awaitTicks(NUM_THREADS * NUM_EACH)) EXPECT_EQ(tick.second, ++number);
    EXPECT_EQ(number, NUM_THREADS * NUM_EACH);
}

TEST_F(Publishing, isFlushedWhileAnotherThreadPublishesWithoutAPause) {
    const Topic topic = createSubscribed("a");
    const Formatter event(service);
    event.message("Quote", topic);
    std::atomic<int> numPublished = 0;
    const std::jthread publishing([&](const std::stop_token& isFlushed) {
        for (; !isFlushed.stop_requested(); ++numPublished) EXPECT_OK(publisher.publish(event));
    });
    while (numPublished < 100) std::this_thread::yield();
    EXPECT_TRUE(publisher.flush());
}

TEST_F(Publishing, goesOnWhenAForkedChildEndsWhatItHasInherited) {
    const Topic topic = publisher.create(topicNamed("a"));
    subscribe("a");
    const Message request = publisher.await("TopicRecap");
    const Formatter event(service);
    ASSERT_OK(publisher.publish(Formatter(service).recap(topic, idOf(request), ZRKAPI_FRAGMENT_START)));
    event.message("Quote", topic);
    server.await(TICKS);
    server.forgetPackets();
    const pid_t child = fork();
    if (child == 0) {
        zrkapi_Topic* topics[] = {topic};
        int isFlushed = 0;
        const int refused[] = {publisher.publish(event),
                               zrkapi_ProviderSession_flushPublishedEvents(publisher, &isFlushed, 0),
                               zrkapi_ProviderSession_activateSubServiceCodeRange(publisher, QUOTES, 1, 2, 3),
                               zrkapi_ProviderSession_deactivateSubServiceCodeRange(publisher, QUOTES, 1, 2),
                               zrkapi_ProviderSession_deregisterService(publisher, QUOTES)};
        const bool areRefused = std::ranges::all_of(refused, [](int rc) { return rc == ZRKAPI_ERROR_ILLEGAL_STATE; });
        const int rc = zrkapi_ProviderSession_terminateSubscriptionsOnTopics(publisher, topics, 1, nullptr) |
                       zrkapi_ProviderSession_deleteTopics(publisher, topics, 1) |
                       zrkapi_ProviderSession_stopAsync(publisher) | zrkapi_ProviderSession_stop(publisher);
        zrkapi_Message_release(request.handle());  // whose recap it hasn't made
        zrkapi_ProviderSession_destroy(publisher);
        _exit(!areRefused || rc != 0);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    ASSERT_OK(publisher.publish(event));
    EXPECT_THAT(awaitTicks(1), ElementsAre(testing::Pair(1, 2)));
    EXPECT_EQ(server.received().size(), 1u);
}

// ---- This library at both ends

struct Way {
    Road road;
    const char* instanceId;  // with one, consumers resolve, route and open

    friend std::ostream& operator<<(std::ostream& stream, const Way& way) {
        return stream << (way.road == TLS ? "OverTls" : *way.instanceId ? "Routed" : "InOneStep");
    }
};

struct BothEnds : testing::TestWithParam<Way> {
    static network::Settings settings() {
        network::Settings settings = serverSettings(GetParam().road);
        settings.instanceId = GetParam().instanceId;
        settings.recordsPackets = false;
        return settings;
    }
    zrkapi_SessionOptions* makeOptions() const {
        zrkapi_SessionOptions_setMaxEventQueueSize(options, 1'000'000);
        return options;
    }
    BothEnds() {
        publisher.start();
        service = publisher.offer(QUOTES);
        for (Session* consumer : {&early, &late}) consumer->start();
    }

    // Returns the provider's request for a recap.
    Message subscribe(Session& consumer, const std::string& symbol, int id) {
        require(consumer.subscribe({{topicNamed(symbol), id}}));
        consumer.await("SubscriptionStreamsActivated");
        return publisher.await("TopicRecap");
    }

    Server server{settings()};
    const Options options{server.port(), GetParam().road};
    Publisher publisher{options};
    Session early{makeOptions()}, late{options, HANDLED};
    zrkapi_Service* service;
};

INSTANTIATE_TEST_SUITE_P(, BothEnds, testing::Values(Way{CONNECTOR, ""}, Way{CONNECTOR, "one"}, Way{TLS, ""}),
                         testing::PrintToStringParamName());

TEST_P(BothEnds, agreeOnValuesRecapsAndTheEndOfTopics) {
    const Topic a = publisher.create(topicNamed("a")), b = publisher.create(topicNamed("b"));
    subscribe(early, "a", 1);
    const std::pair<const char*, std::string> fields[] = {{"bool", "true"},
                                                          {"char", "x"},
                                                          {"int32", "-7"},
                                                          {"int64", "4294967297"},
                                                          {"float32", "1.500000"},
                                                          {"float64", "-0.125000"},
                                                          {"date", "2023-02-28"},
                                                          {"time", "13:45:30"},
                                                          {"datetime", "2023-02-28T13:45:30.250+01:00"},
                                                          {"side", "SELL"},
                                                          {"string", std::string(2000, 's')}};
    const Formatter event(service);
    event.message("Quote", b).message("Sample", a);
    for (const auto& [name, value] : fields) event.set(name, value);
    ASSERT_OK(zrkapi_EventFormatter_setValueNull(event, "note", nullptr));
    event.message("Book", a).push("levels").pushItem().set("side", "BUY").set("price", 2).pop().pop();
    ASSERT_OK(publisher.publish(event.push("origin").set("desk", 4).pop()));

    const Message sample = early.next(), book = early.next();
    for (const auto& [name, value] : fields) EXPECT_EQ(sample[name].string(), value);
    EXPECT_TRUE(zrkapi_Element_isNull(sample["note"].handle()));
    EXPECT_EQ(book.elements().text(),
              "Book = { levels[] = { levels = { side = BUY price = 2.000000 } } origin = { desk = 4 } }");

    const Message request = subscribe(late, "a", 2);
    ASSERT_OK(publisher.publish(Formatter(service).recap(a, idOf(request), ZRKAPI_FRAGMENT_START).set("bid", 1)));
    ASSERT_OK(publisher.publish(
        Formatter(service).recap(a, idOf(request), ZRKAPI_FRAGMENT_END).message("Quote", a).set("bid", 2)));
    const Messages got = late.next(3);
    EXPECT_NE(zrkapi_Message_recapType(got[0].handle()), ZRKAPI_RECAPTYPE_NONE);
    EXPECT_EQ(got[0]["bid"].real(), 1);
    EXPECT_EQ(zrkapi_Message_fragmentType(got[1].handle()), ZRKAPI_FRAGMENT_END);
    EXPECT_EQ(zrkapi_Message_recapType(got[2].handle()), ZRKAPI_RECAPTYPE_NONE);
    EXPECT_EQ(got[2]["bid"].real(), 2);

    subscribe(early, "b", 3);
    ASSERT_OK(early.unsubscribe({{topicNamed("b"), 3}}));
    EXPECT_EQ(publisher.await("TopicUnsubscribed")["topic"].string(), topicNamed("b"));
    subscribe(late, "b", 4);

    zrkapi_Topic* ended = a;
    ASSERT_OK(zrkapi_ProviderSession_terminateSubscriptionsOnTopics(publisher, &ended, 1, "Delisted"));
    early.await("SubscriptionTerminated");  // by its own wish
    for (Session* consumer : {&early, &late}) {
        EXPECT_EQ(consumer->await("SubscriptionTerminated")["reason"]["description"].string(), "Delisted");
    }
    ASSERT_OK(zrkapi_ProviderSession_stop(publisher));
    EXPECT_EQ(late.await("SubscriptionTerminated").id(), 4);
}

TEST_P(BothEnds, passAResubscriptionOnAndItsRecapBack) {
    const Topic topic = publisher.create(topicNamed("a"));
    EXPECT_EQ(subscribe(early, "a", 1)["isSolicited"].string(), "false");
    ASSERT_OK(early.resubscribe({{topicNamed("a?fields=bid"), 1}}));
    const Message request = publisher.await("TopicRecap");
    const bool isRouted = *GetParam().instanceId;  // then the consumer opens a new stream
    EXPECT_EQ(request["isSolicited"].string(), isRouted ? "false" : "true");
    early.await("SubscriptionStreamsActivated");
    ASSERT_OK(publisher.publish(
        Formatter(service).recap(topic, idOf(request)).set("bid", 1).message("Quote", topic).set("bid", 2)));
    early.ignore({ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS});
    const Messages got = early.next(2);
    EXPECT_EQ(zrkapi_Message_recapType(got[0].handle()), ZRKAPI_RECAPTYPE_SOLICITED);
    EXPECT_EQ(got[0]["bid"].real(), 1);
    EXPECT_EQ(got[1]["bid"].real(), 2);
}

TEST_P(BothEnds, passTicksOfFourThreadsCompleteAndInOrder) {
    constexpr int NUM_TOPICS = 4;
    const int numEach = GetParam().road == CONNECTOR && !*GetParam().instanceId ? 25'000 : 1'000;
    std::vector<Topic> topics;
    for (int i = 0; i < NUM_TOPICS; ++i) {
        topics.push_back(publisher.create(topicNamed(std::to_string(i))));
        subscribe(early, std::to_string(i), i);
    }
    std::vector<std::jthread> threads;
    for (const Topic& topic : topics) {
        threads.emplace_back([&] {
            for (int number = 0, size = 1; number < numEach; size = size % 20 + 1) {
                const Formatter event(service);
                for (int i = 0; i < size && number < numEach; ++i)
                    event.message("Quote", topic).set("sequence", number++);
                ASSERT_OK(publisher.publish(event));
            }
        });
    }
    int expected[NUM_TOPICS] = {};
    for (int i = 0; i < NUM_TOPICS * numEach; ++i) {
        const Message tick = early.next();
        ASSERT_EQ(tick["sequence"].integer(), expected[tick.id()]++);
    }
}

TEST_P(BothEnds, exchangeARequestAndItsResponses) {
    const Request history = Request(early.open(QUOTES), "History").set("symbol", "ALDR");
    ASSERT_OK(early.send(history, 1));
    const Message request = publisher.await("HistoryRequest");
    EXPECT_EQ(request["symbol"].string(), "ALDR");
    for (const int close : {1, 2, 3}) {
        const Formatter response = Formatter::response(service, idOf(request), "History");
        response.push("closes").append(std::to_string(close)).pop();
        ASSERT_OK(zrkapi_ProviderSession_sendResponse(publisher, response, close < 3));
        const Message got = early.await("HistoryResponse");
        EXPECT_EQ(got.eventType(), close < 3 ? ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE : ZRKAPI_EVENTTYPE_RESPONSE);
        EXPECT_EQ(got["closes"].real(), close);
    }

    ASSERT_OK(early.send(history, 2));
    publisher.await("HistoryRequest");
    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, QUOTES));
    EXPECT_EQ(early.await("RequestFailure").id(), 2);
}

// The socket takes only a part of the ticks, and the response waits behind them.
TEST(ProviderSession, hasSentAllTicksAndResponsesWhenItStops) {
    constexpr int NUM_TICKS = 10'000;
    const struct {
        Road road;
        bool stopsInHandler;
    } cases[] = {{CONNECTOR, false}, {TLS, false}, {CONNECTOR, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.road) + (c.stopsInHandler ? ", stopped by its handler too" : ""));
        Server server(serverSettings(c.road));
        const Options options(server.port(), c.road);
        zrkapi_SessionOptions_setMaxEventQueueSize(options, 1'000'000);
        zrkapi_SessionOptions_setFlushPublishedEventsTimeout(options, 30'000);
        std::atomic<zrkapi_Topic*> topic = nullptr;
        std::latch hasAnswered(1);
        Publisher publisher(options, [&](zrkapi_ProviderSession* session, const Message& request) {
            if (request != "HistoryRequest") return;
            zrkapi_Service* const service = zrkapi_Topic_service(topic);
            const Formatter ticks(service), response = Formatter::response(service, idOf(request), "History");
            for (int i = 0; i < NUM_TICKS; ++i) ticks.message("Sample", topic).set("string", std::string(1000, 'a'));
            EXPECT_OK(zrkapi_ProviderSession_publish(session, ticks));
            EXPECT_OK(zrkapi_ProviderSession_sendResponse(session, response, false));
            hasAnswered.count_down();
            if (c.stopsInHandler) {
                EXPECT_EQ(zrkapi_ProviderSession_stop(session), ZRKAPI_ERROR_ILLEGAL_STATE);
            }
        });
        publisher.start();
        publisher.offer(QUOTES);
        const Topic created = publisher.create(topicNamed("a"));
        topic = created;

        Session consumer(options);
        consumer.start();
        const Request request = Request(consumer.open(QUOTES), "History").set("symbol", "a");
        ASSERT_OK(consumer.subscribe({{topicNamed("a"), 1}}));
        consumer.await("SubscriptionStreamsActivated");
        ASSERT_OK(consumer.send(request, 2));
        hasAnswered.wait();
        EXPECT_OK(zrkapi_ProviderSession_stop(publisher));
        std::map<std::string, int> numGot;
        for (std::string type; type != "SubscriptionTerminated"; ++numGot[type]) type = consumer.next().type();
        EXPECT_EQ(numGot["Sample"], NUM_TICKS);
        EXPECT_EQ(numGot["HistoryResponse"], 1);
    }
}

TEST(ProviderSession, missesNothingThatHasArrivedBeforeItsServerIsKilled) {
    for (const Road road : {CONNECTOR, TLS}) {
        SCOPED_TRACE(road);
        std::vector<std::string> command{NETWORK "/simulated_network", "0"};
        if (road == TLS) std::ranges::copy(credentials("server"), std::back_inserter(command));
        Program network(command);
        const Options options(network.awaitPort(), road);
        Publisher publisher(options);
        publisher.start();
        zrkapi_Service* const service = publisher.offer(QUOTES);
        const Topic topic = publisher.create(topicNamed("a"));
        Session consumer(options);
        consumer.start();
        ASSERT_OK(consumer.subscribe({{topicNamed("a"), 1}}));
        publisher.await("TopicRecap");
        ASSERT_OK(publisher.publish(Formatter(service).message("Quote", topic).set("bid", 1)));
        consumer.await("Quote");
        network.interrupt();
        publisher.await("SessionTerminated");
        EXPECT_TRUE(publisher.flush());
        EXPECT_EQ(network.finish(), -1);
    }
}

TEST(Example, publishesQuotesThroughRestartsOfTheServerAndOfThePublisher) {
    Server server;
    const std::string port = std::to_string(server.port());
    Program subscriber({EXAMPLES "/subscribe", "localhost", port, topicNamed("ALDR")});
    subscriber.await("SubscriptionFailure");  // nobody publishes yet
    for (int i = 0; i < 2; ++i) {
        Program publisher({EXAMPLES "/publish_quotes", "localhost", port});
        subscriber.await("bid");
        restart(&server, 2);
        subscriber.await("SessionConnectionUp");
        subscriber.await("bid");
        publisher.interrupt();
        subscriber.await("SubscriptionTerminated");
    }
    subscriber.interrupt();
}

}  // namespace
}  // namespace Tarnwell::kit
