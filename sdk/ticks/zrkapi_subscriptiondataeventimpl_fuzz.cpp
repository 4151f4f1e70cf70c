// Any payload goes through a data event whose streams all serve two subscriptions. Each message is kept, and printed
// when the event has gone; so is the tree that the parser makes of each tick, and what its loss would say.
#include "zrkapi_subscriptioneventparser.h"
#include "zrkapi_testticks.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Ref<ServiceImpl> service = TestTicks::createService();
    static const auto context = std::make_shared<TickDeliveryContext>(std::make_shared<AdminServiceHolder>(), false);
    static const TickDeliveryInfo record{{}, service};

    std::vector<Ref<MessageImpl>> kept;
    {
        const auto payload = TestTicks::share({reinterpret_cast<const char*>(data), size});
        const auto event = SubscriptionDataEventImpl::create(context, payload, TestTicks::connection);
        event->takeLists([](const auto&) {
            return TickDeliveryList::create(TestTicks::connection, std::vector{record, record});
        });
        for (const Ref<MessageIteratorImpl>& messages :
             {event->createMessageIterator(), event->createAdminMessageIterator(),
              event->createDataLossEvent()->createMessageIterator()}) {
            while (zrkapi_Message* const message = messages->next())
                kept.emplace_back(static_cast<MessageImpl*>(message));
        }
        SchemaFieldDefImpl& definition = *service->findEventDefinition(int64_t{1})->element;
        for (apimsg::SubscriptionDataMsgIterator ticks(payload.bytes()); ticks.nextEvent();) {
            kept.push_back(SubscriptionEventParser::createMessage(definition, ticks.event(), payload));
        }
    }
    for (const Ref<MessageImpl>& message : kept) {
        TestTicks::print(*message).append(message->privateData.begin(), message->privateData.end());
    }
    return 0;
}
