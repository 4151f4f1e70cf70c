/* Connects to a server and prints every event, until Ctrl-C. For TLS it takes a client's credentials too, and their
 * password from the environment variable KEY_PASSWORD:
 *
 *     session_events HOST PORT [CLIENT.p12 TRUSTED.p7] */
#include "example.h"

/* Returns whether there will be no more events. */
static int printMessages(zrkapi_Event* event) {
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    zrkapi_Message* message;
    int isLast = 0;
    while (zrkapi_MessageIterator_next(messages, &message) == 0) {
        printMessage(message);
        isLast |= isLastMessage(message);
    }
    zrkapi_MessageIterator_destroy(messages);
    return isLast;
}

int main(int argc, char** argv) {
    if (argc != 3 && argc != 5) {
        fprintf(stderr, "session_events HOST PORT [CLIENT.p12 TRUSTED.p7]\n");
        return 1;
    }
    catchInterrupt();

    zrkapi_SessionOptions* const options = createOptions(argv[1], argv[2]);
    if (argc == 5) {
        zrkapi_TlsOptions* const tls = createTlsOptions(argv[3], argv[4]);
        zrkapi_SessionOptions_setTlsOptions(options, tls);
        zrkapi_TlsOptions_destroy(tls);
    }
    zrkapi_Session* const session = zrkapi_Session_create(options, NULL, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_Session_startAsync(session));

    for (int isLast = 0; !isLast;) {
        zrkapi_Event* event;
        check(zrkapi_Session_nextEvent(session, &event, 100)); /* 0.1 s: then looks for Ctrl-C again */
        isLast = printMessages(event);
        zrkapi_Event_release(event);
        if (isInterrupted) check(zrkapi_Session_stopAsync(session)); /* once more does no harm */
    }
    zrkapi_Session_destroy(session);
    return 0;
}
