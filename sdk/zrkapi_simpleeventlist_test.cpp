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
    event = nullptr;
    EXPECT_EQ(messages->next(), first.get());
    EXPECT_EQ(messages->next(), second.get());
    EXPECT_EQ(messages->next(), nullptr);
}

TEST(SimpleEventList, runsItsCallbacksEvenWithoutMessages) {
    std::vector<int> calls;
    SimpleEventList* const list = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN).detach();
    list->addCallback([&] { calls.push_back(1); });
    list->addCallback(nullptr);
    list->addCallback([&] { calls.push_back(2); });
    const Ref<SimpleEventList> internal = list->createInternalEvent();
    list->release();

    EXPECT_TRUE(internal->isInternal());
    EXPECT_EQ(internal->createMessageIterator().get(), nullptr);
    internal->beforeDelivery();
    EXPECT_THAT(calls, ElementsAre(1, 2));
}
