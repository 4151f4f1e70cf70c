/* What the examples share, in C and in C++: checking a code, printing a message, Ctrl-C, and what it takes to live
 * through a restart of the network. */
#ifndef EXAMPLE_H
#define EXAMPLE_H

#ifndef _POSIX_C_SOURCE
#define _POSIX_C_SOURCE 200809L /* for clock_gettime */
#endif
#include <limits.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <zrkapi.h>

/* Ends the program with the library's reason, unless the code is 0. */
static inline void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n", zrkapi_getLastErrorDescription(code));
    exit(1);
}

/* The options of a session with that server, which connects again whenever the connection is lost, and goes on trying
 * until the server is back. Until it is there, zrkapi_Session_start doesn't return: use zrkapi_Session_startAsync where
 * Ctrl-C should end the program meanwhile. */
static inline zrkapi_SessionOptions* createOptions(const char* host, const char* port) {
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    check(zrkapi_SessionOptions_setServerAddress(options, host, (unsigned short)atoi(port), 0));
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    zrkapi_SessionOptions_setNumStartAttempts(options, INT_MAX);
    return options;
}

/* A client's credentials, and the certificates that it trusts. The password comes from the environment: the library
 * writes the command line into its log, and sends it to the servers. */
static inline zrkapi_TlsOptions* createTlsOptions(const char* credentialsFile, const char* trustedCertificatesFile) {
    return zrkapi_TlsOptions_createFromFiles(credentialsFile, getenv("KEY_PASSWORD"), trustedCertificatesFile);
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

/* How long the network is left alone before it is asked again for what it has refused or ended. */
enum { RETRY_PAUSE_MS = 2000 };

/* Milliseconds on a clock that nobody sets. */
static inline long long nowMs(void) {
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000LL + now.tv_nsec / 1000000;
}

/* Whether it is time, which begins as 0; then it is time again after the interval. */
static inline int isDue(long long* timeMs, int intervalMs) {
    const long long now = nowMs();
    if (now < *timeMs) return 0;
    *timeMs = now + intervalMs;
    return 1;
}

/* Whether a subscription or a request template has ended with this message. */
static inline int isEnd(zrkapi_Message* message) {
    return hasType(message, "SubscriptionFailure") || hasType(message, "SubscriptionTerminated") ||
           hasType(message, "RequestTemplateTerminated");
}

/* Whether what has ended with this message is worth another try: unless the topic doesn't exist, or the program or a
 * revocation has cancelled it. */
static inline int isWorthRetrying(zrkapi_Message* message) {
    zrkapi_Element *reason, *element;
    const char* category = ""; /* which may be missing */
    check(zrkapi_Element_getElement(zrkapi_Message_elements(message), &reason, "reason", NULL));
    if (zrkapi_Element_getElement(reason, &element, "category", NULL) == 0) {
        check(zrkapi_Element_getValueAsString(element, &category, 0));
    }
    return strcmp(category, "BAD_TOPIC") != 0 && strcmp(category, "CANCELED") != 0;
}

/* The text of a field, or "-" where it is missing or null, as most are in a tick with only what has changed. */
static inline const char* textOf(zrkapi_Element* parent, const char* name) {
    zrkapi_Element* field;
    const char* text;
    const int isThere = zrkapi_Element_getElement(parent, &field, name, NULL) == 0 &&
                        zrkapi_Element_getValueAsString(field, &text, 0) == 0;
    return isThere ? text : "-";
}

static inline int writeText(const char* text, int length, void* file) {
    return (int)fwrite(text, 1, (size_t)length, (FILE*)file);
}

/* At once, also into a pipe. */
static inline void printMessage(zrkapi_Message* message) {
    check(zrkapi_Message_print(message, writeText, stdout, 0, 4));
    fflush(stdout);
}

/* After catchInterrupt(), Ctrl-C only sets isInterrupted; a second one ends the program at once. */
static volatile sig_atomic_t isInterrupted = 0;

static inline void noteInterrupt(int signalNumber) {
    isInterrupted = 1;
    signal(signalNumber, SIG_DFL);
}

static inline void catchInterrupt(void) { signal(SIGINT, noteInterrupt); }

#endif
