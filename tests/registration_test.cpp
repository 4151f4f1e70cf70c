// Registering services, as a program meets it and as the servers do.
#include <future>
#include <random>
#include <thread>

#include "kit_all.h"
#include "network_authorization.h"
#include "network_providers.h"
#include "network_resolvers.h"

namespace Tarnwell::kit {
namespace {

using network::Authorization;
using network::Providers;
using network::Resolvers;
using Ranges = std::vector<std::tuple<uint64_t, uint64_t, int>>;

constexpr const char* BONDS = Resolvers::BONDS;
const std::vector<int> ALL_CODES{720, 722, 723, 721};  // of that service, in the order of their registration

const Filter PUBLISHING{MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST};
const Filter RESOLUTION{MessageType::REGISTER_RESOLVE_SERVICE_REQUEST};
const Filter OPERATIONS{MessageType::REGISTER_REQUEST_SERVICE_REQUEST};

class RegistrationOptions {
public:
    explicit RegistrationOptions(int parts = ZRKAPI_REGISTRATIONPARTS_DEFAULT) {
        zrkapi_ServiceRegistrationOptions_setPartsToRegister(*this, parts);
    }
    operator zrkapi_ServiceRegistrationOptions*() const { return d_options.get(); }

private:
    const std::shared_ptr<zrkapi_ServiceRegistrationOptions> d_options{zrkapi_ServiceRegistrationOptions_create(),
                                                                       zrkapi_ServiceRegistrationOptions_destroy};
};

int registerNow(Publisher& publisher, const char* name, int parts = ZRKAPI_REGISTRATIONPARTS_DEFAULT) {
    return zrkapi_ProviderSession_registerService(publisher, name, nullptr, RegistrationOptions(parts));
}

int registerAsync(Publisher& publisher, const char* name, Id id) {
    return zrkapi_ProviderSession_registerServiceAsync(publisher, name, nullptr, &id, nullptr);
}

int cancel(Publisher& publisher, const Id& id) {
    return zrkapi_AbstractSession_cancel(publisher.abstract(), &id, 1, nullptr, 0);
}

bool holds(Publisher& publisher, const char* name) {
    zrkapi_Service* service = nullptr;
    return zrkapi_AbstractSession_getService(publisher.abstract(), &service, name) == 0;
}

Ranges rangesAt(Server& server) {
    Ranges ranges;
    server.subject<Providers>().findPublisher(BONDS).value().ranges.forEach(
        [&](const auto& range) { ranges.emplace_back(range.begin, range.end, range.value); });
    return ranges;
}

struct InEveryStyle : testing::TestWithParam<Style> {};
INSTANTIATE_TEST_SUITE_P(, InEveryStyle, allStyles(), testing::PrintToStringParamName());

TEST_P(InEveryStyle, aServiceIsRegisteredWithdrawnAndRegisteredAgain) {
    Server server(serverSettings(GetParam().road));
    Providers& providers = server.subject<Providers>();
    Publisher publisher(Options(server.port(), GetParam().road), GetParam().mode);
    publisher.start();

    const RegistrationOptions options;
    zrkapi_ServiceRegistrationOptions_setGroupId(options, "desk", 4);
    ASSERT_OK(zrkapi_ServiceRegistrationOptions_setServicePriority(options, 7));
    ASSERT_OK(zrkapi_ProviderSession_registerService(publisher, BONDS, nullptr, options));
    EXPECT_EQ(providers.codes(), ALL_CODES);
    EXPECT_EQ(std::pair(providers.findPublisher(BONDS)->group, providers.findPublisher(BONDS)->priority),
              std::pair(std::string("desk"), 7));
    const Messages messages = publisher.next(2);
    ASSERT_THAT(messages, ElementsAre("ServiceRegistered", "ServiceAvailabilityInfo"));
    EXPECT_EQ(messages[0].eventType(), ZRKAPI_EVENTTYPE_SERVICE_STATUS);
    EXPECT_EQ(messages[0]["serviceName"].string(), BONDS);
    EXPECT_EQ(messages[1]["serverAdded"]["address"].string(), server.address());
    EXPECT_STREQ(zrkapi_Service_name(publisher.service(BONDS)), BONDS);

    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, "//ZRK/Bonds"));
    EXPECT_EQ(publisher.next(), "ServiceDeregistered");
    EXPECT_FALSE(holds(publisher, BONDS));
    EXPECT_EQ(zrkapi_ProviderSession_deregisterService(publisher, BONDS), 1);
    providers.awaitRegistrations(0);

    ASSERT_OK(registerAsync(publisher, BONDS, 5));
    EXPECT_EQ(publisher.await("ServiceRegistered").id(), 5);
    EXPECT_EQ(providers.codes(), ALL_CODES);
    EXPECT_EQ(providers.findPublisher(BONDS)->group.size(), 32u);
}

struct Registering : testing::Test {
    Registering() { publisher.start(); }

    Server server;
    Providers& providers = server.subject<Providers>();
    Publisher publisher{Options(server.port()).reconnecting()};
};

TEST_F(Registering, failsWithItsReasonAndLeavesNothing) {
    const auto failureOf = [&](const char* name, int parts, int code) {
        EXPECT_EQ(registerNow(publisher, name, parts), code);
        const std::string said = zrkapi_getLastErrorDescription(code);
        providers.awaitRegistrations(0);
        std::string reason = reasonOf(publisher.await("ServiceRegisterFailure"));
        EXPECT_THAT(reason, testing::EndsWith(said));
        return reason;
    };
    EXPECT_THAT(failureOf("//zrk/nothing", 1, 2), HasSubstr("MetadataManager | BAD_ARGS | 2 | Resolve for"));
    EXPECT_EQ(failureOf(Providers::QUOTES, 8, -1), "ServiceManager | BAD_ARGS | -1 | Invalid service");
    publisher.open("//zrk/refdata");
    EXPECT_THAT(failureOf("//zrk/refdata", 1, 1), HasSubstr("Service //zrk/refdata has already been open()-ed"));
    for (const int code : ALL_CODES) {
        providers.refuse(code, "Not yours");
        EXPECT_EQ(failureOf(BONDS, 1, 1), "simulated network | UNCLASSIFIED | 1 | Not yours");
        providers.accept(code);
    }
    server.serve(
        RESOLUTION, [](const Packet& packet) { packet.answer(1277, {"\x30\x05\xA0\x03\x80\x01\x02"}); }, 1);
    EXPECT_EQ(failureOf(BONDS, 1, 2), "local | UNCLASSIFIED | 2 | -");
    server.serve(
        RESOLUTION, [](const Packet& packet) { packet.answer(MessageType::RESPONSE); }, 1);
    EXPECT_THAT(failureOf(BONDS, 1, 3), HasSubstr("Invalid response type for RegisterResolveServiceRequest"));
    server.serve(
        OPERATIONS, [](const Packet& packet) { packet.answer(1279, {"junk"}); }, 1);
    EXPECT_THAT(failureOf(BONDS, 1, 4), HasSubstr("RegisterRequestServiceResponse decoding failed"));

    EXPECT_FALSE(holds(publisher, BONDS));
    EXPECT_OK(registerNow(publisher, BONDS));
}

TEST_F(Registering, takesFurtherPartsAndOpensTheResolutionService) {
    ASSERT_OK(registerNow(publisher, BONDS, ZRKAPI_REGISTRATIONPARTS_OPERATIONS));
    ASSERT_OK(registerNow(publisher, BONDS, ZRKAPI_REGISTRATIONPARTS_PUBLISHING));
    EXPECT_EQ(registerNow(publisher, BONDS), 1);
    ASSERT_OK(registerNow(publisher, Resolvers::FUNDS));
    EXPECT_THAT(providers.codes(), ElementsAre(721, 720, 730));
    EXPECT_TRUE(holds(publisher, Resolvers::OBJECT_IDS));
}

TEST_F(Registering, isWithdrawnByACancelWhateverTheServerAnswersLater) {
    server.hold(OPERATIONS);
    ASSERT_OK(registerAsync(publisher, BONDS, 5));
    server.await(OPERATIONS);
    EXPECT_EQ(registerAsync(publisher, Resolvers::FUNDS, 5), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    ASSERT_OK(cancel(publisher, 5));
    EXPECT_EQ(reasonOf(publisher.await("ServiceRegisterFailure")),
              "ServiceManager | CANCELED | 1 | Active job 1 for service //zrk/bonds interrupted.");
    providers.awaitRegistrations(0);
    server.release();

    ASSERT_OK(registerAsync(publisher, Resolvers::FUNDS, 5));
    EXPECT_EQ(publisher.await("ServiceRegistered")["serviceName"].string(), Resolvers::FUNDS);
    EXPECT_FALSE(holds(publisher, BONDS));
}

TEST_F(Registering, beginsAnewWhenItsConnectionIsLostHalfway) {
    server.serve(OPERATIONS, network::ignore, 1);
    ASSERT_OK(registerAsync(publisher, BONDS, 5));
    server.await(OPERATIONS);
    server.behave({Behaviour::GONE}, 1);
    publisher.await("ServiceRegistered");
    EXPECT_EQ(providers.codes(2), ALL_CODES);
}

TEST_F(Registering, letsASubscriberWaitForItsLastPart) {
    server.hold(OPERATIONS);
    ASSERT_OK(registerAsync(publisher, BONDS, 5));
    server.await(OPERATIONS);
    providers.subscribe(providers.awaitRegistration(Resolvers::BONDS_CODE), {"//zrk/bonds/a"});
    server.release();
    EXPECT_THAT(publisher.next(3), ElementsAre("ServiceRegistered", "ServiceAvailabilityInfo", "TopicSubscribed"));
}

TEST_F(Registering, endsWhenAnotherThreadStopsTheSession) {
    server.hold(RESOLUTION);
    auto outcome = std::async(std::launch::async, [&] { return registerNow(publisher, BONDS); });
    server.await(RESOLUTION);
    ASSERT_OK(zrkapi_ProviderSession_stop(publisher));
    EXPECT_EQ(outcome.get(), 1);
}

TEST_F(Registering, goesWithItsIdentity) {
    const std::shared_ptr<zrkapi_Identity> ann(zrkapi_AbstractSession_createIdentity(publisher.abstract()),
                                               zrkapi_Identity_release);
    zrkapi_Request* request = nullptr;
    ASSERT_OK(zrkapi_Service_createAuthorizationRequest(publisher.open(Authorization::NAME), &request, nullptr));
    Id id = 1;
    ASSERT_OK(zrkapi_AbstractSession_sendAuthorizationRequest(
        publisher.abstract(), Request(request).set("uuid", "1001").set("ipAddress", "10.0.0.1"), ann.get(), &id,
        nullptr, nullptr, 0));
    publisher.await("AuthorizationSuccess");
    publisher.offer(Providers::QUOTES);
    publisher.offer(BONDS, ann.get());
    Authorization& authorization = server.subject<Authorization>();
    EXPECT_EQ(authorization.userOf(server.received(OPERATIONS).back()), "ann");

    server.behave({Behaviour::GONE}, 1);
    const std::vector<Packet> repeated = server.await({OPERATIONS.messageType, Filter::ANY, 2}, 2);
    EXPECT_THAT((Strings{authorization.userOf(repeated[0]), authorization.userOf(repeated[1])}),
                UnorderedElementsAre("ann", ""));

    authorization.revoke("ann");
    EXPECT_EQ(publisher.await("ServiceDeregistered")["serviceName"].string(), BONDS);
    providers.awaitRegistrations(2);
    EXPECT_THAT(providers.codes(), ElementsAre(700, 701));
}

TEST(RegisteringBehindOtherRequests, neverReachesTheServerOnceItIsWithdrawn) {
    Server server;
    const Options options(server.port());
    zrkapi_SessionOptions_setMaxPendingRequests(options, 1);
    Publisher publisher(options);
    publisher.start();
    publisher.open("//zrk/refdata");
    ASSERT_OK(registerNow(publisher, BONDS, ZRKAPI_REGISTRATIONPARTS_OPERATIONS));
    publisher.await("ServiceRegistered");

    server.hold(PUBLISHING);
    ASSERT_OK(registerAsync(publisher, Providers::QUOTES, 1));
    server.await(PUBLISHING);
    Id id = 2;
    ASSERT_OK(zrkapi_ProviderSession_registerServiceAsync(publisher, BONDS, nullptr, &id,
                                                          RegistrationOptions(ZRKAPI_REGISTRATIONPARTS_PUBLISHING)));
    ASSERT_EQ(registerNow(publisher, "//zrk/refdata"), 1);  // needs no server, and begins after the one before
    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, BONDS));
    server.release();

    EXPECT_EQ(publisher.await("ServiceRegistered").id(), 1);
    EXPECT_THAT(server.subject<Providers>().codes(), ElementsAre(Providers::QUOTES_CODE, Providers::HISTORY_CODE));
}

TEST(RegisteringTwice, reachesEveryServerAndEveryNewConnectionWithTheRangesOfTheMoment) {
    Server first, second;
    Publisher publisher{Options(first.port()).setServer(second.port(), 1).reconnecting()};
    publisher.start();
    const RegistrationOptions options;
    ASSERT_OK(zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange(options, 1, 10, 1));
    ASSERT_OK(zrkapi_ProviderSession_registerService(publisher, BONDS, nullptr, options));
    publisher.await("ServiceAvailabilityInfo");
    EXPECT_THAT(publisher.await("ServiceAvailabilityInfo")["servers"].strings(),
                ElementsAre(first.address(), second.address()));

    second.hold(OPERATIONS);
    second.behave({Behaviour::GONE}, 1);
    const Message loss = publisher.await("ServiceAvailabilityInfo");
    EXPECT_EQ(loss["serverRemoved"]["address"].string(), second.address());
    EXPECT_THAT(loss["servers"].strings(), ElementsAre(first.address()));
    ASSERT_OK(zrkapi_ProviderSession_deactivateSubServiceCodeRange(publisher, BONDS, 1, 3));
    second.await(OPERATIONS, 2);
    ASSERT_OK(zrkapi_ProviderSession_activateSubServiceCodeRange(publisher, BONDS, 20, 30, 2));
    second.release();
    EXPECT_EQ(publisher.await("ServiceAvailabilityInfo")["serverAdded"]["address"].string(), second.address());

    for (Server* server : {&first, &second}) {
        EXPECT_TRUE(network::waitUntil([&] { return rangesAt(*server) == Ranges{{4, 10, 1}, {20, 30, 2}}; }));
    }
    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, BONDS));
    for (Server* server : {&first, &second}) server->subject<Providers>().awaitRegistrations(0);
}

TEST(RegisteringAtRandom, endsEachCallOnceAndLeavesNothingRegistered) {
    constexpr int NUM_THREADS = 3, NUM_TURNS = 40;
    const char* const names[] = {BONDS, Resolvers::FUNDS};
    Server first, second;
    CountedIds ids;
    std::map<int64_t, int> numEnds;
    {
        Publisher publisher{Options(first.port()).setServer(second.port(), 1).reconnecting()};
        publisher.start();
        const auto work = [&](int thread) {
            std::minstd_rand random(thread + 1);
            for (int turn = 1; turn <= NUM_TURNS; ++turn) {
                const char* const name = names[random() % 2];
                const Id id = ids(thread * NUM_TURNS + turn);
                EXPECT_OK(registerAsync(publisher, name, id));
                switch (random() % 4) {
                    case 0:
                        EXPECT_OK(cancel(publisher, id));
                        break;
                    case 1:
                        zrkapi_ProviderSession_deregisterService(publisher, name);
                        break;
                    case 2:
                        zrkapi_ProviderSession_activateSubServiceCodeRange(publisher, BONDS, turn, turn, 1);
                        break;
                    default:
                        registerNow(publisher, name);
                }
                if (thread == 0 && turn == NUM_TURNS / 2) first.behave({Behaviour::GONE}, 1);
            }
        };
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < NUM_THREADS; ++thread) threads.emplace_back(work, thread);
        threads.clear();
        for (const char* name : names) {
            EXPECT_OK(registerNow(publisher, name));
            EXPECT_OK(zrkapi_ProviderSession_deregisterService(publisher, name));
        }
        for (Server* server : {&first, &second}) server->subject<Providers>().awaitRegistrations(0);
        for (const Message& message : publisher.drain()) {
            if (message != "ServiceRegistered" && message != "ServiceRegisterFailure") continue;
            const Id id = zrkapi_Message_correlationId(message.handle(), 0);
            if (id.valueType == ZRKAPI_CORRELATION_POINTER) ++numEnds[id.number()];
        }
    }
    EXPECT_EQ(numEnds.size(), size_t{NUM_THREADS * NUM_TURNS});
    EXPECT_THAT(numEnds, testing::Each(testing::Pair(testing::_, 1)));
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

}  // namespace
}  // namespace Tarnwell::kit
