/* Offers the operation History of the service //zrk/quotes, and answers each request in its event handler. Runs until
 * Ctrl-C.
 *
 *     request_provider HOST PORT
 */
#define _POSIX_C_SOURCE 200809L
#include <stdatomic.h>
#include <unistd.h>

#include "example.h"

#define SERVICE "//zrk/quotes"
enum { DAYS_PER_RESPONSE = 100, DEFAULT_NUM_DAYS = 5 };

static atomic_int hasEnded = 0;

static int numDaysOf(zrkapi_Message* request) {
    zrkapi_Element* element;
    int numDays;
    const int isGiven = zrkapi_Element_getElement(zrkapi_Message_elements(request), &element, "numDays", NULL) == 0 &&
                        zrkapi_Element_getValueAsInt32(element, &numDays, 0) == 0;
    return isGiven && numDays >= 0 ? numDays : DEFAULT_NUM_DAYS;
}

/* The closing prices of these days. Returns the code of the sending. */
static int sendCloses(zrkapi_ProviderSession* session, zrkapi_Message* request, int firstDay, int numDays,
                      int isPartial) {
    const zrkapi_CorrelationId id = zrkapi_Message_correlationId(request, 0);
    zrkapi_Event* response;
    int code = zrkapi_Service_createResponseEvent(zrkapi_Message_service(request), &id, &response);
    if (code != 0) return code; /* the service has just been deregistered */

    zrkapi_EventFormatter* const formatter = zrkapi_EventFormatter_create(response);
    check(zrkapi_EventFormatter_appendResponse(formatter, "History", NULL));
    check(zrkapi_EventFormatter_pushElement(formatter, "closes", NULL));
    for (int day = firstDay; day < firstDay + numDays; ++day) {
        check(zrkapi_EventFormatter_appendValueFloat64(formatter, 100 + (day % 17) / 8.0));
    }
    check(zrkapi_EventFormatter_popElement(formatter));
    zrkapi_EventFormatter_destroy(formatter);

    code = zrkapi_ProviderSession_sendResponse(session, response, isPartial);
    zrkapi_Event_release(response);
    return code;
}

/* A long answer goes as partial responses and a final one. Sending waits while the network is behind; it fails as soon
 * as the request is cancelled or its connection lost, before this handler gets the "RequestFailure" that says which. */
static void answer(zrkapi_ProviderSession* session, zrkapi_Message* request) {
    int day = 0, numDaysLeft = numDaysOf(request);
    do {
        const int numDays = numDaysLeft < DAYS_PER_RESPONSE ? numDaysLeft : DAYS_PER_RESPONSE;
        numDaysLeft -= numDays;
        const int code = sendCloses(session, request, day, numDays, numDaysLeft > 0);
        if (code != 0) {
            printf("Request dropped after %d days: %s\n", day, zrkapi_getLastErrorDescription(code));
            fflush(stdout);
            return;
        }
        day += numDays;
    } while (numDaysLeft > 0);
}

/* A lost connection needs no care here: the session makes a new one, and registers the service on it. */
static void handleEvent(zrkapi_Event* event, zrkapi_ProviderSession* session, void* userData) {
    (void)userData;
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        printMessage(message);
        if (zrkapi_Event_eventType(event) == ZRKAPI_EVENTTYPE_REQUEST) answer(session, message);
        if (isLastMessage(message)) hasEnded = 1;
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
}

int main(int argc, char** argv) {
    if (argc != 3) return fprintf(stderr, "usage: %s HOST PORT\n", argv[0]), 2;
    zrkapi_SessionOptions* const options = createOptions(argv[1], argv[2]);
    zrkapi_ProviderSession* const session = zrkapi_ProviderSession_create(options, handleEvent, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);
    const int isStarted = zrkapi_ProviderSession_start(session) == 0;

    /* Others may publish the service's ticks. */
    zrkapi_ServiceRegistrationOptions* const registration = zrkapi_ServiceRegistrationOptions_create();
    zrkapi_ServiceRegistrationOptions_setPartsToRegister(registration, ZRKAPI_REGISTRATIONPARTS_OPERATIONS);
    while (isStarted && !hasEnded &&
           zrkapi_ProviderSession_registerService(session, SERVICE, NULL, registration) != 0) {
        sleep(RETRY_PAUSE_MS / 1000); /* "ServiceRegisterFailure" has said why */
    }
    zrkapi_ServiceRegistrationOptions_destroy(registration);

    catchInterrupt();
    while (isStarted && !isInterrupted && !hasEnded) sleep(1); /* or until Ctrl-C */

    if (isInterrupted) check(zrkapi_ProviderSession_deregisterService(session, SERVICE));
    zrkapi_ProviderSession_destroy(session); /* waits until the last event has been handled */
    return isInterrupted ? 0 : 1;
}
