// An authorization manager and a token generator over a scripted proxy and provider, and the packets of their back
// ends.
#pragma once

#include "apimsg_messageoption.h"
#include "apimsg_partlist.h"
#include "qenmt_testtimesource.h"
#include "zrkapi_authorizationmanager.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_testservice.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {

class TestAuthorization {
public:
    static constexpr std::string_view DEFINITION = R"(
    <ServiceDefinition name="auth" version="1">
      <service name="//test/auth" version="1">
        <operation name="V2" serviceId="99">
          <request>Ask</request><response>Answers</response>
          <responseSelection>AuthorizationSuccess</responseSelection>
          <responseSelection>AuthorizationFailure</responseSelection>
          <isAuthorizationRequest>true</isAuthorizationRequest><timeout>7</timeout>
        </operation>
        <operation name="VC" serviceId="98">
          <request>Ask</request><response>Answers</response>
          <responseSelection>AuthorizationSuccess</responseSelection>
          <responseSelection>AuthorizationFailure</responseSelection>
          <isAuthorizationRequest>true</isAuthorizationRequest>
        </operation>
        <operation name="Plain" serviceId="97"><request>Ask</request></operation>
        <event name="AuthorizationRevoked" eventType="Failure"><eventId>1</eventId></event>
        <event name="EntitlementChanged" eventType="Nothing"><eventId>2</eventId></event>
      </service>
      <schema>
        <sequenceType name="Ask">
          <element name="uuid" type="Int32"/><element name="token" type="String"/><element name="authId" type="String"/>
          <element name="qarbId" type="String"/><element name="other" type="String"/>
        </sequenceType>
        <sequenceType name="Nothing"/>
        <sequenceType name="Reason">
          <element name="code" type="Int32"/><element name="source" type="String"/>
          <element name="category" type="String"/><element name="subcategory" type="String"/>
          <element name="message" type="String"/>
        </sequenceType>
        <sequenceType name="Failure"><element name="reason" type="Reason"/></sequenceType>
        <choiceType name="Answers">
          <element name="AuthorizationSuccess" type="Nothing"/><element name="AuthorizationFailure" type="Failure"/>
        </choiceType>
      </schema>
    </ServiceDefinition>)";

    // For the application.
    static constexpr std::string_view SUCCESS{"\x30\x04\xa0\x02\xa0\x00", 6}, FAILURE{"\x30\x04\xa0\x02\xa1\x00", 6},
        EMPTY_EVENT{"\x30\x00", 2};

    explicit TestAuthorization(bool responseCompatibility = false) {
        context.statusPublisher = [this](Ref<EventImpl> event) {
            if (isRecording) record(describe(event));
            ++numEvents;
            return PublishResult::QUEUED;
        };
        const auto onWithdrawn = [this](const Ref<UserHandleImpl>&) { record("withdrawn"); };
        tokenGenerator = std::make_shared<TokenGenerator>(context);
        manager = std::make_shared<AuthorizationManager>(
            context, tokenGenerator,
            AuthorizationManager::Settings{onWithdrawn, [this] { ++numProgresses; }, responseCompatibility});
    }
    ~TestAuthorization() {
        context.timerScheduler->stop();
        (void)context.internalDispatcher->stop();
    }

    // ---- As the session calls them

    ConnectionContext up(int platformId) {
        const ConnectionContext connection = proxy.connect(platformId);
        manager->connectionUp(connection, [=, this] { record("ready " + std::to_string(platformId)); });
        settle();
        return connection;
    }
    void down(const ConnectionContext& connection) {
        proxy.lose(connection);
        manager->connectionDown(connection);
        settle();
    }
    int send(uint64_t number, const RequestImpl& request, const Ref<UserHandleImpl>& of,
             Ref<EventQueueImpl> queue = nullptr) {
        const OwnedCorrelationId id = integerId(number);
        if (const int rc = context.correlationRegistry->enter(id, manager->canceller())) return rc;
        return manager->sendAuthorizationRequest(request, of, id, std::move(queue));
    }
    int authorize(uint64_t number, const char* operation, const char* token = nullptr,
                  Ref<EventQueueImpl> queue = nullptr) {
        const RequestImpl request(service, *service->findOperation(operation));
        if (token) (void)request.elements().setElement(Name("token"), std::string(token));
        const int rc = send(number, request, identity, std::move(queue));
        settle();
        return rc;
    }
    void cancel(uint64_t number) {
        const CorrelationRegistry::Entry entry = context.correlationRegistry->take(integerId(number)).value();
        (*entry.canceller)({&entry.id, 1});
    }

    // ---- What back ends send

    template <class Message>
    std::string ber(const Message& message) const {
        qenbb::Blob blob(context.blobBufferFactory.get());
        return SessionUtil::berEncode(&blob, message) == 0 ? bytesOf(blob) : "";
    }
    std::string parts(std::initializer_list<std::pair<int, std::string_view>> labelsAndData) const {
        apimsg::PartListBuilder builder(context.blobBufferFactory.get());
        for (const auto& [label, data] : labelsAndData) builder.addPart(data, label, 0);
        return bytesOf(builder.blob());
    }
    std::string v2Answer(int status, std::vector<int> entitlementIds = {}) const {
        apimsg::AuthorizationResponsePrivileges privileges;
        privileges.eids = std::move(entitlementIds);
        const apimsg::AuthorizationResponseControl control{status, 3, std::vector{'k', 'e', 'y', '!'}, {}, {}};
        return parts({{1, ber(control)}, {2, ber(privileges)}, {3, status == 0 ? SUCCESS : FAILURE}});
    }
    static apimsg::MessageProlog headerOf(int messageType) {
        const apimsg::IdentityRecord user{.fields = {.userNumber = 7, .seatType = 1, .userName = "ann"}};
        apimsg::MessageProlog header(messageType, 77);
        header.setEncoding(2);
        (void)header.addOption(13, *user.store());
        return header;
    }
    apimsg::MessageProlog addressed(apimsg::MessageProlog header) const {  // to the identity
        apimsg::AddressStack address;
        (void)address.push({0, {identity->id().data(), 8}});
        (void)header.addOption(6, address.bytes());
        return header;
    }
    void update(const ConnectionContext& connection, std::string_view payload) {
        manager->processAuthorizationUpdate(addressed({1235, 99}), qenbb::BlobUtil::copyOf(payload), connection);
        settle();
    }

    // ---- What has happened

    void settle() const {
        for (int i = 0; i < 2; ++i) context.settle();  // a job that can't send leads to another
    }
    // Events of the session's queue and callbacks, since the last call.
    std::vector<std::string> told() {
        settle();
        qormt::LockGuard guard(d_mutex);
        return std::exchange(d_told, {});
    }
    // "5 #1 AuthorizationSuccess = { }"; "free" follows the number of an id that isn't in use.
    std::string describe(const Ref<EventImpl>& event) const {
        if (!event) return "none";
        const auto* const message = static_cast<MessageImpl*>(event->createMessageIterator()->next());
        if (!message) return std::to_string(event->eventType());
        const CorrelationKey id = message->correlationId(0);
        return std::to_string(event->eventType()) + " #" + std::to_string(id.value) +
               (context.correlationRegistry->contains(id) ? " " : " free ") + oneLine(*message->elements);
    }

    TestSessionContext context{sharedHolder()};
    qenmt::TestTimeSource time{context.timerScheduler->dispatcher()};
    TestPlatformProxy& proxy = *context.proxy;
    TestRequestProvider& provider = *context.provider;
    Ref<ServiceImpl> service = sharedService();
    Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    std::shared_ptr<TokenGenerator> tokenGenerator;
    std::shared_ptr<AuthorizationManager> manager;
    bool isRecording = true;
    std::atomic<int> numEvents = 0, numProgresses = 0;

private:
    static std::shared_ptr<const AdminServiceHolder> sharedHolder() {
        static const auto holder = std::make_shared<AdminServiceHolder>();
        return holder;
    }
    static Ref<ServiceImpl> sharedService() {
        static const Ref<ServiceImpl> service = makeTestService(DEFINITION);
        return service;
    }
    void record(std::string text) {
        qormt::LockGuard guard(d_mutex);
        d_told.push_back(std::move(text));
    }

    qormt::Mutex d_mutex;
    std::vector<std::string> d_told;
};

}  // namespace Tarnwell
