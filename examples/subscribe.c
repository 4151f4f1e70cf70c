/* Subscribes to topics, and prints what becomes of the subscriptions and the fields of each tick, until Ctrl-C. With
 * --snapshot it asks for the current values once a second instead.
 *
 *     subscribe [--snapshot] HOST PORT TOPIC...
 *
 * A topic is "//zrk/mktdata/ticker/ALDR", or only "ALDR". When a connection is lost, the session connects again and
 * brings the subscriptions back. What the network refuses or ends, as without a provider, it doesn't bring back: the
 * program asks for that again. */
#include "example.h"

typedef struct {
    const char* name;
    enum { WANTED, OPEN, ENDED } state;
    zrkapi_RequestTemplate* snapshots; /* null without --snapshot */
    int isAsked;                       /* a snapshot is on its way */
} Topic;

/* Topic i has the correlation id i, and its requests for snapshots numTopics + i. */
static Topic* topics;
static int numTopics;
static int hasStarted, hasSessionEnded;

static void printFields(const Topic* topic, zrkapi_Message* tick) {
    zrkapi_Element* const fields = zrkapi_Message_elements(tick);
    printf("%s:", topic->name);
    for (size_t i = 0; i < zrkapi_Element_numElements(fields); ++i) {
        zrkapi_Element* field;
        const char* value;
        check(zrkapi_Element_getElementAt(fields, &field, i));
        if (zrkapi_Element_getValueAsString(field, &value, 0) == 0) { /* it may be null, or have fields itself */
            printf(" %s=%s", zrkapi_Element_nameString(field), value);
        }
    }
    putchar('\n');
    fflush(stdout);
}

static void handleMessage(zrkapi_Message* message, int eventType) {
    const zrkapi_CorrelationId id = zrkapi_Message_correlationId(message, 0);
    if (id.valueType != ZRKAPI_CORRELATION_INT) { /* about the session or a service */
        printMessage(message);
        hasStarted |= hasType(message, "SessionStarted");
        hasSessionEnded |= isLastMessage(message);
        return;
    }
    Topic* const topic = &topics[id.value.intValue % (uint64_t)numTopics];
    if (eventType == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA || eventType == ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE ||
        eventType == ZRKAPI_EVENTTYPE_RESPONSE) {
        printFields(topic, message);
    } else {
        printf("%s ", topic->name);
        printMessage(message);
    }
    if (eventType == ZRKAPI_EVENTTYPE_RESPONSE || hasType(message, "RequestFailure")) topic->isAsked = 0;
    if (isEnd(message)) topic->state = isWorthRetrying(message) ? WANTED : ENDED;
}

/* Waits 0.1 s at most, so that Ctrl-C and the clock are looked at. */
static void handleNextEvent(zrkapi_Session* session) {
    zrkapi_Event* event;
    check(zrkapi_Session_nextEvent(session, &event, 100));
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        handleMessage(message, zrkapi_Event_eventType(event));
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
}

static int isAnythingLeft(void) {
    for (int i = 0; i < numTopics && !hasSessionEnded; ++i) {
        if (topics[i].state == OPEN || (topics[i].state == WANTED && !isInterrupted)) return 1;
    }
    return 0;
}

static void subscribe(zrkapi_Session* session) {
    zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
    for (int i = 0; i < numTopics; ++i) {
        const zrkapi_CorrelationId id = idOf(i);
        if (topics[i].state != WANTED) continue;
        check(zrkapi_SubscriptionList_add(list, topics[i].name, &id, NULL, NULL, 0, 0));
        topics[i].state = OPEN;
    }
    if (zrkapi_SubscriptionList_size(list) > 0) check(zrkapi_Session_subscribe(session, list, NULL, NULL, 0));
    zrkapi_SubscriptionList_destroy(list);
}

static void createTemplates(zrkapi_Session* session) {
    for (Topic* topic = topics; topic < topics + numTopics; ++topic) {
        zrkapi_CorrelationId id = idOf(topic - topics);
        if (topic->state != WANTED) continue;
        zrkapi_RequestTemplate_release(topic->snapshots); /* one that has ended */
        topic->snapshots = NULL;
        const int code =
            zrkapi_Session_createSnapshotRequestTemplate(&topic->snapshots, session, topic->name, NULL, &id);
        if (code == 0) {
            topic->state = OPEN;
        } else { /* no server is connected that has snapshots */
            fprintf(stderr, "%s %s\n", topic->name, zrkapi_getLastErrorDescription(code));
        }
    }
}

static void askForSnapshots(zrkapi_Session* session) {
    for (int i = 0; i < numTopics; ++i) {
        zrkapi_CorrelationId id = idOf(numTopics + i);
        if (topics[i].state != OPEN || topics[i].isAsked) continue;
        /* Refused by a template that has ended, as its own message says. */
        topics[i].isAsked = zrkapi_Session_sendRequestTemplate(session, topics[i].snapshots, &id) == 0;
    }
}

/* Ends the subscriptions or templates, and the requests that are open. */
static void endAll(zrkapi_Session* session) {
    for (int i = 0; i < numTopics; ++i) {
        const zrkapi_CorrelationId ids[] = {idOf(numTopics + i), idOf(i)};
        if (topics[i].state == OPEN && !hasSessionEnded) check(zrkapi_Session_cancel(session, ids, 2, NULL, 0));
        zrkapi_RequestTemplate_release(topics[i].snapshots);
    }
}

int main(int argc, char** argv) {
    const int wantsSnapshots = argc > 1 && strcmp(argv[1], "--snapshot") == 0;
    char** const arguments = argv + 1 + wantsSnapshots;
    numTopics = argc - wantsSnapshots - 3;
    if (numTopics < 1) {
        fprintf(stderr, "subscribe [--snapshot] HOST PORT TOPIC...\n");
        return 1;
    }
    topics = calloc((size_t)numTopics, sizeof *topics);
    if (!topics) return 1;
    for (int i = 0; i < numTopics; ++i) topics[i].name = arguments[2 + i];
    catchInterrupt();

    zrkapi_SessionOptions* const options = createOptions(arguments[0], arguments[1]);
    zrkapi_Session* const session = zrkapi_Session_create(options, NULL, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_Session_startAsync(session)); /* so that Ctrl-C ends the program also without a server */

    for (long long retryTime = 0, snapshotTime = 0; !isInterrupted && isAnythingLeft(); handleNextEvent(session)) {
        if (!hasStarted) continue;
        if (isDue(&retryTime, RETRY_PAUSE_MS)) wantsSnapshots ? createTemplates(session) : subscribe(session);
        if (wantsSnapshots && isDue(&snapshotTime, 1000)) askForSnapshots(session);
    }
    endAll(session);
    while (isAnythingLeft()) handleNextEvent(session); /* their last messages */

    zrkapi_Session_destroy(session);
    free(topics);
    return isInterrupted ? 0 : 1;
}
