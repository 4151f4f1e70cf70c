/* Works with several servers: subscribes to a topic, sends a request every two seconds, and prints which connections,
 * services and members of clusters come and go, until Ctrl-C.
 *
 *     failover HOST:PORT...
 *
 * The first address is the preferred one. Of a cluster, one instance is enough. The session moves the subscription and
 * repeats a request, also when all servers have been away. The program only asks again for what the network refuses or
 * ends. */
#include "example.h"

#define SERVICE "//zrk/refdata"
#define TOPIC "//zrk/mktdata/ticker/ALDR"
enum { SUBSCRIPTION_ID = 1, QUESTION_ID = 2 };

static int hasStarted = 0, hasEnded = 0;
static int isSubscriptionWanted = 1; /* and there is none */
static int isAsking = 0;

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

static void handleMessage(zrkapi_Message* message) {
    const zrkapi_CorrelationId id = zrkapi_Message_correlationId(message, 0);
    describe(message);
    if (hasType(message, "SessionStarted")) hasStarted = 1;
    if (isLastMessage(message)) hasEnded = 1;
    if (isEnd(message)) isSubscriptionWanted = isWorthRetrying(message);
    if (id.valueType == ZRKAPI_CORRELATION_INT && id.value.intValue == QUESTION_ID) isAsking = 0;
}

/* Waits 0.1 s at most, so that Ctrl-C and the clock are looked at. */
static void handleNextEvent(zrkapi_Session* session) {
    zrkapi_Event* event;
    check(zrkapi_Session_nextEvent(session, &event, 100));
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) handleMessage(message);
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
}

static void subscribe(zrkapi_Session* session) {
    const zrkapi_CorrelationId id = idOf(SUBSCRIPTION_ID);
    zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
    check(zrkapi_SubscriptionList_add(list, TOPIC, &id, NULL, NULL, 0, 0));
    check(zrkapi_Session_subscribe(session, list, NULL, NULL, 0));
    zrkapi_SubscriptionList_destroy(list);
    isSubscriptionWanted = 0;
}

/* The first question opens the service. Each ends with one message, which can take as long as an outage. */
static void ask(zrkapi_Session* session) {
    static int numRequests = 0;
    zrkapi_CorrelationId id = idOf(QUESTION_ID);
    zrkapi_Service* service;
    isAsking = 1;
    if (zrkapi_Session_getService(session, &service, SERVICE) != 0) {
        check(zrkapi_Session_openServiceAsync(session, SERVICE, &id));
        return;
    }
    zrkapi_Request* request;
    check(zrkapi_Service_createRequest(service, &request, "Echo"));
    check(zrkapi_Element_setElementInt32(zrkapi_Request_elements(request), "text", NULL, ++numRequests));
    check(zrkapi_Session_sendRequest(session, request, &id, NULL, NULL, NULL, 0));
    zrkapi_Request_destroy(request);
}

static zrkapi_Session* createSession(char** addresses, int numAddresses) {
    zrkapi_SessionOptions* const options = createOptions("localhost", "8194"); /* which the addresses replace */
    for (int i = 0; i < numAddresses; ++i) {
        const char* const host = strtok(addresses[i], ":");
        const char* const port = strtok(NULL, "");
        check(zrkapi_SessionOptions_setServerAddress(options, host, port ? (unsigned short)atoi(port) : 8194, i));
    }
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
    check(zrkapi_Session_startAsync(session)); /* so that Ctrl-C ends the program also without a server */

    for (long long askTime = 0; !isInterrupted && !hasEnded; handleNextEvent(session)) {
        if (!hasStarted || !isDue(&askTime, RETRY_PAUSE_MS)) continue;
        if (isSubscriptionWanted) subscribe(session);
        if (!isAsking) ask(session);
    }
    zrkapi_Session_destroy(session);
    return isInterrupted ? 0 : 1;
}
