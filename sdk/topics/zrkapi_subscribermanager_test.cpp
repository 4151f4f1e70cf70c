/*
 * Drives the subscriber manager with requests, published events and topics or services that come
 * and go, and compares all it writes with expected lines. A line that starts with a connection's
 * letter is a packet to it: message type, "+" if more replies to the same request follow, then the
 * contents. Other lines are events for the publisher, with "#" and the topic id while the topic is
 * created. take() hands out the lines written since its last call, so tests also call it to drop
 * the output of their set-up. Topic ids count down from -2 in the order in which topics first
 * appear, which is why the expected ids depend on the order of the calls.
 */
#include "zrkapi_subscribermanager.h"

#include <gmock/gmock.h>

#include <thread>

#include "qutl_testobserver.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_testprovider.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

constexpr int WHOLE = ZRKAPI_FRAGMENT_NONE, START = ZRKAPI_FRAGMENT_START, MIDDLE = ZRKAPI_FRAGMENT_INTERMEDIATE,
              END = ZRKAPI_FRAGMENT_END;

struct Subscribers : qutl::LoggerManagerTest, TestProvider {
    // Created, and subscribed to by these connections, with nothing written down.
    Ref<TopicImpl> topicWith(const std::string& name, const std::vector<ConnectionContext>& connections) {
        // The topic is created before anyone subscribes. In the other order the manager would meet
        // a subscribed topic without a publisher. If recaps are supported, each subscription here
        // also leaves an id for takeIds().
        const Ref<TopicImpl> topic = create("//ns/svc/" + name);
        for (const ConnectionContext& connection : connections) subscribe(connection, {"//ns/svc/" + name});
        take();
        return topic;
    }
    // All fragments travel in one event, so one bad fragment refuses the others as well. To test
    // fragments that arrive separately, call this once for each.
    int publishRecap(const Ref<TopicImpl>& topic, const OwnedCorrelationId& id, const std::vector<int>& fragments) {
        const auto event = make<TestPublishEvent>();
        for (const int fragment : fragments) event->addRecap(topic, id, fragment);
        return subscribers->publish(*event);
    }
    // The managers are made anew after the thresholds are set, so the tests call this before they
    // subscribe anyone.
    void logFrom(uint8_t severity) {
        manager.categories().setDefaultThresholdLevels({0, severity, 0, 0});
        manager.categories().setAllThresholdLevels({0, severity, 0, 0});
        makeManagers();
    }

    // Initialised after both base classes, which it needs, and before the body of each test, so
    // "//ns/svc" is registered from the start.
    const Ref<ServiceImpl> service = registerService("//ns/svc");
};

// Gives two upper-case digits for a byte, high half first. The loop variable has to be unsigned:
// with a signed char, 0xF5 >> 4 would be negative and index outside the digits.
std::string hex(const qenbb::Blob& blob) {
    std::string text;
    for (const unsigned char byte : qenbb::BlobUtil::bytesOf(blob))
        text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return text;
}

}  // namespace

// ---- Subscriptions

TEST_F(Subscribers, getAReplyForEachTopic) {
    // Three outcomes in one request. The first topic finds its service although the case differs,
    // and its options stay in the reply but not in the event. The second has no topic after the
    // service, the third no registered service; both get id 0 and result 5. The topics are handled
    // one by one, so the event for the first comes before the reply for the second.
    subscribe(A, {"//ns/SVC/a?x=1", "//ns/svc/", "//ns/other/a"});
    EXPECT_THAT(take(), ElementsAre("A 1209+ //ns/SVC/a?x=1 -2 0", "TopicSubscribed //ns/SVC/a",
                                    "A 1209+ //ns/svc/ 0 5 Invalid subscription topic.",
                                    "A 1209 //ns/other/a 0 5 Cannot find the corresponding registered service"));

    // Only the topic strings are filled in here. Such a request is dropped as a whole, without
    // even a refusal.
    apimsg::SubscriptionRequest withoutNumbers;
    withoutNumbers.topicStringList = {"//ns/svc/b"};
    subscribers->handleSubscriptionRequest(withoutNumbers, requester(A));
    EXPECT_THAT(take(), IsEmpty());
}

TEST_F(Subscribers, getTheseBytes) {
    qutl::ObjectCategory category;
    LoggingUtil::initInstanceCategory(&category, "test", 0);
    // The sender is used directly, without a manager, so nothing but its own encoding decides the
    // bytes.
    const SubscriberSender sender(context, category);
    sender.acceptSubscription({requester(A, {1, 2}), true}, "t", 7);
    sender.answerUnsubscription({Requester(A), false}, 7, true);
    // Made by hand with fixed ids. The first serves as the control topic and is also one of the
    // two topics announced on it.
    const Ref<TopicImpl> two[] = {make<TopicImpl>(-2, 0, "//ns/svc/A", "", service),
                                  make<TopicImpl>(-3, 0, "//ns/svc/BC", "", service)};
    sender.announce({two[0], {A}}, two, true);

    const struct {
        const char *header, *payload;
    } expected[] = {
        // type, length; words of header, padding and context words; service code; encoding, flags; context id
        {"04B9 00000040 00070205 00000000 02000001 00000001 00000002",
         "3080A0803080800174A180800100A58000000000820107830107A4800000000000000000"},
        {"04BB 00000034 00068105 00000000 02000000 00000000", "3080A0803080A080800100A58000000000810107000000000000"},
        {"04BD 0000005C 00060105 00000000 00000000 00000000",
         "0000000000000001 FFFFFFFFFFFFFFFE 00000000 340F2712 000000F5 00000001 000000000000000000000000 "
         "02 3080A080308080014100003080800242430000000000 00"},
    };
    // The blanks in the expected text only group it for the reader, so they are removed before
    // comparing.
    const auto withoutBlanks = [](std::string text) { return std::erase(text, ' '), text; };
    for (size_t i = 0; i < std::size(expected); ++i) {
        // The first two bytes of the header are left out of the comparison.
        EXPECT_EQ(hex(qenbb::BlobUtil::copyOf(proxy->sent(i).header.bytes().substr(2))),
                  withoutBlanks(expected[i].header));
        EXPECT_EQ(hex(proxy->sent(i).payload), withoutBlanks(expected[i].payload));
    }
}

TEST_F(Subscribers, areToldOfOnlyWhenTheFirstComesAndTheLastGoes) {
    const Ref<TopicImpl> topic = topicWith("a", {});
    subscribe(A, {"//ns/svc/a"});
    subscribe(B, {"//ns/svc/a"});
    // A subscribes a second time. It gets a reply like the first one, but the publisher hears
    // nothing, since the topic already has subscribers.
    subscribe(A, {"//ns/svc/a"});
    EXPECT_THAT(take(),
                ElementsAre("A 1209 //ns/svc/a -2 0", "TopicSubscribed //ns/svc/a #-2; TopicActivated //ns/svc/a #-2",
                            "B 1209 //ns/svc/a -2 0", "A 1209 //ns/svc/a -2 0"));
    EXPECT_TRUE(topic->isActive());

    // One removal ends A's subscription although A asked for it twice, so the second -2 is refused
    // with 11, as is -9, which A never had. B still holds the topic, so the publisher is told only
    // after B has left too.
    unsubscribe(A, {-2, -2, -9});
    unsubscribe(B, {-2});
    const std::string rest = " //ns/svc/a Received unsubscription request for the topic from subscriber #-2";
    EXPECT_THAT(take(), ElementsAre("A 1211+ -2 0", "A 1211+ -2 11", "A 1211 -9 11", "B 1211 -2 0",
                                    "TopicDeactivated" + rest + "; TopicUnsubscribed" + rest));
    EXPECT_FALSE(topic->isActive());
    // Both counts are unsigned, so the sum is 0 only if each of them is.
    EXPECT_EQ(subscribers->numSubscribedTopics() + subscribers->numSubscribedConnections(), 0u);
}

TEST_F(Subscribers, goWithTheirConnection) {
    // The topics get the ids -2, -3 and -4. B shares only the last, so c outlives A's connection
    // and isn't among the topics reported as unsubscribed, which come in one event, b before a.
    subscribe(A, {"//ns/svc/a", "//ns/svc/b", "//ns/svc/c"});
    subscribe(B, {"//ns/svc/c"});
    take();
    subscribers->handleConnectionDown(A);
    const std::string reason = " Connection on which the topic is available has gone down";
    EXPECT_THAT(take(),
                ElementsAre("TopicUnsubscribed //ns/svc/b" + reason + "; TopicUnsubscribed //ns/svc/a" + reason));
    EXPECT_FALSE(subscribers->isSubscribed(A, -4));
    EXPECT_TRUE(subscribers->isSubscribed(B, -4));
}

TEST_F(Subscribers, waitForTheEndOfARegistrationThatIsHalfDone) {
    // While the service is half registered for a connection, that connection's requests for it
    // wait. The malformed topic needs no service and is refused at once.
    registrar->partlyRegistered["//ns/svc"] = {A, B};
    subscribe(A, {"//ns/svc/a", "bad"});
    subscribe(B, {"//ns/svc/b"});
    EXPECT_THAT(take(), ElementsAre("A 1209 bad 0 5 Invalid subscription topic."));
    // Completes the registration for A alone, so B's request goes on waiting. The late reply still
    // has its "+", which follows from the topic's place in the request, not from when the reply is
    // sent.
    context.deferredRequestManager->serviceRegistered({}, service, A);
    EXPECT_THAT(take(), ElementsAre("A 1209+ //ns/svc/a -2 0", "TopicSubscribed //ns/svc/a"));

    // Deregistering also ends B's waiting request: when the service is registered again and
    // completed for B, nothing is left to answer.
    deregister("//ns/svc");
    take();
    context.deferredRequestManager->serviceRegistered({}, registerService("//ns/svc"), B);
    EXPECT_THAT(take(), IsEmpty());
}

TEST_F(Subscribers, resubscribeToAnyTopicButAControlTopic) {
    // Without this the publisher couldn't be asked for the recap that the resubscription needs.
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> topic = topicWith("a", {});
    subscribe(A, {"//ns/svc/ZRK:CONTROL/TOPICLIST"});
    take();
    // A resubscription is matched by id: -2 is the created topic, -3 the control topic that A
    // opened, and -4 doesn't exist. The last two are refused with id 0 and result 11.
    resubscribe(B, {{"//ns/svc/a?x", -2}, {"control", -3}, {"unknown", -4}});
    EXPECT_THAT(take(), ElementsAre("B 1217+ //ns/svc/a?x -2 0", "TopicRecap //ns/svc/a true #-2",
                                    "B 1217+ control 0 11", "B 1217 unknown 0 11"));
    EXPECT_EQ(publishRecap(topic, takeIds().at(0), {WHOLE}), 0);
    // Resubscribing doesn't make B a subscriber, so this tick reaches nobody and the one packet is
    // the recap. It is marked 9999, where a recap after a subscription has 10000.
    EXPECT_EQ(publishTick(topic), 0);
    EXPECT_THAT(take(), ElementsAre("B 1213 -2:1/9999"));
}

TEST_F(Subscribers, areToldOfWithTheirOptionsWhereThatIsWanted) {
    // Asks for the events that carry the subscriber's full topic string. Without it, a second
    // subscription to a topic is answered but not reported.
    makeManagers(true);
    subscribe(A, {"//ns/svc/a?1", "//ns/svc/a?2"});
    // Uses the id that the first subscription got. Here the publisher is told before the reply
    // goes out, whereas after a subscription the reply comes first.
    resubscribe(A, {{"//ns/svc/a?3", -2}});
    EXPECT_THAT(
        take(),
        ElementsAre(
            StartsWith("A 1209+"), "TopicSubscribed //ns/svc/a //ns/svc/a?1", StartsWith("A 1209"),
            "TopicResubscribed //ns/svc/a Received subscription request for the same topic from subscriber "
            "//ns/svc/a?2",
            "TopicResubscribed //ns/svc/a Received resubscription request for the topic from subscriber //ns/svc/a?3",
            StartsWith("A 1217")));
}

// ---- The control topic

TEST_F(Subscribers, ofAControlTopicGetTheTopicsInListsOfAThousand) {
    Lines names;
    // 2500 topics take the ids -2 to -2501, so the control topic becomes -2502. They are sent in
    // lists of 1000, 1000 and 500, each with its own sequence number. The publisher gets no event
    // about the control topic.
    for (int i = 0; i < 2500; ++i) names.push_back("//ns/svc/" + std::to_string(i));
    ASSERT_EQ(topics->createTopics(listOf(names), {false, true}, nullptr), 0);
    EXPECT_EQ(subscribers->numAvailableTopics(*service), 2500u);
    take();
    subscribe(A, {"//ns/svc/ZRKCONTROL/TOPICLIST"});
    EXPECT_THAT(take(), ElementsAre("A 1209 //ns/svc/ZRKCONTROL/TOPICLIST -2502 0", "A 1213 -2502:1/10002 1000",
                                    "A 1213 -2502:2/10002 1000", "A 1213 -2502:3/10002 500"));
}

TEST_F(Subscribers, ofAControlTopicLearnOfChangesEachOnItsOwnStream) {
    const ConnectionContext D = proxy->connect(3);
    for (const auto& connection : {A, B, C}) subscribe(connection, {"//ns/svc/ZRK:CONTROL/TOPICLIST"});
    take();
    // The other spelling of the control topic is a topic of its own, with id -3 and its own
    // sequence. Nothing has been created yet, and still D gets one packet, with an empty list.
    subscribe(D, {"//ns/svc/ZRKCONTROL/TOPICLIST"});
    EXPECT_THAT(take(), ElementsAre(StartsWith("D 1209"), "D 1213 -3:1/10002"));

    // Sending to B fails, which mustn't keep the announcement from A and C.
    proxy->connection(B).sendResult = -1;
    // The first lists for A, B and C took the numbers 1 to 3 on stream -2, so the announcement is
    // number 4 there but number 2 on D's stream.
    const Ref<TopicImpl> topic = create("//ns/svc/a/b");
    EXPECT_THAT(take(), ElementsAre(StartsWith("ResolutionSuccess"), StartsWith("TopicCreated"),
                                    "D 1213 -3:2/10002 a/b", "A 1213 -2:4/10002 a/b", "C 1213 -2:4/10002 a/b"));
    // Leaves C as the only listener on stream -2, and none on -3, so the deletion is announced
    // once, as event 10003.
    unsubscribe(A, {-2});
    subscribers->handleConnectionDown(D);
    topics->deleteTopics({&topic, 1});
    EXPECT_THAT(take(), ElementsAre("A 1211 -2 0", "C 1213 -2:5/10003 a/b", StartsWith("TopicDeleted")));
}

// ---- Topics end

TEST_F(Subscribers, stayWithATopicThatIsDeletedAndAreServedWhenItIsCreatedAgain) {
    const Ref<TopicImpl> topic = topicWith("a", {A, B});
    // Set after the subscriptions, so that these haven't asked for recaps and the ids taken below
    // come from the second creation.
    service->publisherSupportsRecap = true;
    topics->deleteTopics({&topic, 1});
    // Publishing on the deleted topic succeeds but sends nothing and uses up no number: the next
    // tick that is sent is still number 1.
    EXPECT_EQ(publishTick(topic), 0);
    EXPECT_THAT(take(), ElementsAre("TopicDeactivated //ns/svc/a Topic has been deleted by publisher #-2",
                                    "TopicDeleted //ns/svc/a Topic has been deleted by publisher #-2"));

    // The subscribers keep the topic alive, so creating it again gives the same object and id. The
    // topic becomes active at once, and a recap is asked for once per subscriber, since both have
    // missed what happened meanwhile.
    EXPECT_EQ(create("//ns/svc/a"), topic);
    EXPECT_EQ(publishTick(topic), 0);
    EXPECT_THAT(take(), ElementsAre(StartsWith("ResolutionSuccess"), "TopicCreated //ns/svc/a #-2",
                                    "TopicActivated //ns/svc/a #-2", "TopicRecap //ns/svc/a false #-2",
                                    "TopicRecap //ns/svc/a false #-2", "A 1213 -2:1", "B 1213 -2:1"));
    const auto ids = takeIds();
    EXPECT_TRUE(subscribers->isPendingRecap(ids.at(1), -2, B));
    // Deletion cancels the pending recaps although the subscriptions stay, so an id from before
    // can't be used after the next creation.
    topics->deleteTopics({&topic, 1});
    EXPECT_FALSE(subscribers->isPendingRecap(ids.at(1), -2, B));
}

TEST_F(Subscribers, loseATopicThatIsTerminated) {
    // A holds both topics and gets one packet with both ids; B holds only the first. The publisher
    // sees the topics deactivated and unsubscribed before these packets, and deleted after them.
    const Ref<TopicImpl> both[] = {topicWith("a", {A, B}), topicWith("b", {A})};
    topics->terminateSubscriptionsOnTopics(both, "Closed");
    const std::string deleted = " Topic has been deleted by publisher",
                      ended = " Topic has been terminated by publisher";
    EXPECT_THAT(
        take(),
        ElementsAre("TopicDeactivated //ns/svc/a" + deleted + " #-2; TopicDeactivated //ns/svc/b" + deleted + " #-3",
                    "TopicUnsubscribed //ns/svc/a" + deleted + "; TopicUnsubscribed //ns/svc/b" + deleted,
                    "A 1212 -3 -2 0 Closed", "B 1212 -2 0 Closed",
                    "TopicDeleted //ns/svc/a" + ended + " #-2; TopicDeleted //ns/svc/b" + ended + " #-3"));
    EXPECT_FALSE(topics->findTopic(-2));

    // The same name now gets id -4: the terminated topic is gone and its id isn't used again.
    // Without a reason, the subscriber is sent a default text.
    const Ref<TopicImpl> third = topicWith("a", {A});
    topics->terminateSubscriptionsOnTopics({&third, 1}, nullptr);
    EXPECT_EQ(take().at(2), "A 1212 -4 0 Subscription terminated by publisher");
}

TEST_F(Subscribers, loseTopicsInSeveralPacketsWhereOneWouldBeTooLarge) {
    const Ref<TopicImpl> three[] = {topicWith("a", {A}), topicWith("b", {A}), topicWith("c", {A})};
    topics->terminateSubscriptionsOnTopics(three, std::string(5 << 20, 'x').c_str());
    const Lines lines = take();
    EXPECT_EQ(lines.at(2).substr(0, 16), "A 1212 -4 -3 0 x");
    EXPECT_EQ(lines.at(3).substr(0, 13), "A 1212 -2 0 x");
}

TEST_F(Subscribers, areForgottenWithTheirService) {
    topicWith("a", {A, B});
    // Topic b is subscribed to but never created, so it is only reported as unsubscribed, and
    // without an id. The control topic isn't reported at all, yet it has to go as well for the
    // counts to reach 0.
    subscribe(A, {"//ns/svc/b", "//ns/svc/ZRK:CONTROL/TOPICLIST"});
    take();
    deregister("//ns/svc");
    const std::string reason = " Service that has been deregistered by publisher";
    EXPECT_THAT(take(),
                ElementsAre("TopicDeactivated //ns/svc/a" + reason + " #-2; TopicUnsubscribed //ns/svc/a" + reason +
                                " #-2; TopicUnsubscribed //ns/svc/b" + reason,
                            "TopicDeleted //ns/svc/a Service of the topic has been deregistered by publisher #-2"));
    EXPECT_EQ(subscribers->numSubscribedConnections() + subscribers->numAvailableTopics(*service), 0u);
    EXPECT_FALSE(topics->findTopic(-3));
}

// ---- Ticks

TEST_F(Subscribers, getTheirTicksOfAnEventInOnePacket) {
    const Ref<TopicImpl> a = topicWith("a", {A, B}), b = topicWith("b", {B}), nobodys = topicWith("c", {});
    const auto event = make<TestPublishEvent>();
    // The first topic comes twice, on either side of b and of one without subscribers. Each
    // connection must get its ticks in the order of the event, as B's packet shows: -2:1, -3:1,
    // -2:2.
    for (const auto& topic : {a, b, nobodys, a}) event->addTick(topic);
    // Unsubscribes while publish() is still running. If publish() held the manager's mutex while
    // flushing, this would deadlock.
    proxy->onFlush = [&](const ConnectionContext& connection) { unsubscribe(connection, {-2}); };  // needs the mutex
    EXPECT_EQ(subscribers->publish(*event), 0);
    EXPECT_THAT(take(), ElementsAre("A 1213 -2:1 -2:2", "B 1213 -2:1 -3:1 -2:2", "A 1211 -2 0", "B 1211 -2 0",
                                    StartsWith("TopicDeactivated")));
    proxy->onFlush = nullptr;

    // C says it already has the ticks up to 41, so the next one must be 42; starting at 1 would
    // look like old data to it.
    subscribe(C, {"//ns/svc/c"}, 41);
    take();
    EXPECT_EQ(publishTick(nobodys), 0);
    EXPECT_THAT(take(), ElementsAre("C 1213 -4:42"));
}

TEST_F(Subscribers, getTheTicksThatCanBeSent) {
    logFrom(qutl::Severity::WARN);
    const Ref<TopicImpl> a = topicWith("a", {A, B}), large = topicWith("b", {A}), deleted = topicWith("c", {A});
    topics->deleteTopics({&deleted, 1});
    take();
    auto event = make<TestPublishEvent>();
    // Only the broken tick is left out; number 2 still reaches A, though publish() reports the
    // encoding error. The log has one failure for the cache and one each for the packets to A and
    // B.
    event->addTick(a, 1).isMalformed = true;
    event->addTick(deleted);
    event->addTick(a, 2);
    proxy->connection(B).sendResult = ZRKAPI_ERROR_IO_ERROR;
    EXPECT_TRUE(failsWith(subscribers->publish(*event), ZRKAPI_ERROR_UNKNOWN, "BER encoding error for publish event"));
    // A late subscriber shows what was cached: number 2, but not the broken number 1.
    subscribe(C, {"//ns/svc/a"});
    EXPECT_THAT(take(), ElementsAre("A 1213 -2:2", StartsWith("C 1209"), "C 1213 -2:2"));
    EXPECT_THAT(observer->takeLines(),
                ElementsAre(HasSubstr("Error caching tick."), HasSubstr("Error appending tick."),
                            HasSubstr("Error appending tick."),
                            "WARN zrkapi.subscribermanager.{0} Trying to publish on topic that has not been created. "
                            "Topic = //ns/svc/c"));

    event = make<TestPublishEvent>();
    // Nobody subscribes to this topic, yet the error is reported, as a tick is encoded for the
    // cache too.
    event->addTick(topicWith("d", {})).isMalformed = true;
    EXPECT_EQ(subscribers->publish(*event), ZRKAPI_ERROR_UNKNOWN);

    event = make<TestPublishEvent>();
    // A's packet would also hold the 12 MiB tick and is lost whole, number 3 included. C has only
    // the first topic and gets number 3. The size error is the one returned, not the encoding
    // error of number 4.
    event->addTick(a, 3);
    event->addTick(a, 4).isMalformed = true;
    event->addTick(large).builder.appendSpace(12 << 20);
    EXPECT_TRUE(failsWith(subscribers->publish(*event), ZRKAPI_ERROR_IO_ERROR, "Message is too large to send."));
    EXPECT_THAT(take(), ElementsAre("C 1213 -2:3"));
}

TEST_F(Subscribers, getNoTicksOfAnotherSessionsTopic) {
    // Another session numbers its topics the same way, so both topics have the id -2. A lookup by
    // id alone would publish the foreign tick on this session's topic.
    TestProvider other(context.sessionId + 1);
    other.registerService("//ns/svc");
    const Ref<TopicImpl> own = create("//ns/svc/a"), others = other.create("//ns/svc/b");
    ASSERT_EQ(own->id, others->id);
    logFrom(qutl::Severity::WARN);
    EXPECT_EQ(publishTick(others, 1), 0);
    EXPECT_THAT(observer->takeLines(), ElementsAre(HasSubstr("topic that has not been created. Topic = //ns/svc/b")));
    take();
    // Number 1 would be sent to a subscriber that has 0 if it had been cached. No such packet
    // comes, so the foreign tick left no trace.
    subscribe(A, {"//ns/svc/a"}, 0);
    EXPECT_THAT(take(), ElementsAre(StartsWith("A 1209"), StartsWith("TopicSubscribed")));
}

TEST_F(Subscribers, whoComeLateGetCachedTicksOrARecap) {
    const Ref<TopicImpl> topic = topicWith("a", {B}), fromItsStart = topicWith("b", {B});
    // The cache then holds 15 to 17 for the first topic and 0 to 2 for the second. A subscriber at
    // 10 misses 11 to 14, so it needs a recap, or gets all that is cached if there are none. At 14
    // the cache follows on without a gap. At 0 a recap is preferred even though number 1 is
    // cached.
    for (const int number : {15, 16, 17}) ASSERT_EQ(publishTick(topic, number), 0);
    for (const int number : {0, 1, 2}) ASSERT_EQ(publishTick(fromItsStart, number), 0);
    const Lines all{"A 1213 -2:15", "A 1213 -2:16", "A 1213 -2:17"};
    const struct {
        const char* topic;
        int has;
        bool supportsRecap;
        Lines expected;
    } cases[] = {{"//ns/svc/a", 10, true, {"TopicRecap //ns/svc/a false #-2"}},
                 {"//ns/svc/a", 10, false, all},
                 {"//ns/svc/a", 14, true, all},
                 {"//ns/svc/a", 16, true, {all[2]}},
                 {"//ns/svc/a", 16, false, {all[2]}},
                 {"//ns/svc/a", 17, true, {}},
                 {"//ns/svc/b", 0, true, {"TopicRecap //ns/svc/b false #-3"}},
                 {"//ns/svc/b", 0, false, {"A 1213 -3:1", "A 1213 -3:2"}},
                 {"//ns/svc/b", 1, true, {"A 1213 -3:2"}}};
    // Gives what follows the reply, so at least one line must have come. B stays subscribed
    // throughout, so A's repeated requests cause no event about the subscription itself.
    const auto subscribeFrom = [&](const char* topicString, int has) {
        take();
        subscribe(A, {topicString}, has);
        const Lines lines = take();
        return Lines(lines.begin() + 1, lines.end());
    };
    for (const auto& c : cases) {
        service->publisherSupportsRecap = c.supportsRecap;
        EXPECT_EQ(subscribeFrom(c.topic, c.has), c.expected) << c.topic << ' ' << c.has;
    }

    service->publisherSupportsRecap = true;  // but who should make one?
    // A deleted topic has no publisher to ask for a recap, so the cached ticks are sent instead.
    topics->deleteTopics({&fromItsStart, 1});
    EXPECT_THAT(subscribeFrom("//ns/svc/b", 0), ElementsAre("A 1213 -3:1", "A 1213 -3:2"));
}

// ---- Recaps

TEST_F(Subscribers, getRecapsWholeOrInTheOrderOfFragments) {
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> topic = topicWith("a", {B});
    const struct {
        std::vector<int> fragments;
        const char* refusal;  // of the last
    } cases[] = {
        {{WHOLE}, nullptr},
        {{START, END}, nullptr},
        {{START, MIDDLE, END}, nullptr},
        {{END}, "Trying to publish an end fragment for a recap message for CorrelationId = [ valueType=POINTER"},
        {{MIDDLE}, "Trying to publish an intermediate fragment for recap Message with CorrelationId = "},
        {{START, START}, "Trying to publish multiple start fragments for CorrelationId = "},
        {{WHOLE, WHOLE}, "InvalidCorrelationId = [ valueType=POINTER"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.fragments));
        // Two subscriptions of one connection to one topic give two separate recap ids: one for
        // the fragments sent in a single event, one for those sent singly. They are picked from
        // the end because the first round also finds B's id.
        subscribe(A, {"//ns/svc/a", "//ns/svc/a"});
        const auto ids = takeIds();
        const OwnedCorrelationId &together = ids.back(), &oneByOne = ids.at(ids.size() - 2);
        take();

        // In a single event one wrong fragment refuses them all: nothing is sent and the recap
        // stays pending.
        EXPECT_EQ(publishRecap(topic, together, c.fragments), c.refusal ? 1 : 0);
        EXPECT_EQ(subscribers->isPendingRecap(together, -2, A), c.refusal != nullptr);
        std::string packet = "A 1213";
        for (size_t i = 0; i < c.fragments.size(); ++i) packet += " -2:1/10000";
        EXPECT_EQ(take(), c.refusal ? Lines() : Lines{packet});
        // Shows that a refused event leaves no half-begun recap, as a fresh start and end are
        // accepted. After a success the id is used up and the same call is refused.
        EXPECT_EQ(publishRecap(topic, together, {START, END}), c.refusal ? 0 : 1);

        for (const int& fragment : c.fragments) {
            // Sent singly, the earlier fragments are accepted and only the last is refused. It is
            // found by address because its value can occur twice, as in START, START.
            EXPECT_EQ(publishRecap(topic, oneByOne, {fragment}), c.refusal && &fragment == &c.fragments.back() ? 1 : 0);
        }
        if (c.refusal) {
            EXPECT_THAT(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), StartsWith(c.refusal));
        }
    }
}

TEST_F(Subscribers, getNothingOfAnEventWithAWrongRecap) {
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> a = topicWith("a", {A}), b = topicWith("b", {B});
    const auto ids = takeIds();
    // The first id is real but was issued for b, the second was never issued for a recap. Either
    // one refuses the whole event, including the correct tick for b.
    for (const OwnedCorrelationId& id : {ids.at(1), OwnedCorrelationId(intId(5))}) {
        const auto event = make<TestPublishEvent>();
        event->addTick(b);
        event->addRecap(a, id);
        EXPECT_EQ(subscribers->publish(*event), 1);
    }
    EXPECT_STREQ(
        zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG),
        "InvalidCorrelationId = [ valueType=INT classId=0 value=5 ] specified for recap message inside of event "
        "to be published.");

    // One that is skipped doesn't hand its connection on to the next.
    const auto event = make<TestPublishEvent>();
    event->addRecap(a, ids.at(0));
    event->addRecap(b, ids.at(1));
    event->addTick(b);
    // Comes after the event is built, so the recap for the first topic is skipped when it is
    // published. B's recap and tick still go out, to B alone.
    a->removeCreation();
    EXPECT_EQ(subscribers->publish(*event), 0);
    EXPECT_THAT(take(), ElementsAre("B 1213 -3:1/10000 -3:2"));
}

TEST_F(Subscribers, canStillGetARecapThatCouldNotBeSent) {
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> a = topicWith("a", {A}), b = topicWith("b", {B});
    const OwnedCorrelationId id = takeIds().at(0);
    // The end fragment is the one that can fail, after the tick for B and the start fragment have
    // been added. A failure must leave the recap as it was before the event, without its start.
    const auto publish = [&](bool isMalformed, size_t numBytes) {
        const auto event = make<TestPublishEvent>();
        event->addTick(b);
        event->addRecap(a, id, START);
        TestPublishEvent::Message& end = event->addRecap(a, id, END);
        end.isMalformed = isMalformed;
        end.builder.appendSpace(numBytes);
        return subscribers->publish(*event);
    };
    EXPECT_EQ(publish(true, 0), ZRKAPI_ERROR_UNKNOWN);
    EXPECT_EQ(publish(false, 12 << 20), ZRKAPI_ERROR_IO_ERROR);
    // B got its tick both times, while A got no part of a recap, so the same id can be answered
    // once more below.
    EXPECT_THAT(take(), ElementsAre("B 1213 -3:1", "B 1213 -3:2"));
    EXPECT_EQ(publish(false, 0), 0);
    EXPECT_THAT(take(), ElementsAre("B 1213 -3:3", "A 1213 -2:1/10000 -2:1/10000"));
}

TEST_F(Subscribers, areToldOfARecapThatIsBrokenOff) {
    logFrom(qutl::Severity::WARN);
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> topic = topicWith("a", {A, B, C});
    auto ids = takeIds();
    // Only B's recap is begun; those of A and C are still unanswered.
    ASSERT_EQ(publishRecap(topic, ids.at(1), {START}), 0);
    take();

    // Destroying an id before its first fragment is only logged, because A hasn't received part of
    // a recap.
    ids[0] = {};
    EXPECT_THAT(observer->takeLines(), ElementsAre(HasSubstr(" destroyed without completing a recap response")));
    // B already has the start, and the rest can't come any more, so it is told that its
    // subscription has ended. The manager itself keeps B subscribed.
    ids[1] = {};
    EXPECT_THAT(observer->takeLines(), ElementsAre(HasSubstr(" destroyed without"), HasSubstr("Terminating")));
    EXPECT_THAT(take(), ElementsAre("B 1212 -2 0 Subscription terminated due to bad publisher"));
    EXPECT_TRUE(subscribers->isSubscribed(B, -2));

    makeManagers();  // the third id outlives its manager
    ids.clear();
    EXPECT_THAT(observer->takeLines(), IsEmpty());
}

// ---- Threads

TEST_F(Subscribers, getTicksInTheOrderOfTheirNumbersWhileAllElseGoesOn) {
    constexpr int rounds = 150;
    service->publisherSupportsRecap = true;
    const Ref<TopicImpl> steady = topicWith("steady", {C});
    registerService("//ns/brief");

    std::vector<std::jthread> threads;
    const auto repeat = [&](auto action) {
        // The action is copied into the thread, but what it captured by reference stays on the
        // test's stack, so the threads must end before the test does.
        threads.emplace_back([=] {
            for (int i = 0; i < rounds; ++i) action();
        });
    };
    // Four publishers share one topic, so numbering a tick and sending it must be one step, or C
    // would get numbers out of order.
    for (int i = 0; i < 4; ++i) repeat([&] { EXPECT_EQ(publishTick(steady), 0); });
    repeat([&] {
        subscribe(A, {"//ns/svc/a", "//ns/brief/a", "//ns/svc/ZRK:CONTROL/TOPICLIST"});
        // No deletion has taken the topic from under its subscriber.
        EXPECT_TRUE(subscribers->isSubscribed(A, context.topicRegistry->createTopic("//ns/svc/a")->id));
        subscribers->handleConnectionDown(A);
    });
    repeat([&] {
        const Ref<TopicImpl> both[] = {create("//ns/svc/a"), create("//ns/brief/a")};
        topics->deleteTopics(both);
    });
    // Dropping the ids destroys recaps that are still pending while the other threads subscribe,
    // delete and deregister.
    repeat([&] { takeIds(); });
    repeat([&] {
        deregister("//ns/brief");
        registerService("//ns/brief");
    });
    // Destroying a jthread joins it, so everything below sees the finished state.
    threads.clear();

    // C's ticks must run from 1 to 600 = 4 * 150 without a gap, a repeat or a swap. The other
    // lines may be mixed in any way.
    int number = 0;
    for (const std::string& line : take()) {
        if (line.starts_with("C ")) {
            ASSERT_EQ(line, "C 1213 -2:" + std::to_string(++number));
        }
    }
    EXPECT_EQ(number, 4 * rounds);
    EXPECT_EQ(subscribers->numSubscribedTopics(), 1u);
}
