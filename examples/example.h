/* What the examples share, in C and in C++: checking a code, printing a message, and Ctrl-C. */
#ifndef EXAMPLE_H
#define EXAMPLE_H

#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <zrkapi.h>

/* Ends the program with the library's reason, unless the code is 0. */
static inline void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n", zrkapi_getLastErrorDescription(code));
    exit(1);
}

/* The options of a session with that server, which connects again when the connection is lost. */
static inline zrkapi_SessionOptions* createOptions(const char* host, const char* port) {
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    check(zrkapi_SessionOptions_setServerAddress(options, host, (unsigned short)atoi(port), 0));
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    return options;
}

/* A correlation id that is a number. */
static inline zrkapi_CorrelationId idOf(uint64_t number) {
    zrkapi_CorrelationId id;
    memset(&id, 0, sizeof id);
    id.size = sizeof id;
    id.valueType = ZRKAPI_CORRELATION_INT;
    id.value.intValue = number;
    return id;
}

static inline int hasType(zrkapi_Message* message, const char* type) {
    return strcmp(zrkapi_Message_typeString(message), type) == 0;
}

/* Whether the session has ended with this message: there will be no more events. */
static inline int isLastMessage(zrkapi_Message* message) {
    return hasType(message, "SessionTerminated") || hasType(message, "SessionStartupFailure");
}

static inline int writeText(const char* text, int length, void* file) {
    return (int)fwrite(text, 1, (size_t)length, (FILE*)file);
}

/* At once, also into a pipe. */
static inline void printMessage(zrkapi_Message* message) {
    check(zrkapi_Message_print(message, writeText, stdout, 0, 4));
    fflush(stdout);
}

/* After catchInterrupt(), Ctrl-C only sets isInterrupted. */
static volatile sig_atomic_t isInterrupted = 0;

static inline void noteInterrupt(int signalNumber) {
    (void)signalNumber;
    isInterrupted = 1;
}

static inline void catchInterrupt(void) { signal(SIGINT, noteInterrupt); }

#endif
