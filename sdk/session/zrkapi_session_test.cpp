#include <gmock/gmock.h>

#include <functional>
#include <string>

#include "apism_testserver.h"
#include "zrkapi_handles.h"
#include "zrkapi_sessionparametersimpl.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

// One that isn't started.
Ref<zrkapi_Session> makeSession() {
    return Ref<zrkapi_Session>::adopt(zrkapi_Session_create(nullptr, nullptr, nullptr, nullptr));
}

zrkapi_CorrelationId makeId(unsigned valueType) {
    zrkapi_CorrelationId id{};
    id.valueType = valueType;
    return id;
}

// A server that speaks the protocol, and the options that lead to it.
struct Server {
    apism::HandlerFactory sessions{[](apism::ApiSession&, const apimsg::MessageProlog&, const qenbb::Blob&) {}};
    apism::NegotiatingSessionFactory factory{&sessions, apism::KavmuxSessionNegotiator::SERVER_SIDE, {}};
    apism::TestServer server{&factory};
    zrkapi_SessionOptions options;

    Server() { options.serverAddresses = {{"127.0.0.1", static_cast<unsigned short>(server.address().port())}}; }
};

// Adds the names of the event's messages, and gives the event back.
void note(zrkapi_Event* event, std::vector<std::string>* names) {
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    zrkapi_Message* message = nullptr;
    while (zrkapi_MessageIterator_next(messages, &message) == 0) {
        names->push_back(zrkapi_Message_typeString(message));
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
}

const std::vector<std::string> WHOLE_LIFE = {"SessionConnectionUp", "SessionStarted", "SessionConnectionDown",
                                             "SessionTerminated"};

}  // namespace

TEST(Session, letsTheApplicationReadWhatHappens) {
    Server server;
    zrkapi_Session* const session = zrkapi_Session_create(&server.options, nullptr, nullptr, nullptr);
    zrkapi_Event* event = nullptr;
    EXPECT_EQ(zrkapi_Session_tryNextEvent(session, &event), 1);
    ASSERT_EQ(zrkapi_Session_start(session), 0);
    EXPECT_EQ(zrkapi_Session_stop(session), 0);
    std::vector<std::string> names;
    for (size_t i = 0; i < WHOLE_LIFE.size(); ++i) {
        ASSERT_EQ(zrkapi_Session_nextEvent(session, &event, 0), 0);
        note(event, &names);
    }
    EXPECT_EQ(names, WHOLE_LIFE);
    zrkapi_Session_destroy(session);
}

TEST(Session, tellsAHandlerWhatHappens) {
    struct Application {
        std::vector<std::string> names;
        zrkapi_Session* session = nullptr;
    } application;
    const auto handle = [](zrkapi_Event* event, zrkapi_Session* session, void* userData) {
        auto* const application = static_cast<Application*>(userData);
        application->session = session;
        note(event, &application->names);
    };
    Server server;
    zrkapi_Session* const session = zrkapi_Session_create(&server.options, handle, nullptr, &application);
    ASSERT_EQ(zrkapi_Session_start(session), 0);
    zrkapi_Event* event = reinterpret_cast<zrkapi_Event*>(session);
    EXPECT_TRUE(failsWith(zrkapi_Session_nextEvent(session, &event, 0), ZRKAPI_ERROR_ILLEGAL_STATE,
                          "nextEvent cannot be used in conjunction with a event handler"));
    EXPECT_EQ(event, nullptr);
    EXPECT_EQ(zrkapi_Session_tryNextEvent(session, &event), -1);
    zrkapi_Session_destroy(session);
    EXPECT_EQ(application.names, WHOLE_LIFE);
    EXPECT_EQ(application.session, session);
}

// Every call refuses its first bad argument, in a fixed order, and leaves the others alone.
TEST(Session, checksItsArguments) {
    const Ref<zrkapi_Session> owned = makeSession();
    zrkapi_Session* const session = owned.get();
    // Only looked at for being there.
    auto* const request = reinterpret_cast<zrkapi_Request*>(session);
    auto* const service = reinterpret_cast<zrkapi_Service*>(session);
    auto* const requestTemplate = reinterpret_cast<zrkapi_RequestTemplate*>(session);

    zrkapi_CorrelationId unset{}, automatic = makeId(ZRKAPI_CORRELATION_AUTOGEN);
    const zrkapi_CorrelationId ids[] = {makeId(ZRKAPI_CORRELATION_INT), unset};
    const struct {
        const char* text;
        std::function<int()> call;
    } cases[] = {
        {"Null session", [&] { return zrkapi_Session_start(nullptr); }},
        {"Null session", [&] { return zrkapi_Session_nextEvent(nullptr, nullptr, 0); }},
        {"Null event pointer", [&] { return zrkapi_Session_nextEvent(session, nullptr, 0); }},
        {"Null event pointer", [&] { return zrkapi_Session_tryNextEvent(session, nullptr); }},
        {"Null session", [&] { return zrkapi_Session_subscribe(nullptr, nullptr, nullptr, nullptr, 0); }},
        {"Null subscription list", [&] { return zrkapi_Session_subscribe(session, nullptr, nullptr, nullptr, 0); }},
        {"Null resubscription list", [&] { return zrkapi_Session_resubscribe(session, nullptr, nullptr, 0); }},
        {"Null resubscription list", [&] { return zrkapi_Session_resubscribeWithId(session, nullptr, 1, nullptr, 0); }},
        {"Null unsubscriptionList", [&] { return zrkapi_Session_unsubscribe(session, nullptr, nullptr, 0); }},
        {"Null correlationId", [&] { return zrkapi_Session_cancel(session, nullptr, 1, nullptr, 0); }},
        {"Invalid CorrelationId: uninitialized", [&] { return zrkapi_Session_cancel(session, ids, 2, nullptr, 0); }},
        {"Null CorrelationId", [&] { return zrkapi_AbstractSession_cancel(session, nullptr, 1, nullptr, 0); }},
        {"Null Session",
         [&] { return zrkapi_Session_sendRequest(nullptr, nullptr, &unset, nullptr, nullptr, nullptr, 0); }},
        {"Null Request",
         [&] { return zrkapi_Session_sendRequest(session, nullptr, &unset, nullptr, nullptr, nullptr, 0); }},
        {"Null CorrelationId",
         [&] { return zrkapi_Session_sendRequest(session, request, nullptr, nullptr, nullptr, nullptr, 0); }},
        {"Invalid CorrelationId: autogenerated",
         [&] { return zrkapi_Session_sendRequest(session, request, &automatic, nullptr, nullptr, nullptr, 0); }},
        {"Null Request Template", [&] { return zrkapi_Session_sendRequestTemplate(session, nullptr, &unset); }},
        {"Null CorrelationId", [&] { return zrkapi_Session_sendRequestTemplate(session, requestTemplate, nullptr); }},
        {"Null Request Template",
         [&] { return zrkapi_Session_createSnapshotRequestTemplate(nullptr, nullptr, "A", nullptr, &unset); }},
        {"Null Service", [&] { return zrkapi_Session_setStatusCorrelationId(session, nullptr, nullptr, &unset); }},
        {"Null CorrelationId",
         [&] { return zrkapi_Session_setStatusCorrelationId(session, service, nullptr, nullptr); }},
        {"Null serviceName", [&] { return zrkapi_Session_openService(session, nullptr); }},
        {"Null serviceName", [&] { return zrkapi_Session_openServiceAsync(session, nullptr, &unset); }},
        {"Null Service", [&] { return zrkapi_Session_getService(session, nullptr, nullptr); }},
        {"Null Request",
         [&] {
             return zrkapi_Session_sendAuthorizationRequest(session, nullptr, nullptr, &unset, nullptr, nullptr, 0);
         }},
        {"Null Session", [&] { return zrkapi_Session_generateToken(nullptr, &unset, nullptr); }},
        {"Null user id",
         [&] { return zrkapi_AbstractSession_generateManualToken(nullptr, &unset, nullptr, nullptr, nullptr); }},
        {"Null manual IP address",
         [&] { return zrkapi_AbstractSession_generateManualToken(nullptr, &unset, "user", nullptr, nullptr); }},
        {"Null Session",
         [&] { return zrkapi_AbstractSession_generateManualToken(nullptr, &unset, "user", "10.0.0.1", nullptr); }},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(row.call(), ZRKAPI_ERROR_ILLEGAL_ARG) << row.text;
        EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), row.text);
        EXPECT_EQ(unset.valueType, unsigned{ZRKAPI_CORRELATION_UNSET}) << row.text;
    }
}

TEST(Session, refusesASubscriptionWhoseAutomaticIdTheApplicationMade) {
    const Ref<zrkapi_Session> session = makeSession();
    zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
    const zrkapi_CorrelationId unset{}, automatic = makeId(ZRKAPI_CORRELATION_AUTOGEN);
    const auto subscribe = [&] {
        const int rc = zrkapi_Session_subscribe(session.get(), list, nullptr, nullptr, 0);
        return std::string(zrkapi_getLastErrorDescription(rc));
    };
    zrkapi_SubscriptionList_addResolved(list, "A", &unset);
    EXPECT_NE(subscribe(), "Invalid CorrelationId: autogenerated");
    zrkapi_SubscriptionList_addResolved(list, "A", &automatic);
    EXPECT_EQ(subscribe(), "Invalid CorrelationId: autogenerated");
    zrkapi_SubscriptionList_clear(list);
    EXPECT_NE(subscribe(), "Invalid CorrelationId: autogenerated");
    zrkapi_SubscriptionList_destroy(list);
}

TEST(Session, isItsOwnAbstractSession) {
    const Ref<zrkapi_Session> session = makeSession();
    EXPECT_EQ(zrkapi_Session_getAbstractSession(session.get()), session.get());
    EXPECT_EQ(zrkapi_Session_getAbstractSession(nullptr), nullptr);
    zrkapi_Session_destroy(nullptr);
}

TEST(Session, needsNoSessionToMakeAnIdentity) {
    for (zrkapi_Identity* const identity :
         {zrkapi_AbstractSession_createIdentity(nullptr), zrkapi_Session_createUserHandle(nullptr)}) {
        EXPECT_EQ(zrkapi_Identity_addRef(identity), 2);
        zrkapi_Identity_release(identity);
        zrkapi_Identity_release(identity);
    }
}
