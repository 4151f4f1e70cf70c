#include "messagetypes.h"

#include <sstream>

#include "apiso_connector.h"
#include "qenat_print.h"
#include "qimm_aggregateutil.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"

using namespace Tarnwell;

namespace {

template <class Types>
struct ForGoogletest;
template <class... Types>
struct ForGoogletest<std::tuple<Types...>> {
    using type = testing::Types<Types...>;
};

template <class T>
struct MessageType : testing::Test {
    template <class Check>
    static void forValues(Check&& check) {
        check(T{});
        forFilledValues(check);
    }

    template <class Check>
    static void forFilledValues(Check&& check) {
        Filler filler;
        for (int count = 0; count < 4 || !filler.hasMadeAll(); ++count) {
            T value{};
            filler.fill(qenat::typeOf<T>, &value);
            check(value);
        }
    }
};

TYPED_TEST_SUITE(MessageType, ForGoogletest<MessageTypes>::type);

TYPED_TEST(MessageType, SurvivesBer) {
    this->forValues([](const TypeParam& value) {
        for (const bool hasBinaryDates : {false, true}) {
            std::stringbuf buffer;
            qutber::BerEncoder encoder({.encodeDateAndTimeTypesAsBinary = hasBinaryDates});
            ASSERT_EQ(encoder.encode(&buffer, value), 0) << encoder.loggedMessages();

            qutber::BerDecoder decoder({.skipUnknownElements = false});
            TypeParam result;
            ASSERT_EQ(decoder.decode(&buffer, &result), 0) << decoder.loggedMessages();
            ASSERT_EQ(buffer.in_avail(), 0);
            ASSERT_TRUE(areEqual(qenat::typeOf<TypeParam>, &value, &result)) << qenat::printed(value) << '\n'
                                                                             << qenat::printed(result);
        }
    });
}

// Default values may have choices without a selection, which XML has no form for.
TYPED_TEST(MessageType, SurvivesXml) {
    this->forFilledValues([](const TypeParam& value) {
        for (const auto style : {qutxml::EncodingStyle::COMPACT, qutxml::EncodingStyle::PRETTY}) {
            std::stringbuf buffer;
            qutxml::Encoder encoder({.encodingStyle = style});
            ASSERT_EQ(encoder.encode(&buffer, value), 0) << encoder.loggedMessages();

            qutxml::Decoder decoder({.skipUnknownElements = false});
            TypeParam result;
            ASSERT_EQ(decoder.decode(&buffer, &result), 0) << decoder.loggedMessages();
            ASSERT_EQ(decoder.loggedMessages(), "");
            ASSERT_TRUE(areEqual(qenat::typeOf<TypeParam>, &value, &result)) << qenat::printed(value) << '\n'
                                                                             << buffer.str();
        }
    });
}

// The record for a member of the type, made from its table; null for what has none.
const qoxm::RecordDef* recordFor(const qenat::Type& type, qoxm::Schema* schema) {
    if (type.item) return recordFor(*type.item, schema);
    if (type.kind != qenat::Kind::SEQUENCE && type.kind != qenat::Kind::CHOICE) return nullptr;
    qoxm::RecordDef* const record = schema->createRecord(
        nullptr, type.kind == qenat::Kind::CHOICE ? qoxm::RecordDef::CHOICE : qoxm::RecordDef::SEQUENCE);
    for (const qenat::Member& member : type.members) {
        const qoxm::FieldAttributes attributes(qimm::AggregateUtil::elemTypeFor(*member.type),
                                               member.type->kind == qenat::Kind::NULLABLE);
        EXPECT_TRUE(
            record->appendField({attributes, recordFor(*member.type, schema)}, std::string(member.name).c_str()));
    }
    return record;
}

void expectToSurviveAnAggregate(const qenat::Type& type, const void* value, void* result) {
    const auto schema = std::make_shared<qoxm::Schema>();
    const qimm::Aggregate aggregate(std::shared_ptr<const qoxm::RecordDef>(schema, recordFor(type, schema.get())));
    ASSERT_EQ(qimm::toAggregate(aggregate, type, value), 0);
    ASSERT_EQ(qimm::fromAggregate(type, result, aggregate), 0) << aggregate.asString();
    ASSERT_TRUE(areEqual(type, value, result)) << aggregate.asString();
}

// Each value is read into what the one before has left.
TYPED_TEST(MessageType, SurvivesAnAggregate) {
    TypeParam result;
    this->forFilledValues(
        [&](const TypeParam& value) { expectToSurviveAnAggregate(qenat::typeOf<TypeParam>, &value, &result); });
}

TEST(ConnectorConfiguration, SurvivesAnAggregate) {
    apiso::ConnectorConfiguration value{{1, 2, 3, 4}, 5}, result;
    expectToSurviveAnAggregate(qenat::typeOf<apiso::ConnectorConfiguration>, &value, &result);
}

template <class T>
std::string print(const T& value) {
    return (std::ostringstream() << qenat::printed(value)).str();
}

template <class T>
std::string decodeAndPrint(const std::string& octets) {
    std::stringbuf buffer(octets);
    T value;
    return qutber::BerDecoder().decode(&buffer, &value) == 0 ? print(value) : "refused";
}

TEST(MessageTypes, TravelInTheseOctets) {
    std::stringbuf buffer;
    apimsg::ServiceIdentificationOption option{128, 300};
    ASSERT_EQ(qutber::BerEncoder().encode(&buffer, option), 0);
    EXPECT_EQ(buffer.str(), std::string("\x30\x80\x80\x02\0\x80\x81\x02\x01\x2C\0\0", 12));

    const auto identification = [](const std::string& member) {
        const std::string text = decodeAndPrint<apimsg::IdentificationOption>(
            std::string("\x30") + static_cast<char>(member.size()) + member + std::string(3, '\0'));
        return text == "refused" ? text : text.substr(0, text.find(" taskName"));
    };
    const std::string noNumbers = "firmNumber = 0 customerNumber = 0 meteringUserType = 0 productType = -1 ";
    EXPECT_EQ(identification({"\x80\x05\0\x80\0\0\x01", 7}),
              "[ peerAddr = 2147483649 peerPort = 0 " + noNumbers + "productSpecific = [SELECTION UNDEFINED\n ]");
    EXPECT_EQ(identification("\xA6\x08\xA0\x06\xA2\x04\x80\x02h1"),
              "[ peerAddr = 0 peerPort = 0 " + noNumbers +
                  "productSpecific = [ fanoutNodeIdentity = [ hostName = \"h1\" ] ]");
    EXPECT_EQ(identification("\x8A\x01\x01"), "refused");
}

TEST(MessageTypes, TakeACustomizedValueOnlyAsAWhole) {
    EXPECT_EQ(decodeAndPrint<apimsg::Route>({"\x30\5\x81\1a\x81\0", 7}), "[ id = 0 uts =  ]");
    EXPECT_NE(decodeAndPrint<apimsg::ResultCode>("\x30\3\x80\1\x0E"), "refused");
    EXPECT_EQ(decodeAndPrint<apimsg::ResultCode>("\x30\3\x80\1\xFF"), "refused");
}

// "W warnings, S skipped: " and the value, or the first error.
template <class T>
std::string readAs(std::string_view document) {
    qutxml::Decoder decoder;
    T value;
    const bool isRead = decoder.decode(document, &value) == 0;
    return std::to_string(decoder.numWarnings()) + " warnings, " + std::to_string(decoder.numUnknownElementsSkipped()) +
           " skipped: " + (isRead ? print(value) : decoder.worstError().message);
}

TEST(MessageTypes, AreReadFromTheseDocuments) {
    using namespace apimsg;
    using apisvsch::Constant;
    const struct {
        std::string (*read)(std::string_view);
        const char* document;
        const char* start;  // of the result
    } CASES[] = {
        {readAs<Route>, "<r p:id='5' xmlns:p='u' xsi:nil='true'><Uts>x</Uts><uts> a<!---->b</uts><uts/></r>",
         "1 warnings, 1 skipped: [ id = 5 uts =  ab ]"},
        {readAs<RouteRequest>, "<r routeList=''/>", "1 warnings, 0 skipped: Unable to parse \"\" (for 'routeList'"},
        {readAs<Open>, "<o><disableSubscriptionData><a><b/></a></disableSubscriptionData></o>",
         "0 warnings, 1 skipped: [ id = 0 uts =  resumeFromList = [ ] disableSubscriptionData =  ]"},
        {readAs<Opened>, "<o><streamHandle>18446744073709551615</streamHandle></o>",
         "0 warnings, 0 skipped: [ streamId = 0 streamHandle = -1 "},
        {readAs<OpenResult>,
         "<r><opened><streamId>1</streamId></opened><opened><streamHandle>2</streamHandle></opened></r>",
         "0 warnings, 0 skipped: [ openId = 0 choice = [ opened = [ streamId = 0 streamHandle = 2 "},
        {readAs<OpenResult>, "<r><opened/><error/><OPENED/><Choice/></r>",
         "0 warnings, 2 skipped: [ openId = 0 choice = [ error = "},
        {readAs<Reachable>, "<r><routerId>r1</routerId><priority>2.5</priority></r>",
         "0 warnings, 0 skipped: [ choice = [ routerId = \"r1\" ] priority = 2.5 ]"},
        {readAs<Reachable>, "<r><priority>1e3</priority></r>", "0 warnings, 0 skipped: Unable to parse \"1e3\""},
        {readAs<ResultCode>, "<r><result>14</result><result/></r>", "0 warnings, 0 skipped: [ result = 14 "},
        {readAs<ResultCode>, "<r><result>14</result><result></result></r>", "0 warnings, 0 skipped: [ result = 0 "},
        {readAs<ResultCode>, "<r><result>15</result></r>", "0 warnings, 0 skipped: Unable to end element."},
        {readAs<ContentFilter>, "<f><other/><other/></f>", "0 warnings, 2 skipped: [SELECTION UNDEFINED"},

        {readAs<apisvsch::Property>, "<p name='a' name='b'><value>c</value></p>",
         "0 warnings, 0 skipped: [ name = \"b\" value = \"c\" ]"},
        {readAs<apisvsch::Event>, "<e status='Active'><description xsi:nil='true'/></e>",
         "0 warnings, 0 skipped: [ name = \"\" status = Active eventType = \"\" description =  eventId"},
        {readAs<apisvsch::Event>, "<e status=' Active'/>", "0 warnings, 0 skipped: Unable to parse \" Active\""},
        {readAs<Constant>, "<c><value/></c>",
         "0 warnings, 0 skipped: [ name = \"\" status = NULL description = \"\" value = [SELECTION UNDEFINED"},
        {readAs<apisvsch::ConstantValue>, "<v><Char>65</Char></v>", "0 warnings, 0 skipped: [ charValue = 65 ]"},
        {readAs<apisvsch::ConstantValue>, "<v><Decimal>1</Decimal><Int32>1</Int32></v>",
         "0 warnings, 1 skipped: Only one selection is permitted inside choice."},
    };
    for (const auto& [read, document, start] : CASES) {
        const std::string result = read(document);
        EXPECT_TRUE(result.starts_with(start)) << document << '\n' << result;
    }
}

TEST(ServiceDefinition, KeepsWhatWasReadBeforeAnError) {
    apisvsch::ServiceDefinition definition;
    EXPECT_NE(qutxml::Decoder().decode(
                  "<d><schema name='a'><simpleType/></schema><schema name='b'><simpleType/></schema><service/>"
                  "<service><event><eventId>x</eventId><cacheable>0</cacheable></event></service></d>",
                  &definition),
              0);
    EXPECT_EQ(definition.schema.name, "b");
    EXPECT_EQ(definition.schema.simpleType.size(), 2u);
    ASSERT_EQ(definition.service.size(), 2u);
    EXPECT_EQ(definition.service[1].event.at(0).eventId, std::vector<int64_t>{0});
    EXPECT_TRUE(definition.service[1].event.at(0).cacheable);

    apisvsch::Event event;
    EXPECT_NE(qutxml::Decoder().decode("<e><cacheable>yes</cacheable></e>", &event), 0);
    EXPECT_TRUE(event.cacheable);
}

TEST(MessageTypes, PrintTheirOwnPeculiarities) {
    apimsg::Open open;
    open.disableSubscriptionData.emplace();
    EXPECT_EQ(print(open), "[ id = 0 uts =  resumeFromList = [ ] disableSubscriptionData =  ]");
    EXPECT_EQ(print(apimsg::ApiKeyOption{"secret"}), "[ key = 6 ]");
    EXPECT_EQ(print(apitkns::CloneTokenRequest{"secret", 2}), "[ original = *** numCopies = 2 ]");
    EXPECT_EQ(print(apims::DownloadRequest{"a", {}, "2", true}),
              "[ ObjectName = a BaseVersion = NULL TargetVersion = 2 AcceptPatches = 1 ]");
    EXPECT_EQ(print(apipub::ActivateTopic{{{7, {}}}}), "[ List = [ [ TopicId = 7 LastTickSequence = NULL ] ] ]");
    EXPECT_EQ(print(apipub::CreateTopicEntry{"a", true}), "[ Topic = a TopicActivationStateHint = 1 ]");
    apisvsch::Constant constant{"k", {}, "", {}};
    constant.value.make<apisvsch::ConstantValue::charValue>('A');
    EXPECT_EQ(print(constant), "[ name = \"k\" status = NULL description = \"\" value = [ charValue = 65 ] ]");
}

}  // namespace
