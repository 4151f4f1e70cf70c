/*
 * Checks how publish, admin, contribution and response events take, refuse and keep their
 * messages. The fixture makes a service with one topic, the holder of the admin service and a
 * recap request that still waits for its answer. Its helpers drive the events through the C
 * functions, and the results show in the encoded header, in the text read back and in the state of
 * the event. After refusals the tests look at what the event still holds, since a refused call
 * must leave no trace. Tests of contributions put another service and topic into the fixture,
 * which the helpers then use.
 */
#include <gmock/gmock.h>

#include "qor_testfailingnew.h"
#include "zrkapi_outresponseeventimpl.h"
#include "zrkapi_recapcorrelationidutil.h"
#include "zrkapi_testpublisher.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The order of the members matters: recapId is made from the map in pending, plainId from recapId,
// and id points into plainId.
struct Events : testing::Test {
    Ref<ServiceImpl> service = makeTestService("//test/ticks");
    Ref<TopicImpl> topic = makeTestTopic(service);
    std::shared_ptr<AdminServiceHolder> holder = std::make_shared<AdminServiceHolder>();

    const std::shared_ptr<PendingRecapRequestsMap> pending = std::make_shared<PendingRecapRequestsMap>();
    const OwnedCorrelationId recapId = RecapCorrelationIdUtil::create([](uint64_t) {}, pending);
    const zrkapi_CorrelationId plainId = recapId;
    const zrkapi_CorrelationId* const id = &plainId;

    Events() {
        // The service does not keep the holder alive, so a test that resets holder ends the
        // session as far as the service can tell.
        service->adminServiceHolder = holder;
        // Without this entry the id would belong to no waiting request, and a recap that names it
        // would be refused.
        pending->add(RecapCorrelationIdUtil::key(*id),
                     std::make_shared<RecapRequestContext>(
                         RecapRequestContext{topic, RecapRequestContext::NEW_SUBSCRIPTION, NO_CONNECTION}));
    }

    // The type goes in as a Name here and as text in recap, so the helpers use both ways of naming
    // it.
    int append(const TestEvent& event, const char* type) const {
        return zrkapi_EventFormatter_appendMessage(event, nullptr, Name(type), topic.get());
    }
    // A null type stands for the Recap type of the service, and a null requestId makes a recap
    // that nobody asked for.
    int recap(const TestEvent& event, const char* type, const zrkapi_CorrelationId* requestId, int fragment = 0) const {
        return zrkapi_EventFormatter_appendFragmentedRecapMessage(event, type, nullptr, topic.get(), requestId,
                                                                  fragment);
    }
    // adopt takes over the reference that the C function hands out. EXPECT stands here because
    // ASSERT needs a function that returns void.
    TestEvent createResponse() const {
        zrkapi_Event* event = nullptr;
        EXPECT_EQ(zrkapi_Service_createResponseEvent(service.get(), id, &event), 0);
        return TestEvent(Ref<EventImpl>::adopt(static_cast<EventImpl*>(event)));
    }
};

using PublishEvent = Events;
using ResponseEvent = Events;

}  // namespace

TEST_F(PublishEvent, marksRecapsAndFragmentsInTheHeader) {
    const TestEvent event(service);
    // Looks at the message just appended. Flags from 0xC00 up have both 0x400, which marks a
    // recap, and 0x800, which marks one that was asked for; just these messages carry the id of a
    // request.
    const auto expect = [&](int rc, uint32_t eventId, uint32_t flags) {
        ASSERT_EQ(rc, 0);
        const std::string bytes = event.encode();
        EXPECT_EQ(apimsg::SubscriptionDataEvent(bytes.data()).eventId(), eventId);
        EXPECT_EQ(apimsg::SubscriptionDataEvent(bytes.data()).extended2Word(), flags);
        EXPECT_EQ(static_cast<PublishEventImpl&>(*event.event).messages().back()->metadata.recapId != nullptr,
                  flags >= 0xC00);
    };
    expect(append(event, "Flat"), 1, 0x0F5);
    // Where no type is named, the event id tells the kind of recap: 10000 if nobody asked for it,
    // 9999 if it answers a request.
    expect(recap(event, nullptr, nullptr), 10000, 0x4F5);
    expect(recap(event, nullptr, id), 9999, 0xCF5);
    // A named type keeps its own event id, and the fragment adds its bits to those of the recap:
    // 0x4F5 and 0x100 for the start give 0x5F5, 0xCF5 and 0x300 for the end give 0xFF5.
    expect(recap(event, "Flat", nullptr, ZRKAPI_FRAGMENT_START), 1, 0x5F5);
    expect(recap(event, "Book", id, ZRKAPI_FRAGMENT_END), 70000, 0xFF5);
    EXPECT_THAT(event.read(), ElementsAre("Flat = { }", "Recap = { }", "Recap = { }", "Flat = { }", "Book = { }"));
}

TEST_F(PublishEvent, holdsItsTopicsToItsEnd) {
    Ref<TopicImpl> topics[] = {makeTestTopic(service), makeTestTopic(service)};
    const WeakRef<TopicImpl> first = topics[0], second = topics[1];
    {
        const TestEvent event(service);
        // The order has a change of topic, a repeat and a return to an earlier topic, so a check
        // against the previous topic alone would not cover it.
        for (const int i : {0, 1, 1, 0}) {
            ASSERT_EQ(zrkapi_EventFormatter_appendMessage(event, nullptr, Name("Flat"), topics[i].get()), 0);
        }
        // From here on the topics live only through the event; the weak references do not hold
        // them.
        for (Ref<TopicImpl>& each : topics) each = nullptr;
        EXPECT_TRUE(first.lock() && second.lock());
    }
    EXPECT_FALSE(first.lock() || second.lock());
}

TEST_F(PublishEvent, keepsItsMemoryForTheNext) {
    const auto fill = [&] {
        const TestEvent event(service);
        for (int i = 0; i < 1000; ++i) ASSERT_EQ(append(event, "Flat"), 0);
    };
    // The first round gets the memory for a thousand messages before the limit is set. The second
    // must live on what the first gave back, as even one allocation for each message would soon
    // reach the tenth, which fails.
    fill();
    const qor::FailingNew failing(10);  // the event itself needs fewer pieces of the heap, and its messages none
    fill();
    EXPECT_FALSE(failing.hasFailed());
}

TEST_F(PublishEvent, addsNoMessageThatItRefuses) {
    const TestEvent event(service);
    EXPECT_TRUE(failsWith(append(event, "Recap"), 0x20002,
                          "appendMessage is not for recap message. Please use appendRecapMessage"));
    for (const int rc : {append(event, "Level"), recap(event, "Level", nullptr)}) {
        EXPECT_TRUE(failsWith(rc, 0x6000D, "Message type Level is invalid for service //test/ticks"));
    }
    for (const int fragment : {-1, 4}) {
        EXPECT_TRUE(failsWith(recap(event, nullptr, nullptr, fragment), 0x20002, "Invalid fragment type"));
    }
    // Takes the request away, so the same id that would have been accepted now answers nothing.
    pending->take(RecapCorrelationIdUtil::key(*id));
    EXPECT_TRUE(failsWith(recap(event, nullptr, id), 0x20002,
                          "The provided correlationId doesn't correspond to a recap request on this service"));
    // An ordinary publish event of the admin service fails because that service specifies no
    // recap; an admin event, tested further below, is refused with another text.
    EXPECT_TRUE(failsWith(recap(TestEvent(holder->adminService()), nullptr, nullptr), 0x6000D,
                          "Recap event not specified for service //zrk/admin"));
    EXPECT_THAT(event.read(), IsEmpty());
    // A refused message must not settle the numbering either, or the topic would turn down a later
    // message of the other kind.
    EXPECT_EQ(topic->sequenceMode(), TopicImpl::UNDECIDED);
}

TEST_F(PublishEvent, letsTheFirstMessageOfATopicDecideWhoNumbersThem) {
    const TestEvent event(service);
    const auto appendNumbered = [&] {
        return zrkapi_EventFormatter_appendMessageSeq(event, "Flat", nullptr, topic.get(), 5);
    };
    ASSERT_EQ(append(event, "Flat"), 0);
    EXPECT_TRUE(failsWith(appendNumbered(), 0x20002,
                          "Sequence Number provided for topic //test/ticks/a not needing global sequence number"));
    // The new topic has the same name but no history: the choice belongs to the topic object, so
    // the same event can now take a numbered message first.
    topic = makeTestTopic(service);
    ASSERT_EQ(appendNumbered(), 0);
    EXPECT_TRUE(failsWith(recap(event, nullptr, nullptr), 0x20002,
                          "Sequence Number not provided for topic //test/ticks/a needing global sequence number"));
}

TEST_F(PublishEvent, isAdministrativeOnRequestAndMayBeOutlivedByItsMessages) {
    zrkapi_Event* handle = nullptr;
    ASSERT_EQ(zrkapi_Service_createAdminEvent(service.get(), &handle), 0);
    // Optional, so that the event can end before its messages do.
    std::optional<TestEvent> event(Ref<EventImpl>::adopt(static_cast<EventImpl*>(handle)));
    EXPECT_TRUE(failsWith(recap(*event, nullptr, nullptr), 0x6000D,
                          "Recap event cannot be specified for admin service //zrk/admin"));
    ASSERT_EQ(append(*event, "TopicUnavailable"), 0);

    Ref<MessageIteratorImpl> messages = event->event->createMessageIterator();
    event.reset();
    // Event, holder and iterator are all gone before the type is read, so the message itself must
    // keep its definition alive.
    holder.reset();
    const Ref<zrkapi_Message> message(messages->next());
    EXPECT_EQ(messages->next(), nullptr);
    messages = nullptr;
    EXPECT_STREQ(zrkapi_Message_typeString(message.get()), "TopicUnavailable");
    EXPECT_TRUE(failsWith(zrkapi_Service_createAdminEvent(service.get(), &handle), 0x10009,
                          "The session of service '//test/ticks' no longer exists"));
}

TEST_F(PublishEvent, isMadeOnlyByARegisteredService) {
    zrkapi_Event* event = nullptr;
    service->registeredForPublishing = false;
    EXPECT_TRUE(failsWith(zrkapi_Service_createPublishEvent(service.get(), &event), 0x20002,
                          "Attempt to create a publish event for non-registered service '//test/ticks'"));
    EXPECT_TRUE(failsWith(zrkapi_Service_createAdminEvent(service.get(), &event), 0x20002,
                          "Attempt to create an admin event for non-registered service '//test/ticks'"));
    EXPECT_TRUE(failsWith(zrkapi_Service_createResponseEvent(service.get(), id, &event), 0x20002,
                          "Attempt to create a publish event for non-registered service '//test/ticks'"));
    // The service is still unregistered, so this text shows that the id is checked before the
    // registration.
    EXPECT_TRUE(
        failsWith(zrkapi_Service_createResponseEvent(service.get(), nullptr, &event), 0x20002, "Null correlation id"));
    EXPECT_TRUE(failsWith(zrkapi_Service_createPublishEvent(nullptr, &event), 0x20002, "Null handle"));
    EXPECT_EQ(event, nullptr);
}

TEST_F(PublishEvent, gathersContributionsOfOneTypeInARequest) {
    service = makeTestService("//test/contrib");
    const TestEvent event(service);
    const auto& contribution = static_cast<ContributionPublishEvent&>(*event.event);
    // The topic still belongs to //test/ticks, while the event is now one of //test/contrib.
    EXPECT_TRUE(failsWith(append(event, "Books"), 0x20002,
                          "Can not append message on service '//test/ticks' into event on service '//test/contrib'"));
    EXPECT_TRUE(failsWith(recap(event, nullptr, id), 0x20002,
                          "Cannot create a solicited Recap event for service //test/contrib"));
    topic = makeTestTopic(service);
    // The entry must carry the resolved name, so the two names differ.
    topic->setResolution("//test/contrib/a", "//Test/Contrib/resolved");
    EXPECT_TRUE(failsWith(append(event, "Flat"), 0x20002, "Invalid message type name 'Flat'"));
    EXPECT_EQ(append(event, "Lone"), 0x6000D);  // whose request has no events
    EXPECT_EQ(contribution.copyRequest(), nullptr);

    ASSERT_EQ(append(event, "Books"), 0);
    // Taken after the first message. It must still show one entry below, when the event has two.
    const auto copy = contribution.copyRequest();
    EXPECT_TRUE(
        failsWith(append(event, "Levels"), 0x20002, "Can not append message of type 'Levels', expecting type 'Books'"));
    ASSERT_EQ(recap(event, nullptr, nullptr), 0);
    const std::string entry = "events = { TOPIC = \"//Test/Contrib/resolved\" }";
    EXPECT_THAT(event.read(), ElementsAre(entry, entry));
    EXPECT_EQ(oneLine(copy->root()), "Books = { events[] = { " + entry + " } }");

    // The type is fixed for one event, not for the service, so a new event takes Levels. Its entry
    // stays empty although append passes the topic.
    const TestEvent withoutTopic(service);
    ASSERT_EQ(append(withoutTopic, "Levels"), 0);
    EXPECT_THAT(withoutTopic.read(), ElementsAre("events = { }"));
}

TEST_F(PublishEvent, hasOneContributionHoweverOftenMemoryRanOut) {
    service = makeTestService("//test/contrib");
    topic = makeTestTopic(service);
    const TestEvent event(service);
    ASSERT_EQ(append(event, "Books"), 0);
    int numFailures = 0;
    // Lets the first allocation fail, then the second, and so on until the append succeeds. The
    // count includes that last attempt, so more than 1 means that at least one failed; 100 keeps
    // the loop finite.
    for (int code = -1; code != 0 && numFailures < 100; ++numFailures) {
        const qor::FailingNew failing(numFailures + 1);
        code = append(event, "Books");
    }
    EXPECT_GT(numFailures, 1);
    const auto copy = static_cast<ContributionPublishEvent&>(*event.event).copyRequest();
    // One entry from before the loop and one from the attempt that succeeded: the failed ones must
    // have taken theirs back.
    EXPECT_EQ(ContributionPublishEvent::eventsElement(*copy).numValues(), 2u);
}

TEST_F(ResponseEvent, changesItsMessageAndOperationTogether) {
    // Two handles on one event. The second response replaces the first although it comes through
    // the other handle.
    const TestEvent event = createResponse(), sameEvent(event.event);
    const auto& response = static_cast<OutResponseEventImpl&>(*event.event);
    EXPECT_EQ(response.eventType(), ZRKAPI_EVENTTYPE_RESPONSE);
    EXPECT_THAT(event.read(), IsEmpty());
    ASSERT_EQ(zrkapi_EventFormatter_appendResponse(event, nullptr, Name("Search")), 0);
    ASSERT_EQ(zrkapi_EventFormatter_appendResponse(sameEvent, nullptr, Name("Count")), 0);
    for (const std::string type : {"Flat", "Notify"}) {
        EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendResponse(event, nullptr, Name(type)), 0x6000D,
                              "Message type " + type + " is not supported for response events"));
    }
    // The refused types left the response to Count in place, and event can fill it although
    // sameEvent appended it.
    ASSERT_EQ(zrkapi_EventFormatter_setValueInt32(event, "size", nullptr, 3), 0);
    EXPECT_THAT(event.read(), ElementsAre("Level = { size = 3 }"));
    EXPECT_EQ(response.operation(), service->findOperation("Count"));
    EXPECT_EQ(CorrelationKey(response.message()->correlationId(0)), CorrelationKey(*id));
    EXPECT_TRUE(response.message()->elements->isReadOnly());

    ASSERT_EQ(zrkapi_EventFormatter_appendResponse(event, "PermissionResponse", nullptr), 0);
    EXPECT_EQ(zrkapi_EventFormatter_pushElement(event, "topicPermissions", nullptr), 0);
    // PermissionResponse belongs to no operation of the service, so the operation of the response
    // before must not linger.
    EXPECT_EQ(response.operation(), nullptr);

    holder.reset();
    service->adminServiceHolder.reset();
    // A response event can still be made without the holder, but PermissionResponse is found only
    // through the admin service and is now unknown.
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendResponse(createResponse(), "PermissionResponse", nullptr),
                          0x6000D, "Message type PermissionResponse is not supported for response events"));
}
