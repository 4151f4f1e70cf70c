// Services for tests, from their definitions in XML, and texts of what travels.
#pragma once

#include <sstream>

#include "qenbb_blobutil.h"
#include "qutxml_decoder.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell {

inline apisvsch::ServiceDefinition readTestDefinition(std::string_view xml) {
    apisvsch::ServiceDefinition definition;
    qutxml::Decoder decoder;
    if (decoder.decode(xml, &definition) != 0) throw std::invalid_argument(std::string(decoder.loggedMessages()));
    return definition;
}

inline Ref<ServiceImpl> makeTestService(std::string_view xml) {
    const apisvsch::ServiceDefinition definition = readTestDefinition(xml);
    return MetadataManagerUtil::createServiceFromDefinition(definition.service.at(0).name, definition);
}

inline constexpr std::string_view QUOTES_DEFINITION = R"(
<ServiceDefinition name="quotes" version="1.0.0.0">
  <service name="//test/quotes" version="1.0.0.0">
    <operation name="Plain" serviceId="501"><request>Ask</request><response>Answer</response></operation>
    <operation name="Split" serviceId="502">
      <request>Ask</request>
      <pivotElementName>ids</pivotElementName><maxPivotElementsPerRequest>2</maxPivotElementsPerRequest>
      <timeout>30000</timeout>
    </operation>
    <operation name="Selected" serviceId="503">
      <request>Asks</request><requestSelection>ask</requestSelection>
      <response>Answers</response><responseSelection>good</responseSelection>
      <pivotElementName>ids</pivotElementName><maxPivotElementsPerRequest>2</maxPivotElementsPerRequest>
    </operation>
    <operation name="Chosen" serviceId="504">
      <request>Asks</request>
      <pivotElementName>ids</pivotElementName><maxPivotElementsPerRequest>2</maxPivotElementsPerRequest>
    </operation>
    <operation name="AuthorizationRequest" serviceId="505">
      <request>Ask</request><isAuthorizationRequest>true</isAuthorizationRequest>
    </operation>
  </service>
  <schema>
    <sequenceType name="Ask">
      <element name="ids" type="Int32" maxOccurs="unbounded"/><element name="number" type="Int32" minOccurs="1"/>
    </sequenceType>
    <sequenceType name="Answer"><element name="price" type="Int32"/></sequenceType>
    <choiceType name="Asks">
      <element name="ask" type="Ask"/><element name="ids" type="Int32" maxOccurs="unbounded"/>
    </choiceType>
    <choiceType name="Answers"><element name="good" type="Answer"/><element name="bad" type="Answer"/></choiceType>
  </schema>
</ServiceDefinition>)";

inline constexpr auto bytesOf = qenbb::BlobUtil::bytesOf;

// "Answer = { price = 7 }"
inline std::string oneLine(const IElement& element) {
    std::stringstream printed;
    element.print(printed, 0, 4);
    std::string line;
    for (std::string word; printed >> word;) line += (line.empty() ? "" : " ") + word;
    return line;
}

inline constexpr auto integerId = CorrelationIdUtil::fromInteger;

}  // namespace Tarnwell
