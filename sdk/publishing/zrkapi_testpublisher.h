// Registered services with messages of every shape, and topics of them, for tests and fuzz targets.
#pragma once

#include <cstdlib>
#include <sstream>

#include "qutxml_decoder.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_publisheventimpl.h"

namespace Tarnwell {

inline constexpr std::string_view testPublisherDefinition = R"(<definition>
  <service name="//test/ticks">
    <operation name="Search" serviceId="8"><request>Query</request><requestSelection>search</requestSelection>
      <response>Book</response></operation>
    <operation name="Count" serviceId="8"><request>Query</request><requestSelection>count</requestSelection>
      <response>Level</response></operation>
    <operation name="Notify" serviceId="9"><request>Level</request></operation>
    <event name="Flat" eventType="Flat"><eventId>1</eventId></event>
    <event name="Book" eventType="Book"><eventId>70000</eventId></event>
    <event name="Recap" eventType="Flat"><eventId>9999</eventId><eventId>10000</eventId></event>
    <defaultServiceId>7</defaultServiceId>
    <resolutionService/>
  </service>
  <service name="//test/contrib">
    <operation name="Books" serviceId="11"><request>Books</request></operation>
    <operation name="Levels" serviceId="11"><request>Levels</request></operation>
    <operation name="Lone" serviceId="11"><request>Level</request></operation>
    <event name="Books" eventType="Book"><eventId>10000</eventId></event>
    <defaultServiceId>10</defaultServiceId>
    <publisherType>contribution</publisherType>
    <publisherSubType>request-response</publisherSubType>
  </service>
  <schema>
    <sequenceType name="Flat">
      <element name="bool" id="17" type="Boolean"/>
      <element name="char" id="1" type="Char"/>
      <element name="int32" id="5" type="Int32"/>
      <element name="int64" id="4101" type="Int64"/>
      <element name="float32" id="2" type="Float32"/>
      <element name="float64" id="3" type="Float64"/>
      <element name="text" id="4" type="String"/>
      <element name="date" id="6" type="Date"/>
      <element name="time" id="7" type="Time"/>
      <element name="moment" id="8" type="Datetime"/>
      <element name="side" id="9" type="Side"/>
      <element name="lot" id="10" type="Lot"/>
      <element name="bytes" id="11" type="Bytearray"/>
    </sequenceType>
    <sequenceType name="Book">
      <element name="TOPIC" type="String"/>
      <element name="sizes" type="Int32" maxOccurs="unbounded"/>
      <element name="levels" type="Level" maxOccurs="unbounded"/>
      <element name="origin" type="Query"/>
      <element name="moment" type="Datetime"/>
    </sequenceType>
    <sequenceType name="Level"><element name="size" type="Int32"/></sequenceType>
    <choiceType name="Query">
      <element name="search" type="Level"/><element name="count" type="Level"/><element name="other" type="Int32"/>
    </choiceType>
    <sequenceType name="Books"><element name="events" type="Book" maxOccurs="unbounded"/></sequenceType>
    <sequenceType name="Levels"><element name="events" type="Level" maxOccurs="unbounded"/></sequenceType>
    <enumerationType name="Side" type="String">
      <enumerator name="BUY"><value><String>b</String></value></enumerator>
      <enumerator name="SELL"><value><String>s</String></value></enumerator>
    </enumerationType>
    <enumerationType name="Lot" type="Int32">
      <enumerator name="ROUND"><value><Int32>100</Int32></value></enumerator>
      <enumerator name="HUGE"><value><Int64>4294967297</Int64></value></enumerator>
    </enumerationType>
  </schema>
</definition>)";

inline Ref<ServiceImpl> makeTestService(const char* name, std::string_view xml = testPublisherDefinition) {
    apisvsch::ServiceDefinition definition;
    if (qutxml::Decoder().decode(xml, &definition) != 0) std::abort();
    const Ref<ServiceImpl> service = MetadataManagerUtil::createServiceFromDefinition(name, definition);
    service->registeredForPublishing = true;
    return service;
}

inline Ref<TopicImpl> makeTestTopic(const Ref<ServiceImpl>& service) {
    const std::string text = service->name.string() + "/a";
    return make<TopicImpl>(-2, 0, text, text, service);
}

inline std::string oneLine(const IElement& element) {
    std::ostringstream stream;
    element.print(stream, 0, -1);
    return stream.str();
}

// An event with its formatter, as which the exported functions take it.
struct TestEvent {
    explicit TestEvent(Ref<EventImpl> given)
        : event(std::move(given)),
          formatter(Ref<zrkapi_EventFormatter>::adopt(zrkapi_EventFormatter_create(event.get()))) {}
    explicit TestEvent(const Ref<ServiceImpl>& service) : TestEvent(ServicePublishEvent::create(service, false)) {}
    operator zrkapi_EventFormatter*() const { return formatter.get(); }

    // The last message, as it goes on the wire; empty when it can't be encoded.
    std::string encode(int sequenceNumber = 0) const {
        PublishMessageInfo& message = *static_cast<PublishEventImpl&>(*event).messages().back();
        if (!message.prepare()) return "";
        return std::string(message.encode(message.metadata.eventId, sequenceNumber));
    }

    // The messages that an iterator gives.
    std::vector<std::string> read() const {
        std::vector<std::string> texts;
        const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
        while (zrkapi_Message* message = messages->next()) {
            texts.push_back(oneLine(*static_cast<MessageImpl*>(message)->elements));
        }
        return texts;
    }

    Ref<EventImpl> event;
    Ref<zrkapi_EventFormatter> formatter;
};

}  // namespace Tarnwell
