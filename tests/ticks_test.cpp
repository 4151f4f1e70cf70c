// Subscription data as programs read it.
#include <atomic>
#include <bit>
#include <future>
#include <mutex>
#include <sstream>

#include "kit_all.h"
#include "kit_log.h"
#include "network_marketdata.h"

namespace Tarnwell::kit {
namespace {

using network::bigEndian;
using network::MarketData;
using network::Payload;
using network::Stream;
using network::Streams;
using network::Tick;
using network::Ticks;
using network::WireType;

const std::string ALDER = MarketData::topic("ALDR");

enum SampleField { BOOL, CHAR, INT32, INT64, FLOAT32, FLOAT64, STRING, DATE, TIME, DATETIME, SIDE, VENUE, LEVELS };

struct Venue {
    std::string name, country;

    ATTRIBUTES(Venue) = {ATTRIBUTE(name), ATTRIBUTE(country)};
};

// A member's place is its id. Tests leave the other ones out.
struct Sample {
    std::optional<int> boolean, character, int32, int64, float32, float64, string, date, time, datetime, side;
    Venue venue;
    std::vector<double> levels;

    ATTRIBUTES(Sample) = {ATTRIBUTE(boolean), ATTRIBUTE(character), ATTRIBUTE(int32),  ATTRIBUTE(int64),
                          ATTRIBUTE(float32), ATTRIBUTE(float64),   ATTRIBUTE(string), ATTRIBUTE(date),
                          ATTRIBUTE(time),    ATTRIBUTE(datetime),  ATTRIBUTE(side),   ATTRIBUTE(venue),
                          ATTRIBUTE(levels)};
};

Tick quote(int64_t sequence) { return Tick(MarketData::QUOTE).add(MarketData::SEQUENCE, sequence); }

// The type, and each field that has a simple value.
std::string fieldsOf(const Message& message) {
    std::ostringstream text;
    text << message.type();
    zrkapi_Element* const fields = message.elements().handle();
    for (size_t i = 0; i < zrkapi_Element_numElements(fields); ++i) {
        zrkapi_Element* field = nullptr;
        require(zrkapi_Element_getElementAt(fields, &field, i));
        if (zrkapi_Element_isNull(field) || zrkapi_Element_isComplexType(field) || zrkapi_Element_isArray(field))
            continue;
        const int type = zrkapi_Element_datatype(field);
        text << ' ' << zrkapi_Element_nameString(field) << '=';
        type == ZRKAPI_DATATYPE_FLOAT32 || type == ZRKAPI_DATATYPE_FLOAT64 ? text << Element(field).real()
                                                                           : text << Element(field).string();
    }
    return text.str();
}

class Ticking : public testing::TestWithParam<Mode> {
protected:
    // The topics have the correlation ids 1, 2, 3... Returns the stream of the first.
    Stream subscribe(const Strings& topics = {ALDER}, Session::Reaction react = nullptr) {
        react ? session.emplace(options, react) : session.emplace(options, GetParam());
        session->ignore({ZRKAPI_EVENTTYPE_SESSION_STATUS, ZRKAPI_EVENTTYPE_SERVICE_STATUS});
        EXPECT_OK(zrkapi_Session_start(*session));
        intptr_t number = 0;
        for (const std::string& topic : topics) {
            EXPECT_OK(session->subscribe({{topic, ids(++number)}}));
            session->await("SubscriptionStreamsActivated");
        }
        return streams.awaitStream(topics[0]);
    }

    ~Ticking() override {
        session.reset();
        EXPECT_EQ(ids.numCopiesAlive(), 0);
    }

    CountedIds ids;
    Server server;
    Streams& streams = server.subject<Streams>();
    Options options{server.port()};
    std::optional<Session> session;
};
INSTANTIATE_TEST_SUITE_P(Pulled, Ticking, testing::Values(PULLED));
INSTANTIATE_TEST_SUITE_P(Handled, Ticking, testing::Values(HANDLED));

// ---- Formats

TEST_P(Ticking, bringsEveryWireType) {
    const struct {
        int id;
        WireType::Value type;
        std::string data, text;
    } cases[] = {{BOOL, WireType::e_BOOLEAN, "\2", "bool=true"},
                 {CHAR, WireType::e_CHAR, "x", "char=x"},
                 {CHAR, WireType::e_UCHAR, "y", "char=y"},
                 {INT32, WireType::e_SHORT, bigEndian(-2, 2), "int32=-2"},
                 {INT32, WireType::e_USHORT, bigEndian(65534, 2), "int32=65534"},
                 {INT32, WireType::e_LONG, bigEndian(-70000, 4), "int32=-70000"},
                 {INT64, WireType::e_ULONG, bigEndian(4'000'000'000, 4), "int64=4000000000"},
                 {INT64, WireType::e_LONG64, bigEndian(-5'000'000'000, 8), "int64=-5000000000"},
                 {INT64, WireType::e_ULONG64, bigEndian(INT64_MAX, 8), "int64=9223372036854775807"},
                 {FLOAT32, WireType::e_IEEE_FLOAT, bigEndian(std::bit_cast<uint32_t>(1.5f), 4), "float32=1.5"},
                 {FLOAT64, WireType::e_IEEE_DOUBLE, bigEndian(std::bit_cast<uint64_t>(-0.25), 8), "float64=-0.25"},
                 {STRING, WireType::e_STRING, "abcde", "string=abcde"},
                 {STRING, WireType::e_STRING, std::string(2000, 's'), "string=" + std::string(2000, 's')},
                 {DATE, WireType::e_DATE, bigEndian(20240229, 4), "date=2024-02-29"},
                 {TIME, WireType::e_TIME, bigEndian(86399, 4), "time=23:59:59"},
                 {TIME, WireType::e_HP_TIME, bigEndian(1500, 4), "time=00:00:01.500"},
                 {TIME, WireType::e_HP_TIME, bigEndian(2'250'000'000'000, 8), "time=00:00:02.250"},
                 {DATETIME, WireType::e_DATETIME, bigEndian(20240101, 4), "datetime=2024-01-01"},
                 {DATETIME, WireType::e_DATETIME_TZ, bigEndian(0, 4) + bigEndian(5, 2) + bigEndian(60, 2),
                  "datetime=1970-01-01T01:00:00.005+01:00"},
                 {SIDE, WireType::e_LONG, bigEndian(1, 4), "side=SELL"}};
    const Stream stream = subscribe();
    for (const auto& [id, type, data, text] : cases) {
        // Alone, and behind a part in BER: the library reads these in two ways.
        for (Tick tick :
             {Tick(MarketData::SAMPLE), Tick::schemaBased(MarketData::SAMPLE, bigEndian(0x3000, 2), true)}) {
            stream.send(tick.add(id, type, data));
            EXPECT_EQ(fieldsOf(session->next()), "Sample " + text);
        }
    }
}

TEST_P(Ticking, bringsEveryFormatAlsoWithManyInAPacket) {
    const Payload ber = Sample{{}, {}, 5, {}, {}, {}, {}, {}, {}, {}, 2, {"Harbour", "NZ"}, {1.5, 2.5}};
    const std::pair<Tick, std::string> cases[] = {
        {Tick(MarketData::QUOTE)
             .add(MarketData::BID, 1.5)
             .add(77, 1)
             .add(MarketData::ASK, WireType::e_IEEE_DOUBLE, "", true),
         "Quote bid=1.5"},
        {Tick(MarketData::LONG_QUOTE).add(MarketData::ASK, 2.5), "Quote ask=2.5"},
        {Tick::classic(MarketData::TRADE, 1.5f, 300, 90'000), "Trade price=1.5 size=300 time=01:00:00"},
        {Tick::classic(MarketData::TRADE, 2.5f, 7, 61).add(4, "Harbour"),
         "Trade price=2.5 size=7 time=00:01:01 venue=Harbour"},
        {Tick(MarketData::TRADE, Tick::CLASSIC64, std::string(12, '\1')), "Trade"},
        {Tick(MarketData::QUOTE, Tick::RAW, "junk"), "Quote"},
        {Tick::schemaBased(MarketData::QUOTE, {"secrets!", network::Encoding::e_PRIVATE}, true)
             .add(MarketData::BID, 3.5),
         "Quote bid=3.5"},
        {Tick::schemaBased(MarketData::SAMPLE, ber), "Sample int32=5 side=CROSS"},
        {Tick::schemaBased(MarketData::SAMPLE, ber, true).add(INT32, 6), "Sample int32=6 side=CROSS"}};
    const Stream stream = subscribe();
    Ticks ticks;
    for (int i = 0; i < 100; ++i) {
        for (const auto& [tick, text] : cases) ticks.add(stream.id, tick);
        ticks.add(stream.id + 1, quote(1)).add(stream.id, Tick(77));  // nobody's stream, and nobody's event
    }
    stream.peer.sendBytes(ticks.packet());

    const Messages messages = session->nextEvent().messages();
    ASSERT_EQ(messages.size(), 100 * std::size(cases));
    for (size_t i = 0; i < messages.size(); ++i) ASSERT_EQ(fieldsOf(messages[i]), cases[i % std::size(cases)].second);
    size_t size = 0;
    const void* const privateData = zrkapi_Message_privateData(messages[6].handle(), &size);
    EXPECT_EQ(std::string_view(static_cast<const char*>(privateData), size), "secrets!");
    EXPECT_EQ(messages.back()["venue"]["country"].string(), "NZ");
    EXPECT_EQ(messages.back()["levels"].real(1), 2.5);
}

TEST_P(Ticking, bringsAnImageOfThousandsOfFields) {
    apisvsch::ServiceDefinition definition = network::definitionOf("mktdata");
    auto& elements = definition.schema.sequenceType[0].element;
    elements.assign(4000, {});
    Tick image(MarketData::QUOTE);
    for (int id = 0; id < 4000; ++id) {
        elements[id].name = "f" + std::to_string(id);
        elements[id].type = "Int32";
        image.add(3999 - id, id);
    }
    server.subject<network::Metadata>().define(definition);
    subscribe().send(image);
    const Message message = session->next();
    ASSERT_EQ(zrkapi_Element_numElements(message.elements().handle()), 4000u);
    for (int id = 0; id < 4000; ++id) ASSERT_EQ(message[elements[id].name.c_str()].integer(), 3999 - id);
}

// Self-describing fields are read where they lie, and so are never arrays; unless the environment asks for trees.
TEST_P(Ticking, readsTheSameWhereverTheNetworkHasCutIt) {
    const Stream stream = subscribe();
    const std::string packet =
        Ticks().add(stream.id, Tick(MarketData::SAMPLE).add(STRING, "abcdefghi").add(LEVELS, 2.5)).packet();
    std::string many;
    for (int i = 0; i < 1100; ++i) many += packet;  // the ends of the receive buffers fall at all places of them
    stream.peer.sendBytes(many);
    for (const char byte : packet) stream.peer.sendBytes({&byte, 1});
    for (const Message& message : session->next(1101)) {
        ASSERT_EQ(message["string"].string(), "abcdefghi");
        ASSERT_EQ(zrkapi_Element_isArray(message["levels"].handle()), getenv("ZRKAPI_FORCE_FIELDIMPL") != nullptr);
    }
}

TEST(Tick, isATreeOfItsSchemaWhereTheEnvironmentSaysSo) {
    setenv("ZRKAPI_FORCE_FIELDIMPL", "1", 1);
    Program test({NETWORK "/../library_ticks_test", "--gtest_filter=Pulled/*.readsTheSame*:Pulled/*.bringsEvery*"});
    unsetenv("ZRKAPI_FORCE_FIELDIMPL");
    EXPECT_EQ(test.await("[  PASSED  ] "), "3 tests.");
}

// ---- What a message says of itself

TEST_P(Ticking, givesEachSubscriptionOfAStreamItsMessage) {
    const Strings topics{"//zrk/mktdata/a", "//zrk/mktdata/b", "//zrk/mktdata/c"};
    streams.shareStream(topics);
    subscribe(topics).send(quote(1));
    std::vector<int64_t> numbers;
    for (const Message& message : session->next(3)) numbers.push_back(message.id());
    EXPECT_THAT(numbers, ElementsAre(1, 3, 2));

    zrkapi_SessionOptions_setAllowMultipleCorrelatorsPerMsg(options, 1);
    subscribe(topics).send(quote(1));
    const Messages messages = session->nextEvent().messages();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_THAT(messages[0].ids(), ElementsAre(1, 2, 3));
}

TEST_P(Ticking, tellsRecapsAndTheirFragments) {
    const struct {
        Tick tick;
        int recapType, fragmentType;
    } cases[] = {
        {quote(1), ZRKAPI_RECAPTYPE_NONE, ZRKAPI_FRAGMENT_NONE},
        {Tick(MarketData::SOLICITED_RECAP), ZRKAPI_RECAPTYPE_SOLICITED, ZRKAPI_FRAGMENT_NONE},
        {Tick(MarketData::UNSOLICITED_RECAP), ZRKAPI_RECAPTYPE_UNSOLICITED, ZRKAPI_FRAGMENT_NONE},
        {Tick(MarketData::SOLICITED_RECAP).recap(Tick::NO_RECAP), ZRKAPI_RECAPTYPE_NONE, ZRKAPI_FRAGMENT_NONE},
        {quote(1).recap(Tick::UNSOLICITED, Tick::START), ZRKAPI_RECAPTYPE_UNSOLICITED, ZRKAPI_FRAGMENT_START},
        {quote(1).recap(Tick::SOLICITED, Tick::INTERMEDIATE), ZRKAPI_RECAPTYPE_SOLICITED, ZRKAPI_FRAGMENT_INTERMEDIATE},
        {quote(1).recap(Tick::SOLICITED, Tick::END), ZRKAPI_RECAPTYPE_SOLICITED, ZRKAPI_FRAGMENT_END}};
    const Stream stream = subscribe();
    for (const auto& [tick, recapType, fragmentType] : cases) {
        stream.send(tick);
        const Message message = session->next();
        EXPECT_EQ(zrkapi_Message_recapType(message.handle()), recapType);
        EXPECT_EQ(zrkapi_Message_fragmentType(message.handle()), fragmentType);
    }
}

TEST_P(Ticking, tellsItsServiceAndOnRequestWhenItCame) {
    zrkapi_TimePoint before, received, after;
    subscribe().send(quote(1));
    const Message first = session->next();
    EXPECT_EQ(first.eventType(), ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA);
    EXPECT_EQ(zrkapi_Message_service(first.handle()), session->service(MarketData::NAME));
    EXPECT_NE(zrkapi_Message_timeReceived(first.handle(), &received), 0);

    zrkapi_SessionOptions_setRecordSubscriptionDataReceiveTimes(options, 1);
    const Stream stream = subscribe();
    zrkapi_HighResolutionClock_now(&before);
    stream.send(quote(1));
    ASSERT_OK(zrkapi_Message_timeReceived(session->next().handle(), &received));
    zrkapi_HighResolutionClock_now(&after);
    EXPECT_LE(before.nanosecondsSinceEpoch, received.nanosecondsSinceEpoch);
    EXPECT_LE(received.nanosecondsSinceEpoch, after.nanosecondsSinceEpoch);
}

TEST_P(Ticking, neverChangesAMessageThatIsKept) {
    const Strings topics{"//zrk/mktdata/a", "//zrk/mktdata/b"};
    streams.shareStream(topics);
    const Stream stream = subscribe(topics);
    for (int64_t first = 0; first < 1000; first += 10) {
        Ticks ticks;
        for (int64_t i = first; i < first + 10; ++i) ticks.add(stream.id, quote(i));
        stream.peer.sendBytes(ticks.packet());
    }

    // Every third one, between others that the library may use again.
    Messages kept;
    for (int numRead = 0; numRead < 2000;) {
        const Event event = session->nextEvent();
        zrkapi_MessageIterator* const iterator = zrkapi_MessageIterator_create(event.handle());
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(iterator, &message) == 0;) {
            if (numRead++ % 3 == 0) kept.emplace_back(message, event.type());
        }
        zrkapi_MessageIterator_destroy(iterator);
    }
    session.reset();
    std::async(std::launch::async, [&] {
        for (int64_t i = 0; i < std::ssize(kept); ++i) {
            ASSERT_EQ(kept[i]["sequence"].integer(), 3 * i / 2);
            ASSERT_EQ(kept[i].id(), 1 + 3 * i % 2);
        }
        kept.clear();
    }).get();
}

TEST_P(Ticking, bringsAdministrativeDataAsStatusEvents) {
    const Tick topicAvailable = Tick(1).add(0, ALDER), serviceUnavailable = Tick(6).add(0, MarketData::NAME);
    session.emplace(options, GetParam());
    session->start();
    EXPECT_OK(session->subscribe({{ALDER, 1}}));
    const Stream stream = streams.awaitStream(ALDER);  // the program hasn't read yet that it has started
    stream.peer.sendBytes(
        Ticks().add(stream.id, topicAvailable).add(stream.id, serviceUnavailable).packet(MessageType::ADMIN_DATA));

    const Message available = session->await("SubscriptionDataAvailable"),
                  unavailable = session->await("ServiceUnavailable");
    EXPECT_EQ(available.eventType(), ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS);
    EXPECT_EQ(available.id(), 1);
    EXPECT_EQ(available["topic"].string(), ALDER);
    EXPECT_EQ(unavailable.eventType(), ZRKAPI_EVENTTYPE_SERVICE_STATUS);
    EXPECT_EQ(unavailable["serviceName"].string(), MarketData::NAME);
}

// ---- A program that is too slow

TEST_P(Ticking, accountsForEveryTickThatIsLost) {
    constexpr int NUM_TICKS = 500;
    std::mutex gate;
    const auto passGate = [&](zrkapi_Session*, const Message&) { const std::lock_guard lock(gate); };
    zrkapi_SessionOptions_setMaxEventQueueSize(options, 20);
    subscribe({ALDER, MarketData::topic("BRCH")}, GetParam() == HANDLED ? passGate : Session::Reaction());
    Queue queue;
    EXPECT_OK(zrkapi_Session_openService(*session, "//zrk/refdata"));
    const Request barrier = Request(session->service("//zrk/refdata"), "Echo").set("text", "");

    std::map<int64_t, int64_t> numDelivered, numLost;
    for (int round = 1; round <= 2; ++round) {
        std::unique_lock lock(gate);
        server.subject<MarketData>().tick(NUM_TICKS);
        EXPECT_OK(session->send(barrier, 9, queue));
        queue.next();
        lock.unlock();
        while (numDelivered[1] + numLost[1] + numDelivered[2] + numLost[2] < 2 * round * NUM_TICKS) {
            const Message message = session->next();
            if (message == "DataLoss") numLost[message.id()] += message["numMessagesDropped"].integer();
            if (message != "Quote") continue;
            const int64_t numBefore = numDelivered[message.id()]++ + numLost[message.id()];
            ASSERT_EQ(message["sequence"].integer(), numBefore + 1);
        }
    }
    for (const int id : {1, 2}) {
        EXPECT_GT(numLost[id], NUM_TICKS);
        EXPECT_EQ(numDelivered[id] + numLost[id], 2 * NUM_TICKS);
    }
    session.reset();
}

// ---- Bad input

TEST_P(Ticking, goesOnAfterEveryDamagedPacket) {
    const Stream stream = subscribe();
    Ticks ticks;
    ticks.add(stream.id, Tick(MarketData::LONG_QUOTE).add(MarketData::BID, 1.5).recap(Tick::SOLICITED));
    ticks.add(stream.id, Tick::classic(MarketData::TRADE, 1.5f, 3, 0).add(4, "Harbour"));
    ticks.add(stream.id, Tick::schemaBased(MarketData::SAMPLE, bigEndian(0x3003'8201'05, 5), true).add(SIDE, 1));
    const std::string good = ticks.payload().bytes;
    std::vector<std::string> damaged;
    for (size_t i = 0; i < good.size(); ++i) {
        damaged.push_back(good.substr(0, i));
        for (int bit = 0; bit < 8; ++bit) damaged.emplace_back(good)[i] ^= static_cast<char>(1 << bit);
    }
    int64_t sequence = 1000;
    for (const std::string& payload : damaged) {
        stream.peer.sendBytes(network::toBytes({MessageType::SUBSCRIPTION_DATA, 0}, payload) +
                              Ticks().add(stream.id, quote(++sequence)).packet());
    }
    for (int64_t expected = 1001; expected <= sequence;) {
        const Message message = session->next();
        ASSERT_EQ(message.eventType(), ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) << message;
        expected += message.text().find("sequence = " + std::to_string(expected)) != std::string::npos;
    }
}

TEST(Tick, showsItsFieldsInTheLogAndItsFaultsOnceAMinute) {
    Log log(ZRKAPI_LOGGING_TRACE);  // before the session, whose parts keep the threshold that they find
    Server server;
    Session session{Options(server.port())};
    session.start();
    EXPECT_OK(session.subscribe({{ALDER, 1}}));
    session.await("SubscriptionStreamsActivated");
    const Stream stream = server.subject<Streams>().awaitStream(ALDER);

    Tick bad = Tick::classic(MarketData::TRADE, 1.5f, 3, 0);
    bad.add(4, "Harbour").add(3, WireType::e_DATETIME_TZ, bigEndian(0, 6) + bigEndian(1441, 2));
    for (int i = 0; i < 20; ++i) stream.send(bad);
    for (const Message& message : session.next(20)) EXPECT_EQ(message["venue"].string(), "Harbour");
    EXPECT_EQ(log.recordsWith("Invalid time offset wire value: 1441").size(), 1u);
    EXPECT_THAT(log.recordsWith("CLASSIC_HYBRID"), testing::Contains(HasSubstr("Harbour")));
}

// ---- The example

TEST(Example, showsTheLastTickOfEachTopicOnItsBoardAlsoAfterARestartAndALoss) {
    Server server;
    Streams& streams = server.subject<Streams>();
    Program example({EXAMPLES "/quote_board", "localhost", std::to_string(server.port()), "ALDR", "NONE", "BRCH"});
    example.await("SubscriptionFailure");
    for (const char* numTicks : {"10", "20", "30"}) {
        streams.awaitStreams(2);
        server.subject<MarketData>().tick(10);
        example.await("BRCH           102.000   102.250   102.125   101.500   102.500        " + std::string(numTicks));
        if (*numTicks == '1') {
            restart(&server, 1);
            streams.awaitStreams(0);
        } else if (*numTicks == '2') {
            streams.lose(streams.awaitStream(MarketData::topic("BRCH")));
            example.await("SubscriptionTerminated");
        }
    }
    example.interrupt();
    example.await("SessionTerminated");
}

}  // namespace
}  // namespace Tarnwell::kit
