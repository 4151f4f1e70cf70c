// Services are opened and requests are answered, as programs see it.
#include <future>
#include <mutex>
#include <random>
#include <thread>

#include "apimsg_messageoptiontypes.h"
#include "kit_all.h"
#include "network_answers.h"
#include "network_metadata.h"
#include "network_referencedata.h"
#include "network_tick.h"

namespace Tarnwell::kit {
namespace {

using network::answerWith;
using network::bigEndian;
using network::definitionOf;
using network::EchoResponse;
using network::Encoding;
using network::failWith;
using network::Handler;
using network::Metadata;
using network::Payload;
using network::ReferenceData;

constexpr const char* REFDATA = ReferenceData::NAME;
constexpr const char* OPENED = "ServiceOpened";
constexpr const char* NOT_OPENED = "ServiceOpenFailure";
constexpr const char* ECHOED = "EchoResponse";
constexpr const char* FAILED = "RequestFailure";

const Filter ECHOES{MessageType::REQUEST, ReferenceData::ECHO_CODE};
const Filter PRICES{MessageType::REQUEST, ReferenceData::PRICES_CODE};
const Filter RESOLVES = Metadata::requests(apims::Request::resolveRequest);
const Filter DOWNLOADS = Metadata::requests(apims::Request::downloadRequest);
const Filter CANCELS{MessageType::CANCEL};
const Strings SEVEN_SYMBOLS{"ALDR", "ASPN", "BRCH", "CEDR", "NONE", "HAZL", "LRCH"};

Request echo(zrkapi_Service* service, const std::string& text = "hello") {
    return Request(service, "Echo").set("text", text);
}

int openAsync(zrkapi_Session* session, const char* name, Id id) {
    return zrkapi_Session_openServiceAsync(session, name, &id);
}

// ---- However a program takes its events

class Requests : public testing::TestWithParam<Style> {
protected:
    Requests() { session.start(); }

    Server server{serverSettings(GetParam().road)};
    Session session{Options(server.port(), GetParam().road).reconnecting(), GetParam().mode};
};
INSTANTIATE_TEST_SUITE_P(, Requests, allStyles(), testing::PrintToStringParamName());

TEST_P(Requests, needAServiceThatOpens) {
    zrkapi_Service* service = nullptr;
    EXPECT_NE(zrkapi_Session_getService(session, &service, REFDATA), 0);
    EXPECT_OK(openAsync(session, REFDATA, 1));
    const Message opened = session.next();
    EXPECT_EQ(opened, OPENED);
    EXPECT_EQ(opened.eventType(), ZRKAPI_EVENTTYPE_SERVICE_STATUS);
    EXPECT_EQ(opened.id(), 1);
    EXPECT_EQ(opened["serviceName"].string(), REFDATA);
    EXPECT_OK(zrkapi_Session_getService(session, &service, "//ZRK/RefData"));

    EXPECT_OK(openAsync(session, "//zrk/none", 1));
    EXPECT_EQ(zrkapi_Session_openService(session, "//zrk/none"), 2);
    const std::string reason = "Resolve for //zrk/none failed! errorCode = 404 - No such service";
    EXPECT_EQ(zrkapi_getLastErrorDescription(2), reason);
    for (const Message& failure : session.next(2)) {
        EXPECT_EQ(failure, NOT_OPENED);
        EXPECT_EQ(reasonOf(failure), "MetadataManager | BAD_ARGS | 2 | " + reason);
    }
}

TEST_P(Requests, getPartialResponsesAndAFinalOne) {
    zrkapi_Service* const service = session.open(REFDATA);
    Id id;
    EXPECT_OK(
        zrkapi_Session_sendRequest(session, echo(service).set("numPartials", "2"), &id, nullptr, nullptr, nullptr, 0));
    EXPECT_EQ(id.valueType, ZRKAPI_CORRELATION_AUTOGEN);
    for (const int type :
         {ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE, ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE, ZRKAPI_EVENTTYPE_RESPONSE}) {
        const Message response = session.next();
        EXPECT_EQ(response, ECHOED);
        EXPECT_EQ(response.eventType(), type);
        EXPECT_EQ(response.id(), id.number());
        EXPECT_EQ(response["text"].string(), "hello");
        EXPECT_EQ(zrkapi_Message_service(response.handle()), service);
    }
}

TEST_P(Requests, areAnsweredInTheirOwnQueueIfTheyHaveOne) {
    zrkapi_Service* const service = session.open(REFDATA);
    const std::string large(300'000, 'x');
    Queue queue;
    EXPECT_OK(session.send(echo(service, large), 1, queue));
    EXPECT_OK(session.send(echo(service), 2));
    EXPECT_EQ(session.next().id(), 2);
    EXPECT_TRUE(queue.next()["text"].string() == large);
}

TEST_P(Requests, travelInPartsWhereTheirListIsLong) {
    EXPECT_OK(session.send(
        Request(session.open(REFDATA), "ClosingPrices").append("symbols", SEVEN_SYMBOLS).set("currency", "EUR"), 1));
    const Messages responses = session.next(3);
    Strings symbols;
    for (const Message& response : responses) {
        EXPECT_EQ(response.eventType() == ZRKAPI_EVENTTYPE_RESPONSE, &response == &responses.back());
        for (const Element& price : response["prices"].items()) {
            symbols.push_back(price["symbol"].string());
            EXPECT_EQ(price["currency"].string(), "EUR");
            EXPECT_EQ(price.has("close"), symbols.back() != "NONE");
        }
    }
    EXPECT_EQ(symbols, SEVEN_SYMBOLS);
    EXPECT_EQ(responses[0]["prices"].items().at(0)["close"].real(), 41.25);
}

TEST_P(Requests, andOpensLiveThroughALostConnection) {
    zrkapi_Service* const service = session.open(REFDATA);
    server.serve(ECHOES, network::ignore, 1);
    EXPECT_OK(session.send(echo(service, "in flight"), 1));
    server.await(ECHOES);
    server.behave({Behaviour::SILENT}, 2);
    server.drop();
    session.await("SessionConnectionDown");
    EXPECT_OK(session.send(echo(service, "in the gap"), 2));
    EXPECT_OK(openAsync(session, "//zrk/mktdata", 3));

    server.behave({}, 2);
    std::vector<int64_t> ids;
    while (ids.size() < 3) {
        const Message message = session.next();
        ASSERT_TRUE(message != FAILED && message != NOT_OPENED) << message;
        if (message == ECHOED || message == OPENED) ids.push_back(message.id());
    }
    EXPECT_THAT(ids, UnorderedElementsAre(1, 2, 3));
    for (const Packet& packet : server.received(ECHOES)) EXPECT_THAT(packet.optionTypes(), ElementsAre(24, 9));
}

// ---- Opening

class Opening : public testing::Test {
protected:
    Opening() { session.start(); }

    void defineVersion(const char* version, const char* description) {
        apisvsch::ServiceDefinition definition = definitionOf("refdata");
        definition.service[0].version = version;
        definition.service[0].description = description;
        metadata.define(definition);
    }

    Server server;
    Metadata& metadata = server.subject<Metadata>();
    Session session{Options(server.port())};
};

TEST_F(Opening, givesTheDefinitionAlsoWhereItComesInChunks) {
    metadata.setChunkSize(50);
    zrkapi_Service* const service = session.open(REFDATA);
    EXPECT_STREQ(zrkapi_Service_name(service), REFDATA);
    EXPECT_STREQ(zrkapi_Service_description(service), "Facts about securities.");
    EXPECT_EQ(zrkapi_Service_numOperations(service), 4u);
    EXPECT_EQ(zrkapi_Service_numEventDefinitions(session.open("//zrk/mktdata")), 3);

    zrkapi_Operation* search = nullptr;
    ASSERT_OK(zrkapi_Service_getOperation(service, &search, "Search", nullptr));
    EXPECT_STREQ(zrkapi_Operation_name(search), "Search");
    zrkapi_SchemaElementDefinition* definition = nullptr;
    ASSERT_OK(zrkapi_Operation_requestDefinition(search, &definition));
    EXPECT_STREQ(zrkapi_Name_string(zrkapi_SchemaElementDefinition_name(definition)), "search");
    EXPECT_EQ(zrkapi_Operation_numResponseDefinitions(search), 2u);
    ASSERT_OK(zrkapi_Operation_responseDefinition(search, &definition, 1));
    EXPECT_STREQ(zrkapi_Name_string(zrkapi_SchemaElementDefinition_name(definition)), "SearchError");
}

TEST_F(Opening, againDownloadsOnlyANewerVersion) {
    defineVersion("0.0.0.0", "first");
    zrkapi_Service* const first = session.open(REFDATA);
    constexpr struct {
        const char *version, *description, *held;
        int numDownloads;
    } cases[] = {{"0.0.0.0", "same", "first", 1},
                 {"1.2", "newer", "newer", 2},
                 {"1.1.255.255", "older", "newer", 2},
                 {"1.x", "unreadable", "unreadable", 3}};
    for (const auto& each : cases) {
        defineVersion(each.version, each.description);
        EXPECT_STREQ(zrkapi_Service_description(session.open("//zrk/REFDATA")), each.held);
        EXPECT_EQ(metadata.numDownloads(), each.numDownloads) << each.version;
    }
    EXPECT_EQ(metadata.numResolves(), 5);
    EXPECT_STREQ(zrkapi_Service_description(first), "first");  // was lent, and is still there
}

TEST_F(Opening, failsWithItsReasonAndTheSessionGoesOn) {
    using apims::Response;
    const auto selecting = [](int selection) {
        Response response;
        response.make(selection);
        return Payload(response);
    };
    Response junkChunk;
    junkChunk.make<Response::downloadResponse>().fileData.data = {'x'};
    const struct {
        Filter step;
        Handler answer;
        std::string reason;
    } cases[] = {
        {RESOLVES, failWith(0), "MetadataManager | IO_ERROR | 2 | Failed to send resolve request"},
        {RESOLVES, answerWith(selecting(Response::resolveResponse), Packet::PARTIAL),
         "MetadataManager | IO_ERROR | 2 | Failed to send resolve request"},
        {RESOLVES, answerWith({"junk"}), "MetadataManager | IO_ERROR | 5 | Failed to decode resolve response"},
        {RESOLVES, answerWith(Response()),
         "MetadataManager | UNCLASSIFIED | 5 | Received unknown response to resolve request!"},
        {RESOLVES, answerWith(selecting(Response::resolveResponse)),
         "MetadataManager | UNCLASSIFIED | 2 | No resolve information available"},
        {DOWNLOADS, failWith(0), "MetadataManager | UNCLASSIFIED | 4 | Download request timed out"},
        {DOWNLOADS, answerWith({"junk"}), "MetadataManager | IO_ERROR | 5 | Failed to decode download response"},
        {DOWNLOADS,
         answerWith({"<r><errorResponse><errorCode>5</errorCode><errorMessage>No</errorMessage></errorResponse></r>",
                     Encoding::e_XML}),
         "MetadataManager | BAD_ARGS | 4 | Download for //zrk/refdata failed! errorCode = 5 - No"},
        {DOWNLOADS, answerWith(selecting(Response::resolveResponse)),
         "MetadataManager | IO_ERROR | 5 | Received unknown response to download request"},
        {DOWNLOADS, answerWith(selecting(Response::downloadResponse)),
         "MetadataManager | IO_ERROR | 4 | FileData size is zero"},
        {DOWNLOADS, answerWith(junkChunk),
         "ServiceManager | UNCLASSIFIED | 1 | Failed to parse schema. Bad Schema for service //zrk/refdata"}};
    for (const auto& [step, answer, reason] : cases) {
        server.serve(step, answer, 1);
        const int code = zrkapi_Session_openService(session, REFDATA);
        const Message failure = session.next();
        EXPECT_EQ(reasonOf(failure), reason);
        EXPECT_EQ(code, failure["reason"]["errorCode"].integer());
    }
    session.open(REFDATA);
}

TEST_F(Opening, givesUpWhenItsTimeIsOver) {
    const struct {
        Filter step;
        int (*setTimeout)(zrkapi_SessionOptions*, int);
        std::string reason;
    } cases[] = {{DOWNLOADS, zrkapi_SessionOptions_setServiceCheckTimeout,
                  "MetadataManager | UNCLASSIFIED | 3 | Download request timed out"},
                 {RESOLVES, zrkapi_SessionOptions_setServiceDownloadTimeout,
                  "MetadataManager | IO_ERROR | 1 | Resolve request timed out"}};
    for (const auto& [step, setTimeout, reason] : cases) {
        server.serve(step, network::ignore);
        const Options options(server.port());
        EXPECT_OK(setTimeout(options, 20));
        Session impatient(options);
        impatient.start();
        EXPECT_NE(zrkapi_Session_openService(impatient, REFDATA), 0);
        EXPECT_EQ(reasonOf(impatient.next()), reason);
    }
}

TEST_F(Opening, canBeCancelledAndHoldsUpNoOtherService) {
    server.serve(RESOLVES, network::ignore, 1);
    EXPECT_OK(openAsync(session, REFDATA, 1));
    EXPECT_OK(openAsync(session, REFDATA, 2));
    EXPECT_EQ(openAsync(session, REFDATA, 2), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    server.await(RESOLVES);
    session.open("//zrk/mktdata");

    EXPECT_OK(session.cancel(2));
    EXPECT_EQ(reasonOf(session.next()),
              "ServiceManager | CANCELED | 1 | Pending job 0 for service //zrk/refdata cancelled.");
    const Id running = 1;
    EXPECT_OK(zrkapi_AbstractSession_cancel(session.abstract(), &running, 1, nullptr, 0));
    EXPECT_EQ(reasonOf(session.next()), "MetadataManager | UNCLASSIFIED | 6 | Cancel called on the request");
    server.await(CANCELS);
    EXPECT_OK(openAsync(session, REFDATA, 1));
    EXPECT_EQ(session.next(), OPENED);
}

TEST_F(Opening, givesRequestsForAuthorizationOnlyOfSuchOperations) {
    apisvsch::ServiceDefinition definition = definitionOf("refdata");
    definition.service[0].operation[0].isAuthorizationRequest = true;
    metadata.define(definition);
    zrkapi_Service* const service = session.open(REFDATA);
    zrkapi_Request* request = nullptr;
    EXPECT_EQ(zrkapi_Service_createRequest(service, &request, "Echo"), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_EQ(zrkapi_Service_createAuthorizationRequest(service, &request, "Search"), ZRKAPI_ERROR_ILLEGAL_ARG);
    ASSERT_OK(zrkapi_Service_createAuthorizationRequest(service, &request, "Echo"));
    EXPECT_EQ(session.send(Request(request).set("text", ""), 1), ZRKAPI_ERROR_ILLEGAL_ARG);
}

// ---- Asking

class Asking : public testing::Test {
protected:
    Asking() {
        session.start();
        service = session.open(REFDATA);
    }

    // All that the server has sent before has arrived then, and nothing of it was for the program.
    void expectSilence() {
        EXPECT_OK(session.send(Request(service, "Search").set("prefix", ""), 99));
        EXPECT_EQ(session.next(), "Matches");
    }

    Server server;
    Session session{Options(server.port())};
    zrkapi_Service* service;
};

TEST_F(Asking, givesTheSelectionThatTheServerChose) {
    EXPECT_OK(session.send(Request(service, "Search").set("prefix", "A"), 1));
    EXPECT_OK(session.send(Request(service, "Search").set("prefix", "Z"), 2));
    const Messages responses = session.next(2);
    ASSERT_THAT(responses, ElementsAre("Matches", "SearchError"));
    EXPECT_THAT(responses[0]["symbols"].strings(), ElementsAre("ALDR", "ASPN"));
    EXPECT_EQ(responses[1]["message"].string(), "No symbol begins with Z");
}

TEST_F(Asking, readsAResponseThatBringsItsOwnSchema) {
    EXPECT_OK(session.send(Request(service, "Profile").set("symbol", "HAZL"), 1));
    const Message response = session.next();
    EXPECT_EQ(response, "Company");
    EXPECT_EQ(response["name"].string(), "Hazel Foods");
}

TEST_F(Asking, tellsTheServerAboutEachPartInItsHeader) {
    zrkapi_Identity* const identity = zrkapi_Session_createIdentity(session);
    const Request request = Request(service, "ClosingPrices").append("symbols", SEVEN_SYMBOLS);
    const Id noSubscription = 5;
    zrkapi_Request_setPreferredRoute(request, &noSubscription);
    EXPECT_OK(session.send(request, 1, nullptr, "FeatureUsage//a=1\nmine\nFeatureUsage//b=22", identity));
    zrkapi_Identity_release(identity);

    uint32_t firstIndex = 0;
    for (const Packet& part : server.await(PRICES, 3)) {
        ASSERT_THAT(part.optionTypes(), ElementsAre(8, 2, 1047, 24, 9));
        EXPECT_EQ(part.option(8), bigEndian(1, 2) + bigEndian(0, 6) + bigEndian(firstIndex, 4) + bigEndian(7, 4));
        EXPECT_EQ(part.option(2), bigEndian(30'000, 4));
        EXPECT_EQ(part.option(1047), "a=1&b=22" + bigEndian(0, 4));
        EXPECT_EQ(Payload(*part.option(24)).decode<apimsg::ServiceIdentificationOption>().value().catalogId,
                  ReferenceData::CATALOG_ID);
        EXPECT_THAT(*part.option(9), HasSubstr("library_requests_test"));
        firstIndex += 3;
    }
}

TEST_F(Asking, goesWhereTheServerResubmitsIt) {
    const Filter resubmitted{MessageType::REQUEST, ReferenceData::SEARCH_CODE};
    server.serve(ECHOES, network::resubmitTo(ReferenceData::SEARCH_CODE, {"other"}, 1234));
    server.serve(resubmitted, answerWith(EchoResponse{"from elsewhere"}));
    EXPECT_OK(session.send(echo(service), 1, nullptr, "FeatureUsage//a"));
    EXPECT_EQ(session.next()["text"].string(), "from elsewhere");

    const Packet packet = server.await(resubmitted).back();
    EXPECT_EQ(packet.payload.bytes, "other");
    EXPECT_THAT(packet.optionTypes(), ElementsAre(2, 8, 1047, 9));
    EXPECT_EQ(packet.option(2), bigEndian(1234, 4));
    EXPECT_EQ(packet.option(8), bigEndian(0x0001'0001, 4) + std::string(12, '\0'));
}

TEST_F(Asking, failsWithItsReasonAndFreesItsId) {
    const struct {
        Handler answer;
        size_t length;
        std::string reason;
    } cases[] = {{network::ignore, 12 << 20, "Session | SEND_FAILURE | -1 | Internal error: failed to send request"},
                 {failWith(Packet::BACKEND_TIMEOUT), 1, "Session | TIMEOUT | -1 | Request timed out at backend"},
                 {failWith(5), 1, "Session | UNCLASSIFIED | -1 | Unknown request error"}};
    for (const auto& [answer, length, reason] : cases) {
        server.serve(ECHOES, answer);
        EXPECT_OK(session.send(echo(service, std::string(length, 'x')), 1));
        const Message failure = session.next();
        EXPECT_EQ(failure, FAILED);
        EXPECT_EQ(failure.eventType(), ZRKAPI_EVENTTYPE_REQUEST_STATUS);
        EXPECT_EQ(failure.id(), 1);
        EXPECT_EQ(reasonOf(failure), reason);
    }
}

TEST_F(Asking, endsOnceWhenOneOfItsPartsFails) {
    server.hold(PRICES);
    EXPECT_OK(session.send(Request(service, "ClosingPrices").append("symbols", SEVEN_SYMBOLS), 1));
    server.await(PRICES, 3)[1].fail();
    EXPECT_EQ(session.next(), FAILED);
    server.await(CANCELS, 2);
    server.release();
    expectSilence();
}

TEST_F(Asking, givesAnEventWithoutMessagesForAResponseThatCantBeRead) {
    const Payload good = network::selfDescribed(definitionOf("refdata").schema, "EchoResponse", EchoResponse{"a"});
    const auto changed = [&](size_t position, char byte) {
        Payload payload = good;
        payload.bytes[position] = byte;
        return payload;
    };
    for (const Payload& payload :
         {Payload("junk"), Payload(EchoResponse{"a"}, Encoding::e_XML), Payload("", good.encoding), changed(1, 5),
          changed(4, 0x10), changed(5, 100), changed(6, 'x')}) {
        server.serve(ECHOES, answerWith(payload));
        EXPECT_OK(session.send(echo(service), 1));
        const Event event = session.nextEvent();
        EXPECT_EQ(event.type(), ZRKAPI_EVENTTYPE_RESPONSE);
        EXPECT_THAT(event.messages(), IsEmpty());
    }
    server.peers()[0].send({MessageType::RESPONSE, ReferenceData::ECHO_CODE}, good);  // to no request
    expectSilence();
}

TEST_F(Asking, endsWithoutAnEventWhenItIsCancelledOrItsQueueIsPurged) {
    Queue queue;
    server.hold(ECHOES);
    EXPECT_OK(session.send(echo(service), 1));
    EXPECT_OK(session.send(echo(service), 2, queue));
    EXPECT_OK(session.send(echo(service), 3, queue));
    EXPECT_EQ(session.send(echo(service), 3), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_OK(session.cancel(1));
    EXPECT_OK(session.cancel(2));
    EXPECT_OK(session.send(echo(service, "new"), 2));
    EXPECT_OK(zrkapi_EventQueue_purge(queue));
    const std::vector<Packet> cancels = server.await(CANCELS, 3), requests = server.received(ECHOES);
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(cancels[i].header.contextId(), requests[i].header.contextId());

    server.release();
    EXPECT_EQ(session.next()["text"].string(), "new");
    EXPECT_THAT(queue.drain(), IsEmpty());
    for (const int id : {1, 3}) EXPECT_OK(session.send(echo(service), id));
    EXPECT_THAT(session.next(2), ElementsAre(ECHOED, ECHOED));
}

TEST(Request, isAnsweredAtOnceByASecondServer) {
    Server servers[2];
    Session session(Options(servers[0].port()).setServer(servers[1].port(), 1));
    EXPECT_OK(zrkapi_Session_start(session));
    for (int i = 0; i < 2; ++i) session.await("SessionConnectionUp");
    zrkapi_Service* const service = session.open(REFDATA);
    for (Server& server : servers) server.hold(ECHOES);
    EXPECT_OK(session.send(echo(service), 1));
    ASSERT_TRUE(network::waitUntil(
        [&] { return servers[0].received(ECHOES).size() + servers[1].received(ECHOES).size() > 0; }));
    const int asked = servers[0].received(ECHOES).empty() ? 1 : 0;
    servers[1 - asked].release();
    servers[asked].drop();
    EXPECT_EQ(session.await(ECHOED).id(), 1);
}

TEST(Request, andOpenEndWithTheirSessionAndMayOutliveIt) {
    for (const bool isStopped : {true, false}) {
        CountedIds ids;
        {
            Server server;
            Queue queue;
            Session session{Options(server.port())};
            session.start();
            zrkapi_Service* const service = session.open(REFDATA);
            const Request request = echo(service);
            EXPECT_OK(session.send(request, ids(1)));
            const Message kept = session.next();
            EXPECT_OK(session.send(request, ids(2)));
            const Event unread = session.nextEvent();

            server.hold({MessageType::REQUEST});
            EXPECT_OK(session.send(request, ids(3), queue));
            auto opening =
                std::async(std::launch::async, [&] { return zrkapi_Session_openService(session, "//zrk/mktdata"); });
            server.await(RESOLVES, 2);
            isStopped ? (void)zrkapi_Session_stop(session) : server.drop();
            EXPECT_NE(opening.get(), 0);
            session.await("SessionTerminated");
            EXPECT_EQ(session.send(request, ids(4)), ZRKAPI_ERROR_ILLEGAL_STATE);
            session.destroy();

            const Message failure = queue.next();
            EXPECT_EQ(failure.id(), 3);
            EXPECT_EQ(reasonOf(failure), "Session | IO_ERROR | -1 | Request failed on lost connection");
            EXPECT_EQ(kept["text"].string(), "hello");
            EXPECT_THAT(unread.messages(), ElementsAre(ECHOED));
            EXPECT_THAT(request.set("text", "still").elements().text(), HasSubstr("still"));
            EXPECT_STREQ(zrkapi_Service_name(zrkapi_Message_service(kept.handle())), REFDATA);
        }
        EXPECT_EQ(ids.numCopiesAlive(), 0);
    }
}

TEST(Request, standsInTheSecureLogOfItsServiceWithItsEnd) {
    const SecureLog log;
    {
        Server server;
        server.subject<Metadata>().define(SecureLog::enabledIn(definitionOf("refdata")));
        Session session{Options(server.port())};
        session.start();
        zrkapi_Service* const service = session.open(REFDATA);
        EXPECT_OK(session.send(Request(service, "Search").set("prefix", "HA"), 1));
        server.serve(ECHOES, network::ignore);
        server.serve(ECHOES, failWith(0), 1);
        EXPECT_OK(session.send(echo(service), 2));
        session.next(2);
        Queue queue;
        EXPECT_OK(session.send(echo(service), 3, queue));
        zrkapi_EventQueue_purge(queue);
    }
    for (const char* text : {"Correlation ID: [ valueType=INT classId=0 value=1 ]\nsearch", "value=1 ]\nMatches",
                             "HAZL", "value=2 ]\nRequestFailure", "value=3 ] request canceled"}) {
        EXPECT_THAT(log.text(), HasSubstr(text));
    }
}

TEST(Request, leavesNothingBehindHoweverItEnds) {
    network::Settings settings;
    settings.recordsPackets = false;
    Server server(settings);
    server.serve(PRICES, failWith(0));
    server.serve({MessageType::REQUEST, ReferenceData::PROFILE_CODE}, network::ignore);
    const Options options(server.port());
    zrkapi_SessionOptions_setMaxPendingRequests(options, 2);  // places that were lost would soon stop it
    CountedIds ids;
    Session session(options);
    session.start();
    zrkapi_Service* const service = session.open(REFDATA);
    const Request answered = echo(service).set("numPartials", "1"),
                  unanswered = Request(service, "Profile").set("symbol", ""),
                  failing = Request(service, "ClosingPrices").append("symbols", SEVEN_SYMBOLS),
                  incomplete(service, "Echo");
    Queue queue;
    intptr_t last = 0;
    const auto run = [&](int numRequests) {
        for (int i = 0; i < numRequests; i += 5) {
            ASSERT_OK(session.send(unanswered, ids(++last), i % 2 ? queue : static_cast<zrkapi_EventQueue*>(nullptr)));
            ASSERT_OK(session.cancel(ids(last)));
            ASSERT_OK(session.send(unanswered, ids(++last), queue));
            ASSERT_OK(zrkapi_EventQueue_purge(queue));
            ASSERT_NE(session.send(incomplete, ids(++last), queue), 0);
            ASSERT_OK(session.send(failing, ids(++last), queue));
            ASSERT_OK(session.send(answered, ids(++last)));
            ASSERT_EQ(queue.next(), FAILED);
            ASSERT_THAT(session.next(2), ElementsAre(ECHOED, ECHOED));
        }
    };
    run(1000);
    EXPECT_TRUE(leavesNoMemory([&] { run(9000); }));
    EXPECT_LE(ids.numCopiesAlive(), 2);  // the library's thread may not have let go of the last ones yet
    session.destroy();
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

// ---- Four threads open, send, cancel and purge, while connections drop and the session stops.

class RandomRun {
public:
    explicit RandomRun(unsigned seed) : d_seed(seed) {
        EXPECT_OK(zrkapi_Session_start(d_session));
        for (int i = 0; i < 2; ++i) d_session.await("SessionConnectionUp");
        d_service = d_session.open(REFDATA);
    }
    ~RandomRun() {
        d_session.destroy();
        d_session.drain();
        EXPECT_EQ(d_ids.numCopiesAlive(), 0);
    }

    void run(bool stopsEarly) {
        std::vector<std::future<void>> workers;
        for (unsigned i = 0; i < 4; ++i) {
            workers.push_back(std::async(std::launch::async,
                                         [=, this] { work(std::mt19937(d_seed * 4 + i), stopsEarly && i == 0); }));
        }
        for (auto& worker : workers) worker.get();

        // The session's own queue takes nothing after its last event, so a stop may swallow ends.
        std::unique_lock lock(d_mutex);
        const auto haveAllEnded = [&] {
            return std::ranges::all_of(d_uses,
                                       [](const auto& each) { return each.second.numEnds >= each.second.numEndsDue; });
        };
        EXPECT_TRUE(stopsEarly || d_hasEnded.wait_for(lock, std::chrono::seconds(30), haveAllEnded));
        lock.unlock();
        d_session.destroy();
        for (const auto& [number, use] : d_uses) EXPECT_LE(use.numEnds, use.numAccepted) << number;
    }

private:
    static constexpr int NUM_STEPS = 60;

    struct Use {  // of an id
        int numAccepted = 0, numEndsDue = 0, numEnds = 0;
        bool isUsedAgain = false;
    };

    // A call is accepted as long as the session runs.
    static bool isAccepted(int code) {
        EXPECT_THAT(code, testing::AnyOf(0, ZRKAPI_ERROR_ILLEGAL_STATE, ZRKAPI_ERROR_INTERNAL_ERROR));
        return code == 0;
    }

    void note(intptr_t number, int code, bool hasToEnd = true) {
        if (!isAccepted(code)) return;
        const std::lock_guard lock(d_mutex);
        ++d_uses[number].numAccepted;
        d_uses[number].numEndsDue += hasToEnd;
    }

    void useAgainAtItsEnd(intptr_t number) {
        const std::lock_guard lock(d_mutex);
        d_uses[number].isUsedAgain = true;
    }

    void work(std::mt19937 random, bool stops) {
        const Request requests[] = {echo(d_service), echo(d_service).set("numPartials", "2"),
                                    Request(d_service, "ClosingPrices").append("symbols", SEVEN_SYMBOLS)};
        const char* const names[] = {REFDATA, "//zrk/mktdata", "//zrk/none"};
        Queue queue;
        for (int step = 0; step < NUM_STEPS; ++step) {
            const intptr_t number = ++d_lastNumber;
            const Id id = d_ids(number);
            const Request& request = requests[random() % 3];
            const char* const name = names[random() % 3];
            if (number == NUM_STEPS || number == 2 * NUM_STEPS) d_servers[number / NUM_STEPS - 1].drop();
            if (stops && step == static_cast<int>(d_seed % NUM_STEPS)) zrkapi_Session_stop(d_session);
            switch (random() % 7) {
                case 0:
                    zrkapi_Session_openService(d_session, name);
                    break;
                case 1:
                    note(number, openAsync(d_session, name, id));
                    if (random() % 2) isAccepted(d_session.cancel(id));
                    break;
                case 2:
                    note(number, d_session.send(request, id), false);
                    isAccepted(d_session.cancel(id));
                    break;
                case 3:
                    useAgainAtItsEnd(number);
                    note(number, d_session.send(request, id));
                    break;
                case 4:
                    isAccepted(d_session.send(request, id, queue));
                    EXPECT_OK(zrkapi_EventQueue_purge(queue));
                    [[fallthrough]];
                default:
                    for (int i = 0; i < 2 && isAccepted(d_session.send(request, id, queue)); ++i) {
                        while (queue.next().eventType() == ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE) continue;
                    }
                    EXPECT_THAT(queue.drain(), IsEmpty());
            }
        }
    }

    void handle(zrkapi_Session* session, const Message& message) {
        const bool isEnd = message.eventType() == ZRKAPI_EVENTTYPE_RESPONSE || message == FAILED || message == OPENED ||
                           message == NOT_OPENED;
        if (!isEnd || zrkapi_Message_correlationId(message.handle(), 0).valueType != ZRKAPI_CORRELATION_POINTER) return;
        const auto number = static_cast<intptr_t>(message.id());
        std::unique_lock lock(d_mutex);
        const bool isUsedAgain = std::exchange(d_uses[number].isUsedAgain, false);
        lock.unlock();
        if (isUsedAgain) note(number, openAsync(session, REFDATA, d_ids(number)));
        lock.lock();
        ++d_uses[number].numEnds;
        d_hasEnded.notify_one();
    }

    const unsigned d_seed;
    CountedIds d_ids;
    std::atomic<intptr_t> d_lastNumber = 0;
    std::mutex d_mutex;
    std::condition_variable d_hasEnded;
    std::map<intptr_t, Use> d_uses;  // of those that end at the handler
    Server d_servers[2];
    Session d_session{Options(d_servers[0].port()).setServer(d_servers[1].port(), 1).reconnecting(),
                      [this](zrkapi_Session* session, const Message& message) { handle(session, message); }};
    zrkapi_Service* d_service;
};

TEST(Request, andOpenEndExactlyOnceWhateverHappens) {
    const int seed = testing::UnitTest::GetInstance()->random_seed();
    SCOPED_TRACE("--gtest_random_seed=" + std::to_string(seed));
    std::mt19937 random(seed);
    for (int i = 0; i < 10 && !HasFailure(); ++i) RandomRun(random()).run(i % 2 == 1);
}

// ---- The example

TEST(Example, asksForPricesInPartsAndThenOnAQueueOfItsOwn) {
    Server server;
    const Strings command{EXAMPLES "/request_response", "localhost", std::to_string(server.port())};
    Program example(command);
    EXPECT_EQ(example.finish(), 0);
    EXPECT_EQ(example.output(),
              "Partial response\n  ALDR    41.25\n  ASPN    17.50\n  BRCH   102.00\n"
              "Partial response\n  CEDR     8.75\n  ELMS    63.50\n  YEWS not listed\n"
              "Final response\n  ROWN    55.75\n"
              "Once more, on a queue of its own:\nFinal response\n  ALDR    41.25\n");

    for (const auto& [step, type] : {std::pair(PRICES, FAILED), std::pair(RESOLVES, NOT_OPENED)}) {
        server.serve(step, failWith(0));
        Program failing(command);
        failing.await(type);
        EXPECT_EQ(failing.finish(), 1);
    }
}

}  // namespace
}  // namespace Tarnwell::kit
