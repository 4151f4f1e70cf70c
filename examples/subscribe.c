/* Subscribes to topics, and prints what becomes of the subscriptions and the fields of each tick, until Ctrl-C. With
 * --snapshot it asks for the current values once a second instead.
 *
 *     subscribe [--snapshot] HOST PORT TOPIC...
 *
 * A topic is "//zrk/mktdata/ticker/ALDR", or only "ALDR". Lost connections need no code here: the session connects
 * again and brings the subscriptions back. */
#include "example.h"

typedef struct {
    const char* name;
    zrkapi_RequestTemplate* snapshots; /* null without --snapshot */
    int isAsked;                       /* a snapshot is on its way */
    int hasEnded;
} Topic;

/* Topic i has the correlation id i, and its requests for snapshots numTopics + i. */
static Topic* topics;
static int numTopics;
static int hasSessionEnded;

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
    topic->hasEnded |= hasType(message, "SubscriptionFailure") || hasType(message, "SubscriptionTerminated") ||
                       hasType(message, "RequestTemplateTerminated");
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
        if (!topics[i].hasEnded) return 1;
    }
    return 0;
}

static void followTicks(zrkapi_Session* session) {
    zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
    for (int i = 0; i < numTopics; ++i) {
        const zrkapi_CorrelationId id = idOf(i);
        check(zrkapi_SubscriptionList_add(list, topics[i].name, &id, NULL, NULL, 0, 0));
    }
    check(zrkapi_Session_subscribe(session, list, NULL, NULL, 0));
    while (!isInterrupted && isAnythingLeft()) handleNextEvent(session);
    if (!hasSessionEnded) check(zrkapi_Session_unsubscribe(session, list, NULL, 0));
    zrkapi_SubscriptionList_destroy(list);
}

static void askForSnapshots(zrkapi_Session* session) {
    for (int i = 0; i < numTopics; ++i) {
        zrkapi_CorrelationId id = idOf(i);
        check(zrkapi_Session_createSnapshotRequestTemplate(&topics[i].snapshots, session, topics[i].name, NULL, &id));
    }
    for (zrkapi_TimePoint now, last = {0}; !isInterrupted && isAnythingLeft(); handleNextEvent(session)) {
        check(zrkapi_HighResolutionClock_now(&now));
        if (zrkapi_TimePointUtil_nanosecondsBetween(&last, &now) < 1000000000) continue;
        last = now;
        for (int i = 0; i < numTopics; ++i) {
            zrkapi_CorrelationId id = idOf(numTopics + i);
            if (topics[i].isAsked) continue;
            /* Refused by a template that has ended, as its own message says. */
            topics[i].isAsked = zrkapi_Session_sendRequestTemplate(session, topics[i].snapshots, &id) == 0;
        }
    }
    for (int i = 0; i < numTopics; ++i) {
        const zrkapi_CorrelationId id = idOf(numTopics + i);
        if (!hasSessionEnded) check(zrkapi_Session_cancel(session, &id, 1, NULL, 0));
        zrkapi_RequestTemplate_release(topics[i].snapshots); /* with no request left, that ends it */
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
    if (zrkapi_Session_start(session) == 0) wantsSnapshots ? askForSnapshots(session) : followTicks(session);
    while (isAnythingLeft()) handleNextEvent(session); /* their last messages, or why the session hasn't started */

    zrkapi_Session_destroy(session);
    free(topics);
    return isInterrupted ? 0 : 1;
}
