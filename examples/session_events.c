/* Connects to a server and prints every event, until Ctrl-C. For TLS it takes a client's credentials too:
 *
 *     session_events HOST PORT [CLIENT.p12 PASSWORD TRUSTED.p7] */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <zrkapi.h>

static volatile sig_atomic_t isInterrupted = 0;

static void interrupt(int signalNumber) {
    (void)signalNumber;
    isInterrupted = 1;
}

static void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n", zrkapi_getLastErrorDescription(code));
    exit(1);
}

static int writeText(const char* text, int length, void* stream) {
    return (int)fwrite(text, 1, (size_t)length, stream);
}

/* Returns whether there will be no more events. */
static int printMessages(zrkapi_Event* event) {
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    zrkapi_Message* message;
    int isLast = 0;
    while (zrkapi_MessageIterator_next(messages, &message) == 0) {
        const char* const type = zrkapi_Message_typeString(message);
        zrkapi_Message_print(message, writeText, stdout, 0, 4);
        isLast |= strcmp(type, "SessionTerminated") == 0 || strcmp(type, "SessionStartupFailure") == 0;
    }
    zrkapi_MessageIterator_destroy(messages);
    fflush(stdout);
    return isLast;
}

int main(int argc, char** argv) {
    if (argc != 3 && argc != 6) {
        fprintf(stderr, "session_events HOST PORT [CLIENT.p12 PASSWORD TRUSTED.p7]\n");
        return 1;
    }
    signal(SIGINT, interrupt);

    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    check(zrkapi_SessionOptions_setServerAddress(options, argv[1], (unsigned short)atoi(argv[2]), 0));
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    if (argc == 6) {
        zrkapi_TlsOptions* const tls = zrkapi_TlsOptions_createFromFiles(argv[3], argv[4], argv[5]);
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
