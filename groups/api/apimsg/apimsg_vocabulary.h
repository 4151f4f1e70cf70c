// The numbers that the whole network shares, with the names under which logs and dumps show them.
#pragma once

namespace Tarnwell::apimsg {

// What a packet is; 16 bits of the header.
#define APIMSG_MESSAGE_TYPES(NAME)                        \
    NAME(CLIENTREQUEST, 950)                              \
    NAME(CONNECTASK, 951)                                 \
    NAME(CONNECTGRANT, 952)                               \
    NAME(DISCONNECT, 953)                                 \
    NAME(NOTIFICATION, 954)                               \
    NAME(ECHOCOMM, 955)                                   \
    NAME(ERRORCOMM, 956)                                  \
    NAME(ERRORKVDB, 957)                                  \
    NAME(RESETCOMM, 961)                                  \
    NAME(SERVERRESPONSE, 962)                             \
    NAME(NOTIFY_LUW, 963)                                 \
    NAME(TICKDATA, 965)                                   \
    NAME(COMPACT_TICKDATA, 966)                           \
    NAME(TRACEDB, 970)                                    \
    NAME(TRACECOMM, 971)                                  \
    NAME(LOOKUPADDRESS, 972)                              \
    NAME(LOOKUPRESPONSE, 973)                             \
    NAME(HEARTBEAT, 980)                                  \
    NAME(WAITSELECT, 981)                                 \
    NAME(SENDACCUM, 982)                                  \
    NAME(PEERFLAGS, 983)                                  \
    NAME(ALIVE, 984)                                      \
    NAME(REPORTCOMM, 986)                                 \
    NAME(REPORTDB, 987)                                   \
    NAME(KILLUSER, 988)                                   \
    NAME(EXITCOMM, 990)                                   \
    NAME(EXITDB, 991)                                     \
    NAME(COMMPARMSET, 993)                                \
    NAME(ROUTEADD, 995)                                   \
    NAME(ROUTEDELETE, 996)                                \
    NAME(ROUTEREPLACE, 997)                               \
    NAME(ROUTEFILE, 998)                                  \
    NAME(REROUTEREQUEST, 999)                             \
    NAME(SEND_TEST_WRAP_TICK, 1000)                       \
    NAME(CONTROLLER_HEARTBEAT, 1024)                      \
    NAME(CONTROLLER_VERSION, 1025)                        \
    NAME(CONTROLLER_LUW, 1026)                            \
    NAME(CONTROLLER_TICKDATA, 1027)                       \
    NAME(CONTROLLER_SUBSCRIBE, 1028)                      \
    NAME(CONTROLLER_UNSUBSCRIBE, 1029)                    \
    NAME(CONTROLLER_MISCTEXT, 1030)                       \
    NAME(CONTROLLER_RESUBSCRIBE, 1031)                    \
    NAME(COOKIEON, 1032)                                  \
    NAME(COOKIEOFF, 1033)                                 \
    NAME(COOKIESTATS, 1034)                               \
    NAME(COOKIEFLAGS, 1035)                               \
    NAME(GENERATE_TICK, 1036)                             \
    NAME(TRACE_SVC_RT_REQUEST, 1037)                      \
    NAME(TRACE_SVC_RT_RESPONSE, 1038)                     \
    NAME(SOBSTATUS, 1050)                                 \
    NAME(CONTROLSOB, 1051)                                \
    NAME(WATCH_EVENT_REQUEST, 1052)                       \
    NAME(WATCH_EVENT_REPORT, 1053)                        \
    NAME(RE_READ_WRAPFILE, 1054)                          \
    NAME(KVC_CONTROL_REQ, 1055)                           \
    NAME(KVC_CONTROL_RESP, 1056)                          \
    NAME(KAVMUXCONFIG, 1057)                              \
    NAME(DOWNSTREAM_SESSION_MSG, 1058)                    \
    NAME(UPSTREAM_SESSION_MSG, 1059)                      \
    NAME(UPSTREAM_SESSION_DOWN_MSG, 1060)                 \
    NAME(CLIENT_SESSION_LOST_MSG, 1061)                   \
    NAME(RETURN2SERVER_SESSION_MSG, 1062)                 \
    NAME(RETURN2CLIENT_SESSION_MSG, 1063)                 \
    NAME(UPSTREAM_SESSION_UP_MSG, 1064)                   \
    NAME(KAVMUX_QUERY_REQUEST, 1065)                      \
    NAME(KAVMUX_QUERY_RESPONSE, 1066)                     \
    NAME(RESUME_ON_DEMAND, 1099)                          \
    NAME(START_TLS, 1200)                                 \
    NAME(SSL_AUTH_RESPONSE, 1201)                         \
    NAME(RESOLVE_REQUEST, 1206)                           \
    NAME(RESOLVE_RESPONSE, 1207)                          \
    NAME(SUBSCRIPTION_REQUEST, 1208)                      \
    NAME(SUBSCRIPTION_RESPONSE, 1209)                     \
    NAME(UNSUBSCRIPTION_REQUEST, 1210)                    \
    NAME(UNSUBSCRIPTION_RESPONSE, 1211)                   \
    NAME(SUBSCRIPTION_LOST, 1212)                         \
    NAME(SUBSCRIPTION_DATA, 1213)                         \
    NAME(REQUEST, 1214)                                   \
    NAME(RESPONSE, 1215)                                  \
    NAME(RESUBSCRIPTION_REQUEST, 1216)                    \
    NAME(RESUBSCRIPTION_RESPONSE, 1217)                   \
    NAME(SAP_REGISTRATION_REQUEST, 1218)                  \
    NAME(SAP_REGISTRATION_RESPONSE, 1219)                 \
    NAME(SAP_DEREGISTRATION_REQUEST, 1220)                \
    NAME(SAP_DEREGISTRATION_RESPONSE, 1221)               \
    NAME(SAP_SERVICESTATECHANGE_INDICATION, 1222)         \
    NAME(SAP_REROUTE_INDICATION, 1223)                    \
    NAME(SAP_LOAD_INDICATION, 1224)                       \
    NAME(RESUBMIT, 1225)                                  \
    NAME(CANCEL, 1226)                                    \
    NAME(AUTHORIZATION_REQUEST, 1227)                     \
    NAME(AUTHORIZATION_RESPONSE, 1228)                    \
    NAME(API_INSTANCEHANDLE_NOTIFICATION, 1229)           \
    NAME(SSL_PROXY_AUTH_REQUEST, 1230)                    \
    NAME(SSL_PROXY_AUTH_RESPONSE, 1231)                   \
    NAME(SSL_PROXY_UNAUTH_REQUEST, 1232)                  \
    NAME(SSL_PROXY_UNAUTH_RESPONSE, 1233)                 \
    NAME(SSL_PROXY_REVOKE_NOTIFICATION, 1234)             \
    NAME(AUTHORIZATION_UPDATE, 1235)                      \
    NAME(NODE_STATUS, 1236)                               \
    NAME(ACK_MESSAGE, 1237)                               \
    NAME(PING_REQUEST, 1238)                              \
    NAME(PING_RESPONSE, 1239)                             \
    NAME(APIAUTHSVC_PROTOCOL_MSG, 1240)                   \
    NAME(SESSION_REVOCATION, 1241)                        \
    NAME(ENABLE_ADMIN_THREAD, 1242)                       \
    NAME(COMPACT_SUBSCRIPTION_DATA, 1243)                 \
    NAME(AUTHORIZATION_V2_REQUEST, 1244)                  \
    NAME(AUTHORIZATION_V2_RESPONSE, 1245)                 \
    NAME(TRACE_STATUS, 1246)                              \
    NAME(ECHO_REQUEST, 1247)                              \
    NAME(ECHO_RESPONSE, 1248)                             \
    NAME(TRACE_SUBSCRIPTION_REQUEST, 1249)                \
    NAME(TRACE_SUBSCRIPTION_RESPONSE, 1250)               \
    NAME(SERVICE_STATE_INDICATION, 1252)                  \
    NAME(ADMIN_DATA, 1253)                                \
    NAME(ACTIVATE_TOPIC, 1254)                            \
    NAME(DEACTIVATE_TOPIC, 1255)                          \
    NAME(CREATE_TOPIC_REQUEST, 1256)                      \
    NAME(DELETE_TOPIC, 1257)                              \
    NAME(LOOKUP_TOPIC, 1258)                              \
    NAME(LOOKUP_TOPIC_RESPONSE, 1259)                     \
    NAME(RECAP_REQUEST_DEPRECATED, 1260)                  \
    NAME(CREATE_TOPIC_RESPONSE, 1261)                     \
    NAME(REGISTER_SERVICE_REQUEST, 1262)                  \
    NAME(REGISTER_SERVICE_RESPONSE, 1263)                 \
    NAME(DEREGISTER_SERVICE, 1264)                        \
    NAME(PLATFORM_REPLICATION, 1265)                      \
    NAME(PLATFORM_REPLICATION_CACHECONTENT, 1266)         \
    NAME(TOPIC_SUBSCRIBED, 1267)                          \
    NAME(TOPIC_RESUBSCRIBED, 1268)                        \
    NAME(TOPIC_UNSUBSCRIBED, 1269)                        \
    NAME(RECAP_REQUESTED, 1270)                           \
    NAME(REGISTER_PRE_SUBSCRIPTION_SERVICE_REQUEST, 1271) \
    NAME(SUBSCRIPTION_REBALANCE, 1272)                    \
    NAME(SUB_SERVICE_CODE_STATUS, 1273)                   \
    NAME(REGISTER_SUBSCRIPTION_SERVICE_REQUEST, 1274)     \
    NAME(REGISTER_SUBSCRIPTION_SERVICE_RESPONSE, 1275)    \
    NAME(REGISTER_RESOLVE_SERVICE_REQUEST, 1276)          \
    NAME(REGISTER_RESOLVE_SERVICE_RESPONSE, 1277)         \
    NAME(REGISTER_REQUEST_SERVICE_REQUEST, 1278)          \
    NAME(REGISTER_REQUEST_SERVICE_RESPONSE, 1279)         \
    NAME(ALIVE_REQUEST, 1280)                             \
    NAME(ALIVE_RESPONSE, 1281)                            \
    NAME(SYNC_REQUEST, 1282)                              \
    NAME(SYNC_RESPONSE, 1283)                             \
    NAME(RESOLUTION_REQUEST, 1284)                        \
    NAME(RESOLUTION_RESPONSE, 1285)                       \
    NAME(ROUTE_REQUEST, 1286)                             \
    NAME(ROUTE_RESPONSE, 1287)                            \
    NAME(RESOLVEANDROUTE_REQUEST, 1288)                   \
    NAME(RESOLVEANDROUTE_RESPONSE, 1289)                  \
    NAME(OPEN_REQUEST, 1290)                              \
    NAME(OPEN_RESPONSE, 1291)                             \
    NAME(CLOSE, 1292)                                     \
    NAME(UPDATE_STREAMS, 1293)                            \
    NAME(RECAP_REQUEST, 1294)                             \
    NAME(RECAP_RESPONSE, 1295)                            \
    NAME(MAX_MESSAGE_TYPE, 1999)

// How the payload is encoded; 4 bits of the header.
#define APIMSG_ENCODINGS(NAME)  \
    NAME(e_XML, 1)              \
    NAME(e_BER, 2)              \
    NAME(e_API_SELFDESC_ENC, 3) \
    NAME(e_MULTIPART, 4)        \
    NAME(e_PRIVATE, 5)

// What the connection handshake agrees on.
#define APIMSG_COMPRESSIONS(NAME) \
    NAME(e_NONE, 0)               \
    NAME(e_ZLIB, 1)               \
    NAME(e_LZW, 2)                \
    NAME(e_LZ4, 3)

// What an option of the header holds; 16 bits. Tail options travel behind the payload of the legacy form, and the
// APP_V0HDR ones in its header.
#define APIMSG_OPTION_TYPES(NAME)                      \
    NAME(PROTOCOL_OPTION_ADDR_PAIR, 1)                 \
    NAME(PROTOCOL_OPTION_TIMEOUT, 2)                   \
    NAME(PROTOCOL_OPTION_SERVICE_KEY, 3)               \
    NAME(PROTOCOL_ENCRYPTED_AUTH_INFO, 4)              \
    NAME(PROTOCOL_OPTION_SRC_ADDR, 5)                  \
    NAME(PROTOCOL_OPTION_DEST_ADDR, 6)                 \
    NAME(PROTOCOL_OPTION_INSTANCE_HANDLE, 7)           \
    NAME(PROTOCOL_OPTION_REQUEST_INFO, 8)              \
    NAME(PROTOCOL_OPTION_USER_AGENT_INFO, 9)           \
    NAME(PROTOCOL_OPTION_SUPPORTED_ENCODINGS, 10)      \
    NAME(PROTOCOL_OPTION_RETRY_INFO, 11)               \
    NAME(PROTOCOL_OPTION_PROGRESS_INDICATOR, 12)       \
    NAME(PROTOCOL_OPTION_AUTH_USER_INFO, 13)           \
    NAME(PROTOCOL_OPTION_ADD_TRACE, 14)                \
    NAME(PROTOCOL_OPTION_TRACE, 15)                    \
    NAME(PROTOCOL_OPTION_ELEMENT_CAPS, 16)             \
    NAME(PROTOCOL_OPTION_KAVMUX_PROXY_AUTH, 17)        \
    NAME(PROTOCOL_OPTION_RESULT_CODE, 18)              \
    NAME(PROTOCOL_OPTION_PUBLISHER_GROUP_ID, 19)       \
    NAME(PROTOCOL_OPTION_IDENTIFICATION, 21)           \
    NAME(PROTOCOL_OPTION_TIMESTAMP, 22)                \
    NAME(PROTOCOL_OPTION_FAILOVER_INFO, 23)            \
    NAME(PROTOCOL_OPTION_SVC_IDENTIFICATION, 24)       \
    NAME(PROTOCOL_OPTION_API_KEY, 25)                  \
    NAME(PROTOCOL_OPTIONTYPE_END, 1024)                \
    NAME(TAIL_OPTIONTYPE_START, 1025)                  \
    NAME(TAIL_OPTION_TRAV_ZENTA, 1029)                 \
    NAME(TAIL_OPTION_KESTRA, 1030)                     \
    NAME(TAIL_OPTION_USER_NUM, 1031)                   \
    NAME(TAIL_OPTION_KESTRA_TS, 1032)                  \
    NAME(TAIL_OPTION_3PAS_ID, 1034)                    \
    NAME(TAIL_OPTION_NODE_ID, 1039)                    \
    NAME(TAIL_OPTION_CLIENT_IDENT, 1042)               \
    NAME(TAIL_OPTION_UUID, 1043)                       \
    NAME(TAIL_OPTION_TOOL, 1044)                       \
    NAME(TAIL_OPTION_API_IDENT, 1045)                  \
    NAME(TAIL_OPTION_FEATURE_USAGE, 1047)              \
    NAME(TAIL_OPTIONTYPE_END, 2048)                    \
    NAME(APP_V0HDR_OPTIONTYPE_MISCVALUE, 2049)         \
    NAME(APP_V0HDR_OPTIONTYPE_CPUSERID1, 2050)         \
    NAME(APP_V0HDR_MISCFLAGS, 2051)                    \
    NAME(APP_V0HDR_OPTIONTYPE_END, 3072)               \
    NAME(APP_OPTIONTYPE_START, 4097)                   \
    NAME(APP_OPTION_KVDB_FLAGS, 4098)                  \
    NAME(APP_OPTION_APIAUTH_USERNAME, 4099)            \
    NAME(APP_OPTION_KVDB_DEBUG_REQUEST, 4104)          \
    NAME(APP_OPTION_KVDB_DEBUG_INFO_IN_RESPONSE, 4105) \
    NAME(APP_OPTION_KVDB_RETRY_INFO, 4106)

// The network's internal services, of which the library itself talks to these.
#define APIMSG_SERVICE_CODES(NAME) \
    NAME(COMMUNICATION, 9)         \
    NAME(RESOLUTION, 90)           \
    NAME(TOKENS, 113)              \
    NAME(CONFIGURATION, 126)       \
    NAME(PERMISSIONS, 14871)

// Of the fields of classic ticks.
#define APIMSG_CLASSIC_FORMATS(NAME) \
    NAME(LARGE_FORMAT, 0)            \
    NAME(SMALL_FORMAT, 1)            \
    NAME(CUSTOM_FORMAT, 2)
#define APIMSG_CLASSIC_FIELD_TYPES(NAME) \
    NAME(BOOL_TYPE, 1)                   \
    NAME(STRING_TYPE, 2)                 \
    NAME(BYTE_TYPE, 3)                   \
    NAME(UBYTE_TYPE, 4)                  \
    NAME(SHORT_TYPE, 5)                  \
    NAME(USHORT_TYPE, 6)                 \
    NAME(LONG_TYPE, 7)                   \
    NAME(ULONG_TYPE, 8)                  \
    NAME(FLOAT_TYPE, 9)                  \
    NAME(DOUBLE_TYPE, 10)                \
    NAME(KVTIME_TYPE, 11)                \
    NAME(FLOAT_PE_TYPE, 12)              \
    NAME(YNBOOLEAN_TYPE, 13)             \
    NAME(TEXTTOSPEECH_TYPE, 14)          \
    NAME(KVDATE_TYPE, 15)                \
    NAME(TKROBJECTID_TYPE, 16)           \
    NAME(LOCALIZEDCHAR_TYPE, 17)         \
    NAME(SEC_SINCE_MID_TYPE, 19)         \
    NAME(ULONG64_TYPE, 20)               \
    NAME(LONG64_TYPE, 21)

#define APIMSG_ENUMERATOR(name, number) name = number,
#define APIMSG_VOCABULARY(type, names, ...)                                     \
    struct type {                                                               \
        enum Enum { names(APIMSG_ENUMERATOR) __VA_ARGS__ };                     \
        static const char* toString(int number); /* "UNKNOWN" for other ones */ \
    };
APIMSG_VOCABULARY(MessageType, APIMSG_MESSAGE_TYPES)
APIMSG_VOCABULARY(Encoding, APIMSG_ENCODINGS)
APIMSG_VOCABULARY(Compression, APIMSG_COMPRESSIONS)
APIMSG_VOCABULARY(OptionType, APIMSG_OPTION_TYPES, PROTOCOL_OPTION_PREFERRED_ROUTE = 20)  // has no name in logs
APIMSG_VOCABULARY(ServiceCode, APIMSG_SERVICE_CODES)
APIMSG_VOCABULARY(ClassicFormat, APIMSG_CLASSIC_FORMATS)
APIMSG_VOCABULARY(ClassicFieldType, APIMSG_CLASSIC_FIELD_TYPES)
#undef APIMSG_VOCABULARY
#undef APIMSG_ENUMERATOR

// What can hold tokens and application keys: a dump shows only its length.
bool isSecretOption(int optionType);
bool hasSecretPayload(int messageType, int serviceCode);

}  // namespace Tarnwell::apimsg
