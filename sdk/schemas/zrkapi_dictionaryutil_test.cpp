/*
 * Tests how services and dictionaries are built from definitions. makeDefinition() gives a sound
 * definition; a test changes one thing in it, builds, and checks the result code, the services and
 * the log. The tables hold such changes as functions: one for what must be refused, one for what a
 * service can do without. Tests of single elements skip the service and load a schema of one type
 * named T. The rest deal with the BER form: whole, cut short, or followed by other data.
 */
#include "zrkapi_dictionaryutil.h"

#include <gmock/gmock.h>

#include <climits>
#include <sstream>

#include "qenbb_blobutil.h"
#include "qutber_berencoder.h"
#include "qutl_testobserver.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using namespace Tarnwell::apisvsch;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Without an id the element leaves its number to the schema loader, which
// numbersElementsWithoutIds relies on.
Element makeElement(const char* name, const char* type, std::optional<int64_t> id = {}) {
    Element element;
    element.name = name;
    element.type = type;
    element.id = id;
    return element;
}

// Makes a sequence type unless a choice type is asked for. Both records have the same two members,
// so one template serves.
template <class Type = SequenceType>
Type makeType(const char* name, std::vector<Element> elements) {
    Type type;
    type.name = name;
    type.element = std::move(elements);
    return type;
}

// The selection is the template argument, and the type of the value follows from it. A value that
// doesn't convert to it won't compile.
template <int selection>
Constant makeConstant(const char* name, ConstantValue::Selection<selection> value) {
    Constant constant;
    constant.name = name;
    constant.value.make<selection>(std::move(value));
    return constant;
}

// A service of prices, with everything that the tests below change.
ServiceDefinition makeDefinition() {
    ServiceDefinition definition;
    definition.schema.simpleType.emplace_back().name = "Price";
    definition.schema.simpleType[0].type = apisvsch::DataType::FLOAT64;
    EnumerationType& side = definition.schema.enumerationType.emplace_back();
    side.name = "Side";
    side.type = apisvsch::DataType::INT32;
    side.enumerator = {makeConstant<ConstantValue::int32>("BUY", 1), makeConstant<ConstantValue::int32>("SELL", 2)};
    Element topics = makeElement("topics", "String");
    // Makes topics an array, without which it couldn't be the pivot element of getPrices.
    topics.maxOccurs = "unbounded";
    // Tick has an element of type Tick, so loading and printing must cope with a type that
    // contains itself.
    definition.schema.sequenceType = {makeType("PriceRequest", {topics, makeElement("side", "Side")}),
                                      makeType("PriceResponse", {makeElement("price", "Price")}),
                                      makeType("Tick", {makeElement("price", "Price"), makeElement("next", "Tick")})};
    definition.schema.choiceType = {makeType<ChoiceType>("Requests", {makeElement("priceRequest", "PriceRequest")}),
                                    makeType<ChoiceType>("Responses", {makeElement("priceResponse", "PriceResponse")})};

    Service& service = definition.service.emplace_back();
    // Mixed case on purpose: the service must be called //test/prices and be found in any
    // spelling.
    service.name = "//Test/Prices";
    service.version = "3.13.1";
    service.description = "Prices";
    service.defaultServiceId = 5;
    // The operation has neither a description nor a service id, so the tests can see it take those
    // of the service.
    Operation& operation = service.operation.emplace_back();
    operation.name = "getPrices";
    operation.request = "Requests";
    operation.requestSelection = "priceRequest";
    operation.response = "Responses";
    operation.responseSelection = {"priceResponse"};
    operation.pivotElementName = "topics";
    operation.maxPivotElementsPerRequest = 10;
    operation.timeout = 3000;
    Event& event = service.event.emplace_back();
    event.name = "Trade";
    event.eventType = "Tick";
    event.eventId = {7, 9999};
    // The same name twice, to show that the first value is kept.
    event.property = {{"kind", "trade"}, {"kind", "other"}};
    return definition;
}

// Encodes a whole definition or only a schema. When encoding fails, the test fails here with the
// encoder's own messages rather than later on a decoding error.
std::string toBer(const auto& value) {
    std::stringbuf buffer;
    qutber::BerEncoder encoder;
    EXPECT_EQ(encoder.encode(&buffer, value), 0) << encoder.loggedMessages();
    return buffer.str();
}

class DictionaryUtilTest : public qutl::LoggerManagerTest {
protected:
    // Lines below WARN are left out, so the INFO and TRACE lines about versions don't disturb
    // exact comparisons of the log.
    DictionaryUtilTest() { manager.categories().setAllThresholdLevels({.pass = qutl::Severity::WARN}); }

    int create(const DictionaryOptions& options = {}) {
        // Emptied first, so an empty list after a refusal shows that createService() put nothing
        // there.
        services.clear();
        return DictionaryUtil::createService(&services, definition, options);
    }
    // The type that these elements give, or none when they are refused.
    const SchemaTypeDefImpl* load(std::vector<Element> elements, const std::string& fieldsetTag = "") {
        // Replaces the dictionary of the call before, so types and elements from an earlier load()
        // are gone and mustn't be used any more.
        dictionary = std::make_unique<DataDictionaryImpl>();
        Schema schema;
        schema.sequenceType = {makeType("T", std::move(elements))};
        const int rc = DictionaryUtil::loadTypes(dictionary.get(), schema, fieldsetTag);
        // Ties the result to the contents: 16 is the 15 simple types plus T. A refused schema must
        // leave no T behind, and an accepted one must add it.
        EXPECT_EQ(rc == 0, dictionary->numTypes() == 16);
        return dictionary->findType(Name("T"));
    }

    ServiceDefinition definition = makeDefinition();
    ServiceImplList services;
    std::unique_ptr<DataDictionaryImpl> dictionary;
};

}  // namespace

TEST(DataDictionary, startsWithTheTypesThatEverySchemaKnows) {
    DataDictionaryImpl dictionary;
    EXPECT_EQ(dictionary.numTypes(), 15u);
    EXPECT_EQ(dictionary.findType(Name("Char"))->datatype, ZRKAPI_DATATYPE_CHAR);
    EXPECT_EQ(dictionary.findType(Name("Timestamp"))->description, "Time stamp");
    EXPECT_EQ(dictionary.findType(Name("Unheard")), nullptr);

    // A second String, even with another datatype, is refused, and the address of the first stays
    // the same. Elements that point to a type depend on that.
    SchemaTypeDefImpl* const string = dictionary.findType(Name("String"));
    EXPECT_EQ(dictionary.addType(std::make_unique<SchemaTypeDefImpl>(ZRKAPI_DATATYPE_CHAR, Name("String"), "")), 1);
    EXPECT_EQ(dictionary.findType(Name("String")), string);
}

TEST_F(DictionaryUtilTest, buildsAServiceFromItsBerForm) {
    // Goes the whole way through encoder, decoder and builder, and asks for the service in a
    // spelling that differs from the definition's.
    const Ref<ServiceImpl> service =
        MetadataManagerUtil::createServiceFromSchemaBlob("//test/PRICES", qenbb::BlobUtil::copyOf(toBer(definition)));
    ASSERT_TRUE(service);
    EXPECT_EQ(service->name, Name("//test/prices"));
    // The definition says 3.13.1; the part that is missing reads as 0.
    EXPECT_EQ(service->version.toString(), "3.13.1.0");
    EXPECT_EQ(service->defaultServiceId, 5);
    // The definition has no logging properties, so there must be no logger.
    EXPECT_FALSE(service->secureLogger);

    const ServiceImplOperation& operation = *service->findOperation("getPrices");
    // Both this text and the 5 below come from the service, because the operation gives neither.
    EXPECT_EQ(operation.description, "Prices");
    EXPECT_EQ(operation.serviceId, 5);
    EXPECT_EQ(operation.timeout, 3000);
    EXPECT_EQ(operation.requestSelection, Name("priceRequest"));
    EXPECT_EQ(operation.requestDefinition->name, Name("priceRequest"));
    EXPECT_EQ(operation.responseDefinitions[0]->name, Name("priceResponse"));
    EXPECT_EQ(operation.pivotElementName, Name("topics"));
    EXPECT_EQ(operation.maxPivotElementsPerRequest, 10);
    const ConstantListImpl& sides = *service->dictionary->findType(Name("Side"))->enumeration();
    // Looking up by value and by name must lead to the same constant, not just to an equal one.
    EXPECT_EQ(sides.findByValue(int32_t{2}), sides.find(Name("SELL")));

    const ServiceImplEventDefinition& event = *service->findEventDefinition(ServiceImpl::RECAP_EVENT_ID);
    EXPECT_EQ(event.element->name, Name("Trade"));
    // The first of the two ids, 7 and 9999.
    EXPECT_EQ(event.element->id, 7);
    EXPECT_EQ(*event.findEventProperty("kind"), "trade");
    EXPECT_EQ(event.findEventProperty("other"), nullptr);
    EXPECT_THAT(printed(zrkapi_Service_print, service.get(), 0, 0), HasSubstr("ELEMENT next"));  // a Tick in a Tick
    EXPECT_THAT(observer->takeLines(), IsEmpty());

    // A sound definition still gives null when it has no service of the wanted name.
    EXPECT_FALSE(MetadataManagerUtil::createServiceFromDefinition("//test/other", definition));
}

TEST_F(DictionaryUtilTest, refusesUnsoundDefinitionsAndSaysWhy) {
    // In each case: the result of createService(), a line that must be in the log, and the change
    // that spoils the definition. A null text means that only the result and the empty list are
    // checked.
    const struct {
        int result;
        const char* text;
        std::function<void(Schema&, Service&)> change;
    } cases[] = {
        {2, "Duplicate type name Tick",
         [](Schema& schema, Service&) { schema.sequenceType.push_back(schema.sequenceType[2]); }},
        {2, "Duplicate type name Tick",
         [](Schema& schema, Service&) { schema.choiceType.push_back(makeType<ChoiceType>("Tick", {})); }},
        {2, "Unknown type name: Side",  // the second constant is refused, with the type
         [](Schema& schema, Service&) { schema.enumerationType[0].enumerator[1].name = "BUY"; }},
        {2, "Load enumerator failed for Side",
         [](Schema& schema, Service&) { schema.enumerationType[0].enumerator[1].value.reset(); }},
        {2, "Unknown enum data type for Side",
         [](Schema& schema, Service&) { schema.enumerationType[0].type = apisvsch::DataType::BYTEARRAY; }},
        {2, "Unknown type dataType Bytearray",
         [](Schema& schema, Service&) { schema.simpleType[0].type = apisvsch::DataType::BYTEARRAY; }},
        {2, "Failed to register typeString(most likely duplicate type)",
         [](Schema& schema, Service&) { schema.sequenceType.push_back(makeType("String", {})); }},
        {2, "Fail to parse minOccurs of price: two",
         [](Schema& schema, Service&) { schema.sequenceType[2].element[0].minOccurs = "two"; }},
        {2, "Fail to parse maxOccurs of price: 4294967296",
         [](Schema& schema, Service&) { schema.sequenceType[2].element[0].maxOccurs = "4294967296"; }},
        {2, "Failed to add field when process Complex Type Element: price 1 (Name collision) ",
         [](Schema& schema, Service&) { schema.sequenceType[2].element[1].name = "price"; }},
        {-2, "Invalid request selection other",
         [](Schema&, Service& service) { service.operation[0].requestSelection = "other"; }},
        {-2, "Invalid request selection priceRequest",
         [](Schema&, Service& service) { service.operation[0].request = "Nothing"; }},
        {-2, "Duplicate operation name getPrices",
         [](Schema&, Service& service) { service.operation.push_back(service.operation[0]); }},
        {-2, nullptr, [](Schema&, Service& service) { service.operation[0].response = "Nothing"; }},
        {-3, "Invalid response selection priceRequest",
         [](Schema&, Service& service) { service.operation[0].responseSelection = {"priceRequest"}; }},
        {-4, "fail to add event Trade of type no such text : -1",
         [](Schema&, Service& service) { service.event[0].eventType = "no such text"; }},
        {-4, "fail to add event Trade of type getPrices : -2",
         [](Schema&, Service& service) {
             // Makes sure that the text exists as a name, so that the event fails with -2, name
             // known but not a type. The case before it uses a text that nobody has made a name of
             // and gets -1.
             const Name interned("getPrices");
             service.event[0].eventType = interned.string();
         }},
        {-4, "fail to add event Trade of type Tick : -3",
         [](Schema&, Service& service) { service.event.push_back(service.event[0]); }},
    };
    for (const auto& [result, text, change] : cases) {
        // Each case starts from a fresh definition, so the changes don't add up.
        definition = makeDefinition();
        change(definition.schema, definition.service[0]);
        EXPECT_EQ(create(), result) << text;
        EXPECT_THAT(services, IsEmpty());
        const std::vector<std::string> lines = observer->takeLines();
        if (text) {
            // Contains and not ElementsAre, because one fault can log several lines: a refused
            // enumeration, for instance, also leaves its users with an unknown type.
            EXPECT_THAT(lines, Contains("ERROR zrkapi.dictionaryutil " + std::string(text)));
        }
    }

    definition = makeDefinition();
    definition.service[0].event.push_back(definition.service[0].event[0]);
    // Another name but the same ids, so it is the ids that clash. Two lines result: the service
    // gives its reason, then the builder says which event and type it was.
    definition.service[0].event[1].name = "Quote";
    EXPECT_EQ(create(), -4);
    EXPECT_THAT(observer->takeLines(),
                ElementsAre("ERROR zrkapi.ServiceImpl fail to add event Quote : 2",
                            "ERROR zrkapi.dictionaryutil fail to add event Quote of type Tick : -3"));

    definition = makeDefinition();
    definition.service.push_back(definition.service[0]);
    // Differs from the first name only in letter case, which is enough to count as a second
    // service of one name.
    definition.service[1].name = "//test/PRICES";
    EXPECT_EQ(create(), -1);
}

TEST_F(DictionaryUtilTest, refusesEveryTruncationOfADefinition) {
    const std::string ber = toBer(definition);
    // Every cut from 0 octets to one less than the whole must fail as unreadable, with 1. Another
    // number would mean that half a definition had been decoded and passed on to the builder.
    for (size_t size = 0; size < ber.size(); ++size) {
        std::stringbuf part(ber.substr(0, size));
        EXPECT_EQ(DictionaryUtil::createServiceFromBlob(&services, &part, {}), 1) << size;
    }
}

TEST_F(DictionaryUtilTest, goesOnWithoutWhatItCanDoWithout) {
    // The counterpart of the table of refusals: here the service is built in spite of the change.
    // The check tells what takes the place of the bad value, and the text is the one warning
    // expected, or null.
    const struct {
        const char* text;
        std::function<void(Service&)> change;
        std::function<bool(const ServiceImpl&)> check;
    } cases[] = {
        {"Incorrect Version format", [](Service& service) { service.version = "3.x"; },
         [](const ServiceImpl& service) { return service.version == apism::VersionNumber(); }},
        {"Unrecognized publisher type: \"Contribution\"; ignoring",
         [](Service& service) { service.publisherType = "Contribution"; },
         [](const ServiceImpl& service) { return service.publisherKind == ServiceImpl::PUBLISHER; }},
        {"Unrecognized contributor subtype: \"x\"; ignoring",
         [](Service& service) { service.publisherType = "contribution", service.publisherSubType = "x"; },
         [](const ServiceImpl& service) { return service.publisherKind == ServiceImpl::PUBLISHER; }},
        {"No PublisherResolutionServiceId for pub-sub contribution",
         [](Service& service) { service.publisherType = "contribution", service.publisherSubType = "pub-sub"; },
         [](const ServiceImpl& service) { return service.publisherKind == ServiceImpl::PUB_SUB_CONTRIBUTION; }},
        {nullptr, [](Service& service) { service.publisherType = "contribution"; },
         [](const ServiceImpl& service) {
             // A contribution that gives no subtype is taken as request-response.
             return service.publisherKind == ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION;
         }},
        {nullptr, [](Service& service) { service.operation[0].maxPivotElementsPerRequest = 4294967295; },
         [](const ServiceImpl& service) { return !service.operations()[0]->pivotElementName; }},
        {nullptr, [](Service& service) { service.operation[0].pivotElementName = "side"; },
         [](const ServiceImpl& service) { return !service.operations()[0]->pivotElementName; }},
        {nullptr, [](Service& service) { service.operation[0].timeout = 4294967301; },
         [](const ServiceImpl& service) { return service.operations()[0]->timeout == INT_MAX; }},
        {nullptr, [](Service& service) { service.operation[0].responseSelection.clear(); },
         [](const ServiceImpl& service) { return service.operations()[0]->numResponses() == 0; }},
        {nullptr, [](Service& service) { service.defaultServiceId.reset(); },
         [](const ServiceImpl& service) { return service.defaultServiceId == 77; }},
    };
    for (const auto& [text, change, check] : cases) {
        definition = makeDefinition();
        change(definition.service[0]);
        // The source is set in all cases but matters only in the last, where the definition has
        // lost its id 5 and the service must get 77.
        ASSERT_EQ(create({.defaultServiceIdSource = [] { return 77; }}), 0);
        EXPECT_TRUE(check(*services[0])) << &change - &cases[0].change;
        // Taken even when no text is expected, so that the lines of one case don't reach the next.
        const std::vector<std::string> lines = observer->takeLines();
        if (text) {
            EXPECT_THAT(lines, ElementsAre("WARN zrkapi.dictionaryutil " + std::string(text)));
        }
    }
}

TEST_F(DictionaryUtilTest, readsWhatKindOfLogAServiceWants) {
    definition.service[0].property = {{"Logging.Enabled", "true"}, {"Logging.Rotation.MaxNumBackups", "7"}};
    ASSERT_EQ(create(), 0);
    ASSERT_TRUE(services[0]->secureLogging);
    EXPECT_EQ(services[0]->secureLogging->maxNumBackups, 7);
    // Building only stores the settings. No logger is there yet, even with logging enabled.
    EXPECT_FALSE(services[0]->secureLogger);
}

TEST_F(DictionaryUtilTest, numbersElementsWithoutIds) {
    // An element without an id gets that of the element before it plus one: b follows 5 with 6,
    // and d follows 2 with 3. After the largest int, f goes on with the smallest instead of
    // overflowing.
    const SchemaTypeDefImpl* const type =
        load({makeElement("a", "Int32", 5), makeElement("b", "Byte"), makeElement("c", "Int32", 2),
              makeElement("d", "Timestamp"), makeElement("e", "Int32", 2147483647), makeElement("f", "Int32")});
    std::vector<int> ids;
    for (const auto& element : type->elements()) ids.push_back(element->id);
    EXPECT_THAT(ids, ElementsAre(5, 6, 2, 3, 2147483647, -2147483648));
}

TEST_F(DictionaryUtilTest, readsHowOftenElementsMayOccur) {
    const struct {
        std::optional<std::string> text;
        size_t minValues, maxValues;
    } cases[] = {{{}, 0, 1}, {"unbounded", 0, 4294967295}, {"0x10", 16, 16}, {"010", 8, 8}, {" 3 ", 3, 3}};
    // The cases are: no text, which gives 0 and 1; "unbounded", which is 0 as a minimum and
    // 4294967295 as a maximum; then hexadecimal, octal with a leading 0, and a number between
    // blanks.
    for (const auto& [text, minValues, maxValues] : cases) {
        Element element = makeElement("a", "Int32");
        // The same text goes into both, so a single load shows how it reads as a minimum and as a
        // maximum.
        element.minOccurs = element.maxOccurs = text;
        const SchemaFieldDefImpl& field = *load({element})->elements()[0];
        EXPECT_EQ(field.minValues, minValues);
        EXPECT_EQ(field.maxValues, maxValues);
    }
}

TEST_F(DictionaryUtilTest, namesElementsByTheirFieldset) {
    Element element = makeElement("LastPrice", "Float64");
    element.alternateName = {"PX"};
    // Two names for the tag "short": the first becomes the element's name, the second an alternate
    // one. "long" stands in front to show that the tag decides and not the position.
    element.fieldset = {{"long", "TheLastPrice"}, {"short", "Last"}, {"short", "Lst"}};
    const struct {
        const char* tag;
        const char* name;
        std::vector<Name> alternateNames;
    } cases[] = {{"", "LastPrice", {Name("PX")}}, {"short", "Last", {Name("Lst")}}, {"none", "LastPrice", {}}};
    // Without a tag the element keeps its own name and PX. With a tag PX no longer counts, even
    // when the fieldset has no name for the element, as with "none".
    for (const auto& [tag, name, alternateNames] : cases) {
        const SchemaFieldDefImpl& field = *load({element}, tag)->elements()[0];
        EXPECT_EQ(field.name, Name(name));
        EXPECT_EQ(field.alternateNames, alternateNames);
    }

    Element other = makeElement("Bid", "Float64");
    // An alternate name mustn't equal the name of another element in the type, or a lookup by that
    // name would be ambiguous. The whole type is refused, not just the element.
    other.alternateName = {"LastPrice"};
    EXPECT_EQ(load({element, other}), nullptr);
    EXPECT_THAT(observer->takeLines(), Contains(HasSubstr("Bid 1 (Alternate name collision) ")));
}

TEST_F(DictionaryUtilTest, printsDefinitionsThatStandForEndlessTexts) {
    // Sixty types in a ring, each with two elements of the next type. Written out in full, the
    // text would double at each step and never end, so printing has to stop by itself.
    for (int i = 0; i < 60; ++i) {
        // The remainder closes the ring: T59 leads back to T0.
        const std::string name = "T" + std::to_string(i), next = "T" + std::to_string((i + 1) % 60);
        definition.schema.sequenceType.push_back(
            makeType(name.c_str(), {makeElement("a", next.c_str()), makeElement("b", next.c_str())}));
        // Long descriptions make repetition show: written once each they come to 600,000
        // characters, far below the limit checked at the end.
        definition.schema.sequenceType.back().description.assign(10'000, '.');
    }
    // The event leads into the ring; otherwise no operation or event of the service would refer to
    // these types.
    definition.service[0].event[0].eventType = "T0";
    ASSERT_EQ(create(), 0);
    EXPECT_LT(printed(zrkapi_Service_print, services[0].get(), 0, 0).size(), 100'000'000u);
}

TEST_F(DictionaryUtilTest, readsTheSchemaThatAResponseCarries) {
    DataDictionaryImpl types;
    std::stringbuf ber(toBer(definition.schema) + "rest");
    EXPECT_EQ(DictionaryUtil::createDictionaryFromSchemaBlob(&types, &ber), 0);
    EXPECT_TRUE(types.findType(Name("Tick")));
    // The four characters of "rest" are still unread, so the decoder stopped exactly at the end of
    // the schema.
    EXPECT_EQ(ber.in_avail(), 4);

    // Lowered to INFO so that the line with the decoder's own messages is seen as well.
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::INFO});
    // What is left in the buffer is no schema, so decoding fails with 4 before the types already
    // loaded are touched.
    EXPECT_EQ(DictionaryUtil::createDictionaryFromSchemaBlob(&types, &ber), 4);
    EXPECT_THAT(
        observer->takeLines(),
        ElementsAre(testing::StartsWith("INFO zrkapi.dictionaryutil BER decoding of Schema failed, loggedMessages: "),
                    "ERROR zrkapi.dictionaryutil failed to stream in service definition"));
    EXPECT_EQ(DictionaryUtil::createServiceFromBlob(&services, &ber, {}), 1);
}
