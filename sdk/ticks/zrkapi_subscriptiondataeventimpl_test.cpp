#include "zrkapi_subscriptiondataeventimpl.h"

#include <gmock/gmock.h>

#include <thread>

#include "qutl_testobserver.h"
#include "zrkapi_admindatautil.h"
#include "zrkapi_subscriptiondataeventfactory.h"
#include "zrkapi_testticks.h"

using namespace Tarnwell;
using namespace Tarnwell::apimsg;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

std::string tick(const SubscriptionDataEventHeader& header, int number = 0) {
    SelfDescEventFormatter builder(header);
    builder.appendNumber(TestTicks::INT32, SelfDescDataType::e_LONG, number);
    return bytesOf(builder);
}

MessageImpl* next(const Ref<MessageIteratorImpl>& messages) { return static_cast<MessageImpl*>(messages->next()); }

std::string valueOf(const MessageImpl& message, const char* name) {
    const IElement* const element = message.elements->findElement(Name(name));
    const char* text = "";
    return element && element->getValueAsString(&text, 0) == 0 ? text : "";
}

// "1,2:5" for a tick with the number 5, or a loss of 5 ticks, of the subscriptions 1 and 2.
std::string summary(const MessageImpl& message) {
    std::string text;
    for (size_t i = 0; i < message.numCorrelationIds(); ++i) {
        text += (i ? "," : "") + std::to_string(CorrelationKey(message.correlationId(i)).value);
    }
    return text + ":" + valueOf(message, "int32") + valueOf(message, "numMessagesDropped");
}

std::vector<std::string> read(EventImpl& event) {
    std::vector<std::string> summaries;
    const Ref<MessageIteratorImpl> messages = event.createMessageIterator();
    while (const MessageImpl* const message = next(messages)) summaries.push_back(summary(*message));
    EXPECT_EQ(messages->next(), nullptr);
    return summaries;
}

class Delivery : public qutl::LoggerManagerTest {
protected:
    void allowMultipleCorrelators() { context = std::make_shared<TickDeliveryContext>(context->holder, true); }

    void subscribe(int stream, std::initializer_list<int> ids) {
        for (const int number : ids) {
            context->table.add({stream, TestTicks::connection},
                               {CorrelationIdUtil::fromInteger(number), service, number});
        }
    }
    void unsubscribe(int stream) { context->table.removeStream({stream, TestTicks::connection}); }

    Ref<SubscriptionDataEventImpl> queued(const std::vector<std::string>& ticks) const {
        return SubscriptionDataEventImpl::create(context, TestTicks::share(payloadOf(ticks)), TestTicks::connection,
                                                 zrkapi_TimePoint{77});
    }
    Ref<SubscriptionDataEventImpl> delivered(const std::vector<std::string>& ticks) const {
        const auto event = queued(ticks);
        event->beforeDelivery();
        return event;
    }

    Ref<ServiceImpl> service = TestTicks::createService();
    std::shared_ptr<TickDeliveryContext> context =
        std::make_shared<TickDeliveryContext>(std::make_shared<AdminServiceHolder>(), false);
};

}  // namespace

TEST_F(Delivery, givesEachSubscriptionOfAStreamEachTick) {
    const std::vector ticks = {tick({1, 1}, 7), tick({2, 1}, 8)};
    subscribe(1, {1, 2, 3});
    subscribe(2, {4});
    EXPECT_THAT(read(*delivered(ticks)), ElementsAre("1:7", "3:7", "2:7", "4:8"));

    allowMultipleCorrelators();
    subscribe(1, {1, 2, 3});
    subscribe(2, {4});
    EXPECT_THAT(read(*delivered(ticks)), ElementsAre("1,2,3:7", "4:8"));
}

TEST_F(Delivery, skipsTicksOfUnknownStreamsAndKinds) {
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::TRACE});
    subscribe(1, {1, 2});
    const std::string category = "TRACE zrkapi.SubscriptionDataEventImpl_Iterator.next ";
    EXPECT_THAT(read(*delivered({tick({9, 1}), tick({1, 3}), tick({1, 65537}, 7)})), ElementsAre("1:7", "2:7"));
    EXPECT_THAT(
        observer->takeLines(),
        ElementsAre(
            category + "Failed to retrieve SchemaFieldDefImpl for EventID: 3 on Service //test/ticks. Dropping Event.",
            category + "Create message data using UnorderedIndexedSelfDescNavigatorElementImpl"));
}

TEST_F(Delivery, goesByTheTableAsItIsAtTheDelivery) {
    subscribe(1, {1});
    subscribe(2, {2});
    const auto event = queued({tick({1, 1}), tick({2, 1}), tick({3, 1}), tick({4, 1})});
    unsubscribe(1);
    subscribe(3, {3});
    event->beforeDelivery();
    unsubscribe(2);
    subscribe(4, {4});
    EXPECT_THAT(read(*event), ElementsAre("2:0", "3:0"));

    const auto early = queued({tick({1, 1})});
    early->takeLists([&](const auto&) { return context->table.find({4, TestTicks::connection}); });
    early->beforeDelivery();
    EXPECT_THAT(read(*early), ElementsAre("4:0"));
}

TEST_F(Delivery, neverChangesAKeptMessage) {
    subscribe(1, {1, 2, 3, 4});
    std::vector<std::string> ticks;
    for (int i = 0; i < 50; ++i) {
        SchemaBasedEventFormatter withPrivateData({1, 1}, 5, std::to_string(1000 + i), true);
        withPrivateData.appendNumber(TestTicks::INT32, SelfDescDataType::e_LONG, i);
        ticks.push_back(i % 3 ? tick({1, 1}, i) : bytesOf(withPrivateData));
    }
    const auto describe = [](const MessageImpl& message) {
        return summary(message) + TestTicks::print(message) +
               static_cast<ServiceImpl&>(*message.service).name.string() +
               std::string(message.privateData.begin(), message.privateData.end());
    };
    std::vector<std::pair<Ref<MessageImpl>, std::string>> kept;
    for (const int step : {1, 2, 3, 5, 199}) {
        const auto messages = delivered(ticks)->createMessageIterator();
        for (int i = 0; MessageImpl* const message = next(messages); ++i) {
            ASSERT_EQ(summary(*message), std::to_string(i % 4 ? 5 - i % 4 : 1) + ":" + std::to_string(i / 4));
            ASSERT_EQ(message->privateData.size(), i / 4 % 3 ? 0u : 4u);
            ASSERT_EQ(message->timeReceived->nanosecondsSinceEpoch, 77);
            if (i % step == 0) kept.emplace_back(message, describe(*message));
        }
    }
    context = nullptr;
    service = nullptr;
    for (const auto& [message, description] : kept) EXPECT_EQ(describe(*message), description);
}

TEST_F(Delivery, usesItsRecordAgainAndLeavesNothingOfTheTickBefore) {
    allowMultipleCorrelators();
    subscribe(1, {1, 2});
    subscribe(2, {3});
    SelfDescEventFormatter text({.streamId = 1, .eventId = 9999, .eventSubType = 1, .initpaintType = 3});
    text.appendField(TestTicks::STRING, SelfDescDataType::e_STRING, "abcd");
    const auto messages =
        delivered({bytesOf(text), tick({2, 1}, 5), bytesOf(SchemaBasedEventFormatter({1, 1}, 5, "abc")),
                   bytesOf(SelfDescEventFormatter({2, 2}))})
            ->createMessageIterator();
    const MessageImpl* const record = next(messages);
    EXPECT_EQ(valueOf(*record, "string"), "abcd");
    ASSERT_EQ(next(messages), record);
    EXPECT_EQ(summary(*record) + TestTicks::print(*record), "3:5Tick = { int32 = 5 }");
    EXPECT_EQ(record->recapType, ZRKAPI_RECAPTYPE_NONE);
    ASSERT_EQ(next(messages), record);
    EXPECT_EQ(record->privateData.size(), 3u);
    ASSERT_EQ(next(messages), record);
    EXPECT_EQ(TestTicks::print(*record), "Other = { }");
    EXPECT_EQ(record->privateData.data(), nullptr);
}

TEST_F(Delivery, leavesItsRecordToTheNextEventWithoutIdOrTime) {
    subscribe(1, {1});
    const MessageImpl* const record = next(delivered({tick({1, 1}, 7)})->createMessageIterator());
    Ref<zrkapi_Message> spare = context->exchangeSpareRecord(nullptr);
    ASSERT_EQ(spare.get(), record);
    EXPECT_EQ(CorrelationKey(record->correlationId(0)).valueType, unsigned{ZRKAPI_CORRELATION_UNSET});
    context->exchangeSpareRecord(std::move(spare));

    const auto event = SubscriptionDataEventImpl::create(context, TestTicks::share(payloadOf({tick({1, 1}, 8)})),
                                                         TestTicks::connection, std::nullopt);
    event->beforeDelivery();
    const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
    ASSERT_EQ(next(messages), record);
    EXPECT_EQ(summary(*record), "1:8");
    EXPECT_FALSE(record->timeReceived);
}

TEST_F(Delivery, letsEventsOutliveTheirFactory) {
    subscribe(1, {1});
    std::vector<Ref<SubscriptionDataEventImpl>> events;
    for (const int count : {0, 64, 70}) {
        SubscriptionDataEventFactory factory(context);
        for (int i = 0; i < count; ++i) {
            const auto payload = TestTicks::share(payloadOf({tick({1, 1}, static_cast<int>(events.size()))}));
            const auto event = factory.create(payload, TestTicks::connection, {});
            if (i % 40 == 0) events.push_back(event);
        }
    }
    const std::weak_ptr weakContext = std::exchange(context, nullptr);
    for (size_t i = 0; i < events.size(); ++i) {
        events[i]->beforeDelivery();
        EXPECT_THAT(read(*events[i]), ElementsAre("1:" + std::to_string(i)));
    }
    events.clear();
    EXPECT_TRUE(weakContext.expired());
}

TEST_F(Delivery, tellsRecapsAndFragments) {
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::DEBUG});
    subscribe(5, {1});
    const struct {
        const char* words;
        int recapType, fragmentType;
        const char* remark = nullptr;
    } cases[] = {{"0004270F", 1, 0},
                 {"00042710", 2, 0},
                 {"0405270F 00000001", 0, 0, "eventId=9999 however no init paint flags"},
                 {"0405270F 00000401", 2, 0, "RECAP_TICK_TYPE message (eventId=9999) on service//test/ticks which"},
                 {"0405270F 00000C01", 1, 0},
                 {"04052710 00000D01", 1, 1, "with 'isSolicited' flag to true."},
                 {"04050001 00000801", 0, 0},
                 {"04050001 00000F01", 1, 3}};
    for (const auto& row : cases) {
        const auto messages = delivered({eventFromWords(row.words)})->createMessageIterator();
        const MessageImpl* const message = next(messages);
        EXPECT_EQ(std::pair(message->recapType, message->fragmentType), std::pair(row.recapType, row.fragmentType))
            << row.words;
        const std::vector<std::string> lines = observer->takeLines();
        ASSERT_EQ(lines.size(), row.remark ? 1u : 0u) << row.words;
        for (const std::string& line : lines) EXPECT_THAT(line, testing::HasSubstr(row.remark));
    }
}

TEST_F(Delivery, letsThreadsReadKeepAndReleaseWhileTheTableChanges) {
    subscribe(1, {1, 2});
    std::vector<std::string> ticks;
    for (int i = 0; i < 20; ++i) ticks.push_back(tick({uint64_t(1 + i % 2), 1}, i));
    const auto shared = delivered(ticks);

    std::atomic<MessageImpl*> handedOver = nullptr;  // whoever takes it out reads and releases it
    const auto handOver = [&](MessageImpl* message) {
        if (const auto taken = Ref<MessageImpl>::adopt(handedOver.exchange(Ref(message).detach()))) {
            EXPECT_EQ(taken->elements->numElements(), 1u) << summary(*taken);
            EXPECT_NE(valueOf(*taken, "int32"), "");
        }
    };
    std::vector<std::jthread> threads;
    threads.emplace_back([&] {
        for (int i = 0; i < 300; ++i) subscribe(2, {3, 4}), subscribe(3 + i, {5}), unsubscribe(2);
    });
    for (int reader = 0; reader < 4; ++reader) {
        threads.emplace_back([&] {
            for (int i = 0; i < 30; ++i) {
                const auto messages = (i % 2 ? shared : delivered(ticks))->createMessageIterator();
                int count = 0;
                for (; MessageImpl* const message = next(messages); ++count) handOver(message);
                EXPECT_TRUE(count == 20 || count == 30 || count == 40) << count;
            }
        });
    }
    threads.clear();
    handOver(nullptr);
}

TEST_F(Delivery, countsLostTicksUntilSomebodyReads) {
    subscribe(1, {1, 2, 3});
    subscribe(2, {4});
    const Ref<DataLossEvent> loss = queued({tick({1}), tick({1}), tick({2})})->createDataLossEvent();
    EXPECT_TRUE(loss->absorb(*queued({tick({1}), tick({2}).substr(0, 20)})));
    loss->beforeDelivery();
    EXPECT_EQ(loss->eventType(), ZRKAPI_EVENTTYPE_ADMIN);
    const std::vector<std::string> summaries = read(*loss);
    EXPECT_THAT(summaries,
                testing::AnyOf(ElementsAre("3:3", "2:3", "1:3", "4:1"), ElementsAre("4:1", "3:3", "2:3", "1:3")));
    EXPECT_FALSE(loss->absorb(*queued({tick({1})})));
    EXPECT_EQ(read(*loss), summaries);

    allowMultipleCorrelators();
    subscribe(1, {1, 2, 3});
    const Ref<DataLossEvent> later = queued({tick({1})})->createDataLossEvent();
    EXPECT_THAT(read(*later), ElementsAre("1,2,3:1"));

    const auto messages = loss->createMessageIterator(), laterMessages = later->createMessageIterator();
    const Ref<MessageImpl> first(next(messages)), second(next(messages)), third(next(laterMessages));
    EXPECT_EQ(first->type(), Name("DataLoss"));
    EXPECT_EQ(valueOf(*first, "source"), "InProc");
    EXPECT_EQ(first->timeReceived->nanosecondsSinceEpoch, second->timeReceived->nanosecondsSinceEpoch);
    EXPECT_EQ(std::stoi(valueOf(*third, "id")), std::stoi(valueOf(*first, "id")) + 1);
}

TEST_F(Delivery, reportsALossToThoseWhomTheStreamServedAtItsDelivery) {
    for (int stream = 1; stream <= 3; ++stream) subscribe(stream, {stream});
    const Ref<DataLossEvent> loss = queued({tick({1}), tick({2})})->createDataLossEvent();
    unsubscribe(1);
    loss->beforeDelivery();
    unsubscribe(2);
    EXPECT_TRUE(loss->absorb(*queued({tick({2}), tick({3})})));
    EXPECT_THAT(read(*loss), UnorderedElementsAre("2:2", "3:1"));
    unsubscribe(3);
    EXPECT_THAT(read(*loss), UnorderedElementsAre("2:2", "3:1"));
}

TEST_F(Delivery, turnsAdministrativeDataIntoStatusEvents) {
    const auto eventsOf = [&](std::initializer_list<uint32_t> eventIds) {
        std::vector<std::string> ticks, described;
        for (const uint32_t id : eventIds) ticks.push_back(tick({1, id}));
        const auto events = AdminDataUtil::createEvents(delivered(ticks).get());
        for (const Ref<EventImpl>& event : events) {
            const MessageImpl& message = *next(event->createMessageIterator());
            EXPECT_EQ(message.service.get(), context->holder->adminService().get());
            described.push_back(std::to_string(event->eventType()) + " " + summary(message) + message.type().string());
        }
        return described;
    };
    subscribe(1, {1, 2});
    EXPECT_THAT(eventsOf({1, 77, 5}), ElementsAre("3 1:SubscriptionDataAvailable", "3 2:SubscriptionDataAvailable",
                                                  "9 1:ServiceAvailable", "9 2:ServiceAvailable"));

    const auto holder = std::make_shared<AdminServiceHolder>(TestTicks::createService(R"(
<ServiceDefinition name="ticks" version="1.0.0.0"><service name="//test/ticks" version="1.0.0.0">
  <event name="A" eventType="T"><eventId>1</eventId><property name="categoryMapping" value="13"/></event>
  <event name="B" eventType="T"><eventId>2</eventId><property name="categoryMapping" value="topicstatusevents"/></event>
  <event name="C" eventType="T"><eventId>3</eventId><property name="msgTypeMapping" value="Z"/></event>
</service><schema><sequenceType name="T"/></schema></ServiceDefinition>)"));
    context = std::make_shared<TickDeliveryContext>(holder, false);
    subscribe(1, {1});
    observer->takeLines();
    EXPECT_THAT(eventsOf({1, 2, 3}), ElementsAre("13 1:A", "1 1:B"));
    EXPECT_THAT(observer->takeLines(), ElementsAre("ERROR zrkapi.SubscriptionDataEventImpl.admin Failed to retrieve Z "
                                                   "event. Dropping received C event."));
}
