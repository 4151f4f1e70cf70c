/*
 * Drives a service registrar against a proxy that keeps what is sent, while the test itself plays
 * the servers. A test connects hosts, begins a registration with a set of parts, answers the
 * oldest open request, and then compares the packets, the application's messages, the hook's calls
 * and the results. Packets are compared as short texts in the order of sending. Reading packets or
 * messages also uses them up, so each expectation covers just what came since the one before, and
 * the order of the lines matters.
 */
#include "zrkapi_serviceregistrarimpl.h"

#include <gmock/gmock.h>

#include "qenmt_testtimesource.h"
#include "zrkapi_registrationparts.h"
#include "zrkapi_testidentity.h"
#include "zrkapi_testservices.h"
#include "zrkapi_testutil.h"

namespace Tarnwell {
namespace {

using namespace apimsg;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Range = ServiceRegistrar::Range;
using Texts = std::vector<std::string>;

// The bits 2, 4, 8 and 16: the subscription service, the operations, the subscriber resolution and
// the publisher resolution. They are not sent in this order, as the operations go last.
constexpr int ALL_PARTS = 0x1E;

ResultCode resultOf(int result) {
    ResultCode code;
    // A number that is not taken over fails the test here, before it can turn up as some other
    // outcome further on.
    EXPECT_EQ(code.result.set(result), 0);
    code.resultText = "Refusal " + std::to_string(result);
    return code;
}

// Each range brings its own leading space, so the text can be appended to a service code as it is.
// Activating 20 to 30 with priority 2 and deactivating 1 to 3 gives " +20..30:2 -1..3".
std::string textOf(const std::vector<SubServiceCodeRangePriority>& good, const std::vector<SubServiceCodeRange>& bad) {
    std::ostringstream text;
    for (const auto& [range, priority] : good) text << " +" << range.start << ".." << range.end << ':' << priority;
    for (const auto& range : bad) text << " -" << range.start << ".." << range.end;
    return text.str();
}

// As in "host0 1278 20 21": the server, the type, the codes, the ranges.
std::string textOf(const TestPlatformProxy::Packet& packet) {
    std::ostringstream text;
    const int type = packet.header.messageType();
    text << "host" << packet.connection.platformId() << ' ' << type;
    // Generic because two unrelated message types are read through it; both have a list whose
    // entries carry a service code. A type that none of the cases below knows yields just the host
    // and the number.
    const auto list = [&](const auto& message) {
        for (const auto& entry : message.list) text << ' ' << entry.serviceCode;
    };
    if (type == 1264) list(decoded<DeregisterService>(packet.payload));
    if (type == 1278) list(decoded<RegisterRequestServiceRequest>(packet.payload));
    if (type == 1276) text << ' ' << decoded<RegisterResolveServiceRequest>(packet.payload).serviceCode;
    if (type == 1273) {
        // Only the first entry is shown, and at() throws if there is none.
        const auto entry = decoded<SubServiceCodeStatus>(packet.payload).list.at(0);
        text << ' ' << entry.serviceCode << textOf(entry.goodRanges, entry.badRanges);
    }
    if (type == 1274) {
        const auto request = decoded<RegisterSubscriptionServiceRequest>(packet.payload);
        text << ' ' << request.serviceCode;
        // Without any ranges the request may omit the whole element, and then the text ends with
        // the service code.
        if (const auto& codes = request.subServiceCodes) text << textOf(codes->goodRanges, codes->badRanges);
    }
    return text.str();
}

// The service //a/b has the default id 10, the resolution ids 11 and 12, and operations with 20, 21 and 22.
struct Registering : testing::Test, TestServices {
    Registering() {
        record().subscriberResolutionServiceId = 11;
        record().publisherResolutionServiceId = 12;
    }
    // Stopping the manager ends jobs that are still open, and their callbacks write into members
    // of this fixture. It must therefore happen here, before any member is destroyed.
    ~Registering() override { manager->stop(); }

    // Refers into the present definition. After a new one is assigned to offered, the resolution
    // ids set by the constructor are gone and have to be set again where a test needs them.
    apisvsch::Service& record() { return offered.service[0]; }

    ConnectionContext connect(int platformId) {
        const ConnectionContext connection = proxy.connect(platformId);
        registrar->connectionActive(connection);
        return connection;
    }
    // The proxy loses the connection first, so that the registrar already finds it gone when it
    // hears of the loss and turns to another server.
    void lose(const ConnectionContext& connection) {
        proxy.lose(connection);
        registrar->connectionDown(connection);
    }

    // Up to the first packet.
    OwnedCorrelationId begin(int parts) {
        options.partsToRegister = parts;
        const OwnedCorrelationId id = enter();
        registrar->registerService(record().name, identity, id, options, completion());
        context.settle();
        // The check allows for registrations that put no question to the provider.
        if (!provider.open().empty()) serve(provider, offered);
        return id;
    }

    // These answer the oldest open request.
    size_t oldestOpen() const {
        // A request is open as long as its callback is there. Withdrawals, which expect no answer,
        // are passed over. The result equals numSent() when nothing is open, and acceptAll() ends
        // on that.
        size_t number = 0;
        while (number < proxy.numSent() && !proxy.sent(number).callback) ++number;
        return number;
    }
    void reply(const std::string& payload, int type = 0, RequestResult::Type result = RequestResult::FINAL_RESPONSE) {
        // Unless a type is given, the answer has the number after its request's, such as 1275 for
        // 1274. Pass 0 to keep this and still choose another kind of result.
        MessageProlog header(type ? type : proxy.sent(oldestOpen()).header.messageType() + 1, 0);
        header.setEncoding(Encoding::e_BER);
        proxy.answer(oldestOpen(), result, header, qenbb::BlobUtil::copyOf(payload));
    }
    // For a 1278 there is one outcome for each service code, in the order of the request; the
    // other requests take the first outcome alone. The list must not be empty.
    void reply(const std::vector<int>& outcomes) {
        RegisterRequestServiceResponse forEach;
        for (const int result : outcomes) forEach.list.push_back({resultOf(result)});
        const bool isList = proxy.sent(oldestOpen()).header.messageType() == 1278;
        reply(isList ? encoded(forEach) : encoded(forEach.list.at(0)));
    }
    // Also for a 1278 with three codes this sends a single outcome, and the registration still
    // succeeds: a code without an entry counts as accepted. A count of 0 answers nothing.
    void accept(int count = 1) {
        while (count-- > 0) reply(std::vector{0});
    }
    // An error of communication, not a refusal by result code. The difference matters: after this
    // one the job goes on to the next server, while a code such as 3 ends it.
    void refuse() { reply("", MessageType::ERRORCOMM, RequestResult::ERROR_COMM); }
    // The oldest open request is looked up anew each time, because an answer can cause the next
    // part, or the next server's first part, to be sent.
    void acceptAll() {
        while (oldestOpen() < proxy.numSent()) accept();
    }

    // The whole way, and what it has left behind is forgotten.
    void registerFully(int parts) {
        begin(parts);
        acceptAll();
        // Needs an active connection beforehand, as otherwise nothing is sent and no result
        // arrives. Taking the results out lets a later expectFailure() find exactly one.
        EXPECT_THAT(std::exchange(results, {}), ElementsAre(DetailedResult()));
        packets(), messages(), hooked.clear();
    }
    // In these tests 0 means that a registration or a running job was ended, and 1 that no server
    // had to be told. The callback collects the services that were removed.
    int deregister(const std::string& name = "//a/b") {
        return registrar->deregisterService(name, [this](const auto& removed) { deregistered.push_back(removed); });
    }
    // The third number of a range is its priority. It plays no part for ranges to deactivate, so
    // tests write 0 there.
    int change(std::vector<Range> activate, std::vector<Range> deactivate) {
        return registrar->sendSubServiceCodeStatus("//a/b", activate, deactivate);
    }

    Texts packets() {  // since the last call
        Texts texts;
        while (numPacketsRead < proxy.numSent()) texts.push_back(textOf(proxy.sent(numPacketsRead++)));
        return texts;
    }
    // Moves the test clock, not the real one, and lets due timers run before the packets are read.
    // Retries show up only if the test has started the timer scheduler.
    Texts packetsAfter(int seconds) {
        time.advanceTimeAndWait({seconds, 0});
        return packets();
    }
    // Takes the single result and the single message, so it can be called again in a loop. The
    // size is asserted because the next line reads the first element; such a failure leaves this
    // method but not the test.
    void expectFailure(int code, const std::string& description, const char* category) {
        ASSERT_EQ(results.size(), 1u) << description;
        const DetailedResult result = std::exchange(results, {})[0];
        EXPECT_EQ(std::tie(result.code, result.description, result.category), std::tie(code, description, category));
        EXPECT_THAT(messages(), ElementsAre(AllOf(HasSubstr("ServiceRegisterFailure"), HasSubstr(description))));
        // A failed registration must have given back its correlation id, or the application could
        // not use it again.
        EXPECT_EQ(context.correlationRegistry->size(), 0u);
    }

    // Code 20 is there twice on purpose: the packets must name it once, as in "1278 20 21 22".
    apisvsch::ServiceDefinition offered = definition("//a/b", 10, {20, 21, 20, 22});
    Ref<UserHandleImpl> identity;
    ServiceRegistrationOptionsImpl options;
    TestPlatformProxy& proxy = *context.proxy;
    qenmt::TestTimeSource time{context.timerScheduler->dispatcher()};
    size_t numPacketsRead = 0;
    Texts hooked;  // the server and the result's code
    std::vector<Ref<ServiceImpl>> deregistered;
    // The hook notes the outcome at a server, and the interval makes the registrar ask again after
    // three seconds.
    const std::shared_ptr<ServiceRegistrarImpl> registrar = std::make_shared<ServiceRegistrarImpl>(
        context, manager,
        [this](const DetailedResult& result, const auto& of, const ConnectionContext& connection) {
            hooked.push_back("host" + std::to_string(connection.platformId()) + ' ' + std::to_string(result.code));
            // When a success is reported, the service must already be found under its name, since
            // whoever is told may look it up at once.
            EXPECT_TRUE(result.code != 0 || manager->findService(of->name.string()) == of);
        },
        qors::TimeInterval(3, 0));
};

// ---- The way there

TEST_F(Registering, SendsThePartsInTurnToOneServerAndThenToTheOthers) {
    const ConnectionContext first = connect(0), second = connect(1);
    begin(RegistrationParts::DEFAULT);
    // With no group in the options, one of 32 characters is made up, and the priority is the
    // highest there is.
    const auto request = decoded<RegisterSubscriptionServiceRequest>(proxy.last().payload);
    EXPECT_EQ(proxy.last().header.serviceCode(), 10);
    EXPECT_EQ(std::tuple(request.serviceName, request.group.size(), request.priority),
              std::tuple("//a/b", 32u, INT_MAX));
    EXPECT_FALSE(registrar->isPartlyRegisteredOn("//a/b", first));

    // Two answers cover the subscription service and id 11. From then on the first server holds
    // some parts but not all, and only id 11 resolves there; id 12 has not been answered yet.
    accept(2);
    EXPECT_TRUE(registrar->isPartlyRegisteredOn("//A/B", first));
    EXPECT_FALSE(registrar->isPartlyRegisteredOn("//a/b", second));
    EXPECT_EQ(registrar->serviceNameForResolutionId(11, first), "//a/b");
    EXPECT_EQ(registrar->serviceNameForResolutionId(11, second), "");
    EXPECT_EQ(registrar->serviceNameForResolutionId(12, first), "");
    EXPECT_FALSE(registrar->findRegisteredServiceById(10));

    // The third and fourth answers complete the first server. That is enough for the application
    // to be told, and only then is the second server asked.
    accept(2);
    EXPECT_THAT(packets(),
                ElementsAre("host0 1274 10", "host0 1276 11", "host0 1276 12", "host0 1278 20 21 22", "host1 1274 10"));
    EXPECT_THAT(messages(), ElementsAre("ServiceRegistered //a/b",
                                        "ServiceAvailabilityInfo //a/b host0:8194 serverAdded host0:8194"));
    EXPECT_FALSE(registrar->isPartlyRegisteredOn("//a/b", first));
    EXPECT_EQ(registrar->findRegisteredServiceById(12), service);
    EXPECT_THAT(announced, ElementsAre(service));

    // Another server adds to the availability, but the registration is not reported a second time
    // and the results keep their one entry.
    acceptAll();
    EXPECT_THAT(messages(), ElementsAre("ServiceAvailabilityInfo //a/b host0:8194 host1:8194 serverAdded host1:8194"));
    EXPECT_THAT(hooked, ElementsAre("host0 0", "host1 0"));
    EXPECT_THAT(results, ElementsAre(DetailedResult()));
    EXPECT_EQ(context.correlationRegistry->size(), 0u);
}

TEST_F(Registering, TravelsAsTheseBytes) {
    offered = definition("ab", 7, {5, 300});
    // Both resolutions share one id, so four parts make only three requests.
    record().subscriberResolutionServiceId = record().publisherResolutionServiceId = 1234;
    options = {"g", 0, 0, {}};
    options.activeSubServiceCodes.doAddRangeValue(1, 2, 3);
    connect(0);
    registerFully(ALL_PARTS);
    Texts payloads;
    // Read from the proxy itself, because registerFully() has used up packets(). The suffix on the
    // expected strings is needed, as they contain zero bytes at which a plain literal would end.
    for (size_t number = 0; number < proxy.numSent(); ++number) payloads.push_back(bytesOf(proxy.sent(number).payload));
    EXPECT_THAT(
        payloads,
        ElementsAre("\x30\x80\x80\2ab\x81\1\7\x82\1g\x83\1\0\xA4\x80\xA0\x80\x30\x80\xA0\x80\x80\1\1\x81\1\2\0\0"
                    "\x81\1\3\0\0\0\0\xA1\x80\0\0\0\0\0\0"s,
                    "\x30\x80\x80\2\x04\xD2\0\0"s,  // once for both resolutions
                    "\x30\x80\xA0\x80\x30\x80\x80\1\5\0\0\x30\x80\x80\2\1\x2C\0\0\0\0\0\0"s));
}

TEST(RegistrationParts, AreResolvedAgainstWhatTheServiceHas) {
    const auto bare = make<ServiceImpl>(Name("//a/b")), full = make<ServiceImpl>(Name("//a/b"));
    full->addOperation("ask", 1);
    full->subscriberResolutionServiceId = full->publisherResolutionServiceId = 2;
    // Failures are negative and parts positive, so one number can stand for either outcome.
    const auto resolved = [](int parts, const Ref<ServiceImpl>& service) {
        const int rc = RegistrationParts::resolveParts(&parts, *service);
        return rc ? rc : parts;
    };
    // Each row has the parts asked for, then the outcome for the bare and for the full service.
    // With bit 1 missing parts are dropped: 0xB leaves 2 for the bare one and becomes 0x1E for the
    // full one. Without it a missing part is an error, and the first one lacking among 4, 8 and 16
    // decides between -2, -3 and -4. Unknown bits are ignored, so 0x102 is 2, and -5 means that
    // nothing is left.
    for (const auto& [parts, ofBare, ofFull] : {std::tuple{1, -5, 0x1C},
                                                {0, -5, -5},
                                                {0x100, -5, -5},
                                                {0x102, 2, 2},
                                                {0xB, 2, 0x1E},
                                                {0x1C, -2, 0x1C},
                                                {0x18, -3, 0x18},
                                                {0x10, -4, 0x10}}) {
        EXPECT_EQ(std::pair(resolved(parts, bare), resolved(parts, full)), std::pair(ofBare, ofFull)) << parts;
    }
    // For a contributor only the operations remain of what the full service has.
    full->publisherKind = ServiceImpl::PUB_SUB_CONTRIBUTION;
    EXPECT_EQ(resolved(1, full), 4);
}

TEST_F(Registering, WaitsForAConnectionWithItsOptionsAndTriesTheNextOneAfterALoss) {
    options.groupId = "group";
    options.activeSubServiceCodes.doAddRangeValue(1, 5, 2);
    // There is no connection yet, so the job waits, and the ranges and the group must survive
    // until one comes.
    begin(6);
    const ConnectionContext first = connect(0);
    // Sending to this second server fails, so the job has to skip it after the loss of the first
    // and begin again at the third with the first part.
    proxy.connection(connect(1)).sendResult = 1;
    connect(2);
    accept();
    EXPECT_THAT(packets(), ElementsAre("host0 1274 10 +1..5:2", "host0 1278 20 21 22"));
    lose(first);
    EXPECT_THAT(packets(), ElementsAre("host2 1274 10 +1..5:2"));
    EXPECT_EQ(decoded<RegisterSubscriptionServiceRequest>(proxy.last().payload).group, "group");
    EXPECT_THAT(messages(), IsEmpty());
    acceptAll();
    // The lost server is reported because it had accepted a part; the one that could not be sent
    // to is not mentioned.
    EXPECT_THAT(hooked, ElementsAre("host0 1", "host2 0"));
    EXPECT_THAT(results, ElementsAre(DetailedResult()));
}

// The first server is left out, as the identity is not authorized there. The other two are asked
// in the reverse order of their authorization, and the identity adds options to the header.
TEST_F(Registering, GoesWhereItsIdentityIsAuthorized) {
    identity = make<UserHandleImpl>();
    connect(0);
    authorizeOn(identity, connect(1));
    authorizeOn(identity, connect(2));
    begin(2);
    acceptAll();
    EXPECT_THAT(packets(), ElementsAre("host2 1274 10", "host1 1274 10"));
    EXPECT_GT(proxy.last().header.numOptions(), 0);
}

TEST_F(Registering, OpensTheResolutionServiceFirst) {
    record().resolutionService = "//a/resolver";
    connect(0);
    // This serves //a/b itself, which makes the job open the resolver. The error below is the
    // answer to that second question.
    begin(2);
    answer(provider, error());
    expectFailure(2, "Resolve for //a/resolver failed! errorCode = 5 - x", "BAD_ARGS");
    begin(2);
    EXPECT_THAT(packets(), IsEmpty());
    serve(provider, definition("//a/resolver", 50));
    accept();
    EXPECT_THAT(announced, ElementsAre(manager->findService("//a/resolver"), manager->findService("//a/b")));

    // Now the resolver is a service that this session has registered, and such a one cannot be
    // opened. The earlier success is cleared first, because expectFailure() wants exactly one
    // result.
    offered = definition("//a/c", 60);
    record().resolutionService = "//a/b";
    results.clear(), messages();
    begin(2);
    expectFailure(1, "Service //a/b has already been register()-ed", "UNCLASSIFIED");
}

// Here no server is asked, so the rights of the identity alone decide. Codes are listed in rising
// order, whatever their order in the definition, and a code passes if it is among the service
// codes or the published ones: with 5 in the first and 3 and 7 in the second, nothing is lacking.
TEST_F(Registering, AContributorOfRequestsNeedsOnlyItsRights) {
    offered = definition("//a/b", 10, {7, 3, 5});
    record().publisherType = "contribution";
    connect(0);
    begin(4);
    expectFailure(-1, "Service Ids: 3, 5, 7 not Authorized", "NOT_AUTHORIZED");
    identity = make<UserHandleImpl>();
    authorizeOn(identity, connect(1));
    identity->setEntitlements({.serviceCodes = {5}});
    begin(4);
    expectFailure(-1, "Service Ids: 3, 7 not Authorized", "NOT_AUTHORIZED");
    identity->setEntitlements({.serviceCodes = {5}, .publishedServiceCodes = {3, 7}});
    begin(4);
    connect(2);
    EXPECT_THAT(messages(), ElementsAre("ServiceRegistered //a/b"));
    EXPECT_TRUE(failsWith(change({{1, 2, 3}}, {}), 0x10009, "SubServiceCode update on non-registered service //a/b"));

    // No server knows of the registration, hence 1 and neither packet nor message, although the
    // service is removed and handed to the callback.
    EXPECT_EQ(deregister(), 1);
    EXPECT_THAT(deregistered, ElementsAre(service));
    EXPECT_THAT(messages(), IsEmpty());
    EXPECT_THAT(packets(), IsEmpty());
}

// ---- Failures

TEST_F(Registering, WithdrawsTheEarlierPartsWhenOneIsRefused) {
    // In the fourth case 21 is refused, so 20 and 22 are withdrawn, and the fourth outcome belongs
    // to no code. In the last case 20 and 22 are refused: 21 goes first, then the earlier parts in
    // a packet of their own, and the first refusal, 3, is reported rather than 4.
    const struct {
        int parts, numAccepted;
        std::vector<int> answer;
        Texts withdrawals;
    } cases[] = {{2, 0, {3}, {}},
                 {8, 0, {3}, {}},
                 {16, 0, {3}, {}},
                 {4, 0, {0, 3, 0, 0}, {"host0 1264 20 22"}},
                 {ALL_PARTS, 1, {3}, {"host0 1264 10"}},
                 {ALL_PARTS, 2, {3}, {"host0 1264 10 11"}},
                 {ALL_PARTS, 3, {3, 0, 4}, {"host0 1264 21", "host0 1264 10 11 12"}}};
    connect(0);
    // A second server is there to show that a refusal by code ends the job instead of moving it
    // on.
    connect(1);
    for (const auto& [parts, numAccepted, answer, withdrawals] : cases) {
        begin(parts);
        accept(numAccepted);
        packets();
        reply(answer);
        EXPECT_EQ(packets(), withdrawals);
        EXPECT_THAT(std::exchange(hooked, {}), ElementsAre("host0 3"));
        expectFailure(3, "Refusal 3", "UNCLASSIFIED");
        EXPECT_FALSE(manager->findService("//a/b"));
    }
    begin(4);
    reply(std::vector{0, 0, 0, 3});  // the last entry is for no code
    EXPECT_THAT(results, ElementsAre(DetailedResult()));
}

// The first server takes the subscription but gives no answer for id 11, so id 10 is withdrawn
// there and the second server starts from the beginning. Its loss ends the job, and the failure
// still names the step that went wrong at the first.
TEST_F(Registering, EndsWhenEveryServerHasRefusedToAnswerOrIsLost) {
    connect(0);
    const ConnectionContext second = connect(1);
    begin(ALL_PARTS);
    accept();
    refuse();
    EXPECT_THAT(results, IsEmpty());
    lose(second);
    EXPECT_THAT(packets(), ElementsAre("host0 1274 10", "host0 1276 11", "host0 1264 10", "host1 1274 10"));
    expectFailure(1, "Failed to send RegisterResolveServiceRequest", "UNCLASSIFIED");
}

TEST_F(Registering, FailsOnAnswersThatMakeNoSense) {
    connect(0);
    for (const auto& [part, name] : {std::pair{2, "Subscription"s}, {8, "Resolve"}, {4, "Request"}}) {
        begin(part);
        // An answer of a foreign type fails before its payload is looked at; below, the right type
        // with an undecodable payload gives another code and category.
        reply("", 1209);
        expectFailure(3, "Invalid response type for Register" + name + "ServiceRequest", "UNCLASSIFIED");
        begin(part);
        reply("junk");
        expectFailure(4, "Register" + name + "ServiceResponse decoding failed", "IO_ERROR");
    }
    begin(6);
    packets();
    // A partial response counts as a failure and ends the job. The request stays open at the
    // proxy, so it can be accepted afterwards, but the second part must not follow.
    reply("", 0, RequestResult::PARTIAL_RESPONSE);
    accept();
    EXPECT_THAT(packets(), IsEmpty());
    expectFailure(1, "Failed to send RegisterSubscriptionService", "UNCLASSIFIED");
}

TEST_F(Registering, IsRefusedForWhatIsHeldOrReserved) {
    connect(0);
    options.groupId = "group";
    // Holds the parts 2 and 8, which occupy the ids 10 and 11.
    registerFully(10);
    const auto expectConflict = [&](int parts) {
        begin(parts);
        expectFailure(1, "A part of requested service registration already registered", "UNCLASSIFIED");
    };
    // Asking for 6 mixes the held part 2 with the new part 4, which is a conflict. So is asking
    // for a held part with another priority or another group.
    expectConflict(6);
    expectConflict(0);
    options.servicePriority = 1, expectConflict(2), options.servicePriority = INT_MAX;
    options.groupId = "other", expectConflict(2);
    identity = make<UserHandleImpl>(), expectConflict(4);

    // Operation 11 collides with the registered subscriber resolution of //a/b. Part 8 then fails
    // for a different reason: this definition has no resolution id.
    offered = definition("//a/c", 30, {31, 11});
    begin(6);
    expectFailure(-1, "Service code already registered", "BAD_ARGS");
    begin(8);
    expectFailure(-1, "Invalid service", "BAD_ARGS");
    ASSERT_EQ(manager->loadService("//a/c", qenbb::BlobUtil::copyOf(encoded(offered))), 0);
    begin(2);
    expectFailure(1, "Service //a/c has already been open()-ed", "UNCLASSIFIED");
    // The service is merely open, so there is nothing to deregister and it stays.
    EXPECT_EQ(deregister("//a/c"), 1);
    EXPECT_TRUE(manager->findService("//a/c"));
    EXPECT_THAT(packets(), IsEmpty());
}

TEST_F(Registering, EndsAtEveryStepWhenCancelledOrDeregistered) {
    const std::string interrupted = "Active job 1 for service //a/b interrupted.";
    connect(0);
    // The eight turns cover 0 to 3 accepted parts, each ended once by deregistering, on even
    // turns, and once by cancelling.
    for (int turn = 0; turn < 8; ++turn) {
        const int numAccepted = turn / 2;
        const OwnedCorrelationId id = begin(ALL_PARTS);
        accept(numAccepted);
        packets();
        if (turn % 2) {
            cancel(id);
        } else {
            EXPECT_EQ(deregister("//A/B"), 0);
        }
        acceptAll();  // too late
        // Every id is withdrawn in one packet, however few parts were accepted, because a request
        // without an answer may still take effect at the server. The late answers cause nothing
        // more.
        EXPECT_THAT(packets(), ElementsAre("host0 1264 10 20 21 22 11 12"));
        EXPECT_EQ(std::exchange(hooked, {}), numAccepted ? Texts{"host0 1"} : Texts());
        expectFailure(1, interrupted, "CANCELED");
    }
    // Called directly because begin() would serve the definition; here the job ends while that
    // question is still open, and the question must go too.
    registrar->registerService("//a/b", nullptr, enter(), options, completion());
    context.settle();
    EXPECT_EQ(deregister(), 0);
    expectFailure(1, interrupted, "CANCELED");
    EXPECT_THAT(provider.open(), IsEmpty());
    EXPECT_THAT(deregistered, IsEmpty());

    // Cancelling an added part withdraws only this part. The subscription registered earlier
    // stays, so the new connection is sent 1274 and no 1278.
    registerFully(2);
    cancel(begin(4));
    expectFailure(1, interrupted, "CANCELED");
    acceptAll();
    connect(1);
    EXPECT_THAT(packets(), ElementsAre("host0 1278 20 21 22", "host0 1264 20 21 22", "host1 1274 10"));
    begin(4);
    manager->stop();
    expectFailure(1, interrupted, "CANCELED");
}

TEST_F(Registering, ThatIsDeregisteredWhileItsJobEndsLeavesNothing) {
    // Deregisters from within the announcement, when the server has accepted but no result has
    // been given. The job still counts as active, so it ends as cancelled and the accepted part is
    // withdrawn.
    whenAnnounced = [&] { EXPECT_EQ(deregister(), 0); };
    connect(0);
    begin(2);
    accept();
    expectFailure(1, "Active job 1 for service //a/b interrupted.", "CANCELED");
    EXPECT_THAT(packets(), ElementsAre("host0 1274 10", "host0 1264 10"));
    EXPECT_THAT(hooked, ElementsAre("host0 1"));
    EXPECT_FALSE(manager->findService("//a/b"));
}

// ---- Afterwards

TEST_F(Registering, FollowsItsConnectionsWithTheRangesOfTheMoment) {
    options.activeSubServiceCodes.doAddRangeValue(1, 10, 1);
    const ConnectionContext first = connect(0);
    connect(1);
    registerFully(2);
    lose(first);
    EXPECT_THAT(messages(), ElementsAre("ServiceAvailabilityInfo //a/b host1:8194 serverRemoved host0:8194"));
    // Ranges 1 to 10 lose 1 to 3 and gain 20 to 30, and a server that connects later gets what is
    // left, 4 to 10 and 20 to 30. The empty change after it sends nothing.
    EXPECT_EQ(change({{20, 30, 2}}, {{1, 3, 0}}), 0);
    EXPECT_EQ(change({}, {}), 0);
    connect(0);
    // The returning server has not answered yet, so its update waits for accept(). It then gets
    // only the difference to what it was sent: 25 to 40 shrinks to 25 to 30, as it never had more.
    EXPECT_EQ(change({{8, 10, 5}}, {{25, 40, 0}}), 0);
    accept();
    EXPECT_THAT(packets(), ElementsAre("host1 1273 10 +20..30:2 -1..3", "host0 1274 10 +4..10:1 +20..30:2",
                                       "host1 1273 10 +8..10:5 -25..40", "host0 1273 10 +8..10:5 -25..30"));
    EXPECT_THAT(messages(), ElementsAre("ServiceAvailabilityInfo //a/b host0:8194 host1:8194 serverAdded host0:8194"));

    // Once registered, a refusal by a further server reaches the hook but not the application, and
    // the service stays.
    connect(2);
    reply(std::vector{3});
    EXPECT_THAT(hooked, ElementsAre("host0 0", "host2 3"));
    EXPECT_THAT(messages(), IsEmpty());
    EXPECT_TRUE(manager->findService("//a/b"));
}

TEST_F(Registering, AsksAgainWhereAServerHasRefusedToAnswer) {
    ASSERT_EQ(context.timerScheduler->start(), 0);
    connect(0);
    connect(1);
    begin(2);
    refuse();
    accept();
    const ConnectionContext third = connect(2);
    refuse();
    EXPECT_THAT(packets(), ElementsAre("host0 1274 10", "host1 1274 10", "host2 1274 10"));
    // The interval is three seconds: nothing after two, and both servers that gave no answer are
    // asked after the third.
    EXPECT_THAT(packetsAfter(2), IsEmpty());
    EXPECT_THAT(packetsAfter(1), ElementsAre("host0 1274 10", "host2 1274 10"));
    accept();
    refuse();
    // A lost server is not asked again. Of the two packets to host3 below, one comes from
    // connecting and one from the retry.
    lose(third);
    connect(3);
    refuse();
    EXPECT_THAT(packetsAfter(3), ElementsAre("host3 1274 10", "host3 1274 10"));
    refuse();
    // Only the servers that hold the registration are told, and the retry that was due at host3 no
    // longer happens.
    EXPECT_EQ(deregister(), 0);
    EXPECT_THAT(packetsAfter(3), ElementsAre("host0 1264 10", "host1 1264 10"));
}

TEST_F(Registering, AsksAgainWhereItIsRefusedAndWarnsOnceForEachConnection) {
    ASSERT_EQ(context.timerScheduler->start(), 0);
    record().subscriberResolutionServiceId.reset();
    options.activeSubServiceCodes.doAddRangeValue(1, 1, 1);
    connect(0);
    registerFully(6);
    for (const int platformId : {1, 2}) {
        const std::string host = "host" + std::to_string(platformId);
        testing::internal::CaptureStderr();
        connect(platformId);
        // The first turn needs no waiting, as connecting has sent the request already; the others
        // come from the timer. Each time 21 is refused, so 20 and 22 are withdrawn and then 10.
        for (int turn = 0; turn < 3; ++turn) {
            ASSERT_THAT(packetsAfter(turn == 0 ? 0 : 3), ElementsAre(HasSubstr(host + " 1274 10 +1..1:1")));
            accept();
            reply(std::vector{0, 3, 0});
            EXPECT_THAT(packets(), ElementsAre(host + " 1278 20 21 22", host + " 1264 20 22", host + " 1264 10"));
        }
        // Three turns with the same refusal give three lines in all, not three each. The next
        // connection warns afresh.
        const std::string log = testing::internal::GetCapturedStderr();
        EXPECT_THAT(log, HasSubstr("which has refused it: 3 (Refusal 3)"));
        EXPECT_EQ(std::ranges::count(log, '\n'), 3) << log;  // also of the ranges, and of the operation

        // The server that is being retried learns of the change with its next request, while those
        // that are registered are told at once; their packets are discarded.
        EXPECT_EQ(change({{5, 5, platformId}}, {}), 0);
        packets();
        EXPECT_THAT(packetsAfter(3), ElementsAre(HasSubstr(" +5..5:" + std::to_string(platformId))));
        acceptAll();
        EXPECT_THAT(messages(), ElementsAre(HasSubstr("serverAdded " + host)));
        packets();
    }
}

TEST_F(Registering, AgainAddsPartsOrRanges) {
    EXPECT_TRUE(failsWith(change({}, {}), 0x10009, "SubServiceCode update on a not registered service //a/b"));
    connect(0);
    registerFully(4);
    const Ref<ServiceImpl> first = service;
    // A call with parts that are not held yet extends the same service: 4 and then 2 make 6.
    registerFully(2);
    EXPECT_EQ(service, first);
    EXPECT_EQ(service->registration().options->partsToRegister, 6);

    // The same parts with nothing new succeed without a packet. With a new range, only a 1273 goes
    // to the server that holds them.
    begin(6);
    options.activeSubServiceCodes.doAddRangeValue(1, 2, 3);
    begin(2);
    connect(1);
    EXPECT_THAT(messages(), ElementsAre("ServiceRegistered //a/b", "ServiceRegistered //a/b"));
    // Parts from separate calls stay separate: the new server gets 1274 and 1278 without an answer
    // between them, and below each is withdrawn by its own packet.
    EXPECT_THAT(packets(), ElementsAre("host0 1273 10 +1..2:3", "host1 1274 10 +1..2:3", "host1 1278 20 21 22"));

    EXPECT_EQ(deregister(), 0);
    EXPECT_THAT(packets(), ElementsAre("host0 1264 10", "host1 1264 10", "host0 1264 20 21 22", "host1 1264 20 21 22"));
    EXPECT_THAT(messages(), ElementsAre("ServiceDeregistered //a/b"));
    EXPECT_THAT(deregistered, ElementsAre(first));
    EXPECT_EQ(deregister(), 1);
    ASSERT_EQ(manager->loadService("//a/b", qenbb::BlobUtil::copyOf(encoded(offered))), 0);
    EXPECT_TRUE(failsWith(change({}, {}), 0x10009, "SubServiceCode update on non-publisher service //a/b"));
}

TEST_F(Registering, GoesWithItsLastUserOrComesBackWhenItWasLent) {
    connect(0);
    registerFully(2);
    // Drops every reference that the test holds before and after deregistering, so what the weak
    // reference still yields is kept by someone else.
    const auto release = [this] {
        const WeakRef<ServiceImpl> weak = std::exchange(service, nullptr);
        announced.clear();
        EXPECT_EQ(deregister(), 0);
        deregistered.clear();
        return weak.lock();
    };
    EXPECT_FALSE(release());
    registerFully(2);
    // Lending makes the service outlive its registration. The same definition then brings the same
    // object back, with only the newly registered parts, 4 and not 6.
    ServiceImpl* const lent = manager->lendService("//a/b");
    EXPECT_EQ(release().get(), lent);

    registerFully(4);
    EXPECT_EQ(service.get(), lent);
    EXPECT_EQ(lent->registration().options->partsToRegister, 4);
    EXPECT_EQ(announced.size(), 1u);
    EXPECT_TRUE(release());
    // A changed definition must not reuse the lent object. Once the old description is restored,
    // even opening the service finds it again, no longer marked for publishing.
    record().description = "another";
    registerFully(2);
    EXPECT_NE(service.get(), lent);
    release();

    record().description.reset();
    open("//a/b");
    serve(provider, offered);
    EXPECT_EQ(manager->findService("//a/b").get(), lent);
    EXPECT_FALSE(lent->registeredForPublishing);
}

TEST_F(Registering, IsWithdrawnWithItsIdentity) {
    connect(0);
    registerFully(2);
    identity = make<UserHandleImpl>();
    for (const int id : {40, 30}) {
        offered = definition("//a/" + std::to_string(id), id);
        registerFully(2);
    }
    // An identity that registered nothing is no error and changes nothing. The other one loses its
    // two services in the order of their names, not of registration, and //a/b, registered without
    // it, stays.
    EXPECT_EQ(registrar->deregisterAllServices(make<UserHandleImpl>().get(), nullptr), 0);
    EXPECT_EQ(registrar->deregisterAllServices(identity.get(), nullptr), 0);
    EXPECT_THAT(messages(), ElementsAre("ServiceDeregistered //a/30", "ServiceDeregistered //a/40"));
    EXPECT_THAT(packets(), ElementsAre("host0 1264 30", "host0 1264 40"));
}

}  // namespace
}  // namespace Tarnwell
