#include "zrkapi_platformconnection.h"

#include <gmock/gmock.h>

#include <thread>

#include "apimsg_vocabulary.h"
#include "qormt_latch.h"
#include "zrkapi_testtransport.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Connection {
    explicit Connection(int maxPendingRequests = 0)
        : d_connection(
              3, d_transport, d_dispatcher.get(), maxPendingRequests,
              [this](const MessageProlog& header, const qenbb::Blob&, const ConnectionContext&) {
                  d_log.push_back("message " + std::to_string(header.messageType()));
              },
              1) {}

    ~Connection() {
        d_connection.stop(true);
        if (d_connection.isStarted() || d_transport->numStops > 0) d_transport->report(PlatformTransport::TERMINATED);
    }

    int start() {
        return d_connection.start(
            [this](PlatformTransport::EventType type, int reason, const ConnectionContext& context) {
                std::ostringstream text;
                text << type << ' ' << reason;
                d_log.push_back(text.str());
                EXPECT_EQ(context, d_connection.connectionContext());
                if (d_onEvent) d_onEvent(type);
            },
            {5, 0});
    }

    void connect() {
        ASSERT_EQ(start(), 0);
        d_transport->report(PlatformTransport::CONNECTED);
        d_log.clear();
    }

    // Returns the request's id; its results go into the log, under its name.
    int send(const std::string& name, int serviceCode = 0) {
        MessageProlog header(MessageType::REQUEST, serviceCode);
        int id = 0;
        const auto callback = [this, name](RequestResult::Type result, const MessageProlog&, const qenbb::Blob&, int,
                                           const ConnectionContext&) {
            std::ostringstream text;
            text << name << ' ' << result;
            d_log.push_back(text.str());
        };
        EXPECT_EQ(d_connection.sendRequest(&header, {}, callback, &id, PRIMARY_CONNECTION), 0);
        return id;
    }

    // With the context id of the request, as servers answer.
    void answer(int requestId, int messageType = MessageType::RESPONSE, int flags = 0, int serviceCode = 0) {
        MessageProlog header(messageType, serviceCode);
        header.setFlags(flags);
        header.setContextId(__builtin_bswap32(uint32_t(requestId)));
        d_transport->receive(header);
    }

    std::vector<std::string> takeLog() { return std::exchange(d_log, {}); }

    // What went to the server: the type of each packet and its request, by its number among those sent.
    std::vector<std::string> takeSent(std::vector<int> requestIds) {
        std::vector<std::string> result;
        for (const MessageProlog& header : std::exchange(d_transport->sent, {})) {
            const int id = int(__builtin_bswap32(header.contextId()));
            const auto name = std::find(requestIds.begin(), requestIds.end(), id) - requestIds.begin();
            result.push_back(std::string(MessageType::toString(header.messageType())) + ' ' + char('A' + name));
        }
        return result;
    }

    std::shared_ptr<TestTransport> d_transport = std::make_shared<TestTransport>();
    Ref<EventDispatcherImpl> d_dispatcher = make<EventDispatcherImpl>(1);
    std::vector<std::string> d_log;
    std::function<void(PlatformTransport::EventType)> d_onEvent;
    PlatformConnection d_connection;
};

constexpr int PARTIAL = MessageProlog::e_PARTIAL;

}  // namespace

TEST(PlatformConnection, leadsResponsesToTheirRequests) {
    const struct {
        int messageType, flags;
        std::vector<std::string> results;  // of the message, sent twice
    } cases[] = {
        {MessageType::RESPONSE, 0, {"A FINAL_RESPONSE"}},
        {MessageType::RESPONSE, PARTIAL, {"A PARTIAL_RESPONSE", "A PARTIAL_RESPONSE"}},
        {MessageType::DOWNSTREAM_SESSION_MSG, 0, {"A PARTIAL_RESPONSE", "A PARTIAL_RESPONSE"}},
        {MessageType::RESUBMIT, PARTIAL, {"A FINAL_RESPONSE"}},
        {MessageType::ERRORCOMM, 0, {"A ERROR_COMM", "message 956"}},
        {MessageType::SUBSCRIPTION_DATA, 0, {"message 1213", "message 1213"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(MessageType::toString(c.messageType));
        Connection connection;
        connection.connect();
        const int id = connection.send("A");
        connection.answer(id, c.messageType, c.flags);
        connection.answer(id, c.messageType, c.flags);
        EXPECT_EQ(connection.takeLog(), c.results);
    }
}

TEST(PlatformConnection, dropsResponsesWithoutARequestId) {
    Connection connection;
    connection.connect();
    const int id = connection.send("A");
    MessageProlog header(MessageType::RESPONSE, 0);
    const uint32_t words[] = {__builtin_bswap32(uint32_t(id)), 0};
    header.setContextId(words, 2);
    connection.d_transport->receive(header);
    EXPECT_THAT(connection.takeLog(), IsEmpty());
}

TEST(PlatformConnection, givesIdsThatNoOlderRequestHas) {
    Connection connection;
    connection.connect();
    const int first = connection.send("A");
    EXPECT_EQ(first, 0x00800000);
    connection.answer(first);
    EXPECT_EQ(connection.send("B"), 0x01800000);
    connection.takeLog();
    connection.answer(first);
    EXPECT_THAT(connection.takeLog(), IsEmpty());

    connection.d_transport->report(PlatformTransport::TERMINATED);
    connection.connect();
    EXPECT_EQ(connection.send("C"), 0x00800000);
}

TEST(PlatformConnection, sendsRequestsInTheirOrderWithinTheLimit) {
    Connection connection(1);
    connection.connect();
    std::vector<int> ids;
    for (const char* name : {"A", "B", "C"}) ids.push_back(connection.send(name));
    EXPECT_THAT(connection.takeSent(ids), ElementsAre("REQUEST A"));
    const PlatformTransport::Arrival haveLeft = connection.d_connection.departureOfRequests();
    ids.push_back(connection.send("D"));
    connection.answer(ids[0]);
    EXPECT_THAT(connection.takeSent(ids), ElementsAre("REQUEST B"));
    EXPECT_FALSE(haveLeft());
    connection.answer(ids[1]);
    EXPECT_THAT(connection.takeSent(ids), ElementsAre("REQUEST C"));
    EXPECT_TRUE(haveLeft()) << "though another one waits";
}

TEST(PlatformConnection, givesNoLateAnswerOfACancelledRequestToALaterOne) {
    Connection connection;
    connection.connect();
    std::vector<int> cancelled;
    for (int i = 0; i < 5000; ++i) {
        cancelled.push_back(connection.send("cancelled"));
        ASSERT_EQ(connection.d_connection.cancelRequest(cancelled.back(), PRIMARY_CONNECTION), 0);
    }
    connection.send("A");
    cancelled.pop_back();  // its answer never comes
    for (const int id : cancelled) connection.answer(id);
    connection.d_transport->report(PlatformTransport::TERMINATED);
    EXPECT_THAT(connection.takeLog(), ElementsAre("A IO_ERROR", "TERMINATED 0"));
}

TEST(PlatformConnection, forgetsRequestsThatNobodyAnswers) {
    Connection connection(1);
    connection.connect();
    std::vector<int> ids(3);
    for (int& id : ids) {
        MessageProlog header(MessageType::REQUEST, 0);
        ASSERT_EQ(connection.d_connection.sendRequest(&header, {}, nullptr, &id, PRIMARY_CONNECTION), 0);
    }
    ids.push_back(connection.send("A"));
    EXPECT_THAT(connection.takeSent(ids), ElementsAre("REQUEST A", "REQUEST B", "REQUEST C", "REQUEST D"));

    for (int i = 0; i < 3; ++i) {  // all the same
        connection.answer(ids[i]);
        connection.answer(ids[i], MessageType::ERRORCOMM);
    }
    for (const int id : {0, 4}) connection.answer(id, MessageType::ERRORCOMM);  // of a service's state
    connection.d_transport->report(PlatformTransport::TERMINATED);
    EXPECT_THAT(connection.takeLog(), ElementsAre("message 956", "message 956", "A IO_ERROR", "TERMINATED 0"));

    connection.connect();
    connection.answer(ids[0], MessageType::ERRORCOMM);
    EXPECT_THAT(connection.takeLog(), ElementsAre("message 956"));
}

TEST(PlatformConnection, cancelsRequests) {
    Connection connection(1);
    connection.connect();
    std::vector<int> ids;
    for (const char* name : {"A", "B", "C"}) ids.push_back(connection.send(name));
    connection.takeSent(ids);

    EXPECT_EQ(connection.d_connection.cancelRequest(ids[1], PRIMARY_CONNECTION), 0);
    EXPECT_THAT(connection.takeSent(ids), IsEmpty());
    EXPECT_EQ(connection.d_connection.cancelRequest(ids[0], PRIMARY_CONNECTION), 0);
    const MessageProlog cancel = connection.d_transport->sent.front();
    EXPECT_EQ(cancel.packetNumBytes(), uint32_t(cancel.prologNumBytes()));
    EXPECT_THAT(connection.takeSent(ids), ElementsAre("CANCEL A", "REQUEST C"));

    connection.answer(ids[0]);
    EXPECT_THAT(connection.takeLog(), IsEmpty());
    EXPECT_TRUE(failsWith(connection.d_connection.cancelRequest(ids[0], PRIMARY_CONNECTION), ZRKAPI_ERROR_ILLEGAL_ARG,
                          "RequestId '8388608' not found in request registry"));
}

TEST(PlatformConnection, givesAPlaceBackOnceAndWithSomeServicesEarly) {
    const struct {
        int serviceCode;
        bool isEarly;
    } cases[] = {{0x2005, true}, {0x2601, true}, {0x10000, true}, {0x1ffff, true}, {0x4e22, false}, {0x20000, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.serviceCode);
        Connection connection(1);
        connection.connect();
        std::vector<int> ids;
        for (const char* name : {"A", "B", "C", "D"}) ids.push_back(connection.send(name));
        connection.takeSent(ids);
        connection.answer(ids[0], MessageType::RESPONSE, PARTIAL, c.serviceCode);
        EXPECT_EQ(connection.takeSent(ids).size(), c.isEarly ? 1u : 0u);
        connection.answer(ids[0], MessageType::RESPONSE, 0, c.serviceCode);
        EXPECT_EQ(connection.takeSent(ids).size(), c.isEarly ? 0u : 1u);
    }
}

TEST(PlatformConnection, endsEveryRequestOnceWhenItIsLost) {
    Connection connection(1);
    connection.connect();
    const int written = connection.send("A");
    connection.send("B");
    connection.d_transport->report(PlatformTransport::TERMINATED);
    EXPECT_THAT(connection.takeLog(), ElementsAre("A IO_ERROR", "B IO_ERROR", "TERMINATED 0"));
    EXPECT_EQ(connection.d_connection.cancelRequest(written, PRIMARY_CONNECTION), ZRKAPI_ERROR_ILLEGAL_ARG);

    connection.connect();
    const int next = connection.send("C");
    EXPECT_THAT(connection.takeSent({written, next}).back(), "REQUEST A");  // the place is free, and the id too
}

TEST(PlatformConnection, tellsOfAWaitingRequestThatTheTransportRefuses) {
    Connection connection(1);
    connection.connect();
    const int id = connection.send("A");
    connection.send("B");
    connection.d_transport->sendResult = ZRKAPI_ERROR_IO_ERROR;
    ASSERT_EQ(connection.d_dispatcher->start(), 0);
    qormt::Latch isAnswered(1);  // until then the dispatcher's thread is busy
    ASSERT_EQ(connection.d_dispatcher->enqueueJob([&] { isAnswered.wait(); }), 0);
    connection.answer(id);
    isAnswered.arrive();
    EXPECT_EQ(connection.d_dispatcher->stop(), 0);
    EXPECT_THAT(connection.takeLog(), ElementsAre("A FINAL_RESPONSE", "B IO_ERROR"));
    connection.d_transport->report(PlatformTransport::TERMINATED);
    EXPECT_THAT(connection.takeLog(), ElementsAre("TERMINATED 0"));
}

TEST(PlatformConnection, triesNoFurtherWaitingRequestOnceTheTransportIsNotConnected) {
    Connection connection(2);
    connection.connect();
    std::vector<int> ids;
    for (const char* name : {"A", "B", "C", "D"}) ids.push_back(connection.send(name));
    connection.takeSent(ids);
    connection.d_transport->sendResult = ZRKAPI_ERROR_INVALID_SESSION;
    connection.answer(ids[0]);  // which had arrived before
    connection.d_transport->sendResult = 0;
    connection.answer(ids[1]);
    EXPECT_THAT(connection.takeSent(ids), IsEmpty());
    EXPECT_FALSE(connection.d_connection.departureOfRequests()());
    connection.d_transport->report(PlatformTransport::TERMINATED);
    EXPECT_THAT(connection.takeLog(),
                ElementsAre("A FINAL_RESPONSE", "B FINAL_RESPONSE", "C IO_ERROR", "D IO_ERROR", "TERMINATED 0"));

    connection.connect();
    ids.clear();
    for (const char* name : {"A", "B", "C"}) ids.push_back(connection.send(name));
    connection.answer(ids[0]);
    EXPECT_EQ(connection.takeSent(ids).size(), 3u);
}

TEST(PlatformConnection, refusesRequestsThatItCantSend) {
    Connection connection;
    PlatformConnection& subject = connection.d_connection;
    MessageProlog header;
    int id = 0;
    const auto send = [&](const ConnectionContext& context) {
        return subject.sendRequest(
            &header, {}, [](auto&&...) {}, &id, context);
    };
    EXPECT_TRUE(failsWith(send(PRIMARY_CONNECTION), ZRKAPI_ERROR_IO_ERROR,
                          "Cannot sendRequest when Connection is not started"));
    connection.connect();
    EXPECT_EQ(send({3, 0}), PlatformConnection::ENDED);
    EXPECT_EQ(subject.sendMessage(header, {}, Loss::FINAL, {3, 0}), PlatformConnection::ENDED);
    EXPECT_EQ(subject.cancelRequest(1, {3, 0}), PlatformConnection::ENDED);
    connection.d_transport->sendResult = 9;
    EXPECT_TRUE(failsWith(send(subject.connectionContext()), ZRKAPI_ERROR_IO_ERROR,
                          "Error sending request with id '8388608' to server id=3"));
    EXPECT_EQ(subject.cancelRequest(id, PRIMARY_CONNECTION), ZRKAPI_ERROR_ILLEGAL_ARG);
}

TEST(PlatformConnection, knowsWhereItLeads) {
    Connection connection;
    PlatformConnection& subject = connection.d_connection;
    EXPECT_EQ(subject.connectionContext(), NO_CONNECTION);
    EXPECT_EQ(subject.connectionType(), PlatformProxy::NEVER_CONNECTED);
    connection.connect();
    EXPECT_EQ(subject.connectionType(), PlatformProxy::ANONYMOUS_SERVER);
    EXPECT_EQ(subject.pointOfPresenceId(), "zrkapi.platformconnection3");

    for (const char* name : {"CLUSTER_INSTANCE_ID", "ROUTER_ID"}) {
        connection.d_transport->report(PlatformTransport::TERMINATED);
        connection.d_transport->properties[name] = name;
        connection.connect();
        EXPECT_EQ(subject.connectionType(), PlatformProxy::NAMED_SERVER);
        EXPECT_EQ(subject.pointOfPresenceId(), name);
    }
}

TEST(PlatformConnection, canBeStartedAgainWhenItsEndIsTold) {
    Connection connection;
    connection.connect();
    connection.d_onEvent = [&](PlatformTransport::EventType type) {
        ASSERT_EQ(type, PlatformTransport::TERMINATED);
        EXPECT_EQ(connection.start(), 0);
    };
    connection.d_transport->report(PlatformTransport::TERMINATED);
    connection.d_onEvent = nullptr;
    EXPECT_TRUE(failsWith(connection.start(), ZRKAPI_ERROR_ILLEGAL_STATE,
                          "start of a PlatformConnection that is in STARTED, STARTING, or STOPPING states."));
    connection.d_connection.stop(true);
    EXPECT_EQ(connection.d_transport->numStops, 1);
}

TEST(PlatformConnection, stopsWhenTheServerWantsIt) {
    for (const int messageType : {MessageType::DISCONNECT, MessageType::START_TLS}) {
        Connection connection;
        connection.connect();
        connection.d_transport->receive(MessageProlog(messageType, 0));
        EXPECT_EQ(connection.d_transport->numStops, 1);
        connection.d_connection.stop(true);
        EXPECT_EQ(connection.d_transport->numStops, 2);
        connection.d_transport->receive(MessageProlog(messageType, 0));
        EXPECT_EQ(connection.d_transport->numStops, 2);
    }
}

TEST(PlatformConnection, waitsUntilItsEndHasBeenTold) {
    Connection connection;
    connection.connect();
    qormt::Latch isTelling(1), mayGoOn(1);
    std::atomic<bool> isTold = false;
    connection.d_onEvent = [&](PlatformTransport::EventType) {
        isTelling.arrive();
        mayGoOn.wait();
        isTold = true;
    };
    std::thread network([&] { connection.d_transport->report(PlatformTransport::TERMINATED); });
    isTelling.wait();
    std::thread owner([&] {
        connection.d_connection.stop(false);
        EXPECT_TRUE(isTold);
    });
    mayGoOn.arrive();
    owner.join();
    network.join();
    connection.d_onEvent = nullptr;
    connection.d_connection.stop(false);
}
