/*
 * Checks the order of messages and callbacks in the simple events, and who keeps what alive: an
 * iterator its event, a program's reference the event, and an internal event its own copies of the
 * callbacks.
 */
#include "zrkapi_simpleeventlist.h"

#include <gmock/gmock.h>

using namespace Tarnwell;
using testing::ElementsAre;

TEST(SimpleEventList, givesItsMessagesInOrder) {
    struct Message : zrkapi_Message {};
    const Ref<zrkapi_Message> first = make<Message>(), second = make<Message>();
    Ref<SimpleEventList> event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SESSION_STATUS);
    EXPECT_FALSE(event->hasMessages());
    event->addMessage(first);
    event->addMessage(second);
    const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
    // Drops the test's only reference, so from here on the iterator alone keeps the list.
    event = nullptr;
    EXPECT_EQ(messages->next(), first.get());
    EXPECT_EQ(messages->next(), second.get());
    EXPECT_EQ(messages->next(), nullptr);
}

TEST(SimpleEventList, livesAsLongAsAProgramHoldsIt) {
    const Ref<SimpleEventList> event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
    EXPECT_EQ(zrkapi_Event_addRef(event.get()), 0);
    // One reference is the Ref's and one the program's, so this makes three. The two releases
    // leave the Ref's, and the next addRef() gives 2.
    EXPECT_EQ(event->addRef(), 3);
    event->release();
    zrkapi_Event_release(event.get());
    EXPECT_EQ(event->addRef(), 2);
    event->release();
}

TEST(SimpleEvent, hasOneMessageOrNone) {
    struct Message : zrkapi_Message {};
    const Ref<zrkapi_Message> message = make<Message>();
    int numCalls = 0;
    const Ref<EventImpl> event = make<SimpleEvent>(ZRKAPI_EVENTTYPE_ADMIN, message, [&] { ++numCalls; });
    event->beforeDelivery();
    EXPECT_EQ(numCalls, 1);
    const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
    EXPECT_EQ(messages->next(), message.get());
    EXPECT_EQ(messages->next(), nullptr);

    // Neither a message nor a callback: delivery does nothing, and the iterator exists but is at
    // its end at once.
    const Ref<EventImpl> empty = make<SimpleEvent>(ZRKAPI_EVENTTYPE_ADMIN, nullptr);
    empty->beforeDelivery();
    EXPECT_EQ(empty->createMessageIterator()->next(), nullptr);
}

TEST(SimpleEventList, runsItsCallbacksEvenWithoutMessages) {
    std::vector<int> calls;
    // detach() leaves the one reference to the test, so release() below destroys the list before
    // the internal event runs.
    SimpleEventList* const list = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN).detach();
    list->addCallback([&] { calls.push_back(1); });
    list->addCallback(nullptr);
    list->addCallback([&] { calls.push_back(2); });
    const Ref<EventImpl> internal = list->createInternalEvent();
    list->release();

    EXPECT_TRUE(internal->isInternal());
    EXPECT_EQ(internal->createMessageIterator().get(), nullptr);
    internal->beforeDelivery();
    EXPECT_THAT(calls, ElementsAre(1, 2));
}
