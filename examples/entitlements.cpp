// Shows a user the prices that he is entitled to, for as long as he is authorized, or until Ctrl-C:
//
//     entitlements localhost 8194
//
// Against simulated_network, try its commands "entitle ann 102" and "revoke ann".
#include <zrkapi.h>

#include <array>
#include <cstdio>
#include <memory>
#include <utility>

#include "example.h"

namespace {

constexpr const char* AUTHORIZATION_SERVICE = "//zrk/apiauth";
constexpr std::array TOPICS{"//zrk/exchange/ALDR", "//zrk/exchange/ASPN", "//zrk/exchange/BRCH"};

// Each step begins with the message that ends the one before. None waits for the network, so Ctrl-C always gets
// through.
class Viewer {
public:
    explicit Viewer(zrkapi_Session* session) : d_session(session) {}

    void handle(zrkapi_Message* message) {
        if (hasType(message, "Price")) return show(message);
        if (hasType(message, "TokenGenerationSuccess")) {
            return authorize(textOf(zrkapi_Message_elements(message), "token"));  // never print it
        }
        printMessage(message);
        if (hasType(message, "SessionStarted")) {
            enter(UNAUTHORIZED);
        } else if (hasType(message, "ServiceOpened") && d_state == ASKING) {
            zrkapi_CorrelationId id = idOf(AUTHORIZATION);
            check(zrkapi_Session_generateToken(d_session, &id, nullptr));
        } else if (hasType(message, "AuthorizationSuccess")) {
            d_isWanted.fill(true);
            enter(AUTHORIZED);
        } else if (isEnd(message)) {
            d_isWanted[zrkapi_Message_correlationId(message, 0).value.intValue] = isWorthRetrying(message);
        } else if (hasType(message, "RequestFailure") ||
                   (hasType(message, "ServiceOpenFailure") && d_state == ASKING)) {
            d_state = UNAUTHORIZED;  // for no reason that has to do with the user
        } else if (hasType(message, "TokenGenerationFailure") || hasType(message, "AuthorizationFailure") ||
                   hasType(message, "AuthorizationRevoked") || isLastMessage(message)) {
            d_state = DONE;
            d_hasFailed = !hasType(message, "AuthorizationRevoked");
        }
    }

    // To be called now and then. What has failed is tried again after a pause.
    void work() {
        if (!isDue(&d_workTime, RETRY_PAUSE_MS)) return;
        if (d_state == AUTHORIZED) subscribe();
        if (d_state != UNAUTHORIZED) return;
        zrkapi_CorrelationId id = idOf(AUTHORIZATION);
        check(zrkapi_Session_openServiceAsync(d_session, AUTHORIZATION_SERVICE, &id));
        d_state = ASKING;
    }

    bool isDone() const { return d_state == DONE; }
    bool hasFailed() const { return d_hasFailed; }

private:
    enum { AUTHORIZATION = 100 };  // the id of one step after the other; each price has its place as its id
    enum State { STARTING, UNAUTHORIZED, ASKING, AUTHORIZED, DONE };

    void enter(State state) {
        d_state = state;
        d_workTime = 0;  // there is something to do at once
    }

    // In the user's name, so the subscriptions end with his authorization.
    void subscribe() {
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        for (size_t i = 0; i < TOPICS.size(); ++i) {
            const zrkapi_CorrelationId id = idOf(i);
            if (!std::exchange(d_isWanted[i], false)) continue;
            check(zrkapi_SubscriptionList_add(list, TOPICS[i], &id, nullptr, nullptr, 0, 0));
        }
        if (zrkapi_SubscriptionList_size(list) > 0) {
            check(zrkapi_Session_subscribe(d_session, list, d_user.get(), nullptr, 0));
        }
        zrkapi_SubscriptionList_destroy(list);
    }

    // The id stays in use while the identity is authorized: cancelling it would end that.
    void authorize(const char* token) {
        zrkapi_Service* service = nullptr;
        zrkapi_Request* request = nullptr;
        check(zrkapi_Session_getService(d_session, &service, AUTHORIZATION_SERVICE));
        check(zrkapi_Service_createAuthorizationRequest(service, &request, nullptr));
        check(zrkapi_Element_setElementString(zrkapi_Request_elements(request), "token", nullptr, token));
        zrkapi_CorrelationId id = idOf(AUTHORIZATION);
        check(zrkapi_Session_sendAuthorizationRequest(d_session, request, d_user.get(), &id, nullptr, nullptr, 0));
        zrkapi_Request_destroy(request);
    }

    // A tick without "eid" needs the same entitlement as the one before. The identity knows of a change of entitlements
    // before its event is here.
    void show(zrkapi_Message* price) {
        zrkapi_Element *const fields = zrkapi_Message_elements(price), *eid = nullptr;
        int& neededId = d_neededIds[zrkapi_Message_correlationId(price, 0).value.intValue];
        if (zrkapi_Element_hasElementEx(fields, "eid", nullptr, 1, 0)) {
            check(zrkapi_Element_getElement(fields, &eid, "eid", nullptr));
            check(zrkapi_Element_getValueAsInt32(eid, &neededId, 0));
        }
        if (!zrkapi_Identity_hasEntitlements(d_user.get(), zrkapi_Message_service(price), nullptr, &neededId, 1,
                                             nullptr, nullptr))
            return;
        std::printf("%s ", textOf(fields, "symbol"));
        std::printf("%s\n", textOf(fields, "last"));
        std::fflush(stdout);
    }

    zrkapi_Session* const d_session;
    const std::unique_ptr<zrkapi_Identity, void (*)(zrkapi_Identity*)> d_user{zrkapi_Session_createIdentity(d_session),
                                                                              zrkapi_Identity_release};
    std::array<bool, TOPICS.size()> d_isWanted{};  // and has no subscription
    std::array<int, TOPICS.size()> d_neededIds{};  // of the entitlements, as far as the ticks have said
    State d_state = STARTING;
    long long d_workTime = 0;
    bool d_hasFailed = false;
};

}  // namespace

int main(int argc, char** argv) {
    catchInterrupt();
    zrkapi_SessionOptions* const options = createOptions(argc > 1 ? argv[1] : "localhost", argc > 2 ? argv[2] : "8194");
    zrkapi_SessionOptions_setAuthenticationOptions(options, argc > 3 ? argv[3] : "AuthenticationType=OS_LOGON");
    zrkapi_Session* const session = zrkapi_Session_create(options, nullptr, nullptr, nullptr);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_Session_startAsync(session));

    Viewer viewer(session);
    while (!viewer.isDone() && !isInterrupted) {
        viewer.work();
        zrkapi_Event* event = nullptr;
        check(zrkapi_Session_nextEvent(session, &event, 200));
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) viewer.handle(message);
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }
    zrkapi_Session_destroy(session);
    return viewer.hasFailed();
}
