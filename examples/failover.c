/* Works with several servers: subscribes to a topic, sends a request each second, and prints which connections,
 * services and members of clusters come and go, until Ctrl-C.
 *
 *     failover HOST:PORT...
 *
 * The first address is the preferred one. Of a cluster, one instance is enough. Nothing here moves the subscription or
 * repeats a request: the session does. */
#include "example.h"

#define SERVICE "//zrk/refdata"
#define TOPIC "//zrk/mktdata/ticker/ALDR"

static const char* textOf(zrkapi_Element* parent, const char* name) {
    zrkapi_Element* element;
    const char* text;
    check(zrkapi_Element_getElement(parent, &element, name, NULL));
    check(zrkapi_Element_getValueAsString(element, &text, 0));
    return text;
}

static void printMembers(zrkapi_Element* cluster, const char* verb, const char* listName) {
    zrkapi_Element *list, *member;
    check(zrkapi_Element_getElement(cluster, &list, listName, NULL));
    for (size_t i = 0; i < zrkapi_Element_numValues(list); ++i) {
        check(zrkapi_Element_getValueAsElement(list, &member, i));
        printf("cluster %s %s %s\n", textOf(cluster, "name"), verb, textOf(member, "address"));
    }
}

static void describe(zrkapi_Message* message) {
    zrkapi_Element* const elements = zrkapi_Message_elements(message);
    if (hasType(message, "Quote")) {
        printf("quote %s\n", textOf(elements, "last"));
    } else if (hasType(message, "EchoResponse")) {
        printf("answer %s\n", textOf(elements, "text"));
    } else if (hasType(message, "SessionConnectionUp")) {
        printf("connection up: %s\n", textOf(elements, "server"));
    } else if (hasType(message, "SessionConnectionDown")) {
        printf("connection down: %s\n", textOf(elements, "server"));
    } else if (hasType(message, "ServiceUp")) {
        printf("service up: %s\n", textOf(elements, "serviceName"));
    } else if (hasType(message, "ServiceDown")) {
        printf("service down: %s\n", textOf(elements, "serviceName"));
    } else if (hasType(message, "SessionClusterInfo")) {
        printMembers(elements, "has", "endpoints");
    } else if (hasType(message, "SessionClusterUpdate")) {
        printMembers(elements, "gains", "endpointsAdded");
        printMembers(elements, "loses", "endpointsRemoved");
    } else if (zrkapi_Element_hasElementEx(elements, "reason", NULL, 1, 0)) {
        printMessage(message);
    } else {
        puts(zrkapi_Message_typeString(message));
    }
    fflush(stdout);
}

/* Waits 0.1 s at most, so that Ctrl-C and the clock are looked at. Returns whether more events will come. */
static int handleNextEvent(zrkapi_Session* session) {
    int goesOn = 1;
    zrkapi_Event* event;
    check(zrkapi_Session_nextEvent(session, &event, 100));
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        describe(message);
        if (isLastMessage(message)) goesOn = 0;
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
    return goesOn;
}

static void subscribe(zrkapi_Session* session) {
    const zrkapi_CorrelationId id = idOf(0);
    zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
    check(zrkapi_SubscriptionList_add(list, TOPIC, &id, NULL, NULL, 0, 0));
    check(zrkapi_Session_subscribe(session, list, NULL, NULL, 0));
    zrkapi_SubscriptionList_destroy(list);
}

static void sendRequest(zrkapi_Session* session, int number) {
    zrkapi_Service* service;
    zrkapi_Request* request;
    zrkapi_CorrelationId id = idOf((uint64_t)number);
    check(zrkapi_Session_getService(session, &service, SERVICE));
    check(zrkapi_Service_createRequest(service, &request, "Echo"));
    check(zrkapi_Element_setElementInt32(zrkapi_Request_elements(request), "text", NULL, number));
    check(zrkapi_Session_sendRequest(session, request, &id, NULL, NULL, NULL, 0));
    zrkapi_Request_destroy(request);
}

static zrkapi_Session* createSession(char** addresses, int numAddresses) {
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    for (int i = 0; i < numAddresses; ++i) {
        const char* const host = strtok(addresses[i], ":");
        const char* const port = strtok(NULL, "");
        check(zrkapi_SessionOptions_setServerAddress(options, host, port ? (unsigned short)atoi(port) : 8194, i));
    }
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    zrkapi_Session* const session = zrkapi_Session_create(options, NULL, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);
    return session;
}

int main(int argc, char** argv) {
    if (argc < 2) {
        fprintf(stderr, "failover HOST:PORT...\n");
        return 1;
    }
    catchInterrupt();
    zrkapi_Session* const session = createSession(argv + 1, argc - 1);
    const int isOpen = zrkapi_Session_start(session) == 0 && zrkapi_Session_openService(session, SERVICE) == 0;
    if (isOpen) {
        subscribe(session);
    } else {
        check(zrkapi_Session_stop(session)); /* its events say why */
    }

    int numRequests = 0;
    for (zrkapi_TimePoint now, last = {0}; !isInterrupted && handleNextEvent(session);) {
        check(zrkapi_HighResolutionClock_now(&now));
        if (!isOpen || zrkapi_TimePointUtil_nanosecondsBetween(&last, &now) < 1000000000) continue;
        last = now;
        sendRequest(session, ++numRequests);
    }
    zrkapi_Session_destroy(session);
    return isInterrupted ? 0 : 1;
}
