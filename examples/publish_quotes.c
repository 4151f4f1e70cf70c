/* Offers the service //zrk/quotes: whoever subscribes to a topic of it gets a recap, and then five quotes a second.
 * Runs until Ctrl-C.
 *
 *     publish_quotes HOST PORT
 */
#include "example.h"

#define SERVICE "//zrk/quotes"
enum { MAX_TOPICS = 1000, QUOTE_INTERVAL_MS = 200 };

typedef struct {
    zrkapi_Topic* topic;
    long long numQuotes;
} Security;

static zrkapi_ProviderSession* session;
static zrkapi_Service* service; /* null until it is registered */
static int mustRegister = 0;
static Security securities[MAX_TOPICS];
static int numSecurities = 0;

/* Looking a name up once is quicker than giving its text every time. */
static zrkapi_Name *quoteName, *bidName, *askName, *lastName, *sequenceName;

static void setQuote(zrkapi_EventFormatter* formatter, const Security* security) {
    const double last = 100 + (double)(security->numQuotes * 5 % 9) / 8;
    check(zrkapi_EventFormatter_setValueFloat64(formatter, NULL, bidName, last - 0.125));
    check(zrkapi_EventFormatter_setValueFloat64(formatter, NULL, askName, last + 0.125));
    check(zrkapi_EventFormatter_setValueFloat64(formatter, NULL, lastName, last));
    check(zrkapi_EventFormatter_setValueInt64(formatter, NULL, sequenceName, security->numQuotes));
}

static zrkapi_EventFormatter* beginEvent(zrkapi_Event** event) {
    check(zrkapi_Service_createPublishEvent(service, event));
    zrkapi_EventFormatter* const formatter = zrkapi_EventFormatter_create(*event);
    check(formatter ? 0 : ZRKAPI_ERROR_INTERNAL_ERROR);
    return formatter;
}

/* A tick that is refused is no reason to stop: the next may go out. */
static void publishEvent(zrkapi_Event* event, zrkapi_EventFormatter* formatter) {
    const int code = zrkapi_ProviderSession_publish(session, event);
    if (code != 0) fprintf(stderr, "Not published: %s\n", zrkapi_getLastErrorDescription(code));
    zrkapi_EventFormatter_destroy(formatter);
    zrkapi_Event_release(event);
}

/* One event for all topics that somebody is subscribed to. */
static void publishQuotes(void) {
    zrkapi_Event* event;
    zrkapi_EventFormatter* const formatter = beginEvent(&event);
    for (Security* security = securities; security < securities + numSecurities; ++security) {
        if (!zrkapi_Topic_isActive(security->topic)) continue;
        ++security->numQuotes;
        check(zrkapi_EventFormatter_appendMessage(formatter, NULL, quoteName, security->topic));
        setQuote(formatter, security);
    }
    publishEvent(event, formatter);
}

/* The security of the topic that a message is about; null where that isn't created, or there is no room for it. */
static Security* securityOf(zrkapi_Message* message) {
    zrkapi_Topic* topic;
    check(zrkapi_ProviderSession_getTopic(session, message, &topic));
    if (!topic) return NULL;
    Security* security = securities;
    while (security < securities + numSecurities && security->topic != topic) ++security;
    if (security == securities + numSecurities && numSecurities < MAX_TOPICS) {
        securities[numSecurities++].topic = zrkapi_Topic_create(topic);
    }
    zrkapi_Topic_destroy(topic);
    return security < securities + numSecurities ? security : NULL;
}

/* "TopicCreated" follows. */
static void createTopic(zrkapi_Message* subscribed) {
    zrkapi_TopicList* const list = zrkapi_TopicList_create(NULL);
    const zrkapi_CorrelationId unset = {0};
    check(zrkapi_TopicList_addFromMessage(list, subscribed, &unset));
    check(zrkapi_ProviderSession_createTopicsAsync(session, list, ZRKAPI_RESOLVEMODE_DONT_REGISTER_SERVICES, NULL));
    zrkapi_TopicList_destroy(list);
}

static void answerRecap(zrkapi_Message* request) {
    const Security* const security = securityOf(request);
    if (!security) return;
    const zrkapi_CorrelationId id = zrkapi_Message_correlationId(request, 0);
    zrkapi_Event* event;
    zrkapi_EventFormatter* const formatter = beginEvent(&event);
    const int code = zrkapi_EventFormatter_appendRecapMessage(formatter, security->topic, &id);
    if (code == 0) {
        setQuote(formatter, security);
    } else { /* the subscriber has gone already */
        fprintf(stderr, "No recap: %s\n", zrkapi_getLastErrorDescription(code));
    }
    publishEvent(event, formatter);
}

/* "ServiceRegistered" follows, or "ServiceRegisterFailure". */
static void registerService(void) {
    zrkapi_CorrelationId id = {0};
    check(zrkapi_ProviderSession_registerServiceAsync(session, SERVICE, NULL, &id, NULL));
    mustRegister = 0;
}

/* A lost connection needs no care here: the session registers the service again, and subscribers come back. Returns
 * whether the program can go on. */
static int handleEvent(zrkapi_Event* event, int isStopping) {
    int canGoOn = 1;
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        printMessage(message);
        if (isLastMessage(message)) canGoOn = 0;
        if (isStopping) continue;
        if (hasType(message, "SessionStarted") || hasType(message, "ServiceRegisterFailure")) mustRegister = 1;
        if (hasType(message, "ServiceRegistered")) {
            check(zrkapi_AbstractSession_getService(zrkapi_ProviderSession_getAbstractSession(session), &service,
                                                    SERVICE));
        }
        if (hasType(message, "TopicSubscribed") && !securityOf(message)) createTopic(message);
        if (hasType(message, "TopicCreated")) securityOf(message);
        if (hasType(message, "TopicRecap")) answerRecap(message);
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
    return canGoOn;
}

int main(int argc, char** argv) {
    if (argc != 3) return fprintf(stderr, "usage: %s HOST PORT\n", argv[0]), 2;
    catchInterrupt();
    quoteName = zrkapi_Name_create("Quote");
    bidName = zrkapi_Name_create("bid");
    askName = zrkapi_Name_create("ask");
    lastName = zrkapi_Name_create("last");
    sequenceName = zrkapi_Name_create("sequence");

    zrkapi_SessionOptions* const options = createOptions(argv[1], argv[2]);
    session = zrkapi_ProviderSession_create(options, NULL, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_ProviderSession_startAsync(session)); /* so that Ctrl-C ends the program also without a server */

    zrkapi_Event* event;
    int canGoOn = 1;
    for (long long quoteTime = nowMs(), registrationTime = 0; canGoOn && !isInterrupted;) {
        const long long wait = quoteTime - nowMs();
        if (wait > 0) {
            check(zrkapi_ProviderSession_nextEvent(session, &event, (unsigned)wait));
            canGoOn = handleEvent(event, 0);
        } else {
            if (mustRegister && isDue(&registrationTime, RETRY_PAUSE_MS)) registerService();
            if (service) publishQuotes();
            quoteTime = nowMs() + QUOTE_INTERVAL_MS;
        }
    }

    int isFlushed;
    check(zrkapi_ProviderSession_flushPublishedEvents(session, &isFlushed, 1000));
    if (!isFlushed) fprintf(stderr, "The last quotes have not been sent.\n");
    check(zrkapi_ProviderSession_stop(session));
    while (zrkapi_ProviderSession_tryNextEvent(session, &event) == 0) handleEvent(event, 1);

    for (int i = 0; i < numSecurities; ++i) zrkapi_Topic_destroy(securities[i].topic);
    zrkapi_ProviderSession_destroy(session);
    return canGoOn ? 0 : 1;
}
