#include "zrkapi_serviceconnectioncontroller.h"

#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "apimsg_vocabulary.h"
#include "qenmt_testtimesource.h"
#include "zrkapi_requestproviderimpl.h"
#include "zrkapi_testservicemanager.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {
namespace {

using apimsg::MessageType;
using testing::ElementsAre;
using testing::IsEmpty;
using Strings = std::vector<std::string>;

enum : unsigned { TICKS = 600, RESOLVE, ASK, PUBLISHERS };

Ref<ServiceImpl> makeService(const char* name = "//a/b") {
    const auto service = make<ServiceImpl>(Name(name));
    service->defaultServiceId = TICKS;
    service->subscriberResolutionServiceId = RESOLVE;
    service->publisherResolutionServiceId = PUBLISHERS;
    service->addOperation("Ask", ASK);
    service->addOperation("AskAgain", ASK);
    return service;
}

struct Subscriptions : SubscriptionManagerProbeInterface {
    void failover(const std::set<unsigned>& codes) override {
        for (const unsigned code : codes) note("failover", code);
    }
    void serviceUp(const ConnectionContext&, unsigned code) override { note("up", code); }
    void serviceDown(const ConnectionContext&, unsigned code) override { note("down", code); }

    void note(const std::string& call, unsigned code) {
        qormt::LockGuard guard(mutex);
        calls.push_back(call + " " + std::to_string(code));
    }
    Strings take() { return std::exchange(calls, {}); }

    qormt::Mutex mutex;
    Strings calls;
};

struct Controller : testing::Test {
    Controller() {
        EXPECT_EQ(context.timerScheduler->start(), 0);
        services->services.set("//a/b", service);
    }

    ConnectionContext connect(int platformId) {
        const ConnectionContext connection = context.proxy->connect(platformId);
        domains->connectionUp(false, {std::to_string(platformId), connection}, platformId);
        controller->connectionUp(connection);
        return connection;
    }
    void lose(const ConnectionContext& connection) {
        domains->connectionDown(std::to_string(connection.platformId()));
        controller->connectionDown(connection);
    }
    void ask() {
        EXPECT_EQ(context.provider->sendRequest({0, ASK}, {}, {}, [](auto&&...) {}, {}), 0);
    }

    // "ServiceDown host0:8194 //a/b publishing operations Ask"
    Strings told() {
        Strings texts;
        for (const Ref<MessageImpl>& message : context.takeMessages()) {
            describe(*message->elements, &texts.emplace_back());
            texts.back().pop_back();
        }
        return texts;
    }
    static void describe(const IElement& element, std::string* text) {
        IElement* inner = nullptr;
        const char* value = nullptr;
        if (!element.isComplex()) {
            for (size_t i = 0; element.getValueAsString(&value, i) == 0; ++i) *text += value + std::string(" ");
            return;
        }
        if (element.name() != Name("servicePart")) *text += element.name().string() + " ";
        for (size_t i = 0; element.getElementAt(&inner, i) == 0; ++i) describe(*inner, text);
    }

    TestSessionContext context;
    qenmt::TestTimeSource time{context.timerScheduler->dispatcher()};
    ServiceConnectionView& view = *context.serviceConnectionView;
    const Ref<ServiceImpl> service = makeService();
    const std::shared_ptr<TestServiceManager> services = std::make_shared<TestServiceManager>();
    const std::shared_ptr<Subscriptions> subscriptions = std::make_shared<Subscriptions>();
    const std::shared_ptr<RoutingDomainManager> domains =
        std::make_shared<RoutingDomainManager>(SessionParametersImpl());
    const std::shared_ptr<ServiceAvailabilityMap> map =
        std::make_shared<ServiceAvailabilityMap>(std::make_shared<AuthorizationLayer>(domains, 1), 1);
    std::shared_ptr<ServiceConnectionController> controller = std::make_shared<ServiceConnectionController>(
        context, ServiceConnectionController::Settings{services, map, subscriptions});
};

constexpr const char* DOWN = "ServiceDown //a/b publishing subscriberResolution";
constexpr const char* UP = "ServiceUp //a/b publishing subscriberResolution";

TEST_F(Controller, givesCodesToTheFirstConnectionAndMovesThemWhenItGoes) {
    controller->addServiceCodes({90, 0});
    const ConnectionContext b = connect(1), a = connect(0);
    controller->addServiceCodes({113, 90});
    EXPECT_THAT(view.serviceCodesOnConnection(b), ElementsAre(0, 90));
    lose(b);
    EXPECT_THAT(view.serviceCodesOnConnection(a), ElementsAre(0, 90, 113));
    EXPECT_THAT(context.provider->failovers, ElementsAre(0, 90, 0, 90));
    EXPECT_THAT(told(), IsEmpty());
}

TEST_F(Controller, letsContributionsGoOnWhenALostConnectionHadOneButNoCode) {
    context.requestProvider = std::make_shared<RequestProviderImpl>(context);
    controller = std::make_shared<ServiceConnectionController>(
        context, ServiceConnectionController::Settings{services, map, subscriptions});
    const auto contribute = [&] {
        const RequestSettings settings{.retryOnFailover = true, .isContribution = true};
        EXPECT_EQ(context.requestProvider->sendRequest(
                      {MessageType::REQUEST, ASK}, {}, CorrelationIdUtil::generate(), [](auto&&...) {}, settings),
                  0);
    };
    const ConnectionContext a = connect(0), b = connect(1);
    controller->addService(service);
    controller->serviceDown(a, PUBLISHERS);
    contribute();
    context.proxy->answer(0, RequestResult::FINAL_RESPONSE, {MessageType::RESUBMIT, PUBLISHERS});
    EXPECT_EQ(context.proxy->last().connection, b);
    controller->serviceUp(a, PUBLISHERS);
    controller->serviceDown(b, PUBLISHERS);
    context.proxy->lose(b);
    contribute();
    EXPECT_EQ(context.proxy->numSent(), 2u);
    lose(b);
    ASSERT_EQ(context.proxy->numSent(), 4u);
    EXPECT_EQ(context.proxy->last().connection, a);
}

TEST_F(Controller, movesSubscriptionsAndTellsOnlyWhenNoConnectionIsLeft) {
    const ConnectionContext a = connect(0), b = connect(1);
    controller->addService(service);
    controller->serviceDown(a, TICKS);
    EXPECT_EQ(view.getServiceConnection(*service), b);
    EXPECT_THAT(subscriptions->take(), ElementsAre("down 600", "failover 600"));
    EXPECT_THAT(told(), IsEmpty());

    controller->serviceDown(b, RESOLVE);
    controller->serviceDown(b, RESOLVE);
    EXPECT_THAT(subscriptions->take(), ElementsAre("down 601", "down 601"));
    EXPECT_THAT(told(), ElementsAre(DOWN));

    controller->serviceUp(a, TICKS);
    controller->serviceUp(b, RESOLVE);
    EXPECT_EQ(view.getServiceConnection(*service), a);
    EXPECT_THAT(subscriptions->take(), ElementsAre("up 600", "failover 600", "up 601"));
    EXPECT_THAT(told(), ElementsAre(UP));
    EXPECT_THAT(context.provider->failovers, IsEmpty());

    lose(a);
    EXPECT_EQ(view.getServiceConnection(*service), b);
    lose(b);
    const ConnectionContext again = connect(0);
    EXPECT_EQ(view.getServiceConnection(*service), again);
    EXPECT_THAT(told(), ElementsAre(DOWN, UP));
}

TEST_F(Controller, leavesOutWhatTheSessionHasRegistered) {
    service->registeredForPublishing = true;
    controller->addService(service);
    const ConnectionContext a = connect(0);
    connect(1);
    controller->addService(service);
    lose(a);
    EXPECT_THAT(told(), IsEmpty());
    EXPECT_THAT(subscriptions->take(), IsEmpty());
}

TEST_F(Controller, leavesAServiceThatIsOpenedAgainWhereItIs) {
    const ConnectionContext b = connect(1);
    controller->addService(service);
    connect(0);
    controller->addService(service);
    EXPECT_EQ(view.getServiceConnection(*service), b);
    EXPECT_THAT(view.serviceCodesOnConnection(b), ElementsAre(ASK, PUBLISHERS));
    EXPECT_THAT(subscriptions->take(), IsEmpty());
}

TEST_F(Controller, tellsOfAServiceAsOfItsNewestVersionAndMovesTheOthersToo) {
    const ConnectionContext a = connect(0);
    controller->addService(service);
    controller->serviceDown(a, TICKS);
    const Ref<ServiceImpl> newer = makeService();
    newer->subscriberResolutionServiceId.reset();
    controller->addService(newer);
    services->services.set("//a/b", newer);
    EXPECT_THAT(told(), ElementsAre(DOWN));

    const ConnectionContext b = connect(1);
    EXPECT_THAT(told(), ElementsAre("ServiceUp //a/b publishing"));
    controller->serviceUp(a, TICKS);
    controller->serviceDown(b, TICKS);
    for (const auto& version : {service, newer}) EXPECT_EQ(view.getServiceConnection(*version), a);
    lose(a);
    lose(b);
    EXPECT_THAT(told(), ElementsAre("ServiceDown //a/b publishing"));
}

TEST_F(Controller, ignoresCodesThatNoServiceUsesAndNeverTellsOfTheClusterService) {
    const ConnectionContext a = connect(0);
    controller->serviceDown(a, 7);
    EXPECT_FALSE(map->isServiceUnavailable(a, 7));
    controller->addService(makeService("//zrk/apiclstr"));
    lose(a);
    EXPECT_THAT(context.takeEvents(), IsEmpty());
}

TEST_F(Controller, probesEachSecondUntilAnEchoIsAnswered) {
    const ConnectionContext a = connect(0), b = connect(1);
    controller->addService(service);
    ask();
    controller->serviceDown(a, ASK);
    EXPECT_THAT(told(), ElementsAre("ServiceDown host0:8194 //a/b operations Ask AskAgain"));
    ASSERT_EQ(context.proxy->numSent(), 1u);
    EXPECT_EQ(context.proxy->last().header, apimsg::MessageProlog(MessageType::ECHO_REQUEST, ASK));
    EXPECT_EQ(context.proxy->last().connection, b);

    context.proxy->answer(0, RequestResult::ERROR_COMM, {MessageType::ERRORCOMM, 9});
    time.advanceTimeAndWait(std::chrono::milliseconds(999));
    EXPECT_EQ(context.proxy->numSent(), 1u);
    time.advanceTimeAndWait(std::chrono::milliseconds(1));
    context.proxy->answer(1, RequestResult::FINAL_RESPONSE, {MessageType::ECHO_RESPONSE, ASK});
    EXPECT_EQ(view.getServiceCodeConnection(ASK), b);
    EXPECT_THAT(context.provider->failovers, ElementsAre(ASK));
    EXPECT_THAT(told(), ElementsAre("ServiceUp //a/b operations Ask AskAgain"));
    EXPECT_THAT(subscriptions->take(), IsEmpty());
}

TEST_F(Controller, tellsOfAllPartsOfAServiceInOneMessageAndOfDownsFirst) {
    const ConnectionContext a = connect(0), b = connect(1);
    connect(2);
    controller->addService(service);
    controller->serviceDown(b, PUBLISHERS);
    controller->serviceDown(b, ASK);
    lose(a);
    EXPECT_THAT(told(), ElementsAre("ServiceDown host1:8194 //a/b operations Ask AskAgain publisherResolution",
                                    "ServiceUp //a/b operations Ask AskAgain publisherResolution"));
}

TEST_F(Controller, mayGoWhileATimerAndAnEchoWait) {
    const ConnectionContext a = connect(0);
    connect(1);
    controller->addService(service);
    ask();
    controller->serviceDown(a, ASK);
    context.proxy->answer(0, RequestResult::ERROR_COMM);
    connect(2);
    controller.reset();
    time.advanceTimeAndWait(std::chrono::seconds(1));
    context.proxy->answer(1, RequestResult::FINAL_RESPONSE, {MessageType::ECHO_RESPONSE, ASK});
    EXPECT_EQ(view.getServiceCodeConnection(ASK), a);
}

TEST_F(Controller, findsAServiceThatIsAddedWhileTheOnlyConnectionComes) {
    for (int round = 0; round < 200; ++round) {
        const Ref<ServiceImpl> added = makeService();  // which the service manager doesn't have yet
        ConnectionContext connection = NO_CONNECTION;
        const auto view = context.serviceConnectionView = std::make_shared<ServiceConnectionView>();
        controller = std::make_shared<ServiceConnectionController>(
            context, ServiceConnectionController::Settings{services, map, subscriptions});
        if (round == 0) controller->addService(added);
        std::thread other([&] { connection = connect(0); });
        for (int i = 0; i < round; ++i) std::this_thread::yield();
        controller->addService(added);
        other.join();
        ASSERT_EQ(view->getServiceConnection(*added), connection);
        ASSERT_EQ(view->getServiceCodeConnection(ASK), connection);
        ASSERT_THAT(told(), testing::AnyOf(IsEmpty(), ElementsAre(DOWN, UP)));
        domains->connectionDown("0");
    }
}

TEST_F(Controller, tellsTheTruthLastWhateverTheThreads) {
    constexpr int NUM_THREADS = 8;
    std::vector<ConnectionContext> connections;
    for (int i = 0; i < NUM_THREADS; ++i) connections.push_back(connect(i));
    controller->addService(service);
    ask();
    std::map<bool, bool> isToldUp{{false, true}, {true, true}};  // by whether the part is the operation
    for (unsigned round = 0; round < 40; ++round) {
        std::vector<std::jthread> threads;
        for (int i = 0; i < NUM_THREADS; ++i) {
            threads.emplace_back([&, i] {
                std::minstd_rand random(round * NUM_THREADS + i + 1);
                ConnectionContext& connection = connections[i];
                for (int step = 0; step < 20; ++step) {
                    const unsigned code = random() % 2 ? TICKS : ASK, choice = random() % 8;
                    if (choice == 0) lose(connection), connection = connect(i);
                    choice == 1 ? controller->serviceUp(connection, code) : controller->serviceDown(connection, code);
                }
                for (const unsigned code : {TICKS, ASK}) {
                    const bool staysUp = round % 2 && int(round / 2 % NUM_THREADS) == i;
                    staysUp ? controller->serviceUp(connection, code) : controller->serviceDown(connection, code);
                }
            });
        }
        threads.clear();
        for (int second = 0; second < 2; ++second) {
            time.advanceTimeAndWait(std::chrono::seconds(1));
            for (size_t number = 0; number < context.proxy->numSent(); ++number) {
                const bool isDown = map->isServiceUnavailable(context.proxy->sent(number).connection, ASK);
                context.proxy->answer(number, RequestResult::FINAL_RESPONSE,
                                      {isDown ? MessageType::ERRORCOMM : MessageType::ECHO_RESPONSE, ASK});
            }
        }

        for (const std::string& text : told()) {
            isToldUp[text.find("Ask") != std::string::npos] = text.starts_with("ServiceUp");
        }
        ASSERT_EQ(isToldUp[false], round % 2 == 1) << round;
        ASSERT_EQ(isToldUp[true], round % 2 == 1) << round;
        if (round % 2 == 0) continue;
        ASSERT_EQ(view.getServiceConnection(*service), connections[round / 2 % NUM_THREADS]);
        ASSERT_EQ(view.getServiceCodeConnection(ASK), connections[round / 2 % NUM_THREADS]);
    }
}

}  // namespace
}  // namespace Tarnwell
