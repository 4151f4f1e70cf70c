// For tests: a service with ticks, and data events of given ticks.
#pragma once

#include <cstdlib>
#include <sstream>

#include "apimsg_testevents.h"
#include "qenbb_blobutil.h"
#include "qutxml_decoder.h"
#include "zrkapi_adminserviceholder.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_subscriptiondataeventimpl.h"

namespace Tarnwell {

struct TestTicks {
    enum FieldId { BOOL = 1, CHAR, INT32, INT64, FLOAT32, FLOAT64, STRING, DATETIME, SIDE, LEVELS, INNER, TIME = 13 };
    static constexpr ConnectionContext connection{0, 1};

    static Ref<ServiceImpl> createService(std::string_view xml) {
        apisvsch::ServiceDefinition definition;
        if (qutxml::Decoder().decode(xml, &definition) != 0) std::abort();
        return MetadataManagerUtil::createServiceFromDefinition("//test/ticks", definition);
    }

    // Tick has the ids 1, 9999, 10000 and 65537; a classic one fills float64, int32 and datetime. Of Other, with the id
    // 2, only the size maps, and takes no number.
    static Ref<ServiceImpl> createService() {
        return createService(R"(<ServiceDefinition name="ticks" version="1.0.0.0">
  <service name="//test/ticks" version="1.0.0.0">
    <event name="Tick" eventType="Tick">
      <eventId>1</eventId><eventId>9999</eventId><eventId>10000</eventId><eventId>65537</eventId>
    </event>
    <event name="Other" eventType="Other"><eventId>2</eventId></event>
  </service>
  <schema>
    <sequenceType name="Tick">
      <element name="bool" id="1" type="Boolean"/>
      <element name="char" id="2" type="Char"/>
      <element name="int32" id="3" type="Int32"><alternateId>12</alternateId><alternateId>65537</alternateId></element>
      <element name="int64" id="4" type="Int64"/>
      <element name="float32" id="5" type="Float32"/>
      <element name="float64" id="6" type="Float64"><alternateId>65536</alternateId></element>
      <element name="string" id="7" type="String"/>
      <element name="datetime" id="8" type="Datetime"><alternateId>65538</alternateId></element>
      <element name="side" id="9" type="Side"/>
      <element name="levels" id="10" type="Int32" maxOccurs="unbounded"/>
      <element name="inner" id="11" type="Other"/>
      <element name="time" id="13" type="Time"/>
    </sequenceType>
    <sequenceType name="Other">
      <element name="flag" id="3" type="Boolean"><alternateId>131073</alternateId></element>
    </sequenceType>
    <enumerationType name="Side" type="String">
      <enumerator name="BUY"><value><String>b</String></value></enumerator>
      <enumerator name="SELL"><value><String>s</String></value></enumerator>
    </enumerationType>
  </schema>
</ServiceDefinition>)");
    }

    static apimsg::SubscriptionDataPayload share(std::string_view payload) {
        return apimsg::SubscriptionDataPayload(qenbb::BlobUtil::copyOf(payload));
    }

    // On one line.
    template <class Printable>
    static std::string print(const Printable& printable) {
        std::ostringstream text;
        printable.print(text, 0, -1);
        return text.str();
    }
};

}  // namespace Tarnwell
