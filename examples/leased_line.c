/* A program on a leased line: asks the network which servers it is to use, and connects to them. The password of its
 * credentials comes from the environment variable KEY_PASSWORD.
 *
 *     leased_line 8194|8196 CLIENT.p12 TRUSTED.p7 */
#include "example.h"

static void printServers(zrkapi_SessionOptions* options) {
    for (int i = 0; i < zrkapi_SessionOptions_numServerAddresses(options); ++i) {
        const char* host;
        unsigned short port;
        check(zrkapi_SessionOptions_getServerAddress(options, &host, &port, (size_t)i));
        printf("Server %s:%d\n", host, port);
    }
}

static void printEvents(zrkapi_Session* session) {
    for (zrkapi_Event* event; zrkapi_Session_tryNextEvent(session, &event) == 0; zrkapi_Event_release(event)) {
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) printMessage(message);
        zrkapi_MessageIterator_destroy(messages);
    }
}

int main(int argc, char** argv) {
    if (argc != 4) {
        fprintf(stderr, "leased_line 8194|8196 CLIENT.p12 TRUSTED.p7\n");
        return 1;
    }
    zrkapi_TlsOptions* const tls = createTlsOptions(argv[2], argv[3]);
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    check(zrkapi_WyvUtil_getOptionsForLeasedLines(options, tls, atoi(argv[1])));
    printServers(options);

    zrkapi_Session* const session = zrkapi_Session_create(options, NULL, NULL, NULL);
    const int isStarted = zrkapi_Session_start(session) == 0;
    check(zrkapi_Session_stop(session));
    printEvents(session);

    zrkapi_Session_destroy(session);
    zrkapi_SessionOptions_destroy(options);
    zrkapi_TlsOptions_destroy(tls);
    return !isStarted;
}
