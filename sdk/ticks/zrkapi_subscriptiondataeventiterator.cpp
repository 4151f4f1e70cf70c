#include "zrkapi_subscriptiondataeventiterator.h"

#include <cstdlib>

#include "qenma_concurrentpoolallocator.h"
#include "qutl_log.h"
#include "zrkapi_adminserviceholder.h"
#include "zrkapi_subscriptioneventparser.h"
#include "zrkapi_unorderedindexedselfdescnavigatorelementimpl.h"

namespace Tarnwell {
namespace {

using apimsg::SubscriptionDataEvent;

ZRK_LOG_CATEGORY("zrkapi.SubscriptionDataEventImpl_Iterator.next");

static_assert(int{SubscriptionDataEvent::SOLICITED_RECAP} == ZRKAPI_RECAPTYPE_SOLICITED &&
              int{SubscriptionDataEvent::UNSOLICITED_RECAP} == ZRKAPI_RECAPTYPE_UNSOLICITED &&
              int{SubscriptionDataEvent::FRAGMENT_START} == ZRKAPI_FRAGMENT_START &&
              int{SubscriptionDataEvent::FRAGMENT_END} == ZRKAPI_FRAGMENT_END);

const bool s_isFieldImplForced = textOrEmpty(std::getenv("ZRKAPI_FORCE_FIELDIMPL")) == "1";

// A record is too large for what the heap keeps at hand for each thread.
qorma::Allocator* recordPool() {
    static auto* const pool = new qenma::ConcurrentPoolAllocator;
    return pool;
}

// A pointer to an element that the message keeps in another way.
std::shared_ptr<IElement> unowned(IElement* element) { return {std::shared_ptr<IElement>(), element}; }

std::string_view nameOf(const ServiceImpl& service) {
    return service.name ? std::string_view(service.name.string()) : "";
}

const ServiceImplEventDefinition* mapped(const ServiceImpl& adminService, const ServiceImplEventDefinition& received) {
    ZRK_LOG_CATEGORY("zrkapi.SubscriptionDataEventImpl.admin");
    const std::string* const name = received.findEventProperty("msgTypeMapping");
    const ServiceImplEventDefinition* const found = name ? adminService.findEventDefinition(Name(*name)) : &received;
    if (!found) {
        ZRK_LOG(ERROR) << "Failed to retrieve " << *name << " event. Dropping received "
                       << received.element->name.string() << " event.";
    }
    return found;
}

// Of a tick whose id says that it is a recap: where its header doesn't say the same.
void logRecap(const SubscriptionDataEvent& tick, const ServiceImpl& service) {
    const uint32_t id = tick.eventId();
    if (!tick.hasExtended2()) {
        ZRK_LOG(TRACE) << "Received a recap message with eventId: " << id
                       << " but no 'extended2' header (and therefore no recap flags).";
    } else if (id == tick.RECAP_TICK_TYPE && tick.recapType() == tick.UNSOLICITED_RECAP) {
        ZRK_LOG(DEBUG) << "Received a RECAP_TICK_TYPE message (eventId=9999) on service" << nameOf(service)
                       << " which has 'extended2' header with 'isSolicited' flag to false.";
    } else if (id == tick.FORCED_RECAP_TICK_TYPE && tick.recapType() == tick.SOLICITED_RECAP) {
        ZRK_LOG(DEBUG) << "Received a FORCED_RECAP_TICK_TYPE message (eventId=10000) on service" << nameOf(service)
                       << " which has 'extended2' header with 'isSolicited' flag to true.";
    } else if (tick.initpaintType() == tick.NO_PAINT) {
        ZRK_LOG(DEBUG) << "Received a recap message with eventId=" << id
                       << " however no init paint flags were set in the 'extended2' header";
    }
}

}  // namespace

// Message, element and bytes are one record, which the message's handle keeps.
struct SubscriptionDataEventImpl_Iterator::DeliveredMessage final : MessageImpl {
    DeliveredMessage() {}  // so that nothing clears the navigator's room

    apimsg::SubscriptionDataPayload payload;  // only once the iterator, which has it through the event, has left
    UnorderedIndexedSelfDescNavigatorElementImpl navigator;
};

// The same tick for another subscription.
struct SubscriptionDataEventImpl_Iterator::FurtherMessage final : MessageImpl {
    explicit FurtherMessage(const Ref<DeliveredMessage>& record) : record(record) {
        service = record->service;
        elements = unowned(record->elements.get());
        fragmentType = record->fragmentType;
        recapType = record->recapType;
        privateData = record->privateData;
        timeReceived = record->timeReceived;
    }

    const Ref<DeliveredMessage> record;
};

SubscriptionDataEventImpl_Iterator::SubscriptionDataEventImpl_Iterator(SubscriptionDataEventImpl* event,
                                                                       bool isAdminData)
    : d_event(event), d_isAdminData(isAdminData), d_ticks(event->payload().bytes()), d_lists(event->lists()) {}

SubscriptionDataEventImpl_Iterator::~SubscriptionDataEventImpl_Iterator() {
    leaveKeptRecord();
    if (!d_record) return;
    d_record->setCorrelationId({});  // the application's ids must not linger
    if (d_record->elements.get() != &d_record->navigator) d_record->elements = nullptr;
    d_event->context()->exchangeSpareRecord(std::move(d_record));
}

zrkapi_Message* SubscriptionDataEventImpl_Iterator::next() {
    if (d_numPending) return readdress();
    while (!d_lists.empty() && d_ticks.nextEvent()) {
        const TickDeliveryList* const list = d_lists.front().list.get();
        d_lists = d_lists.subspan(1);
        if (!list) continue;
        ServiceImpl* const service = d_isAdminData ? d_event->context()->holder->adminService().get() : list->service();
        if (SchemaFieldDefImpl* const definition = findDefinition(service, d_ticks.event().eventId())) {
            fillRecord(service, *definition, d_ticks.event());
            return addressTo(*list);
        }
    }
    return nullptr;
}

SchemaFieldDefImpl* SubscriptionDataEventImpl_Iterator::findDefinition(ServiceImpl* service, uint32_t eventId) {
    if (service == d_lastFound.service && eventId == d_lastFound.eventId) return d_lastFound.definition;
    if (!service) return nullptr;
    const ServiceImplEventDefinition* found = service->findEventDefinition(int64_t{eventId});
    if (found && d_isAdminData) found = mapped(*service, *found);
    if (!found) {
        ZRK_LOG(TRACE) << "Failed to retrieve SchemaFieldDefImpl for EventID: " << eventId << " on Service "
                       << nameOf(*service) << ". Dropping Event.";
        return nullptr;
    }
    d_lastFound = {service, eventId, found->element.get()};
    return d_lastFound.definition;
}

void SubscriptionDataEventImpl_Iterator::leaveKeptRecord() {
    d_further = nullptr;
    if (!d_record || d_record->isOnlyReference()) return;
    d_record->payload = d_event->payload();
    d_record = nullptr;
}

void SubscriptionDataEventImpl_Iterator::fillRecord(ServiceImpl* service, SchemaFieldDefImpl& definition,
                                                    const SubscriptionDataEvent& tick) {
    leaveKeptRecord();
    if (!d_record) {
        zrkapi_Message* const spare = d_event->context()->exchangeSpareRecord(nullptr).detach();
        d_record = spare ? Ref<DeliveredMessage>::adopt(static_cast<DeliveredMessage*>(spare))
                         : makeFrom<DeliveredMessage>(recordPool());
        d_record->timeReceived = d_event->timeReceived();
    }
    DeliveredMessage& record = *d_record;
    record.privateData = {};
    if (tick.format() == tick.SELF_DESCRIBING && !s_isFieldImplForced) {
        ZRK_LOG(TRACE) << "Create message data using UnorderedIndexedSelfDescNavigatorElementImpl";
        record.navigator.fill(definition, tick.body());
        if (record.elements.get() != &record.navigator) record.elements = unowned(&record.navigator);
    } else {
        ZRK_LOG(TRACE) << "Create message data using FieldImpl";
        SubscriptionEventParser::parse(&record, definition, tick);
    }
    if (record.service.get() != service) record.service = Ref<zrkapi_Service>(service);
    record.fragmentType = tick.eventSubType();
    record.recapType = tick.recapType();
    if (tick.hasRecapId()) logRecap(tick, *service);
}

MessageImpl* SubscriptionDataEventImpl_Iterator::addressTo(const TickDeliveryList& list) {
    d_record->setCorrelationId(list.correlationId(0));
    if (list.size() == 1) return d_record.get();
    if (d_event->context()->allowMultipleCorrelatorsPerMsg) {
        for (size_t i = 1; i < list.size(); ++i) d_record->addCorrelationId(list.correlationId(i));
    } else {
        d_list = &list;
        d_numPending = list.size() - 1;
    }
    return d_record.get();
}

MessageImpl* SubscriptionDataEventImpl_Iterator::readdress() {
    MessageImpl* message = d_further ? static_cast<MessageImpl*>(d_further.get()) : d_record.get();
    if (!message->isOnlyReference()) {
        d_further = make<FurtherMessage>(d_record);
        message = d_further.get();
    }
    message->setCorrelationId(d_list->correlationId(d_numPending--));
    return message;
}

}  // namespace Tarnwell
