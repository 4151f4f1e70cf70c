// Shows a user the prices that he is entitled to, for as long as he is authorized:
//
//     entitlements localhost 8194
//
// Against simulated_network, try its commands "entitle ann 102" and "revoke ann".
#include <zrkapi.h>

#include <cstdio>
#include <memory>

#include "example.h"

namespace {

constexpr const char* AUTHORIZATION_SERVICE = "//zrk/apiauth";
constexpr const char* PRICE_SERVICE = "//zrk/exchange";
constexpr const char* TOPICS[] = {"//zrk/exchange/ALDR", "//zrk/exchange/ASPN", "//zrk/exchange/BRCH"};

zrkapi_Element* elementOf(zrkapi_Message* message, const char* name) {
    zrkapi_Element* element = nullptr;
    check(zrkapi_Element_getElement(zrkapi_Message_elements(message), &element, name, nullptr));
    return element;
}

const char* textOf(zrkapi_Message* message, const char* name) {
    const char* text = nullptr;
    check(zrkapi_Element_getValueAsString(elementOf(message, name), &text, 0));
    return text;
}

// Each step begins with the message that ends the one before.
class Viewer {
public:
    explicit Viewer(zrkapi_Session* session) : d_session(session) {}

    void handle(zrkapi_Message* message) {
        if (hasType(message, "Price")) return show(message);
        if (hasType(message, "SessionStarted")) return askForToken();
        if (hasType(message, "TokenGenerationSuccess")) return authorize(textOf(message, "token"));  // never print it
        printMessage(message);
        if (hasType(message, "AuthorizationSuccess")) subscribe();

        d_hasFailed |= hasType(message, "SessionStartupFailure") || hasType(message, "TokenGenerationFailure") ||
                       hasType(message, "AuthorizationFailure") || hasType(message, "RequestFailure");
        d_isDone |= d_hasFailed || hasType(message, "AuthorizationRevoked") || isLastMessage(message);
    }

    bool isDone() const { return d_isDone; }
    bool hasFailed() const { return d_hasFailed; }

private:
    zrkapi_Service* open(const char* name) const {
        zrkapi_Service* service = nullptr;
        check(zrkapi_Session_openService(d_session, name));
        check(zrkapi_Session_getService(d_session, &service, name));
        return service;
    }

    void askForToken() {
        zrkapi_CorrelationId id = idOf(100);
        check(zrkapi_Session_generateToken(d_session, &id, nullptr));
    }

    // The id stays in use while the identity is authorized: cancelling it would end that.
    void authorize(const char* token) {
        zrkapi_Request* request = nullptr;
        check(zrkapi_Service_createAuthorizationRequest(open(AUTHORIZATION_SERVICE), &request, nullptr));
        check(zrkapi_Element_setElementString(zrkapi_Request_elements(request), "token", nullptr, token));
        zrkapi_CorrelationId id = idOf(101);
        check(zrkapi_Session_sendAuthorizationRequest(d_session, request, d_user.get(), &id, nullptr, nullptr, 0));
        zrkapi_Request_destroy(request);
    }

    // In the user's name, so the subscriptions end with his authorization.
    void subscribe() {
        d_prices = open(PRICE_SERVICE);
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        for (const char* const topic : TOPICS) {
            const zrkapi_CorrelationId id = idOf(zrkapi_SubscriptionList_size(list));
            check(zrkapi_SubscriptionList_add(list, topic, &id, nullptr, nullptr, 0, 0));
        }
        check(zrkapi_Session_subscribe(d_session, list, d_user.get(), nullptr, 0));
        zrkapi_SubscriptionList_destroy(list);
    }

    // The identity knows of a change of entitlements before its event is here.
    void show(zrkapi_Message* price) const {
        if (!zrkapi_Identity_hasEntitlements(d_user.get(), d_prices, elementOf(price, "eid"), nullptr, 0, nullptr,
                                             nullptr))
            return;
        std::printf("%s ", textOf(price, "symbol"));
        std::printf("%s\n", textOf(price, "last"));
        std::fflush(stdout);
    }

    zrkapi_Session* const d_session;
    const std::unique_ptr<zrkapi_Identity, void (*)(zrkapi_Identity*)> d_user{zrkapi_Session_createIdentity(d_session),
                                                                              zrkapi_Identity_release};
    zrkapi_Service* d_prices = nullptr;
    bool d_isDone = false;
    bool d_hasFailed = false;
};

}  // namespace

int main(int argc, char** argv) {
    zrkapi_SessionOptions* const options = createOptions(argc > 1 ? argv[1] : "localhost", argc > 2 ? argv[2] : "8194");
    zrkapi_SessionOptions_setAuthenticationOptions(options, argc > 3 ? argv[3] : "AuthenticationType=OS_LOGON");
    zrkapi_Session* const session = zrkapi_Session_create(options, nullptr, nullptr, nullptr);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_Session_startAsync(session));
    catchInterrupt();

    Viewer viewer(session);
    while (!viewer.isDone() && !isInterrupted) {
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
