// Tokens, identities and entitlements, as a program meets them.
#include <pwd.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "apitkns_messages.h"
#include "kit_all.h"
#include "network_authorization.h"
#include "network_exchange.h"
#include "network_marketdata.h"
#include "network_referencedata.h"

using namespace Tarnwell;
using namespace Tarnwell::kit;
using network::Authorization;
using network::Exchange;
using network::OptionType;

namespace {

constexpr const char* LOGON = "AuthenticationType=OS_LOGON";
constexpr const char* MANUAL = "AuthenticationMode=USER_AND_APPLICATION;AuthenticationType=MANUAL;ApplicationName=desk";
const Filter ECHOES{MessageType::REQUEST, network::ReferenceData::ECHO_CODE};

class Identity {
public:
    operator zrkapi_Identity*() const { return d_identity.get(); }
    bool has(zrkapi_Service* service, int id) const {
        return zrkapi_Identity_hasEntitlements(*this, service, nullptr, &id, 1, nullptr, nullptr);
    }

private:
    std::shared_ptr<zrkapi_Identity> d_identity{zrkapi_Session_createIdentity(nullptr), zrkapi_Identity_release};
};

// A started session, connected to all these servers.
struct Client {
    explicit Client(std::vector<Server*> servers, const char* authenticationOptions = LOGON,
                    Style style = {PULLED, CONNECTOR})
        : options(servers[0]->port(), style.road), session(prepare(servers, authenticationOptions), style.mode) {
        require(zrkapi_Session_startAsync(session));
        for (size_t numAwaited = servers.size() + 1; numAwaited > 0;) {
            const Message message = session.next();
            numAwaited -= message == "SessionConnectionUp" || message == "SessionStarted";
        }
        service = session.open(Authorization::NAME);
    }
    zrkapi_SessionOptions* prepare(const std::vector<Server*>& servers, const char* authenticationOptions) {
        for (size_t i = 1; i < servers.size(); ++i) options.setServer(servers[i]->port(), static_cast<int>(i));
        zrkapi_SessionOptions_setAuthenticationOptions(options.reconnecting(), authenticationOptions);
        return options;
    }

    Request request(const char* operation) const {
        zrkapi_Request* made = nullptr;
        require(zrkapi_Service_createAuthorizationRequest(service, &made, operation));
        return Request(made);
    }
    Request requestFor(const char* operation, int userNumber) const {
        return request(operation).set("uuid", std::to_string(userNumber)).set("ipAddress", "10.0.0.1");
    }
    std::string token() const {
        Queue queue;
        Id id;
        require(zrkapi_Session_generateToken(session, &id, queue));
        return queue.next()["token"].string();
    }
    int authorize(const Request& request, zrkapi_Identity* identity, Id id, zrkapi_EventQueue* queue = nullptr) const {
        return zrkapi_Session_sendAuthorizationRequest(session, request, identity, &id, queue, nullptr, 0);
    }
    Request echo() { return Request(session.open("//zrk/refdata"), "Echo").set("text", "hello"); }

    Options options;
    Session session;
    zrkapi_Service* service;
};

Authorization& of(Server& server) { return server.subject<Authorization>(); }

TEST(Tokens, comeForWhomTheOptionsName) {
    Server server;
    const auto whoseToken = [&](const char* options, const char* user = nullptr) {
        Client client({&server}, options);
        Id id = 1;
        require(
            user ? zrkapi_AbstractSession_generateManualToken(client.session.abstract(), &id, user, "10.1.2.3", nullptr)
                 : zrkapi_AbstractSession_generateToken(client.session.abstract(), &id, nullptr));
        const Message message = client.session.next();
        EXPECT_EQ(std::pair(message.eventType(), message.id()),
                  std::pair(int(ZRKAPI_EVENTTYPE_TOKEN_STATUS), int64_t{1}));
        return message == "TokenGenerationSuccess" ? message["token"].string()
                                                   : message["reason"]["description"].string();
    };
    if (const passwd* const user = getpwuid(getuid())) {
        const std::string name = user->pw_name;
        EXPECT_THAT(whoseToken(LOGON), testing::EndsWith(":ann"));
        const auto request = server.received(Authorization::tokenRequests()).at(0).payload.decode<apitkns::Request>();
        const auto& content = request.value().get<apitkns::Request::generateTokenRequest>();
        EXPECT_EQ(content.userInfo.value().get<apitkns::UserInfo::logonInfo>().userName, name);
        EXPECT_EQ(content.addressInfo.at(0).deviceAddress, content.ipAddress);
    }
    of(server).answerIn(network::Encoding::e_XML);
    EXPECT_THAT(whoseToken("AuthenticationMode=APPLICATION_ONLY;ApplicationName=desk"), testing::EndsWith(":desk"));
    EXPECT_THAT(whoseToken(MANUAL, "bob"), testing::EndsWith(":bob"));
    EXPECT_EQ(whoseToken(MANUAL, "eve"), "No such user");
}

TEST(Tokens, leaveNoIdBehindWhenTheyAreRefusedOrCancelled) {
    Server server;
    Client client({&server}, MANUAL);
    Id id = 1;
    const auto generate = [&] {
        return zrkapi_AbstractSession_generateManualToken(client.session.abstract(), &id, "bob", "10.1.2.3", nullptr);
    };
    EXPECT_EQ(zrkapi_Session_generateToken(client.session, &id, nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_THAT(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG),
                HasSubstr("requires providing user and ip address"));
    server.serve(Authorization::tokenRequests(), network::ignore, 1);
    ASSERT_OK(generate());
    EXPECT_EQ(zrkapi_Session_generateToken(client.session, &id, nullptr), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    server.await(Authorization::tokenRequests());
    ASSERT_OK(client.session.cancel(id));
    ASSERT_OK(generate());
    EXPECT_EQ(client.session.next(), "TokenGenerationSuccess");
}

// The operation, and whether the request has a token.
class Identities : public testing::TestWithParam<std::tuple<const char*, bool>> {
protected:
    const char* operation() const { return std::get<0>(GetParam()); }
    bool isV2() const { return operation() == std::string_view(Authorization::V2); }
    Request requestForAnn() const {
        return std::get<1>(GetParam()) ? client.request(operation()).set("token", client.token())
                                       : client.requestFor(operation(), 1001);
    }
    void authorize() {
        require(client.authorize(requestForAnn(), identity, 1, queue));
        const Message success = queue.next();
        ASSERT_EQ(success, "AuthorizationSuccess");
        EXPECT_EQ(success.eventType(), isV2() ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE);
    }

    Server first, second;
    Client client{{&first, &second}};
    Session& session = client.session;
    Identity identity;
    Queue queue;
};
INSTANTIATE_TEST_SUITE_P(, Identities,
                         testing::Combine(testing::Values(Authorization::V2, Authorization::VC), testing::Bool()),
                         [](const auto& info) {
                             return std::get<0>(info.param) + std::string(std::get<1>(info.param) ? "WithToken" : "");
                         });

TEST_P(Identities, areAuthorizedWhenEveryConnectionHasAnswered) {
    second.hold(Authorization::requests());
    ASSERT_OK(client.authorize(requestForAnn(), identity, 1, queue));
    EXPECT_EQ(client.authorize(requestForAnn(), identity, 1), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    of(first).awaitGrants(1);
    second.await(Authorization::requests());
    EXPECT_THAT(queue.drain(), IsEmpty());
    second.release();
    EXPECT_EQ(queue.next(), "AuthorizationSuccess");

    int seatType = -1;
    EXPECT_OK(zrkapi_Identity_getSeatType(identity, &seatType));
    EXPECT_EQ(seatType, 1);
    EXPECT_TRUE(identity.has(client.service, 101) && !identity.has(client.service, 102));
    of(second).entitle("ann", {102});
    const Message change = session.await("EntitlementChanged");
    EXPECT_EQ(std::pair(change.eventType(), change.id()),
              std::pair(int(ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS), int64_t{1}));
    EXPECT_TRUE(!identity.has(client.service, 101) && identity.has(client.service, 102));

    ASSERT_OK(session.cancel(1));
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity, client.service), 0);
    for (Server* server : {&first, &second}) of(*server).awaitGrants(0);
    authorize();
}

TEST_P(Identities, areKnownOnEveryConnectionThatCarriesTheirRequests) {
    authorize();
    const Request echo = client.echo();
    const auto ask = [&](Server& server) {
        Queue answers;
        ASSERT_OK(session.send(echo, 2, answers, "", identity));
        EXPECT_EQ(answers.next().eventType(), ZRKAPI_EVENTTYPE_RESPONSE);
        const Packet packet = server.await(ECHOES).back();
        EXPECT_EQ(of(server).userOf(packet), "ann");
        EXPECT_EQ(packet.option(OptionType::PROTOCOL_ENCRYPTED_AUTH_INFO).has_value(), isV2());
        server.forgetPackets();
    };
    ASSERT_OK(session.send(echo, 2, queue));
    queue.next();
    const bool isFirstInUse = !first.received(ECHOES).empty();
    Server &used = isFirstInUse ? first : second, &other = isFirstInUse ? second : first;
    ask(used);

    // A new connection isn't used before the identity is authorized there.
    used.hold(Authorization::requests());
    used.obey("gone 1");
    session.await("SessionConnectionDown");
    ask(other);
    used.await(Authorization::requests());
    other.obey("gone");
    session.await("SessionConnectionDown");
    ASSERT_OK(session.send(echo, 3, queue, "", identity));
    used.release();
    EXPECT_EQ(queue.next().eventType(), ZRKAPI_EVENTTYPE_RESPONSE);
    EXPECT_EQ(of(used).userOf(used.await(ECHOES).back()), "ann");
}

TEST_P(Identities, takeTheirRequestsAndSubscriptionsWithThem) {
    const Request echo = client.echo();
    session.open(network::MarketData::NAME);
    for (Server* server : {&first, &second}) server->serve(ECHOES, network::ignore);
    for (const bool isRevoked : {true, false}) {
        authorize();
        Queue answers;
        ASSERT_OK(session.send(echo, 2, answers, "", identity));
        ASSERT_OK(session.subscribe({{network::MarketData::topic("ALDR"), 3}}, "", identity));
        session.await("SubscriptionStarted");
        if (isRevoked) {
            of(second).revoke("ann");
            Messages messages;
            while (messages.empty() || messages.back() != "AuthorizationRevoked") messages.push_back(session.next());
            EXPECT_THAT(messages, testing::Contains("SubscriptionTerminated"));
        } else {
            ASSERT_OK(session.cancel(1));
            session.await("SubscriptionTerminated");
        }
        EXPECT_EQ(answers.next()["reason"]["category"].string(), "NOT_AUTHORIZED");
        of(first).awaitGrants(0);
    }
}

TEST_P(Identities, failAsAWholeWhereOneConnectionAnswersBadly) {
    const std::pair<network::Handler, std::string> cases[] = {
        {Authorization::refuse, "AuthorizationFailure"},
        {[](const Packet& packet) { packet.answer(MessageType::RESPONSE); }, "RequestFailure"},
    };
    for (const auto& [handler, outcome] : cases) {
        second.serve(Authorization::requests(), handler, 1);
        ASSERT_OK(client.authorize(requestForAnn(), identity, 1, queue));
        EXPECT_EQ(queue.next(), outcome);
        EXPECT_EQ(zrkapi_Identity_isAuthorized(identity, client.service), 0);
    }
    const auto junk = [](const Packet& packet) {
        packet.answer(
            packet.messageType() == MessageType::REQUEST ? MessageType::RESPONSE : MessageType::AUTHORIZATION_RESPONSE,
            {"junk"});
    };
    second.serve(isV2() ? Authorization::requests() : Authorization::permissionRequests(), junk, 1);
    ASSERT_OK(client.authorize(requestForAnn(), identity, 1, queue));
    EXPECT_EQ(queue.next(), "RequestFailure");
    ASSERT_OK(client.authorize(client.request(operation()).set("token", "forged"), identity, 1, queue));
    EXPECT_EQ(queue.next()["reason"]["description"].string(),
              "Error getting additional tokens for authorization: No such user");
    authorize();
    EXPECT_THAT(session.drain(), IsEmpty());
}

TEST(SharedIdentities, stayAuthorizedWhileAnotherSessionHasThem) {
    Server server;
    Client first({&server}), second({&server});
    const Identity identity;
    const auto authorize = [&](Client& client) {
        ASSERT_OK(client.authorize(client.requestFor(Authorization::V2, 1001), identity, 1));
        client.session.await("AuthorizationSuccess");
    };
    authorize(first);
    authorize(second);
    ASSERT_OK(first.session.cancel(1));
    of(server).awaitGrants(1);
    EXPECT_TRUE(identity.has(second.service, 101));
    ASSERT_OK(second.session.send(second.echo(), 2, nullptr, "", identity));
    EXPECT_EQ(of(server).userOf(server.await(ECHOES).back()), "ann");

    authorize(first);
    second.session.destroy();
    EXPECT_TRUE(identity.has(first.service, 101));
    ASSERT_OK(first.session.cancel(1));
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity, first.service), 0);
}

TEST(Subscriptions, leaveNoStreamOpenWhoseAnswerComesWhenTheirIdentityHasGone) {
    for (const bool isRouted : {false, true}) {
        network::Settings settings;
        if (isRouted) settings.instanceId = "only";
        Server server(settings);
        Client client({&server});
        client.session.open(network::MarketData::NAME);
        const Filter opening{isRouted ? MessageType::OPEN_REQUEST : MessageType::SUBSCRIPTION_REQUEST};
        for (const bool isRevoked : {true, false}) {
            const Identity identity;
            ASSERT_OK(client.authorize(client.requestFor(Authorization::V2, 1001), identity, 1));
            client.session.await("AuthorizationSuccess");
            server.hold(opening);
            ASSERT_OK(client.session.subscribe({{network::MarketData::topic("ALDR"), 2}}, "", identity));
            server.await(opening);
            if (isRevoked) {
                of(server).revoke("ann");
                client.session.await("AuthorizationRevoked");
            } else {
                ASSERT_OK(client.session.cancel(1));
            }
            server.release();
            server.subject<network::Streams>().awaitStreams(0);
            server.forgetPackets();
        }
    }
}

TEST(RoutedSubscriptions, waitForTheirIdentityToBeAuthorizedOnTheirServer) {
    network::Settings settings;
    settings.instanceId = "only";
    Server server(settings);
    Client client({&server});
    client.session.open(network::MarketData::NAME);
    const Identity identity;
    server.hold(Authorization::requests());
    ASSERT_OK(client.authorize(client.request(Authorization::V2).set("token", client.token()), identity, 1));
    ASSERT_OK(client.session.subscribe({{network::MarketData::topic("ALDR"), 2}}, "", identity));
    server.await(Authorization::requests());
    server.release();
    client.session.await("SubscriptionStarted");
    EXPECT_EQ(of(server).userOf(server.await({MessageType::OPEN_REQUEST}).back()), "ann");

    server.obey("gone 1");
    EXPECT_EQ(of(server).userOf(server.await({MessageType::OPEN_REQUEST, Filter::ANY, 2}).back()), "ann");
}

TEST(LegacySubscriptions, waitThroughAnOutageThatHasTakenTheirIdentitysConnection) {
    Server server;
    Client client({&server});
    client.session.open(network::MarketData::NAME);
    const Identity identity;
    ASSERT_OK(client.authorize(client.requestFor(Authorization::V2, 1001), identity, 1));
    client.session.await("AuthorizationSuccess");

    server.hold(Authorization::requests());
    server.obey("gone 1");
    client.session.await("SessionConnectionDown");
    server.await(Authorization::requests(), 2);  // the new connection isn't ready before that is answered
    ASSERT_OK(client.session.subscribe({{network::MarketData::topic("ALDR"), 2}}, "", identity));
    server.release();
    Message message = client.session.next();
    while (message.eventType() != ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS) message = client.session.next();
    ASSERT_EQ(message, "SubscriptionStarted");
    EXPECT_EQ(of(server).userOf(server.await({MessageType::SUBSCRIPTION_REQUEST}).back()), "ann");
}

class AuthorizationStyles : public testing::TestWithParam<Style> {};
INSTANTIATE_TEST_SUITE_P(, AuthorizationStyles, allStyles(), testing::PrintToStringParamName());

std::mutex s_logMutex;
std::string s_log;

TEST_P(AuthorizationStyles, writeNoSecretToTheLog) {
    const auto keep = [](uint64_t, int, zrkapi_Datetime, const char*, const char* text) {
        const std::lock_guard guard(s_logMutex);
        for (; *text; ++text) {
            if (!std::isspace(static_cast<unsigned char>(*text))) s_log += *text;
        }
    };
    ASSERT_OK(zrkapi_Logging_registerCallback(keep, ZRKAPI_LOGGING_TRACE));
    {
        Server server(serverSettings(GetParam().road));
        Client client({&server}, LOGON, GetParam());
        for (const char* const operation : {Authorization::V2, Authorization::VC}) {
            const Identity identity;
            ASSERT_OK(client.authorize(client.request(operation).set("token", client.token()), identity, Id()));
            client.session.await("AuthorizationSuccess");
            ASSERT_OK(client.session.send(client.echo(), 2, nullptr, "", identity));
            client.session.await("EchoResponse");
            of(server).revoke("ann");
            client.session.await("AuthorizationRevoked");
            of(server).answerIn(network::Encoding::e_XML);
        }
    }
    ASSERT_OK(zrkapi_Logging_registerCallback(nullptr, ZRKAPI_LOGGING_OFF));
    const std::lock_guard guard(s_logMutex);
    const std::string log = std::exchange(s_log, {});
    EXPECT_TRUE(log.find("<--clonetokenrequest") != log.npos);
    for (const std::string_view secret : {Authorization::SECRET, std::string_view("733363723374")}) {
        EXPECT_EQ(log.substr(std::min(log.find(secret), log.size()), 100), "");
    }
}

TEST(Authorizations, leaveNothingBehind) {
    network::Settings settings;
    settings.recordsPackets = false;
    Server server(settings);
    Client client({&server});
    CountedIds ids;
    const Request requests[] = {client.requestFor(Authorization::V2, 1001), client.requestFor(Authorization::VC, 1002)};
    const auto cycle = [&] {
        constexpr int count = 100;
        Queue queue;
        for (int i = 1; i <= count; ++i) require(client.authorize(requests[i % 10 == 0], Identity(), ids(i), queue));
        EXPECT_THAT(queue.next(count), testing::Each("AuthorizationSuccess"));
        for (int i = 1; i <= count; ++i) require(client.session.cancel(ids(i)));
        of(server).awaitGrants(0);
    };
    const auto run = [&](int numCycles) {
        for (int i = 0; i < numCycles; ++i) cycle();
    };
    run(5);
    EXPECT_TRUE(leavesNoMemory([&] { run(100); }, 200'000));
    client.session.destroy();
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

TEST(Authorizations, logTheUserOutWhoseCancelMeetsTheAnswerAndNotHisNextLogin) {
    Server server;
    Client client({&server});
    const Identity identity;
    const Request request = client.requestFor(Authorization::V2, 1001);
    for (int i = 0; i < 300; ++i) {
        ASSERT_OK(client.authorize(request, identity, 1));
        of(server).awaitGrants(1);
        ASSERT_OK(client.session.cancel(1));
        if (i % 2) {
            Queue queue;
            ASSERT_OK(client.authorize(request, identity, 2, queue));
            ASSERT_EQ(queue.next(), "AuthorizationSuccess");
            of(server).awaitGrants(1);
            ASSERT_OK(client.session.cancel(2));
        }
        of(server).awaitGrants(0);
    }
}

TEST(Authorizations, surviveThreadsLostConnectionsAndTheStop) {
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    CountedIds ids;
    {
        Server first, second;
        Client client({&first, &second});
        const Identity identities[2];
        const Request echo = client.echo();
        const Request requests[] = {client.requestFor(Authorization::V2, 1001),
                                    client.requestFor(Authorization::VC, 1002), client.requestFor(Authorization::V2, 1),
                                    client.request(Authorization::V2).set("token", client.token())};
        std::atomic<int> numSteps = 0;
        std::vector<std::jthread> threads;
        for (int thread = 1; thread <= 4; ++thread) {
            threads.emplace_back([&, thread] {
                std::minstd_rand random(seed + thread);
                const Queue queue;
                for (;;) {
                    const Identity& identity = identities[random() % 2];
                    const int rc = client.authorize(requests[random() % 4], identity, ids(thread), queue);
                    if (rc != 0) {
                        EXPECT_EQ(rc, ZRKAPI_ERROR_ILLEGAL_STATE);
                        return;
                    }
                    if (random() % 2) Event(zrkapi_EventQueue_nextEvent(queue, 5));
                    (void)client.session.send(echo, Id(), queue, "", identity);
                    if (random() % 2) zrkapi_EventQueue_purge(queue);
                    (void)client.session.cancel(ids(thread));
                    ++numSteps;
                    numSteps.notify_one();
                }
            });
        }
        for (int round = 1; round <= 6; ++round) {
            for (int seen; (seen = numSteps) < 60 * round;) numSteps.wait(seen);
            of(first).revoke("ann");
            if (round % 3 == 0) (round == 3 ? first : second).obey("gone 1");
        }
        EXPECT_OK(zrkapi_Session_stop(client.session));
    }
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

TEST(Example, showsWhatItsUserIsEntitledToUntilThatIsRevoked) {
    Server server;
    Program program({EXAMPLES "/entitlements", "localhost", std::to_string(server.port())});
    program.await("AuthorizationSuccess");
    program.await("ALDR 41.25");
    program.await("ASPN 17.5");

    // What the last one with an "eid" needed holds for the ticks without.
    network::Streams& streams = server.subject<network::Streams>();
    const auto sendChange = [&](const char* topic, double last) {
        streams.awaitStream(topic).send(network::Tick(Exchange::PRICE_EVENT).add(Exchange::LAST, last));
    };
    sendChange("//zrk/exchange/BRCH", 102.5);
    sendChange("//zrk/exchange/ASPN", 18.75);
    EXPECT_EQ(program.await("- "), "18.750000");

    of(server).entitle("ann", {102});
    program.await("EntitlementChanged");
    program.await("BRCH 102");
    restart(&server, 1);
    program.await("SessionConnectionUp");
    program.await("BRCH 102");
    streams.lose(streams.awaitStream("//zrk/exchange/BRCH"));
    program.await("SubscriptionTerminated");
    program.await("BRCH 102");
    of(server).revoke("ann");
    EXPECT_EQ(program.finish(), 0);
    EXPECT_THAT(program.output(), HasSubstr("AuthorizationRevoked"));
    EXPECT_THAT(program.output(),
                testing::Not(testing::ContainsRegex("ALDR 4|ASPN 1|" + std::string(Authorization::SECRET))));
}

}  // namespace
