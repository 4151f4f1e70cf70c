/* The C interface of zrkapi: sessions to a market-data and request/response service network.
 *
 * A program fills zrkapi_SessionOptions, creates and starts a zrkapi_Session, and reads its events: one by one with
 * zrkapi_Session_nextEvent, or in a handler that the library calls. It subscribes to topics and sends requests under
 * correlation ids of its choice; the messages in the events carry them again.
 *
 * What holds everywhere:
 * - Functions that return a code return 0 on success. On failure zrkapi_getLastErrorDescription tells the calling
 *   thread why, and nothing has been changed or written, but an UNSET correlation id may have been filled. Where a
 *   call waits for the network, to start a session or to open or register a service, the code is a number of its own,
 *   and the event that comes says why.
 * - Whatever a function named _create or _duplicate returns belongs to the caller, who gives it back with _destroy or
 *   _release. All other handles and texts are borrowed, unless it says otherwise. They live as long as the object that
 *   they came from, texts only until that is changed.
 * - Texts that are passed in are copied. Lengths are in bytes; a length of 0 or less means an empty text.
 * - Sessions, events, messages, event queues, dispatchers, identities and names may be used by any number of threads at
 *   once; options, lists and requests by one thread at a time.
 * - A null handle is refused, with ZRKAPI_ERROR_ILLEGAL_ARG or, where no code is returned, with null or 0. Functions
 *   named _destroy or _release ignore it.
 * - "A SERVICE_STATUS event" is one of type ZRKAPI_EVENTTYPE_SERVICE_STATUS, and so on. Names such as "ServiceOpened"
 *   are the types of messages. */
#ifndef INCLUDED_ZRKAPI_H
#define INCLUDED_ZRKAPI_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct zrkapi_AbstractSession zrkapi_AbstractSession;
typedef struct zrkapi_Constant zrkapi_Constant;
typedef struct zrkapi_ConstantList zrkapi_ConstantList;
typedef struct zrkapi_Element zrkapi_Element;
typedef struct zrkapi_Event zrkapi_Event;
typedef struct zrkapi_EventDispatcher zrkapi_EventDispatcher;
typedef struct zrkapi_EventFormatter zrkapi_EventFormatter;
typedef struct zrkapi_EventQueue zrkapi_EventQueue;
typedef struct zrkapi_Identity zrkapi_Identity;
typedef struct zrkapi_Message zrkapi_Message;
typedef struct zrkapi_MessageIterator zrkapi_MessageIterator;
typedef struct zrkapi_Name zrkapi_Name;
typedef struct zrkapi_Operation zrkapi_Operation;
typedef struct zrkapi_ProviderSession zrkapi_ProviderSession;
typedef struct zrkapi_Request zrkapi_Request;
typedef struct zrkapi_RequestTemplate zrkapi_RequestTemplate;
typedef struct zrkapi_ResolutionList zrkapi_ResolutionList;
typedef struct zrkapi_SchemaElementDefinition zrkapi_SchemaElementDefinition;
typedef struct zrkapi_SchemaTypeDefinition zrkapi_SchemaTypeDefinition;
typedef struct zrkapi_Service zrkapi_Service;
typedef struct zrkapi_ServiceRegistrationOptions zrkapi_ServiceRegistrationOptions;
typedef struct zrkapi_Session zrkapi_Session;
typedef struct zrkapi_SessionOptions zrkapi_SessionOptions;
typedef struct zrkapi_SubscriptionItr zrkapi_SubscriptionItr;
typedef struct zrkapi_SubscriptionList zrkapi_SubscriptionList;
typedef struct zrkapi_TlsOptions zrkapi_TlsOptions;
typedef struct zrkapi_Topic zrkapi_Topic;
typedef struct zrkapi_TopicList zrkapi_TopicList;

/* Functions named _print build the whole text and pass it to this function in one call, with the stream that they were
 * given. What it returns doesn't count. The text is indented by the level times the spaces per level, or stands on one
 * line when the spaces are negative. */
typedef int (*zrkapi_StreamWriter)(const char* data, int length, void* stream);

#pragma GCC visibility push(default)

/* ---- Errors ---- */

/* Bits 16 to 23 of a code are its class. */
enum {
    ZRKAPI_ERROR_UNKNOWN = 1,
    ZRKAPI_ERROR_ILLEGAL_ACCESS = 3,
    ZRKAPI_ERROR_INTERNAL_ERROR = 6,
    ZRKAPI_ERROR_CODEC_FAILURE = 0xA,
    ZRKAPI_ERROR_LOGON_LOOKUP_FAILED = 0x11,
    ZRKAPI_ERROR_DS_LOOKUP_FAILED = 0x12,
    ZRKAPI_ERROR_ILLEGAL_STATE = 0x10009,
    ZRKAPI_ERROR_ILLEGAL_ARG = 0x20002,
    ZRKAPI_ERROR_INVALID_SESSION = 0x20004,
    ZRKAPI_ERROR_DUPLICATE_CORRELATIONID = 0x20005,
    ZRKAPI_ERROR_RESOLVE_FAILED = 0x30007,
    ZRKAPI_ERROR_CONNECT_FAILED = 0x30008,
    ZRKAPI_ERROR_IO_ERROR = 0x3000E,
    ZRKAPI_ERROR_INVALID_CONVERSION = 0x4000C,
    ZRKAPI_ERROR_INDEX_OUT_OF_RANGE = 0x5000B,
    ZRKAPI_ERROR_ITEM_NOT_FOUND = 0x6000D,
    ZRKAPI_ERROR_CORRELATION_NOT_FOUND = 0x6000F,
    ZRKAPI_ERROR_SERVICE_NOT_FOUND = 0x60010,
    ZRKAPI_ERROR_DS_PROPERTY_NOT_FOUND = 0x60014,
    ZRKAPI_ERROR_UNSUPPORTED_OPERATION = 0x80013
};
enum {
    ZRKAPI_ERRORCLASS_MASK = 0xFF0000,
    ZRKAPI_ERRORCLASS_GENERIC = 0,
    ZRKAPI_ERRORCLASS_INVALID_STATE = 0x10000,
    ZRKAPI_ERRORCLASS_INVALID_ARGUMENT = 0x20000,
    ZRKAPI_ERRORCLASS_CONNECTION = 0x30000,
    ZRKAPI_ERRORCLASS_CONVERSION = 0x40000,
    ZRKAPI_ERRORCLASS_INDEX = 0x50000,
    ZRKAPI_ERRORCLASS_NOT_FOUND = 0x60000,
    ZRKAPI_ERRORCLASS_FIELD_NOT_FOUND = 0x70000,
    ZRKAPI_ERRORCLASS_UNSUPPORTED = 0x80000
};

/* The text of the calling thread's last failure if that had this code, else the name of the code. A success in between
 * changes nothing; the thread's next failure overwrites the text. */
const char* zrkapi_getLastErrorDescription(int code);

/* The same with the class of the code; the text is cut to 255 characters. */
typedef struct {
    int32_t errorClass;
    char description[256];
} zrkapi_ErrorInfo;
int zrkapi_getErrorInfo(zrkapi_ErrorInfo* info, int code);

/* ---- The library itself ---- */

/* The version of the library that runs, which can be newer than this header. Any argument may be null. */
void zrkapi_getVersionInfo(int* major, int* minor, int* patch, int* build);

/* Seven hexadecimal digits that tell one build from another. */
const char* zrkapi_getVersionIdentifier(void);

/* Writes at most size bytes, with a NUL at the end, and returns the length of the whole text. It reads "Not supported":
 * the library keeps no account of its memory. */
int zrkapi_DiagnosticsUtil_memoryInfo(char* buffer, size_t size);

/* ---- Names ----
 * A name is a text that the library knows by one handle for the life of the process. Elements are found faster by a
 * name than by a text, and equal names are equal pointers. */

/* The name of a text, which is made if need be. The same text always gives the same handle. */
zrkapi_Name* zrkapi_Name_create(const char* text);

/* Does nothing: names stay. */
void zrkapi_Name_destroy(zrkapi_Name* name);

/* Returns the name itself. */
zrkapi_Name* zrkapi_Name_duplicate(zrkapi_Name* name);

/* 1 if the name has this text, else 0. */
int zrkapi_Name_equalsStr(zrkapi_Name* name, const char* text);

/* The text, which stays valid until the process ends, and its length. */
const char* zrkapi_Name_string(zrkapi_Name* name);
size_t zrkapi_Name_length(zrkapi_Name* name);

/* The name of a text if there is one already, else null. */
zrkapi_Name* zrkapi_Name_findName(const char* text);

/* ---- Correlation ids ----
 * A program gives one to every request and subscription; the messages that belong to it carry the same id. It may hold
 * a number or a pointer. Zero the whole record, then set the type and the value:
 *
 *     zrkapi_CorrelationId id = {0};
 *     id.valueType = ZRKAPI_CORRELATION_INT;
 *     id.value.intValue = 42;
 *
 * An id that is left UNSET is filled by the function that takes it, with a number that no other id of the process has;
 * its type is then AUTOGEN. Programs can't make ids of that type themselves, nor use one for a second request. A call
 * that is then refused has filled it too: for another try, set it to UNSET again. Two ids are the same when their
 * types, their class ids and their number or pointer are. */
enum {
    ZRKAPI_CORRELATION_UNSET = 0,
    ZRKAPI_CORRELATION_INT = 1,
    ZRKAPI_CORRELATION_POINTER = 2,
    ZRKAPI_CORRELATION_AUTOGEN = 3
};

/* A pointer may have a manager that keeps alive what it points to. The library calls it with ZRKAPI_POINTER_COPY after
 * it has copied the source to the target, and with ZRKAPI_POINTER_DESTROY, and no source, before such a copy goes: once
 * for every copy, on any thread. Ids that functions hand out are plain copies, and the manager isn't called for them.
 */
enum { ZRKAPI_POINTER_COPY = 1, ZRKAPI_POINTER_DESTROY = -1 };
typedef struct zrkapi_ManagedPointer zrkapi_ManagedPointer;
typedef int (*zrkapi_PointerManager)(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation);
struct zrkapi_ManagedPointer {
    void* pointer;
    union {
        int intValue;
        void* pointerValue;
    } userData[4]; /* for the manager */
    zrkapi_PointerManager manager;
};

/* In languages without bit-fields: a 32-bit number, size + 256 * valueType + 4096 * classId, and behind it the value,
 * aligned like a pointer. */
typedef struct {
    uint32_t size : 8, valueType : 4, classId : 16, reserved : 4; /* the class id is the program's own */
    union {
        uint64_t intValue;
        zrkapi_ManagedPointer pointerValue;
    } value;
} zrkapi_CorrelationId;

/* ---- Dates and times ----
 * Not all of a value travels. A tick whose type has only simple elements keeps a TIME to the second, a DATETIME to the
 * millisecond and only between 1970 and 2106, and no offset of a DATE or TIME. Other ticks keep microseconds, requests
 * and responses milliseconds. Where an offset travels, a value without one arrives as UTC, with ZRKAPI_DATETIME_OFFSET
 * set, and a time of day with ZRKAPI_DATETIME_FRACTION: set them too in what you compare with it. A received DATE or
 * TIME can have no parts, and is then refused when it is copied. */

/* Which members are set. */
enum {
    ZRKAPI_DATETIME_YEAR = 0x01,
    ZRKAPI_DATETIME_MONTH = 0x02,
    ZRKAPI_DATETIME_DAY = 0x04,
    ZRKAPI_DATETIME_OFFSET = 0x08,
    ZRKAPI_DATETIME_HOURS = 0x10,
    ZRKAPI_DATETIME_MINUTES = 0x20,
    ZRKAPI_DATETIME_SECONDS = 0x40,
    ZRKAPI_DATETIME_FRACTION = 0x80, /* milliseconds and picoseconds */
    ZRKAPI_DATETIME_DATE = 0x07,
    ZRKAPI_DATETIME_TIME = 0x70
};
typedef struct {
    uint8_t parts, hours, minutes, seconds;
    uint16_t milliseconds;
    uint8_t month, day;
    uint16_t year;
    int16_t offset; /* minutes east of UTC, less than a day */
} zrkapi_Datetime;
typedef struct {
    zrkapi_Datetime datetime;
    uint32_t picoseconds; /* below the milliseconds */
} zrkapi_HighPrecisionDatetime;
typedef struct {
    int64_t nanosecondsSinceEpoch; /* 1970-01-01T00:00:00 UTC */
} zrkapi_TimePoint;

/* Negative, 0 or positive, as the first value is earlier, equal or later. Only values that have the same parts compare
 * as times. */
int zrkapi_Datetime_compare(zrkapi_Datetime lhs, zrkapi_Datetime rhs);
int zrkapi_HighPrecisionDatetime_compare(const zrkapi_HighPrecisionDatetime* lhs,
                                         const zrkapi_HighPrecisionDatetime* rhs);

/* Writes the parts that are set, such as 2013-05-07T14:03:09.250+01:30. */
int zrkapi_Datetime_print(const zrkapi_Datetime* value, zrkapi_StreamWriter writer, void* stream, int level,
                          int spacesPerLevel);
int zrkapi_HighPrecisionDatetime_print(const zrkapi_HighPrecisionDatetime* value, zrkapi_StreamWriter writer,
                                       void* stream, int level, int spacesPerLevel);

/* Sets all parts to the time in UTC. The offset is stored beside them and doesn't shift them. */
int zrkapi_HighPrecisionDatetime_fromTimePoint(zrkapi_HighPrecisionDatetime* value, const zrkapi_TimePoint* time,
                                               short offsetMinutes);

/* The time of the system's clock. */
int zrkapi_HighResolutionClock_now(zrkapi_TimePoint* now);

/* The end minus the start. */
long long zrkapi_TimePointUtil_nanosecondsBetween(const zrkapi_TimePoint* start, const zrkapi_TimePoint* end);

/* ---- Session options ----
 * What a program chooses for its sessions. A session copies them when it is created; later changes don't reach it.
 * Setters refuse a value outside its limits with ZRKAPI_ERROR_ILLEGAL_ARG. Flags are 1 or 0, times in milliseconds. */

/* All options at the defaults given below. */
zrkapi_SessionOptions* zrkapi_SessionOptions_create(void);

/* A copy of the options; null for null. */
zrkapi_SessionOptions* zrkapi_SessionOptions_duplicate(const zrkapi_SessionOptions* options);

/* Sessions that were created with them go on. */
void zrkapi_SessionOptions_destroy(zrkapi_SessionOptions* options);

/* Makes the destination equal to the source. */
void zrkapi_SessionOptions_copy(zrkapi_SessionOptions* destination, const zrkapi_SessionOptions* source);

/* Writes every option. No password is shown. */
int zrkapi_SessionOptions_print(const zrkapi_SessionOptions* options, zrkapi_StreamWriter writer, void* stream,
                                int level, int spacesPerLevel);

/* The servers to connect to, the most wanted one first. At first there is only 127.0.0.1, port 8194, which these two
 * change. */
int zrkapi_SessionOptions_setServerHost(zrkapi_SessionOptions* options, const char* host);
int zrkapi_SessionOptions_setServerPort(zrkapi_SessionOptions* options, unsigned short port);
const char* zrkapi_SessionOptions_serverHost(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_serverPort(zrkapi_SessionOptions* options);

/* Replaces the server at an index, or adds one when the index is the number of servers. Any higher index is
 * ZRKAPI_ERROR_INDEX_OUT_OF_RANGE. */
int zrkapi_SessionOptions_setServerAddress(zrkapi_SessionOptions* options, const char* host, unsigned short port,
                                           size_t index);

/* Later servers move up. The first one can't be removed. */
int zrkapi_SessionOptions_removeServerAddress(zrkapi_SessionOptions* options, size_t index);

/* The number of servers, at least 1, and the one at an index; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is none. */
int zrkapi_SessionOptions_numServerAddresses(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_getServerAddress(zrkapi_SessionOptions* options, const char** host, unsigned short* port,
                                           size_t index);

/* Uses TLS with a copy of these options, on connections whose server asks for it: SessionConnectionUp messages say how
 * each one is protected. Without TLS options connections are plain TCP. */
void zrkapi_SessionOptions_setTlsOptions(zrkapi_SessionOptions* options, const zrkapi_TlsOptions* tlsOptions);

/* How long the look-up of a server's host name may take, then the TCP connect, and then the handshake: 1 to 120000 ms
 * for each, default 5000, rounded up to whole seconds; the look-up has one second more. A start waits at most as long
 * again for the server to tell of its cluster. */
int zrkapi_SessionOptions_setConnectTimeout(zrkapi_SessionOptions* options, unsigned int timeoutMs);
int zrkapi_SessionOptions_connectTimeout(zrkapi_SessionOptions* options);

/* Whether to connect again after a connection failed or was lost, at once and then every 3 s; default 0. Alone it
 * doesn't survive a restart of the only server, which refuses connections for a while: allow it several start attempts.
 */
void zrkapi_SessionOptions_setAutoRestartOnDisconnection(zrkapi_SessionOptions* options, int flag);
int zrkapi_SessionOptions_autoRestartOnDisconnection(zrkapi_SessionOptions* options);

/* After how many failures in a row a server is given up, where connections are made again; default 1. A negative number
 * counts as 1; INT_MAX never gives up. While one server is connected, no other is given up: each is tried every 3 s. A
 * session that has given up all its servers ends. zrkapi_Session_start can take as long as all the attempts,
 * zrkapi_Session_startAsync doesn't. */
void zrkapi_SessionOptions_setNumStartAttempts(zrkapi_SessionOptions* options, int count);
int zrkapi_SessionOptions_numStartAttempts(zrkapi_SessionOptions* options);

/* Whether to probe silent connections; default 1. After the inactivity time, at least 250 ms and by default 20000, a
 * probe is sent; the connection is lost when nothing has come back within the response time-out, above 0 and by default
 * 5000 ms. */
int zrkapi_SessionOptions_setKeepAliveEnabled(zrkapi_SessionOptions* options, int flag);
int zrkapi_SessionOptions_keepAliveEnabled(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(zrkapi_SessionOptions* options, int ms);
int zrkapi_SessionOptions_defaultKeepAliveInactivityTime(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(zrkapi_SessionOptions* options, int ms);
int zrkapi_SessionOptions_defaultKeepAliveResponseTimeout(zrkapi_SessionOptions* options);

/* 0, the default, or 1 for a terminal on this machine, of which only the first server address counts. The getter leaves
 * out the bit 16, an old compatibility flag. */
void zrkapi_SessionOptions_setClientMode(zrkapi_SessionOptions* options, int mode);
int zrkapi_SessionOptions_clientMode(zrkapi_SessionOptions* options);

/* How the session says who it is, as "Key=value;Key=value"; default empty. Null empties it. */
void zrkapi_SessionOptions_setAuthenticationOptions(zrkapi_SessionOptions* options, const char* text);
const char* zrkapi_SessionOptions_authenticationOptions(zrkapi_SessionOptions* options);

/* The service of subscriptions that name none, as "//namespace/service" of letters, digits and "-_."; default
 * "//zrk/mktdata". */
int zrkapi_SessionOptions_setDefaultSubscriptionService(zrkapi_SessionOptions* options, const char* service);
const char* zrkapi_SessionOptions_defaultSubscriptionService(zrkapi_SessionOptions* options);

/* What stands before a topic that doesn't begin with a slash; default "/ticker/". Slashes that are missing at either
 * end are added; null makes it "/". */
void zrkapi_SessionOptions_setDefaultTopicPrefix(zrkapi_SessionOptions* options, const char* prefix);
const char* zrkapi_SessionOptions_defaultTopicPrefix(zrkapi_SessionOptions* options);

/* A list of services, default "//zrk/mktdata;//zrk/refdata", kept for the program's own use: sessions don't read it. */
int zrkapi_SessionOptions_setDefaultServices(zrkapi_SessionOptions* options, const char* services);
const char* zrkapi_SessionOptions_defaultServices(zrkapi_SessionOptions* options);

/* Whether a message that serves several subscriptions comes once, with all their correlation ids, or once for each;
 * default 0, once for each. */
void zrkapi_SessionOptions_setAllowMultipleCorrelatorsPerMsg(zrkapi_SessionOptions* options, int flag);
int zrkapi_SessionOptions_allowMultipleCorrelatorsPerMsg(zrkapi_SessionOptions* options);

/* Whether subscription data carries the time at which it arrived, for zrkapi_Message_timeReceived; default 0. */
void zrkapi_SessionOptions_setRecordSubscriptionDataReceiveTimes(zrkapi_SessionOptions* options, int flag);
int zrkapi_SessionOptions_recordSubscriptionDataReceiveTimes(zrkapi_SessionOptions* options);

/* How many requests may wait for their responses on one connection; default 1024, and 0 sets no limit. Whatever is
 * asked for beyond that, subscriptions and services too, waits until something has ended or is cancelled: so questions
 * that nobody answers or cancels can make a session mute. */
void zrkapi_SessionOptions_setMaxPendingRequests(zrkapi_SessionOptions* options, int count);
int zrkapi_SessionOptions_maxPendingRequests(zrkapi_SessionOptions* options);

/* How many events may wait for the program; default 10000. When there are more, subscription data is dropped, and an
 * ADMIN event says how much: "DataLoss". Nothing else is ever dropped. Events of any size count alike: where ticks are
 * large, choose fewer. */
void zrkapi_SessionOptions_setMaxEventQueueSize(zrkapi_SessionOptions* options, size_t size);
size_t zrkapi_SessionOptions_maxEventQueueSize(zrkapi_SessionOptions* options);

/* How full that queue is, as a fraction of its size, when an ADMIN event brings "SlowConsumerWarning", and when another
 * one brings "SlowConsumerWarningCleared". The high mark is above 0 and at most 1, default 0.75; the low mark at least
 * 0 and below 1, default 0.5. Whether they fit together is checked when a session starts. */
int zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(zrkapi_SessionOptions* options, float fraction);
float zrkapi_SessionOptions_slowConsumerWarningHiWaterMark(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_setSlowConsumerWarningLoWaterMark(zrkapi_SessionOptions* options, float fraction);
float zrkapi_SessionOptions_slowConsumerWarningLoWaterMark(zrkapi_SessionOptions* options);

/* How long to wait for the network when the schema of a service is downloaded, default 60000 ms, and before, when the
 * service is looked up, default 120000 ms: in this order, whatever the names say. Both above 0. */
int zrkapi_SessionOptions_setServiceCheckTimeout(zrkapi_SessionOptions* options, int ms);
int zrkapi_SessionOptions_serviceCheckTimeout(zrkapi_SessionOptions* options);
int zrkapi_SessionOptions_setServiceDownloadTimeout(zrkapi_SessionOptions* options, int ms);
int zrkapi_SessionOptions_serviceDownloadTimeout(zrkapi_SessionOptions* options);

/* How long a provider's stop may wait until the servers have what was published: at least 0, default 2000 ms. */
int zrkapi_SessionOptions_setFlushPublishedEventsTimeout(zrkapi_SessionOptions* options, int ms);
int zrkapi_SessionOptions_flushPublishedEventsTimeout(zrkapi_SessionOptions* options);

/* ---- TLS options ----
 * The certificate and key of the client, and the certificates that it trusts. */

/* Without any certificates. */
zrkapi_TlsOptions* zrkapi_TlsOptions_create(void);

/* Credentials are a PKCS#12 bundle, trusted certificates a PKCS#7 structure in DER form. The files are read when a
 * session starts, which fails when they are missing or can't be used. The session keeps to what they held then, also
 * when it connects again: after a renewal, make a new session. The password opens the credentials; it is never printed
 * or logged. Null counts as an empty text.
 *
 * Trust only the authority of the network itself: a server is accepted with every certificate under it, whatever its
 * name, also with a client's unless that is restricted to clients. */
zrkapi_TlsOptions* zrkapi_TlsOptions_createFromFiles(const char* credentialsFile, const char* credentialsPassword,
                                                     const char* trustedCertificatesFile);

/* The same from memory, which is copied. */
zrkapi_TlsOptions* zrkapi_TlsOptions_createFromBlobs(const char* credentials, int credentialsLength,
                                                     const char* credentialsPassword, const char* trustedCertificates,
                                                     int trustedCertificatesLength);

/* A copy of the options. */
zrkapi_TlsOptions* zrkapi_TlsOptions_duplicate(const zrkapi_TlsOptions* options);

/* Makes the destination equal to the source. */
void zrkapi_TlsOptions_copy(zrkapi_TlsOptions* destination, const zrkapi_TlsOptions* source);

/* Session options that were given them keep their copy. */
void zrkapi_TlsOptions_destroy(zrkapi_TlsOptions* options);

/* How long the TLS handshake may take; 0 or less sets the default, 10000 ms. The connect time-out bounds it too. */
void zrkapi_TlsOptions_setTlsHandshakeTimeoutMs(zrkapi_TlsOptions* options, int ms);

/* Only stored and printed, by default as 20000 ms: no lists of revoked certificates are fetched. */
void zrkapi_TlsOptions_setCrlFetchTimeoutMs(zrkapi_TlsOptions* options, int ms);

/* ---- Events ----
 * An event carries messages of one kind, in their order; one with ticks has none when its subscriptions have ended. */
enum {
    ZRKAPI_EVENTTYPE_ADMIN = 1,
    ZRKAPI_EVENTTYPE_SESSION_STATUS = 2,
    ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS = 3,
    ZRKAPI_EVENTTYPE_REQUEST_STATUS = 4,
    ZRKAPI_EVENTTYPE_RESPONSE = 5,
    ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE = 6, /* more will follow */
    ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA = 8,
    ZRKAPI_EVENTTYPE_SERVICE_STATUS = 9,
    ZRKAPI_EVENTTYPE_TIMEOUT = 10, /* nothing came in time; carries no message */
    ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS = 11,
    ZRKAPI_EVENTTYPE_RESOLUTION_STATUS = 12,
    ZRKAPI_EVENTTYPE_TOPIC_STATUS = 13,
    ZRKAPI_EVENTTYPE_TOKEN_STATUS = 14,
    ZRKAPI_EVENTTYPE_REQUEST = 15
};

/* The library's own messages, by the type of their event, with their elements. Some elements can be missing; [] marks
 * an array. A reason has the elements source, errorCode, category, description and subcategory; a "reason as text" is a
 * text for people.
 *
 *     SESSION_STATUS       SessionStarted: initialEndpoints[]
 *                          SessionStartupFailure: reason
 *                          SessionTerminated
 *                          SessionConnectionUp: server, serverId, encryptionStatus, encryptionCipher
 *                          SessionConnectionDown: server, serverId
 *                          SessionClusterInfo: name, endpoints[]
 *                          SessionClusterUpdate: name, endpointsAdded[], endpointsRemoved[]
 *     ADMIN                SlowConsumerWarning
 *                          SlowConsumerWarningCleared: eventsDropped
 *                          DataLoss: id, source, numMessagesDropped
 *                          RequestTemplateAvailable: boundTo
 *                          RequestTemplatePending
 *                          RequestTemplateTerminated: reason
 *     SUBSCRIPTION_STATUS  SubscriptionStarted: streamIds[], receivedFrom, exceptions[], resubscriptionId,
 *                                               reason as text
 *                          SubscriptionFailure: reason, failureDetails[], resubscriptionId
 *                          SubscriptionTerminated: reason
 *                          SubscriptionStreamsActivated, SubscriptionStreamsDeactivated: streams[], reason as text
 *     REQUEST_STATUS       RequestFailure: reason
 *     SERVICE_STATUS       ServiceOpened, ServiceRegistered, ServiceDeregistered: serviceName
 *                          ServiceOpenFailure, ServiceRegisterFailure: serviceName, reason
 *                          ServiceUp, ServiceDown: serviceName, servicePart, endpoint
 *                          ServiceAvailabilityInfo: serviceName, servers[], serverAdded, serverRemoved
 *     TOKEN_STATUS         TokenGenerationSuccess: token
 *                          TokenGenerationFailure: reason
 *     RESOLUTION_STATUS    ResolutionSuccess: resolvedTopic
 *                          ResolutionFailure: reason
 *     TOPIC_STATUS         TopicCreated, TopicSubscribed, TopicActivated: topic
 *                          TopicCreateFailure: topic, reason
 *                          TopicRecap: topic, isSolicited
 *                          TopicUnsubscribed, TopicDeactivated, TopicDeleted: topic, reason as text
 *     REQUEST              PermissionRequest: topics[], serviceName, uuid, seatType, applicationId, userName, appName,
 *                                             deviceAddress
 *
 * A DataLoss counts the ticks that one subscription has lost to a full event queue, not what a lost connection cost. To
 * have the whole state again, cancel the subscription and subscribe anew. */

/* One of the types of events. */
int zrkapi_Event_eventType(zrkapi_Event* event);

/* Takes and gives back a reference. An event goes with its last reference, and its messages with it. */
int zrkapi_Event_addRef(zrkapi_Event* event);
int zrkapi_Event_release(zrkapi_Event* event);

/* Walks over the messages. The iterator keeps the event. */
zrkapi_MessageIterator* zrkapi_MessageIterator_create(zrkapi_Event* event);
void zrkapi_MessageIterator_destroy(zrkapi_MessageIterator* iterator);

/* 0 with the next message, or -1 with null at the end. The message is valid until the next call, unless the caller
 * takes a reference with zrkapi_Message_addRef. */
int zrkapi_MessageIterator_next(zrkapi_MessageIterator* iterator, zrkapi_Message** message);

/* ---- Event queues ----
 * A program can name a queue of its own in a request, and wait for the events of that request alone. In a forked child,
 * purging or destroying an inherited queue does nothing. */

/* An empty queue, without a limit on its length. */
zrkapi_EventQueue* zrkapi_EventQueue_create(void);

/* Requests that still name the queue go on, and nobody sees their events: purge it first to cancel them. Threads that
 * wait in nextEvent get null, with ZRKAPI_ERROR_ILLEGAL_STATE as their last error. */
int zrkapi_EventQueue_destroy(zrkapi_EventQueue* queue);

/* The next event, which the caller releases. Waits at most so many milliseconds, then returns an event of type
 * ZRKAPI_EVENTTYPE_TIMEOUT; 0 waits without limit, a negative time not at all. */
zrkapi_Event* zrkapi_EventQueue_nextEvent(zrkapi_EventQueue* queue, int timeoutMs);

/* 0 with an event, which the caller releases; 1 when there is none. */
int zrkapi_EventQueue_tryNextEvent(zrkapi_EventQueue* queue, zrkapi_Event** event);

/* Drops the events in the queue, and cancels the requests that name it: no event of theirs comes any more, and their
 * correlation ids are free. */
int zrkapi_EventQueue_purge(zrkapi_EventQueue* queue);

/* ---- Event dispatchers ----
 * The threads that call event handlers. A session without a dispatcher has one thread of its own; a dispatcher gives it
 * more, or lets several sessions share a few. */

/* With at most so many threads, and at least one. The first stays from the start on; others come as they are needed,
 * and go after 10 s without work. */
zrkapi_EventDispatcher* zrkapi_EventDispatcher_create(size_t numThreads);

/* Sessions keep the dispatcher for as long as they need it. */
void zrkapi_EventDispatcher_destroy(zrkapi_EventDispatcher* dispatcher);

/* A dispatcher must be started before its sessions are. */
int zrkapi_EventDispatcher_start(zrkapi_EventDispatcher* dispatcher);

/* 1 when it wasn't started; ZRKAPI_ERROR_ILLEGAL_STATE on one of its own threads. */
int zrkapi_EventDispatcher_stop(zrkapi_EventDispatcher* dispatcher);

/* Does nothing: the dispatcher's threads do it. */
int zrkapi_EventDispatcher_dispatchEvents(zrkapi_EventDispatcher* dispatcher);

/* ---- Sessions ----
 * A session goes through its life once: created, started, stopped. SESSION_STATUS events tell of it: "SessionStarted"
 * or "SessionStartupFailure", and "SessionConnectionUp" and "SessionConnectionDown" for each connection. The last of
 * all events carries "SessionTerminated" or the failure: then all requests and subscriptions have ended, also those
 * that got no message of their own, and the session can't be started again. Functions that need the network return
 * ZRKAPI_ERROR_ILLEGAL_STATE unless the session is started.
 *
 * Requests and subscriptions move to another connection by themselves. "ServiceDown" and "ServiceUp" tell which parts
 * of an open service have none that serves them; "SessionClusterInfo" and "SessionClusterUpdate" tell the instances of
 * a server's cluster, which the session connects to as well.
 *
 * An id under which something is open already is refused with ZRKAPI_ERROR_DUPLICATE_CORRELATIONID. An identity says on
 * whose behalf a call is made, and may be null. Events go to the queue that is named, or to the session's own for null.
 * A label is a text for the network's own records; null and 0 for none.
 *
 * A program forks before it makes its first session: later a child can find a lock held for ever, also with sessions of
 * its own. The library's threads inherit processors and scheduling from the thread that starts the session, and block
 * signals: a garbage collector that stops threads by one, such as Mono's or D's, waits for ever unless the handler and
 * the log callback unblock it first. Programs in Python end their sessions and their log callback in atexit: the
 * interpreter ends threads that call it later. */

/* Runs on a thread of the dispatcher, with signals blocked, which a program that it starts inherits. The handler owns
 * the event and releases it. Ticks, snapshots and what is told of subscriptions come one at a time and in order, and so
 * do all other events; a dispatcher with several threads may bring one of each kind at once.
 *
 * A handler may call the library, also functions that wait for the network, such as zrkapi_Session_openService, and may
 * wait on an event queue of the program's own: connections are served by other threads, and the session's events pile
 * up meanwhile. It must not wait for a later event of its own session, nor let an exception out. Nor can it wait for
 * the end of its session or dispatcher (see their functions _stop and _destroy) or for a thread that does: that of the
 * program's windows, when they are closed, uses _stopAsync, and _destroy after the last event.
 *
 * It may stop or destroy another session, and then waits for that one's handler. So that handler must not wait for it
 * in turn: handlers that end each other's sessions, also by way of a third, use _stopAsync, and leave _destroy to
 * another thread. */
typedef void (*zrkapi_EventHandler)(zrkapi_Event* event, zrkapi_Session* session, void* userData);

/* Null options are the defaults. Without a handler the program reads the events with zrkapi_Session_nextEvent; the
 * dispatcher and the user data are for the handler, and may be null. Null on failure. */
zrkapi_Session* zrkapi_Session_create(zrkapi_SessionOptions* options, zrkapi_EventHandler handler,
                                      zrkapi_EventDispatcher* dispatcher, void* userData);

/* Stops the session like zrkapi_Session_stop, and ends the calls that other threads are waiting in. In the session's
 * own handler it returns at once: no further event comes, and the session goes when the handler has returned. In a
 * forked child, this and the two stops leave an inherited session alone; whatever would send something is refused. */
void zrkapi_Session_destroy(zrkapi_Session* session);

/* Returns when the session is started or has failed. A failure to connect returns a number of its own, such as 9 for a
 * refused connection, and "SessionStartupFailure" says more. The other form returns at once, and only the event tells
 * the outcome.
 *
 * Both refuse options that can't be used: a wrong password, a file that can't be read, water marks that don't fit
 * together. No event follows then, and the session may be started again, as when the file has been mended. */
int zrkapi_Session_start(zrkapi_Session* session);
int zrkapi_Session_startAsync(zrkapi_Session* session);

/* Returns when a handler has returned from the last event: it first gets all that wait, which takes a slow one its
 * time. The other form returns at once. So does this one in the session's own handler, with ZRKAPI_ERROR_ILLEGAL_STATE.
 * Called by the handler of another session of the same dispatcher, it gives the remaining events to the handler on that
 * thread. */
int zrkapi_Session_stop(zrkapi_Session* session);
int zrkapi_Session_stopAsync(zrkapi_Session* session);

/* The next event, which the caller releases. Waits at most so many milliseconds, then gives an event of type
 * ZRKAPI_EVENTTYPE_TIMEOUT; 0 waits without limit. ZRKAPI_ERROR_ILLEGAL_STATE, with null, in a session with a handler;
 * and when no event is left of a session that another thread has destroyed or, without a limit, that has ended. */
int zrkapi_Session_nextEvent(zrkapi_Session* session, zrkapi_Event** event, unsigned int timeoutMs);

/* 0 with an event, which the caller releases; 1 when there is none; -1 in a session with a handler. */
int zrkapi_Session_tryNextEvent(zrkapi_Session* session, zrkapi_Event** event);

/* Subscribes to every entry of the list. The services are opened if need be. SUBSCRIPTION_STATUS events bring
 * "SubscriptionFailure" for an entry, or "SubscriptionStarted" and, should it end before the session does,
 * "SubscriptionTerminated". Between these two come its SUBSCRIPTION_DATA events. "SubscriptionStreamsDeactivated" and
 * "SubscriptionStreamsActivated" say when data can't flow, as without a connection, and when it can; the end of a
 * subscription ends its streams without a further message.
 *
 * A subscription that the network refuses or ends doesn't come back, also when its provider does: the program
 * subscribes again. Ticks can come before the first recap, and a recap at any time, also one that another subscriber
 * asked for. */
int zrkapi_Session_subscribe(zrkapi_Session* session, zrkapi_SubscriptionList* list, zrkapi_Identity* identity,
                             const char* label, int labelLength);

/* Changes the subscriptions that have the ids of the list to its strings, without a gap. A SUBSCRIPTION_STATUS event
 * brings "SubscriptionStarted" again, or "SubscriptionFailure" for a change that was refused. The resubscription id
 * comes back in these messages. Until "SubscriptionStreamsActivated", ticks of the former topic can still come. Where
 * one of the subscriptions has ended, also if its event still waits, all are refused with
 * ZRKAPI_ERROR_CORRELATION_NOT_FOUND. */
int zrkapi_Session_resubscribe(zrkapi_Session* session, zrkapi_SubscriptionList* list, const char* label,
                               int labelLength);
int zrkapi_Session_resubscribeWithId(zrkapi_Session* session, zrkapi_SubscriptionList* list, int resubscriptionId,
                                     const char* label, int labelLength);

/* Ends the subscriptions that have the ids of the list. Events that wait already still come, and then
 * "SubscriptionTerminated" with the category CANCELED; "SubscriptionFailure" for one that hadn't started. The label
 * isn't used. */
int zrkapi_Session_unsubscribe(zrkapi_Session* session, zrkapi_SubscriptionList* list, const char* label,
                               int labelLength);

/* Ends whatever is open under these ids: a subscription as zrkapi_Session_unsubscribe does, a request without an event
 * of its own. An answer that is on its way can still come: so give the next request another id, or end the former one
 * with zrkapi_EventQueue_purge, after which nothing comes. Unknown ids are skipped. The label isn't used. */
int zrkapi_Session_cancel(zrkapi_Session* session, const zrkapi_CorrelationId* ids, size_t count, const char* label,
                          int labelLength);

/* Sends a request, which stays the caller's and may be sent again. Any number of PARTIAL_RESPONSE events follow, and
 * then one RESPONSE event, or a REQUEST_STATUS event with "RequestFailure". With that last event the id is free again.
 * A response that can't be read, as after a change of the service's schema, comes as an event without messages: only a
 * queue of its own tells whose it was. The session sets no time limit, and a provider that can't read a request never
 * answers it: cancel one that you no longer wait for.
 *
 * Requests that are sent during an outage wait for its end, without a limit on their number or age. One whose
 * connection is lost before its last response is sent again: it can reach its provider twice, and partial responses can
 * come again.
 *
 * ZRKAPI_ERROR_INTERNAL_ERROR says that the request lacks a required element or has a value that can't be sent. The log
 * names the element, at the level INFO. */
int zrkapi_Session_sendRequest(zrkapi_Session* session, zrkapi_Request* request, zrkapi_CorrelationId* id,
                               zrkapi_Identity* identity, zrkapi_EventQueue* queue, const char* label, int labelLength);

/* A template asks for the present state of a topic, again and again, without the cost of subscribing each time. The
 * caller releases it. ADMIN events tell of its state under its id: "RequestTemplateAvailable", "RequestTemplatePending"
 * while it has lost its stream, and at last "RequestTemplateTerminated". Each sending has an id of its own, and is
 * answered like zrkapi_Session_sendRequest. Where no connected server can serve snapshots, the creation is refused with
 * ZRKAPI_ERROR_UNSUPPORTED_OPERATION. */
int zrkapi_Session_createSnapshotRequestTemplate(zrkapi_RequestTemplate** requestTemplate, zrkapi_Session* session,
                                                 const char* subscription, zrkapi_Identity* identity,
                                                 zrkapi_CorrelationId* id);
int zrkapi_Session_sendRequestTemplate(zrkapi_Session* session, zrkapi_RequestTemplate* requestTemplate,
                                       zrkapi_CorrelationId* id);

/* Subscribes, under this id, to the topic "__SERVICE_STATUS__" of the service; events follow as for
 * zrkapi_Session_subscribe. What comes there is up to its provider. "ServiceDown" and "ServiceUp" come without it. */
int zrkapi_Session_setStatusCorrelationId(zrkapi_Session* session, zrkapi_Service* service, zrkapi_Identity* identity,
                                          const zrkapi_CorrelationId* id);

/* The session as the functions below take it. No reference is added. */
zrkapi_AbstractSession* zrkapi_Session_getAbstractSession(zrkapi_Session* session);

/* Consumer and provider sessions have these in common; those of a zrkapi_Session are the same under another name. */

/* Ends whatever is open under these ids, like zrkapi_Session_cancel. */
int zrkapi_AbstractSession_cancel(zrkapi_AbstractSession* session, const zrkapi_CorrelationId* ids, size_t count,
                                  const char* label, int labelLength);

/* Makes a service, such as "//zrk/refdata", ready for use. The first form returns when that is done or has failed, the
 * other one at once. For both a SERVICE_STATUS event brings "ServiceOpened" or "ServiceOpenFailure". Later ones bring
 * "ServiceDown" when no connection offers its subscriptions or an operation, and "ServiceUp" when one does again.
 *
 * To read a schema that has changed, open the service again and resubscribe: until then, what a tick has of a new kind
 * is null or missing. */
int zrkapi_AbstractSession_openService(zrkapi_AbstractSession* session, const char* serviceName);
int zrkapi_Session_openService(zrkapi_Session* session, const char* serviceName);
int zrkapi_AbstractSession_openServiceAsync(zrkapi_AbstractSession* session, const char* serviceName,
                                            zrkapi_CorrelationId* id);
int zrkapi_Session_openServiceAsync(zrkapi_Session* session, const char* serviceName, zrkapi_CorrelationId* id);

/* A service that is open, which stays valid while the session does. Otherwise ZRKAPI_ERROR_SERVICE_NOT_FOUND, and the
 * output is null. */
int zrkapi_AbstractSession_getService(zrkapi_AbstractSession* session, zrkapi_Service** service,
                                      const char* serviceName);
int zrkapi_Session_getService(zrkapi_Session* session, zrkapi_Service** service, const char* serviceName);

/* Asks the network to authorize the identity, as the request says, on all connections and on those to come. It is
 * authorized when every server has answered: a frozen one delays that until it is given up. The label isn't used. The
 * outcome comes to the queue, or without one to the session: the service's answer as a response, which for a success
 * may be a partial one, or RequestFailure. Further requests for an identity wait for the first, and succeed with it.
 * Changes of entitlements come later as events of type ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS, in the session's queue; a
 * revocation comes so too, or as a last response. Where no success was told, RequestFailure says so in the request's
 * queue.
 *
 * The id stays in use until the request fails, is revoked or is cancelled. Purging its queue cancels it, also after its
 * success. With its last request the identity loses its authorization, and the subscriptions and open requests that
 * were made with it end. The subscriptions say "Subscription canceled", also after a revocation. */
int zrkapi_AbstractSession_sendAuthorizationRequest(zrkapi_AbstractSession* session, zrkapi_Request* request,
                                                    zrkapi_Identity* identity, zrkapi_CorrelationId* id,
                                                    zrkapi_EventQueue* queue, const char* label, int labelLength);
int zrkapi_Session_sendAuthorizationRequest(zrkapi_Session* session, zrkapi_Request* request, zrkapi_Identity* identity,
                                            zrkapi_CorrelationId* id, zrkapi_EventQueue* queue, const char* label,
                                            int labelLength);

/* Asks for a token to put into an authorization request. It is made for whom the session's authentication options name,
 * or with "AuthenticationType=MANUAL" for the user and IP address that are given. One event of type
 * ZRKAPI_EVENTTYPE_TOKEN_STATUS follows, in the queue or without one in the session's: TokenGenerationSuccess with the
 * element "token", or TokenGenerationFailure. The call resolves this machine's name, which can take a while. */
int zrkapi_AbstractSession_generateToken(zrkapi_AbstractSession* session, zrkapi_CorrelationId* id,
                                         zrkapi_EventQueue* queue);
int zrkapi_Session_generateToken(zrkapi_Session* session, zrkapi_CorrelationId* id, zrkapi_EventQueue* queue);
int zrkapi_AbstractSession_generateManualToken(zrkapi_AbstractSession* session, zrkapi_CorrelationId* id,
                                               const char* userId, const char* ipAddress, zrkapi_EventQueue* queue);

/* A new identity, to be authorized, which the caller releases. The session may be null. */
zrkapi_Identity* zrkapi_AbstractSession_createIdentity(zrkapi_AbstractSession* session);
zrkapi_Identity* zrkapi_Session_createIdentity(zrkapi_Session* session);
zrkapi_Identity* zrkapi_Session_createUserHandle(zrkapi_Session* session);

/* ---- Identities ----
 * A user or application, and what it may use. Only the network checks that. Each session that uses an identity has to
 * authorize it: before that, requests are sent without its name, and subscriptions too, or they wait for it. With one
 * that only another session has authorized, requests fail, subscriptions fail or wait, and a registration waits.
 *
 * The functions named zrkapi_UserHandle_ are the same under an older name. */

/* Takes a reference and returns their number, and gives one back. */
int zrkapi_Identity_addRef(zrkapi_Identity* identity);
int zrkapi_UserHandle_addRef(zrkapi_Identity* identity);
void zrkapi_Identity_release(zrkapi_Identity* identity);
void zrkapi_UserHandle_release(zrkapi_Identity* identity);

/* 1 if the identity may use the service, else 0. */
int zrkapi_Identity_isAuthorized(zrkapi_Identity* identity, zrkapi_Service* service);

/* 1 if the identity may use the service and has all the entitlements, else 0. They are given as an array of ids, or as
 * an element of type INT32, which then counts alone. Those that are missing are written to failedIds, if that isn't
 * null; failedCount holds its room before the call, and how many were written after it. Where the identity may not use
 * the service, both stay as they are. */
int zrkapi_Identity_hasEntitlements(zrkapi_Identity* identity, zrkapi_Service* service, zrkapi_Element* entitlements,
                                    const int* ids, size_t count, int* failedIds, int* failedCount);
int zrkapi_UserHandle_hasEntitlements(zrkapi_Identity* identity, zrkapi_Service* service, zrkapi_Element* entitlements,
                                      const int* ids, size_t count, int* failedIds, int* failedCount);

/* The kind of seat that the identity was authorized for: 0, 1, or none. */
enum { ZRKAPI_SEATTYPE_NONE = -1 };
int zrkapi_Identity_getSeatType(zrkapi_Identity* identity, int* seatType);

/* ---- Subscription lists ----
 * What to subscribe to: each entry has a string and a correlation id. The string is a topic alone, a topic that begins
 * with a slash and so has its own prefix, or "//namespace/service/topic"; the session's options complete the first two.
 * Sessions copy what they need from a list. */

/* An empty list. It may be destroyed as soon as the call that took it has returned. */
zrkapi_SubscriptionList* zrkapi_SubscriptionList_create(void);
void zrkapi_SubscriptionList_destroy(zrkapi_SubscriptionList* list);

/* Removes all entries; tells their number. */
int zrkapi_SubscriptionList_clear(zrkapi_SubscriptionList* list);
int zrkapi_SubscriptionList_size(zrkapi_SubscriptionList* list);

/* Adds an entry. Fields and options are joined to a string that has none yet, as in "topic?fields=BID,ASK&interval=1";
 * empty ones are skipped. An id that is UNSET is generated in the list, where zrkapi_SubscriptionList_correlationIdAt
 * finds it, and not in the caller's record. */
int zrkapi_SubscriptionList_add(zrkapi_SubscriptionList* list, const char* subscription, const zrkapi_CorrelationId* id,
                                const char** fields, const char** options, size_t numFields, size_t numOptions);

/* Adds a string that the network has resolved already, so that it isn't resolved again. */
int zrkapi_SubscriptionList_addResolved(zrkapi_SubscriptionList* list, const char* subscription,
                                        const zrkapi_CorrelationId* id);

/* Adds copies of all entries of the source, which may be the list itself. */
int zrkapi_SubscriptionList_append(zrkapi_SubscriptionList* list, const zrkapi_SubscriptionList* source);

/* What an entry holds; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is none. The string is null when none was given. */
int zrkapi_SubscriptionList_correlationIdAt(zrkapi_SubscriptionList* list, zrkapi_CorrelationId* id, size_t index);
int zrkapi_SubscriptionList_topicStringAt(zrkapi_SubscriptionList* list, const char** subscription, size_t index);
int zrkapi_SubscriptionList_isResolvedAt(zrkapi_SubscriptionList* list, int* resolved, size_t index);

/* Walks over the subscriptions that the session had when the iterator was made. Null on failure. */
zrkapi_SubscriptionItr* zrkapi_SubscriptionItr_create(zrkapi_Session* session);
void zrkapi_SubscriptionItr_destroy(zrkapi_SubscriptionItr* iterator);

enum {
    ZRKAPI_SUBSCRIPTIONSTATUS_NEW,
    ZRKAPI_SUBSCRIPTIONSTATUS_PENDING,
    ZRKAPI_SUBSCRIPTIONSTATUS_SUBSCRIBED,
    ZRKAPI_SUBSCRIPTIONSTATUS_TERMINATED
};

/* 0 with the next subscription and its status at this moment, or -1 at the end. The text is valid while the iterator
 * is. */
int zrkapi_SubscriptionItr_next(zrkapi_SubscriptionItr* iterator, const char** subscription, zrkapi_CorrelationId* id,
                                int* status);

/* 1 if the last call of zrkapi_SubscriptionItr_next gave a subscription, else 0. */
int zrkapi_SubscriptionItr_isValid(zrkapi_SubscriptionItr* iterator);

/* ---- Requests ----
 * A service makes a request for one of its operations; the program fills its elements and sends it. */

/* With its elements. What has been sent goes on. */
void zrkapi_Request_destroy(zrkapi_Request* request);

/* The root element, to be filled. It belongs to the request. */
zrkapi_Element* zrkapi_Request_elements(zrkapi_Request* request);

/* Sends the request, where possible, the way that the subscription with this id takes. */
void zrkapi_Request_setPreferredRoute(zrkapi_Request* request, const zrkapi_CorrelationId* id);

/* Takes and gives back a reference. The last one ends the template, once nothing that it sent is open any more. */
int zrkapi_RequestTemplate_addRef(zrkapi_RequestTemplate* requestTemplate);
int zrkapi_RequestTemplate_release(zrkapi_RequestTemplate* requestTemplate);

/* ---- Messages ----
 * One unit of content inside an event: a response, a notification, a piece of subscription data. */

/* Which part of a message that came in several this is, and whether a message repeats the whole present state, after
 * the program asked for it or by itself. */
enum { ZRKAPI_FRAGMENT_NONE = 0, ZRKAPI_FRAGMENT_START = 1, ZRKAPI_FRAGMENT_INTERMEDIATE = 2, ZRKAPI_FRAGMENT_END = 3 };
enum { ZRKAPI_RECAPTYPE_NONE = 0, ZRKAPI_RECAPTYPE_SOLICITED = 1, ZRKAPI_RECAPTYPE_UNSOLICITED = 2 };

/* The type of the message is the name of its root element. */
zrkapi_Name* zrkapi_Message_messageType(zrkapi_Message* message);
const char* zrkapi_Message_typeString(zrkapi_Message* message);

/* The root element, with the content. */
zrkapi_Element* zrkapi_Message_elements(zrkapi_Message* message);

/* Always the empty text: correlation ids tell what a message belongs to. */
const char* zrkapi_Message_topicName(zrkapi_Message* message);

/* The ids of the requests or subscriptions that the message is for; an UNSET one when the index is too high. The copy
 * of a POINTER id has no hold on what it points to. */
int zrkapi_Message_numCorrelationIds(zrkapi_Message* message);
zrkapi_CorrelationId zrkapi_Message_correlationId(zrkapi_Message* message, size_t index);

/* The service that the message comes from; null for messages of the library itself, and for snapshots. */
zrkapi_Service* zrkapi_Message_service(zrkapi_Message* message);

/* Data that came beside the elements, or null. The size may be left out. */
const void* zrkapi_Message_privateData(zrkapi_Message* message, size_t* size);

/* Takes and gives back a reference, which keeps the message and its elements when its event or its session goes. */
int zrkapi_Message_addRef(zrkapi_Message* message);
int zrkapi_Message_release(zrkapi_Message* message);

/* One of the ZRKAPI_FRAGMENT_ and one of the ZRKAPI_RECAPTYPE_ values. Both are 0 for snapshots, whose parts together
 * are the present state. */
int zrkapi_Message_fragmentType(zrkapi_Message* message);
int zrkapi_Message_recapType(zrkapi_Message* message);

/* When the message arrived or the library made it; 1, and the output stays as it was, where that isn't recorded: for
 * subscription data unless the session options ask for it, and for what answers requests, authorization requests and
 * request templates. */
int zrkapi_Message_timeReceived(zrkapi_Message* message, zrkapi_TimePoint* time);

/* Writes the elements like zrkapi_Element_print; for a fragment, after a line that says which one it is. */
int zrkapi_Message_print(zrkapi_Message* message, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel);

/* ---- Elements ----
 * The content of messages, requests and events: a tree of elements in the shape that the service's schema gives it. An
 * element has a value, or an array of values, or elements inside it by name. Elements belong to the message, request or
 * event that they are in, and no function here creates or frees one by itself. Any number of threads may read a tree;
 * nobody may use it while a thread changes it. Where an element is looked up, give its name as a text or as a handle,
 * which is faster and decides when both are given. Elements of the types BYTEARRAY and DECIMAL never have a value. */

enum {
    ZRKAPI_DATATYPE_BOOL = 1,
    ZRKAPI_DATATYPE_CHAR,
    ZRKAPI_DATATYPE_BYTE,
    ZRKAPI_DATATYPE_INT32,
    ZRKAPI_DATATYPE_INT64,
    ZRKAPI_DATATYPE_FLOAT32,
    ZRKAPI_DATATYPE_FLOAT64,
    ZRKAPI_DATATYPE_STRING,
    ZRKAPI_DATATYPE_BYTEARRAY,
    ZRKAPI_DATATYPE_DATE,
    ZRKAPI_DATATYPE_TIME,
    ZRKAPI_DATATYPE_DECIMAL,
    ZRKAPI_DATATYPE_DATETIME,
    ZRKAPI_DATATYPE_ENUMERATION,
    ZRKAPI_DATATYPE_SEQUENCE,
    ZRKAPI_DATATYPE_CHOICE,
    ZRKAPI_DATATYPE_CORRELATION_ID
};
#define ZRKAPI_ELEMENT_INDEX_END 0xFFFFFFFFu /* as index of the setValue family: append to the array */

/* The name that the schema gives the element; that of a message's root element is the type of the message. */
zrkapi_Name* zrkapi_Element_name(zrkapi_Element* element);
const char* zrkapi_Element_nameString(zrkapi_Element* element);

/* What the schema says of the element. */
zrkapi_SchemaElementDefinition* zrkapi_Element_definition(zrkapi_Element* element);

/* The ZRKAPI_DATATYPE_ of the element, or of each value of an array. */
int zrkapi_Element_datatype(zrkapi_Element* element);

/* Whether there can be elements inside: 1 for a sequence or choice, 0 for simple types and for all arrays. */
int zrkapi_Element_isComplexType(zrkapi_Element* element);

/* 1 or 0. The elements of received messages are read-only. An array is never null, any other element is until it has a
 * value or an element inside. */
int zrkapi_Element_isArray(zrkapi_Element* element);
int zrkapi_Element_isNull(zrkapi_Element* element);
int zrkapi_Element_isReadOnly(zrkapi_Element* element);

/* The length of an array; 0 or 1 for any other element. */
size_t zrkapi_Element_numValues(zrkapi_Element* element);

/* How many elements there are inside; 0 for arrays, whose elements are values. */
size_t zrkapi_Element_numElements(zrkapi_Element* element);

/* Whether the element inside at that position is null: 1, 0, or ZRKAPI_ERROR_ITEM_NOT_FOUND when there is none. */
int zrkapi_Element_isNullValue(zrkapi_Element* element, size_t position);

/* The element inside at a position from 0; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is none. Only elements that are
 * there count, in the order in which they arrived or were made, which need not be that of the schema. */
int zrkapi_Element_getElementAt(zrkapi_Element* element, zrkapi_Element** result, size_t position);

/* The element inside that has the name. In a read-only tree, one that is missing is ZRKAPI_ERROR_ITEM_NOT_FOUND, or in
 * a choice ZRKAPI_ERROR_ILLEGAL_ARG. In a tree that may be written, one that the schema knows is made if need be; but a
 * choice that has a selection answers with that, whatever the name: zrkapi_Element_setChoice changes it. */
int zrkapi_Element_getElement(zrkapi_Element* element, zrkapi_Element** result, const char* nameString,
                              zrkapi_Name* name);

/* Whether there is an element of that name inside: 1 or 0. Makes none, and leaves the last error alone. One that is
 * null doesn't count when excludeNull isn't 0; pass 0 as the last argument. */
int zrkapi_Element_hasElementEx(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int excludeNull,
                                int reserved);
int zrkapi_Element_hasElement(zrkapi_Element* element, const char* nameString, zrkapi_Name* name);

/* The one element inside a choice; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when nothing is selected. */
int zrkapi_Element_getChoice(zrkapi_Element* element, zrkapi_Element** result);

/* The value. The index counts the values of an array from 0 and must be 0 for any other element;
 * ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is no such value, as in an element that is null.
 *
 * Every value can be read as a string, whatever the locale: 2024-01-15T10:30:45.123+01:30, and reals with six decimals,
 * 0.0000012 as 0.000001. Characters and numbers can be read as any number, reals as integers without their fraction,
 * but INT64 and FLOAT64 not as Float32, and INT64 not as Int32. Bools and the letters T, F, Y and N can be read as each
 * other. Anything else, and a real that the integer can't hold, is ZRKAPI_ERROR_INVALID_CONVERSION: a string isn't read
 * as a number.
 *
 * The text of a STRING stays valid until its element changes or goes; that of a converted value until the same thread
 * asks for the next one. */
int zrkapi_Element_getValueAsBool(zrkapi_Element* element, int* value, size_t index);
int zrkapi_Element_getValueAsChar(zrkapi_Element* element, char* value, size_t index);
int zrkapi_Element_getValueAsInt32(zrkapi_Element* element, int* value, size_t index);
int zrkapi_Element_getValueAsInt64(zrkapi_Element* element, long long* value, size_t index);
int zrkapi_Element_getValueAsFloat32(zrkapi_Element* element, float* value, size_t index);
int zrkapi_Element_getValueAsFloat64(zrkapi_Element* element, double* value, size_t index);
int zrkapi_Element_getValueAsString(zrkapi_Element* element, const char** value, size_t index);
int zrkapi_Element_getValueAsDatetime(zrkapi_Element* element, zrkapi_Datetime* value, size_t index);
int zrkapi_Element_getValueAsHighPrecisionDatetime(zrkapi_Element* element, zrkapi_HighPrecisionDatetime* value,
                                                   size_t index);

/* The sequence or choice at an index of an array. */
int zrkapi_Element_getValueAsElement(zrkapi_Element* element, zrkapi_Element** value, size_t index);

/* The name of an enumeration's constant. */
int zrkapi_Element_getValueAsName(zrkapi_Element* element, zrkapi_Name** value, size_t index);

/* Sets a value. In an array the index says which value to replace, and ZRKAPI_ELEMENT_INDEX_END appends one; it is 0
 * for any other element. Elements of received messages refuse with ZRKAPI_ERROR_ILLEGAL_ACCESS.
 *
 * Numbers are converted as they are for reading; besides, an Int64 goes into an INT32 where it fits, and a real that an
 * integer can't hold becomes the smallest one. An Int32 sets an enumeration to the constant of that value or, among
 * strings, at that position. Every value goes into a STRING, as the text that it is read as: for more than six
 * decimals, write the text yourself.
 *
 * A string goes into every element that has values, but for BYTE, BYTEARRAY and DECIMAL: a number as in C (010 is 8), a
 * bool as true, yes, y, false, no or n, a constant by its name; a CHAR takes the first byte. A date or time is written
 * as it is printed, 2024-01-15T10:30:45.123+01:30, or in part; a blank may stand for the T, the offset may lack its
 * colon, and a DATE doesn't mind what follows its day.
 *
 * A string that is no such number or bool and an Int64 that doesn't fit are ZRKAPI_ERROR_ILLEGAL_ARG. Types that don't
 * convert, a DATE or TIME that is empty or doesn't exist, and dates and times that are written in another way, such as
 * 20240115 or 10:30 PM, are ZRKAPI_ERROR_INVALID_CONVERSION. A wrong constant is that too, or
 * ZRKAPI_ERROR_ITEM_NOT_FOUND. */
int zrkapi_Element_setValueBool(zrkapi_Element* element, int value, size_t index);
int zrkapi_Element_setValueChar(zrkapi_Element* element, char value, size_t index);
int zrkapi_Element_setValueInt32(zrkapi_Element* element, int value, size_t index);
int zrkapi_Element_setValueInt64(zrkapi_Element* element, long long value, size_t index);
int zrkapi_Element_setValueFloat32(zrkapi_Element* element, float value, size_t index);
int zrkapi_Element_setValueFloat64(zrkapi_Element* element, double value, size_t index);
int zrkapi_Element_setValueString(zrkapi_Element* element, const char* value, size_t index);
int zrkapi_Element_setValueDatetime(zrkapi_Element* element, const zrkapi_Datetime* value, size_t index);
int zrkapi_Element_setValueHighPrecisionDatetime(zrkapi_Element* element, const zrkapi_HighPrecisionDatetime* value,
                                                 size_t index);

/* Sets an enumeration to the constant of that name. */
int zrkapi_Element_setValueFromName(zrkapi_Element* element, zrkapi_Name* value, size_t index);

/* Always ZRKAPI_ERROR_INVALID_CONVERSION: no value can be made of an element. */
int zrkapi_Element_setValueFromElement(zrkapi_Element* element, zrkapi_Element* value, size_t index);

/* Sets the value of the element inside that has the name, and makes the element if need be; in a choice, in place of
 * what was selected. Otherwise like zrkapi_Element_setValueBool. */
int zrkapi_Element_setElementBool(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int value);
int zrkapi_Element_setElementChar(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, char value);
int zrkapi_Element_setElementInt32(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int value);
int zrkapi_Element_setElementInt64(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, long long value);
int zrkapi_Element_setElementFloat32(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, float value);
int zrkapi_Element_setElementFloat64(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, double value);
int zrkapi_Element_setElementString(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                    const char* value);
int zrkapi_Element_setElementDatetime(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                      const zrkapi_Datetime* value);
int zrkapi_Element_setElementHighPrecisionDatetime(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                                   const zrkapi_HighPrecisionDatetime* value);

/* Sets an enumeration to the constant of that name. */
int zrkapi_Element_setElementFromName(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                      zrkapi_Name* value);

/* Always ZRKAPI_ERROR_INVALID_CONVERSION: no value can be made of an element. */
int zrkapi_Element_setElementFromField(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                       zrkapi_Element* value);

/* Selects the alternative of a choice by its name, and hands it out. Another one that was selected before is gone,
 * with all inside, and its handles must not be used any more. The index isn't used. */
int zrkapi_Element_setChoice(zrkapi_Element* element, zrkapi_Element** result, const char* nameString,
                             zrkapi_Name* name, size_t index);

/* Appends an empty sequence or choice to an array of them, and hands it out. */
int zrkapi_Element_appendElement(zrkapi_Element* element, zrkapi_Element** result);

/* Writes the element with all that is inside, for people to read: quotes within strings are not escaped. */
int zrkapi_Element_print(zrkapi_Element* element, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel);

/* ---- Constants ----
 * The values that an enumeration of a service schema admits. Constants and their lists belong to the service, and any
 * thread may read them. */

/* The name, by which elements are set and read, and what the schema says of it. */
zrkapi_Name* zrkapi_Constant_name(zrkapi_Constant* constant);
const char* zrkapi_Constant_description(zrkapi_Constant* constant);

/* Always 0, which means active, whatever the schema says. */
int zrkapi_Constant_status(zrkapi_Constant* constant);

/* The ZRKAPI_DATATYPE_ of the value: BOOL, CHAR, INT32, INT64, FLOAT32, FLOAT64, DATETIME or STRING. */
int zrkapi_Constant_datatype(zrkapi_Constant* constant);

/* The value, for a constant of exactly this type. Nothing is converted: any other type is refused with
 * ZRKAPI_ERROR_INVALID_CONVERSION, and the output stays as it was. The text belongs to the constant. */
int zrkapi_Constant_getValueAsChar(zrkapi_Constant* constant, char* value);
int zrkapi_Constant_getValueAsInt32(zrkapi_Constant* constant, int* value);
int zrkapi_Constant_getValueAsInt64(zrkapi_Constant* constant, long long* value);
int zrkapi_Constant_getValueAsFloat32(zrkapi_Constant* constant, float* value);
int zrkapi_Constant_getValueAsFloat64(zrkapi_Constant* constant, double* value);
int zrkapi_Constant_getValueAsDatetime(zrkapi_Constant* constant, zrkapi_Datetime* value);
int zrkapi_Constant_getValueAsString(zrkapi_Constant* constant, const char** value);

/* A pointer for the application's own use, null at first. The library never looks at it. */
void zrkapi_Constant_setUserData(zrkapi_Constant* constant, void* userData);
void* zrkapi_Constant_userData(zrkapi_Constant* constant);

/* The name of the enumeration's type, and an empty description. */
zrkapi_Name* zrkapi_ConstantList_name(zrkapi_ConstantList* list);
const char* zrkapi_ConstantList_description(zrkapi_ConstantList* list);

/* How many constants there are, and the ZRKAPI_DATATYPE_ of their values. */
int zrkapi_ConstantList_numConstants(zrkapi_ConstantList* list);
int zrkapi_ConstantList_datatype(zrkapi_ConstantList* list);

/* Always 0, which means active, whatever the schema says. */
int zrkapi_ConstantList_status(zrkapi_ConstantList* list);

/* The constant of that name, or null. Give the name as a text or as a handle, which is faster and decides when both are
 * given. */
zrkapi_Constant* zrkapi_ConstantList_getConstant(zrkapi_ConstantList* list, const char* nameString, zrkapi_Name* name);

/* The constant at a position, in the order of the schema and from 0, or null. */
zrkapi_Constant* zrkapi_ConstantList_getConstantAt(zrkapi_ConstantList* list, size_t position);

/* A pointer for the application's own use, null at first. The library never looks at it. */
void zrkapi_ConstantList_setUserData(zrkapi_ConstantList* list, void* userData);
void* zrkapi_ConstantList_userData(zrkapi_ConstantList* list);

/* ---- Schema definitions ----
 * What a service schema says of messages: a type definition describes a kind of value, an element definition one
 * element within a sequence or choice. Definitions belong to the service, and any thread may read them. */

#define ZRKAPI_ELEMENTDEFINITION_UNBOUNDED 4294967295u

/* The name of the element, and what the schema says of it. */
zrkapi_Name* zrkapi_SchemaElementDefinition_name(zrkapi_SchemaElementDefinition* definition);
const char* zrkapi_SchemaElementDefinition_description(zrkapi_SchemaElementDefinition* definition);

/* Always 0, which means active, whatever the schema says. */
int zrkapi_SchemaElementDefinition_status(zrkapi_SchemaElementDefinition* definition);

/* The type of the element's values. */
zrkapi_SchemaTypeDefinition* zrkapi_SchemaElementDefinition_type(zrkapi_SchemaElementDefinition* definition);

/* The other names by which the element is found; null for an index that is too high. */
size_t zrkapi_SchemaElementDefinition_numAlternateNames(zrkapi_SchemaElementDefinition* definition);
zrkapi_Name* zrkapi_SchemaElementDefinition_getAlternateName(zrkapi_SchemaElementDefinition* definition, size_t index);

/* How many values the element has: an optional one has a minimum of 0, an array a maximum above 1, and
 * ZRKAPI_ELEMENTDEFINITION_UNBOUNDED stands for any number. */
size_t zrkapi_SchemaElementDefinition_minValues(zrkapi_SchemaElementDefinition* definition);
size_t zrkapi_SchemaElementDefinition_maxValues(zrkapi_SchemaElementDefinition* definition);

/* A pointer for the application's own use, null at first. The library never looks at it. */
void zrkapi_SchemaElementDefinition_setUserData(zrkapi_SchemaElementDefinition* definition, void* userData);
void* zrkapi_SchemaElementDefinition_userData(zrkapi_SchemaElementDefinition* definition);

/* Writes the definition with all that is inside, on one line also when the spaces per level are 0. A type within itself
 * is written as empty braces. */
int zrkapi_SchemaElementDefinition_print(zrkapi_SchemaElementDefinition* definition, zrkapi_StreamWriter writer,
                                         void* stream, int level, int spacesPerLevel);

/* The name of the type, and what the schema says of it. */
zrkapi_Name* zrkapi_SchemaTypeDefinition_name(zrkapi_SchemaTypeDefinition* type);
const char* zrkapi_SchemaTypeDefinition_description(zrkapi_SchemaTypeDefinition* type);

/* Always 0, which means active, whatever the schema says. */
int zrkapi_SchemaTypeDefinition_status(zrkapi_SchemaTypeDefinition* type);

/* The ZRKAPI_DATATYPE_ of the values. */
int zrkapi_SchemaTypeDefinition_datatype(zrkapi_SchemaTypeDefinition* type);

/* 1 or 0. Sequences and choices are complex, all other types are simple, enumerations too. */
int zrkapi_SchemaTypeDefinition_isComplexType(zrkapi_SchemaTypeDefinition* type);
int zrkapi_SchemaTypeDefinition_isSimpleType(zrkapi_SchemaTypeDefinition* type);
int zrkapi_SchemaTypeDefinition_isEnumerationType(zrkapi_SchemaTypeDefinition* type);

/* How many elements a sequence or choice describes; 0 for other types. */
size_t zrkapi_SchemaTypeDefinition_numElementDefinitions(zrkapi_SchemaTypeDefinition* type);

/* The element of that name or alternate name, or null. Give the name as a text or as a handle, which is faster and
 * decides when both are given. */
zrkapi_SchemaElementDefinition* zrkapi_SchemaTypeDefinition_getElementDefinition(zrkapi_SchemaTypeDefinition* type,
                                                                                 const char* nameString,
                                                                                 zrkapi_Name* name);

/* The element at a position, in the order of the schema and from 0, or null. */
zrkapi_SchemaElementDefinition* zrkapi_SchemaTypeDefinition_getElementDefinitionAt(zrkapi_SchemaTypeDefinition* type,
                                                                                   size_t index);

/* A pointer for the application's own use, null at first. The library never looks at it. */
void zrkapi_SchemaTypeDefinition_setUserData(zrkapi_SchemaTypeDefinition* type, void* userData);
void* zrkapi_SchemaTypeDefinition_userData(zrkapi_SchemaTypeDefinition* type);

/* The constants of an enumeration; null for other types. */
zrkapi_ConstantList* zrkapi_SchemaTypeDefinition_enumeration(zrkapi_SchemaTypeDefinition* type);

/* Writes the definition with all that is inside, like zrkapi_SchemaElementDefinition_print. */
int zrkapi_SchemaTypeDefinition_print(zrkapi_SchemaTypeDefinition* type, zrkapi_StreamWriter writer, void* stream,
                                      int level, int spacesPerLevel);

/* ---- Services ----
 * What a service can do, as its schema says: operations, each with a request and its possible responses, and events. A
 * session lends the services that it is asked for until it ends; that of a message or a topic stays as long as these
 * do. A reference keeps a service beyond that. Operations and definitions belong to their service. */

/* The name in lower case, such as "//zrk/refdata", and what the schema says of the service. */
const char* zrkapi_Service_name(zrkapi_Service* service);
const char* zrkapi_Service_description(zrkapi_Service* service);

/* The service at which identities are authorized for this one; the empty text when there is none. */
const char* zrkapi_Service_authorizationServiceName(zrkapi_Service* service);

/* An operation by its position in the schema, or by its name, which is given as a text or as a handle; the handle
 * decides when both are given. ZRKAPI_ERROR_INDEX_OUT_OF_RANGE or ZRKAPI_ERROR_ITEM_NOT_FOUND when there is none. */
size_t zrkapi_Service_numOperations(zrkapi_Service* service);
int zrkapi_Service_getOperationAt(zrkapi_Service* service, zrkapi_Operation** operation, size_t index);
int zrkapi_Service_getOperation(zrkapi_Service* service, zrkapi_Operation** operation, const char* nameString,
                                zrkapi_Name* name);

/* The same for the definitions of events. */
int zrkapi_Service_numEventDefinitions(zrkapi_Service* service);
int zrkapi_Service_getEventDefinitionAt(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                        size_t index);
int zrkapi_Service_getEventDefinition(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                      const char* nameString, zrkapi_Name* name);

/* Takes and gives back a reference. */
int zrkapi_Service_addRef(zrkapi_Service* service);
void zrkapi_Service_release(zrkapi_Service* service);

/* A new request for an operation, which the caller fills, sends and destroys. */
int zrkapi_Service_createRequest(zrkapi_Service* service, zrkapi_Request** request, const char* operationName);

/* The same for an operation that authorizes; null stands for "AuthorizationRequest". */
int zrkapi_Service_createAuthorizationRequest(zrkapi_Service* service, zrkapi_Request** request,
                                              const char* operationName);

/* A new event for messages to the subscribers of this service's topics, which a provider must have registered. The
 * caller fills it with a zrkapi_EventFormatter, publishes and releases it. */
int zrkapi_Service_createPublishEvent(zrkapi_Service* service, zrkapi_Event** event);

/* The same for messages about the topics themselves. */
int zrkapi_Service_createAdminEvent(zrkapi_Service* service, zrkapi_Event** event);

/* The same for the response to the request that came under this id; it is sent with
 * zrkapi_ProviderSession_sendResponse. */
int zrkapi_Service_createResponseEvent(zrkapi_Service* service, const zrkapi_CorrelationId* id, zrkapi_Event** event);

/* Writes the service with all its definitions. */
int zrkapi_Service_print(zrkapi_Service* service, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel);

/* The name of the operation, and the description of its service. */
const char* zrkapi_Operation_name(zrkapi_Operation* operation);
const char* zrkapi_Operation_description(zrkapi_Operation* operation);

/* What its requests are made of. */
int zrkapi_Operation_requestDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition);

/* What its responses can be made of: the selections that the schema names, so none where it names just a type.
 * ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when the index is too high. */
size_t zrkapi_Operation_numResponseDefinitions(zrkapi_Operation* operation);
int zrkapi_Operation_responseDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition,
                                        size_t index);

/* ---- Event formatters ----
 * Fill an event that a service made: append a message, set its elements, append the next message. Element functions
 * work on the element that was pushed last, or on the message itself. Give a name as a text or as a handle, which is
 * faster; here the text decides when both are given. One thread at a time. */

/* Keeps the event until the formatter is destroyed. Null for null. */
zrkapi_EventFormatter* zrkapi_EventFormatter_create(zrkapi_Event* event);
void zrkapi_EventFormatter_destroy(zrkapi_EventFormatter* formatter);

/* Appends a message of this type on a topic. All elements that were pushed must have been popped, else
 * ZRKAPI_ERROR_ILLEGAL_STATE. */
int zrkapi_EventFormatter_appendMessage(zrkapi_EventFormatter* formatter, const char* typeString, zrkapi_Name* typeName,
                                        zrkapi_Topic* topic);

/* The same with a number that you give: in each topic one above the last, also after a restart. The first message or
 * recap of a topic decides whether all have such numbers. Then a recap that was asked for has the last one again, and
 * can't come in fragments. */
int zrkapi_EventFormatter_appendMessageSeq(zrkapi_EventFormatter* formatter, const char* typeString,
                                           zrkapi_Name* typeName, zrkapi_Topic* topic, int sequenceNumber);

/* Appends a message with the whole present state of a topic: for the server that asked for it under the id, or without
 * an id for all. Other subscribers there can get it too. With an id the topic may be null. The message's type is that
 * of the schema's event 9999, or 10000 without an id. The forms named Fragmented take any type, for each part of a long
 * recap or, with ZRKAPI_FRAGMENT_NONE, for a whole one. */
int zrkapi_EventFormatter_appendRecapMessage(zrkapi_EventFormatter* formatter, zrkapi_Topic* topic,
                                             const zrkapi_CorrelationId* id);
int zrkapi_EventFormatter_appendRecapMessageSeq(zrkapi_EventFormatter* formatter, zrkapi_Topic* topic,
                                                const zrkapi_CorrelationId* id, int sequenceNumber);
int zrkapi_EventFormatter_appendFragmentedRecapMessage(zrkapi_EventFormatter* formatter, const char* typeString,
                                                       zrkapi_Name* typeName, zrkapi_Topic* topic,
                                                       const zrkapi_CorrelationId* id, int fragmentType);
int zrkapi_EventFormatter_appendFragmentedRecapMessageSeq(zrkapi_EventFormatter* formatter, const char* typeString,
                                                          zrkapi_Name* typeName, zrkapi_Topic* topic, int fragmentType,
                                                          int sequenceNumber);

/* Starts the one message of an event that answers a request. Its type is the name of the operation, not that of the
 * response. Only a "PermissionRequest" is answered with "PermissionResponse", whose topicPermissions[] have a topic, a
 * result, where 0 grants it, the reason of a refusal, and maybe a subServiceCode, by which the network chooses among
 * the providers' ranges. Its event is made with the service that was registered, as the request has none. Whoever asked
 * waits until then. */
int zrkapi_EventFormatter_appendResponse(zrkapi_EventFormatter* formatter, const char* typeString,
                                         zrkapi_Name* typeName);

/* Sets the value of an element, once. It is converted to the type of the element, or refused, as by
 * zrkapi_Element_setValueBool; a name stands for the constant of an enumeration. */
int zrkapi_EventFormatter_setValueBool(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                       int value);
int zrkapi_EventFormatter_setValueChar(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                       char value);
int zrkapi_EventFormatter_setValueInt32(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                        int value);
int zrkapi_EventFormatter_setValueInt64(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                        long long value);
int zrkapi_EventFormatter_setValueFloat32(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                          float value);
int zrkapi_EventFormatter_setValueFloat64(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                          double value);
int zrkapi_EventFormatter_setValueDatetime(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                           const zrkapi_Datetime* value);
int zrkapi_EventFormatter_setValueHighPrecisionDatetime(zrkapi_EventFormatter* formatter, const char* nameString,
                                                        zrkapi_Name* name, const zrkapi_HighPrecisionDatetime* value);
int zrkapi_EventFormatter_setValueString(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                         const char* value);
int zrkapi_EventFormatter_setValueFromName(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                           zrkapi_Name* value);
int zrkapi_EventFormatter_setValueNull(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name);

/* Goes into an element with elements or values of its own, and back. */
int zrkapi_EventFormatter_pushElement(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name);
int zrkapi_EventFormatter_popElement(zrkapi_EventFormatter* formatter);

/* Appends a value to the array that was pushed last, converted like zrkapi_EventFormatter_setValueBool. */
int zrkapi_EventFormatter_appendValueBool(zrkapi_EventFormatter* formatter, int value);
int zrkapi_EventFormatter_appendValueChar(zrkapi_EventFormatter* formatter, char value);
int zrkapi_EventFormatter_appendValueInt32(zrkapi_EventFormatter* formatter, int value);
int zrkapi_EventFormatter_appendValueInt64(zrkapi_EventFormatter* formatter, long long value);
int zrkapi_EventFormatter_appendValueFloat32(zrkapi_EventFormatter* formatter, float value);
int zrkapi_EventFormatter_appendValueFloat64(zrkapi_EventFormatter* formatter, double value);
int zrkapi_EventFormatter_appendValueDatetime(zrkapi_EventFormatter* formatter, const zrkapi_Datetime* value);
int zrkapi_EventFormatter_appendValueHighPrecisionDatetime(zrkapi_EventFormatter* formatter,
                                                           const zrkapi_HighPrecisionDatetime* value);
int zrkapi_EventFormatter_appendValueString(zrkapi_EventFormatter* formatter, const char* value);
int zrkapi_EventFormatter_appendValueFromName(zrkapi_EventFormatter* formatter, zrkapi_Name* value);

/* Appends an element to the array that was pushed last, and goes into it. */
int zrkapi_EventFormatter_appendElement(zrkapi_EventFormatter* formatter);

/* ---- Provider sessions ----
 * Sessions of programs that publish: they register services, create topics, publish events on them and answer requests.
 * What they share with other sessions is done through zrkapi_ProviderSession_getAbstractSession. Where a function has a
 * form named Async, that one returns at once, and an event brings the result. All that is said of a zrkapi_EventHandler
 * holds for their handlers.
 *
 * TOPIC_STATUS events tell of subscribers: "TopicSubscribed" of a topic's first one, also before the topic is created,
 * and "TopicUnsubscribed" when the last has gone; for a created topic with "TopicActivated" and "TopicDeactivated".
 * "TopicRecap" asks for a recap under the id that it carries; keep the message until the recap is made, as the request
 * ends with it. */

enum { ZRKAPI_RESOLVEMODE_DONT_REGISTER_SERVICES = 0, ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES = 1 };
typedef void (*zrkapi_ProviderEventHandler)(zrkapi_Event* event, zrkapi_ProviderSession* session, void* userData);

/* Copies the options; null means the defaults. Events go to the handler, on threads of the dispatcher if there is one,
 * or wait for zrkapi_ProviderSession_nextEvent if there is no handler. Null on failure. */
zrkapi_ProviderSession* zrkapi_ProviderSession_create(zrkapi_SessionOptions* options,
                                                      zrkapi_ProviderEventHandler handler,
                                                      zrkapi_EventDispatcher* dispatcher, void* userData);

/* Stops the session and waits for that, like zrkapi_Session_destroy. Its events, messages and topics may outlive it. */
void zrkapi_ProviderSession_destroy(zrkapi_ProviderSession* session);

/* Connects to the servers in the options, like zrkapi_Session_start. */
int zrkapi_ProviderSession_start(zrkapi_ProviderSession* session);
int zrkapi_ProviderSession_startAsync(zrkapi_ProviderSession* session);

/* Ends all services and connections, and every call of this session that waits. The first form and
 * zrkapi_ProviderSession_destroy first send what has been published, also in the session's own handler, for as long as
 * zrkapi_SessionOptions_setFlushPublishedEventsTimeout allows; the second form may drop it. Ticks that another thread
 * publishes meanwhile or later are lost, though zrkapi_ProviderSession_publish answers 0. First deregister services
 * that answer requests: what is asked during the stop fails. */
int zrkapi_ProviderSession_stop(zrkapi_ProviderSession* session);
int zrkapi_ProviderSession_stopAsync(zrkapi_ProviderSession* session);

/* The next event, which the caller releases. Waits at most so many milliseconds, then gives an event of type
 * ZRKAPI_EVENTTYPE_TIMEOUT; 0 waits without limit. Refused where there is a handler and, without a limit, when the
 * session has ended and no event is left. */
int zrkapi_ProviderSession_nextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event, unsigned int timeoutMs);

/* 0 with an event, which the caller releases; another value when there is none. */
int zrkapi_ProviderSession_tryNextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event);

/* Offers a service to the network, also on every later connection; a server that refuses it there is asked again.
 * "ServiceRegistered" or "ServiceRegisterFailure" follows, which says more than the code of the first form. That has no
 * time-out. Then zrkapi_AbstractSession_getService has the service. A service that this session has opened is refused;
 * one that is registered again with other ranges of sub-service codes serves these too. The identity and the options
 * may be null. An id that is UNSET is generated in the caller's record. */
int zrkapi_ProviderSession_registerService(zrkapi_ProviderSession* session, const char* serviceName,
                                           zrkapi_Identity* identity, zrkapi_ServiceRegistrationOptions* options);
int zrkapi_ProviderSession_registerServiceAsync(zrkapi_ProviderSession* session, const char* serviceName,
                                                zrkapi_Identity* identity, zrkapi_CorrelationId* id,
                                                zrkapi_ServiceRegistrationOptions* options);

/* Takes the service back, and with it its topics and open requests; "ServiceDeregistered" follows. 1 when it isn't
 * registered. */
int zrkapi_ProviderSession_deregisterService(zrkapi_ProviderSession* session, const char* serviceName);

/* Changes which sub-service codes a registered service serves, see
 * zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange. */
int zrkapi_ProviderSession_activateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                       int begin, int end, int priority);
int zrkapi_ProviderSession_deactivateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                         int begin, int end);

/* Resolves the topics of a list, which then has the results. RESOLUTION_STATUS events bring "ResolutionSuccess" or
 * "ResolutionFailure" for each, under its id. The mode says whether services that aren't registered yet are registered
 * on the way. The identity may be null. */
int zrkapi_ProviderSession_resolve(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int resolveMode,
                                   zrkapi_Identity* identity);
int zrkapi_ProviderSession_resolveAsync(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int resolveMode,
                                        zrkapi_Identity* identity);

/* Creates the topics of a list, which then has the results; otherwise like zrkapi_ProviderSession_resolve. TOPIC_STATUS
 * events bring "TopicCreated" or "TopicCreateFailure" for each, and "TopicActivated" when one has subscribers. */
int zrkapi_ProviderSession_createTopics(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int resolveMode,
                                        zrkapi_Identity* identity);
int zrkapi_ProviderSession_createTopicsAsync(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int resolveMode,
                                             zrkapi_Identity* identity);

/* Creates a topic once more, without asking the network, from a "TopicSubscribed", "TopicUnsubscribed", "TopicRecap" or
 * "ResolutionSuccess" that came while it existed; new topics need zrkapi_ProviderSession_createTopics. Where it had
 * been deleted, "TopicCreated" follows, and "TopicActivated" or "TopicDeactivated". The caller destroys the topic. */
int zrkapi_ProviderSession_createTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic);

/* The topic that a message such as "TopicCreated" speaks of, which the caller destroys; 0 and null where that isn't
 * created. */
int zrkapi_ProviderSession_getTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic);

/* No longer supported: ZRKAPI_ERROR_UNSUPPORTED_OPERATION. */
int zrkapi_ProviderSession_createServiceStatusTopic(zrkapi_ProviderSession* session, zrkapi_Service* service,
                                                    zrkapi_Topic** topic);

/* Takes back one creation of each topic. With the last one a TOPIC_STATUS event brings "TopicDeleted", after
 * "TopicDeactivated" if the topic was active. The handles stay the caller's to destroy. Null entries are skipped.
 *
 * An event tells what was. At "TopicDeactivated", ask zrkapi_Topic_isActive before you delete the topic, as the next
 * subscriber may be there already; at "TopicCreated" too, as the first may have left before, without a
 * "TopicDeactivated". One who comes between question and deletion gets nothing and isn't told, unless the topic is
 * deleted by zrkapi_ProviderSession_terminateSubscriptionsOnTopics. */
int zrkapi_ProviderSession_deleteTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics, size_t count);

/* Deletes the topics like zrkapi_ProviderSession_deleteTopics, and ends the subscriptions to those that are deleted by
 * that; the subscribers get the text as the reason. */
int zrkapi_ProviderSession_terminateSubscriptionsOnTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics,
                                                          size_t count, const char* message);

/* Sends the messages of an event to the subscribers of their topics, if there are any, or as a contribution, whose
 * outcome isn't told. Waits while a server is far behind but goes on reading; one that takes nothing for 25 s, or as
 * the keep-alive options say, is lost. The event stays the caller's, and may be published again. Any threads may
 * publish at once. Messages on topics that the session hasn't created are dropped, which is no failure.
 *
 * Contributions travel in the name of the identity that has registered the service. While no server is connected they
 * wait, however long, and then all are sent, so that old prices can follow newer ones of another machine. Those that
 * were on their way may come twice, where their service answers.
 *
 * Where the answer isn't 0, messages may have left all the same:
 * - ZRKAPI_ERROR_UNKNOWN: a message can't be encoded, as it lacks a required element or has a date that doesn't exist.
 *   All others have left.
 * - ZRKAPI_ERROR_IO_ERROR: what goes to one server is too large for a packet. The other servers have got theirs, but no
 *   message that can't be encoded.
 * - ZRKAPI_ERROR_UNKNOWN, with the reason under ZRKAPI_ERROR_ILLEGAL_ARG: a recap is refused, as nobody waits for it or
 *   its fragments come in a wrong order. Nothing has left.
 * A recap that hasn't left can be published again under its id. A contribution that can't be encoded is refused as
 * zrkapi_Session_sendRequest does it, one that is too large with ZRKAPI_ERROR_IO_ERROR, and all with
 * ZRKAPI_ERROR_ILLEGAL_STATE once their identity isn't authorized any more or the session has ended. */
int zrkapi_ProviderSession_publish(zrkapi_ProviderSession* session, zrkapi_Event* event);

/* Answers a request that came in a REQUEST event. A partial response, 1, lets more follow; 0 ends the request. Waits
 * while the server is far behind with reading. The event stays the caller's. A request that needs no answer any more
 * ends with a REQUEST_STATUS event: "RequestFailure", of the category CANCELED. ZRKAPI_ERROR_CODEC_FAILURE says that
 * the response lacks a required element or has a value that can't be sent; the request still waits for another. */
int zrkapi_ProviderSession_sendResponse(zrkapi_ProviderSession* session, zrkapi_Event* event, int isPartialResponse);

/* Waits at most so many milliseconds until the servers' systems have all that was published before, contributions too;
 * writes 1 if they have, else 0. They can take 40 ms to say so. Whatever was lost since the last flush makes this one
 * write 0 too: ticks that were on their way when their connection ended, or contributions that waited when the session
 * ended or their identity lost its authorization. A contribution whose answer hadn't come when its connection ended
 * waits again, also where it had arrived. */
int zrkapi_ProviderSession_flushPublishedEvents(zrkapi_ProviderSession* session, int* allFlushed, int timeoutMs);

/* What this session has in common with others, for as long as it lives. */
zrkapi_AbstractSession* zrkapi_ProviderSession_getAbstractSession(zrkapi_ProviderSession* session);

/* ---- Service registration options ----
 * How a provider registers a service. The session copies the options when it registers. */

enum {
    ZRKAPI_REGISTRATIONPARTS_DEFAULT = 0x1,
    ZRKAPI_REGISTRATIONPARTS_PUBLISHING = 0x2,
    ZRKAPI_REGISTRATIONPARTS_OPERATIONS = 0x4,
    ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION = 0x8,
    ZRKAPI_REGISTRATIONPARTS_PUBLISHER_RESOLUTION = 0x10
};
#define ZRKAPI_SERVICEPRIORITY_MAX 2147483647
#define ZRKAPI_GROUPID_MAXLENGTH 64

/* The defaults: no group id, priority ZRKAPI_SERVICEPRIORITY_MAX, all parts of the service, no sub-service codes. */
zrkapi_ServiceRegistrationOptions* zrkapi_ServiceRegistrationOptions_create(void);

/* Registrations that were made with them go on. */
void zrkapi_ServiceRegistrationOptions_destroy(zrkapi_ServiceRegistrationOptions* options);

/* Makes the destination equal to the source. */
void zrkapi_ServiceRegistrationOptions_copy(zrkapi_ServiceRegistrationOptions* destination,
                                            const zrkapi_ServiceRegistrationOptions* source);

/* A copy of the options. */
zrkapi_ServiceRegistrationOptions* zrkapi_ServiceRegistrationOptions_duplicate(
    const zrkapi_ServiceRegistrationOptions* source);

/* The group of providers that the registration belongs to: the first 64 bytes of the text. Without one, the session is
 * a group of its own. */
void zrkapi_ServiceRegistrationOptions_setGroupId(zrkapi_ServiceRegistrationOptions* options, const char* groupId,
                                                  unsigned int length);

/* Writes at most 64 bytes into the buffer, without a NUL at the end, and their number into the length. */
int zrkapi_ServiceRegistrationOptions_getGroupId(zrkapi_ServiceRegistrationOptions* options, char* buffer, int* length);

/* From 0 to ZRKAPI_SERVICEPRIORITY_MAX, the default. A negative priority changes nothing and returns -1. */
int zrkapi_ServiceRegistrationOptions_setServicePriority(zrkapi_ServiceRegistrationOptions* options, int priority);
int zrkapi_ServiceRegistrationOptions_getServicePriority(zrkapi_ServiceRegistrationOptions* options);

/* A sum of ZRKAPI_REGISTRATIONPARTS_ values, checked against the service when it is registered. */
void zrkapi_ServiceRegistrationOptions_setPartsToRegister(zrkapi_ServiceRegistrationOptions* options, int parts);
int zrkapi_ServiceRegistrationOptions_getPartsToRegister(zrkapi_ServiceRegistrationOptions* options);

/* Serves the sub-service codes from begin to end, both within 0 to 16777215, with a priority of 0 or more. Replaces
 * what earlier ranges said about these codes. */
int zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange(zrkapi_ServiceRegistrationOptions* options,
                                                                   int begin, int end, int priority);

/* Goes back to serving no sub-service codes. */
void zrkapi_ServiceRegistrationOptions_removeAllActiveSubServiceCodeRanges(zrkapi_ServiceRegistrationOptions* options);

/* ---- Resolution lists ----
 * The topics that a provider wants to have resolved, each with a correlation id, and later what became of it. A list
 * may be used by any number of threads. While a session works on it, adding fails with ZRKAPI_ERROR_ILLEGAL_STATE. The
 * texts and messages that it lends stay valid as long as the list. */

enum {
    ZRKAPI_RESOLUTIONSTATUS_PENDING,
    ZRKAPI_RESOLUTIONSTATUS_RESOLVED,
    ZRKAPI_RESOLUTIONSTATUS_BAD_SERVICE,
    ZRKAPI_RESOLUTIONSTATUS_REGISTRATION_FAILED,
    ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC
};

/* A new list; or, given a list, another reference to it. */
zrkapi_ResolutionList* zrkapi_ResolutionList_create(zrkapi_ResolutionList* from);
void zrkapi_ResolutionList_destroy(zrkapi_ResolutionList* list);

/* Adds a topic, as "//namespace/service/topic". An id that is UNSET is generated in the list, where
 * zrkapi_ResolutionList_correlationIdAt finds it, and not in the caller's record. Two topics can't have the same id. */
int zrkapi_ResolutionList_add(zrkapi_ResolutionList* list, const char* topic, const zrkapi_CorrelationId* id);

/* Adds the topic of a "TopicSubscribed" message. */
int zrkapi_ResolutionList_addFromMessage(zrkapi_ResolutionList* list, zrkapi_Message* message,
                                         const zrkapi_CorrelationId* id);

/* An attribute to resolve with the topics. None is ever resolved: asked for an attribute, the list gives null. */
int zrkapi_ResolutionList_addAttribute(zrkapi_ResolutionList* list, zrkapi_Name* attribute);

/* The number of entries. */
int zrkapi_ResolutionList_size(zrkapi_ResolutionList* list);

/* What an entry holds; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is none. The status is a ZRKAPI_RESOLUTIONSTATUS_. */
int zrkapi_ResolutionList_correlationIdAt(zrkapi_ResolutionList* list, zrkapi_CorrelationId* id, size_t index);
int zrkapi_ResolutionList_topicStringAt(zrkapi_ResolutionList* list, const char** topic, size_t index);
int zrkapi_ResolutionList_statusAt(zrkapi_ResolutionList* list, int* status, size_t index);

/* The result of a topic that was resolved; ZRKAPI_ERROR_UNKNOWN for any other. */
int zrkapi_ResolutionList_messageAt(zrkapi_ResolutionList* list, zrkapi_Message** message, size_t index);

/* The same by correlation id. The message is there for failures too, and null until there is a result. */
int zrkapi_ResolutionList_topicString(zrkapi_ResolutionList* list, const char** topic, const zrkapi_CorrelationId* id);
int zrkapi_ResolutionList_status(zrkapi_ResolutionList* list, int* status, const zrkapi_CorrelationId* id);
int zrkapi_ResolutionList_message(zrkapi_ResolutionList* list, zrkapi_Message** message,
                                  const zrkapi_CorrelationId* id);

/* Always null, see zrkapi_ResolutionList_addAttribute. */
int zrkapi_ResolutionList_attribute(zrkapi_ResolutionList* list, zrkapi_Element** element, zrkapi_Name* attribute,
                                    const zrkapi_CorrelationId* id);
int zrkapi_ResolutionList_attributeAt(zrkapi_ResolutionList* list, zrkapi_Element** element, zrkapi_Name* attribute,
                                      size_t index);

/* The element of that name in a message, or null. */
zrkapi_Element* zrkapi_ResolutionList_extractAttributeFromResolutionSuccess(zrkapi_Message* message,
                                                                            zrkapi_Name* attribute);

/* ---- Topic lists ----
 * The topics that a provider wants to create, each with a correlation id, and later what became of it. All that is said
 * of resolution lists holds for them. */

enum { ZRKAPI_TOPICSTATUS_NOT_CREATED, ZRKAPI_TOPICSTATUS_CREATED, ZRKAPI_TOPICSTATUS_FAILED };

/* A new list; or, given a list, another reference to it. */
zrkapi_TopicList* zrkapi_TopicList_create(zrkapi_TopicList* from);
void zrkapi_TopicList_destroy(zrkapi_TopicList* list);

/* Adds a topic, like zrkapi_ResolutionList_add. */
int zrkapi_TopicList_add(zrkapi_TopicList* list, const char* topic, const zrkapi_CorrelationId* id);

/* Adds the topic of a "TopicSubscribed" or "ResolutionSuccess" message. */
int zrkapi_TopicList_addFromMessage(zrkapi_TopicList* list, zrkapi_Message* message, const zrkapi_CorrelationId* id);

/* The number of entries. */
int zrkapi_TopicList_size(zrkapi_TopicList* list);

/* What an entry holds; ZRKAPI_ERROR_INDEX_OUT_OF_RANGE when there is none. The status is a ZRKAPI_TOPICSTATUS_. */
int zrkapi_TopicList_correlationIdAt(zrkapi_TopicList* list, zrkapi_CorrelationId* id, size_t index);
int zrkapi_TopicList_topicStringAt(zrkapi_TopicList* list, const char** topic, size_t index);
int zrkapi_TopicList_statusAt(zrkapi_TopicList* list, int* status, size_t index);

/* The result of a topic that was created; ZRKAPI_ERROR_UNKNOWN for any other. */
int zrkapi_TopicList_messageAt(zrkapi_TopicList* list, zrkapi_Message** message, size_t index);

/* The same by correlation id. The message is there for failures too, and null until there is a result. */
int zrkapi_TopicList_topicString(zrkapi_TopicList* list, const char** topic, const zrkapi_CorrelationId* id);
int zrkapi_TopicList_status(zrkapi_TopicList* list, int* status, const zrkapi_CorrelationId* id);
int zrkapi_TopicList_message(zrkapi_TopicList* list, zrkapi_Message** message, const zrkapi_CorrelationId* id);

/* ---- Topics ----
 * What a provider publishes on. Its session makes topics and hands them out; a topic has the same handle everywhere. */

/* Another reference to the topic, which the caller destroys; null for null. */
zrkapi_Topic* zrkapi_Topic_create(zrkapi_Topic* from);
void zrkapi_Topic_destroy(zrkapi_Topic* topic);

/* 0 for the same topic, else -1 or 1, in an order that has no meaning. */
int zrkapi_Topic_compare(zrkapi_Topic* lhs, zrkapi_Topic* rhs);

/* The service that the topic belongs to. */
zrkapi_Service* zrkapi_Topic_service(zrkapi_Topic* topic);

/* 1 while the provider has the topic and somebody is subscribed to it, else 0. */
int zrkapi_Topic_isActive(zrkapi_Topic* topic);

/* ---- Logging ----
 * The log goes to the standard output, unless the environment variable ZRKAPI_LOGFILE names a file or a callback has
 * been registered.
 *
 * A service whose definition asks for it has a secure log besides: it holds what the program asks that service for and
 * gets, but no snapshots, and of what it provides only contributions, readable for whoever may read the file. It lies
 * in the folder that TEMP or HOME names, or in the current one. */
enum {
    ZRKAPI_LOGGING_OFF,
    ZRKAPI_LOGGING_FATAL,
    ZRKAPI_LOGGING_ERROR,
    ZRKAPI_LOGGING_WARN,
    ZRKAPI_LOGGING_INFO,
    ZRKAPI_LOGGING_DEBUG,
    ZRKAPI_LOGGING_TRACE
};

/* Gets the records of the library's log, on the threads that make them; times are in UTC. It can run under locks of the
 * library, so it must not call functions of sessions or purge an event queue, nor wait for a thread that may do so,
 * such as that of the program's windows, or for a lock that such a thread holds. In Python, finalizers can run in it:
 * they leave such calls to another thread. */
typedef void (*zrkapi_LogCallback)(uint64_t threadId, int severity, zrkapi_Datetime timestamp, const char* category,
                                   const char* message);

/* Replaces the callback, or removes it for null. It gets records of this severity and of graver ones. From the first
 * call on nothing is printed any more, also once the callback is removed; a log file goes on. On return the one before
 * is no longer running on other threads, so hold no lock that it takes. At its exit the process waits a second at most
 * for a callback to return. Sessions that exist already keep to the level that was wanted when they were made. */
int zrkapi_Logging_registerCallback(zrkapi_LogCallback callback, int thresholdSeverity);

/* Makes a record of this severity, to see where it goes. */
void zrkapi_Logging_logTestMessage(int severity);

/* ---- Leased lines ---- */

/* Asks the network for the servers that a program on a leased line connects to, and sets them and the TLS options in
 * the session options, where servers beyond their number stay. Remote is 8194 or 8196. Can take two minutes. A failure
 * changes nothing, and is worth another call: it may have asked the one server that is silent. */
int zrkapi_WyvUtil_getOptionsForLeasedLines(zrkapi_SessionOptions* sessionOptions, const zrkapi_TlsOptions* tlsOptions,
                                            int remote);

#pragma GCC visibility pop

#ifdef __cplusplus
}
#endif

#endif
