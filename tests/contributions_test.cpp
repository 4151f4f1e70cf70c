// Contributions, from a provider's calls to the service that takes them.
#include "kit_all.h"
#include "network_authorization.h"
#include "network_contributions.h"

namespace Tarnwell::kit {
namespace {

using network::Authorization;
using network::Contributions;

const std::string TOPIC = Contributions::NAME + std::string("/a");

struct Contributing : testing::Test {
    Contributing() {
        zrkapi_SessionOptions_setMaxPendingRequests(options, 2);
        zrkapi_SessionOptions_setFlushPublishedEventsTimeout(options, 30'000);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    }

    // Starts the publisher, and registers the service for the user "ann", who may contribute.
    static Topic begin(Publisher& publisher) {
        publisher.start();
        const std::shared_ptr<zrkapi_Identity> ann(zrkapi_AbstractSession_createIdentity(publisher.abstract()),
                                                   zrkapi_Identity_release);
        zrkapi_Request* request = nullptr;
        require(zrkapi_Service_createAuthorizationRequest(publisher.open(Authorization::NAME), &request,
                                                          Authorization::VC));
        Id id = 1;
        require(zrkapi_AbstractSession_sendAuthorizationRequest(
            publisher.abstract(), Request(request).set("uuid", "1001").set("ipAddress", "10.0.0.1"), ann.get(), &id,
            nullptr, nullptr, 0));
        publisher.await("AuthorizationSuccess");
        publisher.offer(Contributions::NAME, ann.get());
        return publisher.create(TOPIC);
    }
    static int contribute(const Publisher& publisher, const Topic& topic, int64_t last, const char* type = "Quote") {
        return publisher.publish(Formatter(zrkapi_Topic_service(topic)).message(type, topic).set("last", last));
    }

    Server server;
    const Options options{server.port()};
};

TEST_F(Contributing, sendsAllThatItTakesInOrderUnderTheServicesIdentityBeforeAFlushOrAStopReturns) {
    Publisher publisher(options);
    const Topic topic = begin(publisher);
    zrkapi_Service* const service = zrkapi_Topic_service(topic);

    std::vector<network::ContributedQuote> expected;
    const auto contribute = [&](int count) {
        for (int i = 0; i < count; ++i) {
            expected.push_back({TOPIC, static_cast<double>(expected.size())});
            require(publisher.publish(
                Formatter(service).message("Quote", topic).set("last", int64_t(expected.back().last))));
        }
    };
    server.hold(Contributions::requests());
    contribute(50);
    const int rc = publisher.publish(Formatter(service).message("Quote", topic));  // lacks its price
    EXPECT_EQ(rc, ZRKAPI_ERROR_INTERNAL_ERROR);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(rc), "Internal error: failed to encode request");
    contribute(50);  // together four requests at least, of which two may be out
    EXPECT_FALSE(publisher.flush(50));
    EXPECT_EQ(server.subject<Authorization>().userOf(server.await(Contributions::requests(), 2).back()), "ann");
    server.release();
    EXPECT_TRUE(publisher.flush());

    ASSERT_OK(publisher.publish(Formatter(service)));
    contribute(1000);
    ASSERT_OK(zrkapi_ProviderSession_stop(publisher));
    ASSERT_TRUE(server.waitForConnections(0));
    EXPECT_EQ(server.subject<Contributions>().contributed(), expected);
    EXPECT_THAT(server.received({MessageType::CANCEL}), IsEmpty());
    EXPECT_EQ(publisher.publish(Formatter(service).message("Quote", topic)), ZRKAPI_ERROR_ILLEGAL_STATE);
}

TEST_F(Contributing, keepsForTheNextConnectionWhatAFlushHasNotSent) {
    Publisher publisher(options);
    const Topic topic = begin(publisher);
    server.hold(Authorization::requests());
    server.drop();
    publisher.await("SessionConnectionDown");
    ASSERT_OK(contribute(publisher, topic, 1));
    EXPECT_FALSE(publisher.flush(50));
    server.release();
    EXPECT_TRUE(publisher.flush());
    EXPECT_THAT(server.subject<Contributions>().contributed(), ElementsAre(network::ContributedQuote{TOPIC, 1}));
}

TEST_F(Contributing, tellsTheNextFlushWhatTheSessionsEndHasLeftUnsent) {
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 0);
    Publisher publisher(options);
    const Topic topic = begin(publisher);
    server.hold(Contributions::requests());
    for (int i = 0; i < 200; ++i) ASSERT_OK(contribute(publisher, topic, i));  // two requests may be out
    server.await(Contributions::requests(), 2);
    server.drop();
    publisher.await("SessionTerminated");
    EXPECT_EQ(contribute(publisher, topic, 200), ZRKAPI_ERROR_ILLEGAL_STATE);
    EXPECT_FALSE(publisher.flush());
    EXPECT_TRUE(publisher.flush());
}

TEST_F(Contributing, needsNoAnswerWhereTheServiceGivesNone) {
    Publisher publisher(options);
    const Topic topic = begin(publisher);
    std::vector<network::ContributedQuote> expected;
    for (size_t i = 0; i < 10; ++i) {  // more than can wait for an answer
        if (i == 5) {
            server.drop();
            publisher.await("SessionConnectionUp");
        }
        expected.push_back({TOPIC, static_cast<double>(i)});
        ASSERT_OK(contribute(publisher, topic, int64_t(i), "Hint"));
        server.await(Contributions::requests(Contributions::HINT_CODE), i + 1);
        EXPECT_TRUE(publisher.flush());
    }
    EXPECT_EQ(server.subject<Contributions>().contributed(Contributions::HINT_CODE), expected);
}

TEST_F(Contributing, endsWithTheAuthorizationOfTheServicesIdentityAndSaysWhatIsLost) {
    const struct {
        const char* end;
        std::function<void(Publisher&)> hinder;
        std::function<void()> bringAbout;
    } cases[] = {
        {"AuthorizationRevoked", [&](Publisher&) { server.hold(Contributions::requests()); },
         [&] { server.subject<Authorization>().revoke("ann"); }},
        {"AuthorizationFailure",
         [&](Publisher& publisher) {
             server.serve(Authorization::requests(), Authorization::refuse);
             server.hold(Authorization::requests());
             server.drop();
             publisher.await("SessionConnectionDown");
         },
         [&] { server.release(); }},
    };
    for (const auto& [end, hinder, bringAbout] : cases) {
        SCOPED_TRACE(end);
        Publisher publisher(options);
        const Topic topic = begin(publisher);
        hinder(publisher);
        for (int i = 0; i < 200; ++i) ASSERT_OK(contribute(publisher, topic, i));  // two requests may be out
        EXPECT_FALSE(publisher.flush(50));
        bringAbout();
        publisher.await(end);
        EXPECT_EQ(contribute(publisher, topic, 200), ZRKAPI_ERROR_ILLEGAL_STATE);
        EXPECT_FALSE(publisher.flush());
        EXPECT_TRUE(publisher.flush());
        server.release();
    }
    for (const Packet& packet : server.received(Contributions::requests())) {
        EXPECT_TRUE(packet.option(apimsg::OptionType::PROTOCOL_OPTION_AUTH_USER_INFO));
    }
}

TEST_F(Contributing, sendsAllThatItTakesBeforeItsHandlerEndsIt) {
    constexpr int NUM_QUOTES = 100;
    std::atomic<zrkapi_Topic*> topic = nullptr;
    Publisher publisher(options, [&](zrkapi_ProviderSession* session, const Message& message) {
        if (message != "ServiceOpened" || !topic) return;
        for (int i = 0; i < NUM_QUOTES; ++i) {
            const Formatter quote(zrkapi_Topic_service(topic));
            EXPECT_OK(zrkapi_ProviderSession_publish(session, quote.message("Quote", topic).set("last", i)));
        }
        EXPECT_EQ(zrkapi_ProviderSession_stop(session), ZRKAPI_ERROR_ILLEGAL_STATE);
    });
    const Topic created = begin(publisher);
    topic = created;
    Id id = 2;
    ASSERT_OK(zrkapi_AbstractSession_openServiceAsync(publisher.abstract(), "//zrk/refdata", &id));
    publisher.await("SessionTerminated");
    ASSERT_TRUE(server.waitForConnections(0));
    EXPECT_EQ(server.subject<Contributions>().contributed().size(), NUM_QUOTES);
}

}  // namespace
}  // namespace Tarnwell::kit
