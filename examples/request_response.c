/* Opens a service and asks it for closing prices: for a list that travels in parts, whose responses come among the
 * session's events; then for one symbol, whose response comes on a queue of its own.
 *
 *     request_response HOST PORT [SYMBOL...] */
#include "example.h"

#define SERVICE "//zrk/refdata"

enum Progress { WAITING, DONE, FAILED };

static void sendRequest(zrkapi_Session* session, char** symbols, int numSymbols, zrkapi_EventQueue* queue) {
    zrkapi_Service* service;
    zrkapi_Request* request;
    zrkapi_Element* list;
    check(zrkapi_Session_getService(session, &service, SERVICE));
    check(zrkapi_Service_createRequest(service, &request, "ClosingPrices"));
    check(zrkapi_Element_getElement(zrkapi_Request_elements(request), &list, "symbols", NULL));
    for (int i = 0; i < numSymbols; ++i) {
        check(zrkapi_Element_setValueString(list, symbols[i], ZRKAPI_ELEMENT_INDEX_END));
    }
    zrkapi_CorrelationId id = idOf(1); /* free again with the final response */
    check(zrkapi_Session_sendRequest(session, request, &id, NULL, queue, NULL, 0));
    zrkapi_Request_destroy(request);
}

static void printPrices(zrkapi_Message* response) {
    zrkapi_Element* prices;
    check(zrkapi_Element_getElement(zrkapi_Message_elements(response), &prices, "prices", NULL));
    for (size_t i = 0; i < zrkapi_Element_numValues(prices); ++i) {
        zrkapi_Element *price, *field;
        const char* symbol;
        double close;
        check(zrkapi_Element_getValueAsElement(prices, &price, i));
        check(zrkapi_Element_getElement(price, &field, "symbol", NULL));
        check(zrkapi_Element_getValueAsString(field, &symbol, 0));
        if (zrkapi_Element_hasElement(price, "close", NULL)) {
            check(zrkapi_Element_getElement(price, &field, "close", NULL));
            check(zrkapi_Element_getValueAsFloat64(field, &close, 0));
            printf("  %s %8.2f\n", symbol, close);
        } else {
            printf("  %s not listed\n", symbol);
        }
    }
}

/* Says whether the open or the request that we wait for has ended with this event, and releases it. */
static enum Progress handleEvent(zrkapi_Event* event) {
    const int type = zrkapi_Event_eventType(event);
    enum Progress progress = type == ZRKAPI_EVENTTYPE_RESPONSE ? DONE : WAITING;
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        if (type == ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE || type == ZRKAPI_EVENTTYPE_RESPONSE) {
            puts(type == ZRKAPI_EVENTTYPE_RESPONSE ? "Final response" : "Partial response");
            printPrices(message);
        } else if (hasType(message, "ServiceOpened")) {
            progress = DONE;
        } else if (hasType(message, "ServiceOpenFailure") || hasType(message, "RequestFailure") ||
                   isLastMessage(message)) {
            printMessage(message);
            progress = FAILED;
        }
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
    return progress;
}

/* On the queue, or without one on the session. Returns whether it went well. */
static int waitForEnd(zrkapi_Session* session, zrkapi_EventQueue* queue) {
    enum Progress progress = WAITING;
    while (progress == WAITING) {
        zrkapi_Event* event;
        if (queue) {
            event = zrkapi_EventQueue_nextEvent(queue, 0);
        } else {
            check(zrkapi_Session_nextEvent(session, &event, 0));
        }
        progress = handleEvent(event);
    }
    return progress == DONE;
}

static int askTwice(zrkapi_Session* session, char** symbols, int numSymbols) {
    zrkapi_CorrelationId id = idOf(1);
    check(zrkapi_Session_openServiceAsync(session, SERVICE, &id));
    if (!waitForEnd(session, NULL)) return 0;

    sendRequest(session, symbols, numSymbols, NULL);
    if (!waitForEnd(session, NULL)) return 0;

    puts("Once more, on a queue of its own:");
    zrkapi_EventQueue* const queue = zrkapi_EventQueue_create();
    sendRequest(session, symbols, 1, queue);
    const int isAnswered = waitForEnd(session, queue);
    zrkapi_EventQueue_destroy(queue);
    return isAnswered;
}

int main(int argc, char** argv) {
    static char* someSymbols[] = {"ALDR", "ASPN", "BRCH", "CEDR", "ELMS", "YEWS", "ROWN"};
    if (argc < 3) {
        fprintf(stderr, "request_response HOST PORT [SYMBOL...]\n");
        return 1;
    }
    char** const symbols = argc > 3 ? argv + 3 : someSymbols;
    const int numSymbols = argc > 3 ? argc - 3 : (int)(sizeof someSymbols / sizeof *someSymbols);

    zrkapi_SessionOptions* const options = createOptions(argv[1], argv[2]);
    zrkapi_Session* const session = zrkapi_Session_create(options, NULL, NULL, NULL);
    zrkapi_SessionOptions_destroy(options);

    /* A session that doesn't start says why in its last event. */
    const int isWell =
        zrkapi_Session_start(session) == 0 ? askTwice(session, symbols, numSymbols) : waitForEnd(session, NULL);
    zrkapi_Session_destroy(session);
    return isWell ? 0 : 1;
}
