// A program that leaves without ending its sessions, while a provider publishes and a consumer gets ticks:
//
//     leaver LIBRARY WAY PORT [CREDENTIALS PASSWORD TRUSTED [openssl]]
//
// WAY is return, dlclose, or where exit is called: main, thread, handler or manager. With global there is only the
// provider: once it has a subscriber main returns, and then it publishes 100 ticks and ends its session. The program
// loads the library itself. With openssl it has used OpenSSL before, which is then cleaned up when it exits.
#include <dlfcn.h>
#include <unistd.h>
#include <zrkapi.h>

#include <atomic>
#include <cstdlib>
#include <string_view>
#include <thread>

// Each use looks its function up once.
#define API(name)                                                       \
    ([] {                                                               \
        static void* const address = dlsym(s_library, "zrkapi_" #name); \
        return reinterpret_cast<decltype(&zrkapi_##name)>(address);     \
    }())

namespace {

constexpr const char* QUOTES = "//zrk/quotes";
constexpr const char* TOPICS[] = {"//zrk/quotes/ticker/ALDR", "//zrk/mktdata/ticker/ALDR"};
constexpr int ENOUGH_TICKS = 20;

void* s_library;
std::string_view s_way;
zrkapi_Session* s_consumer;
zrkapi_ProviderSession* s_provider;
zrkapi_Topic* s_topic;
std::atomic<int> s_numTicks[2];

void require(int code) {
    if (code != 0) std::_Exit(2);
}

void awaitTicks() {
    for (const std::atomic<int>& count : s_numTicks) {
        for (const int enough = count + ENOUGH_TICKS; count <= enough;) usleep(200);
    }
}

void exitIfIn(std::string_view place) {
    static std::atomic_flag isExiting;
    if (s_way == place && s_numTicks[0] > ENOUGH_TICKS && s_numTicks[1] > ENOUGH_TICKS && !isExiting.test_and_set())
        std::exit(0);
}

void countTicks(zrkapi_Event* event, zrkapi_Session*, void*) {
    zrkapi_MessageIterator* const messages = API(MessageIterator_create)(event);
    for (zrkapi_Message* message; API(MessageIterator_next)(messages, &message) == 0;) {
        if (API(Element_hasElement)(API(Message_elements)(message), "bid", nullptr)) {
            ++s_numTicks[API(Message_correlationId)(message, 0).value.intValue];
        }
    }
    API(MessageIterator_destroy)(messages);
    API(Event_release)(event);
    exitIfIn("handler");
}

void startProvider(zrkapi_SessionOptions* options) {
    s_provider = API(ProviderSession_create)(options, nullptr, nullptr, nullptr);
    require(API(ProviderSession_start)(s_provider));
    zrkapi_TopicList* const list = API(TopicList_create)(nullptr);
    const zrkapi_CorrelationId id{};
    require(API(TopicList_add)(list, TOPICS[0], &id));
    require(API(ProviderSession_registerService)(s_provider, QUOTES, nullptr, nullptr));
    require(API(ProviderSession_createTopics)(s_provider, list, 0, nullptr));
    zrkapi_Message* created = nullptr;
    require(API(TopicList_messageAt)(list, &created, 0));
    require(API(ProviderSession_getTopic)(s_provider, created, &s_topic));
    API(TopicList_destroy)(list);
}

void startConsumer(zrkapi_SessionOptions* options) {
    s_consumer = API(Session_create)(options, countTicks, nullptr, nullptr);
    require(API(Session_start)(s_consumer));
    zrkapi_SubscriptionList* const list = API(SubscriptionList_create)();
    zrkapi_CorrelationId id{};
    id.valueType = ZRKAPI_CORRELATION_INT;
    for (const char* topic : TOPICS) {
        require(API(SubscriptionList_add)(list, topic, &id, nullptr, nullptr, 0, 0));
        ++id.value.intValue;
    }
    require(API(Session_subscribe)(s_consumer, list, nullptr, nullptr, 0));
    API(SubscriptionList_destroy)(list);
}

void publish() {
    zrkapi_Event* event = nullptr;
    require(API(Service_createPublishEvent)(API(Topic_service)(s_topic), &event));
    zrkapi_EventFormatter* const formatter = API(EventFormatter_create)(event);
    API(EventFormatter_appendMessage)(formatter, "Quote", nullptr, s_topic);
    API(EventFormatter_setValueFloat64)(formatter, "bid", nullptr, 41.25);
    API(EventFormatter_destroy)(formatter);
    API(ProviderSession_publish)(s_provider, event);
    API(Event_release)(event);
}

void publishForEver() {
    for (;; std::this_thread::sleep_for(std::chrono::microseconds(50))) publish();
}

// What a global object does that has a session.
const struct Global {
    ~Global() {
        if (s_way != "global") return;
        for (int i = 0; i < 100; ++i) publish();
        API(ProviderSession_destroy)(s_provider);
    }
} s_global;

// The events of these requests go nowhere, so the library's own threads give their ids back.
void askForTokensForEver() {
    zrkapi_CorrelationId id{};
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue.pointer = &s_way;
    id.value.pointerValue.manager = [](zrkapi_ManagedPointer*, const zrkapi_ManagedPointer*, int operation) {
        if (operation == ZRKAPI_POINTER_DESTROY) exitIfIn("manager");
        return 0;
    };
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
        zrkapi_EventQueue* const queue = API(EventQueue_create)();
        API(Session_generateToken)(s_consumer, &id, queue);
        API(EventQueue_destroy)(queue);
    }
}

}  // namespace

// Once OpenSSL is cleaned up, the library no longer calls it, not even to free a connection that ends then.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() { return "detect_leaks=0"; }

int main(int argc, char** argv) {
    require(argc < 4 || !(s_library = dlopen(argv[1], RTLD_NOW)));
    s_way = argv[2];
    zrkapi_SessionOptions* const options = API(SessionOptions_create)();
    API(SessionOptions_setServerPort)(options, static_cast<unsigned short>(std::atoi(argv[3])));
    API(SessionOptions_setConnectTimeout)(options, 60'000);
    API(SessionOptions_setAuthenticationOptions)(options, "AuthenticationMode=APPLICATION_ONLY;ApplicationName=desk");
    if (argc > 7) reinterpret_cast<int (*)(uint64_t, void*)>(dlsym(s_library, "OPENSSL_init_ssl"))(0, nullptr);
    if (argc > 6) {
        zrkapi_TlsOptions* const tls = API(TlsOptions_createFromFiles)(argv[4], argv[5], argv[6]);
        API(SessionOptions_setTlsOptions)(options, tls);
        API(TlsOptions_destroy)(tls);
    }
    startProvider(options);
    if (s_way == "global") {
        while (!API(Topic_isActive)(s_topic)) usleep(200);
        return 0;
    }
    startConsumer(options);
    API(SessionOptions_destroy)(options);
    std::thread(publishForEver).detach();
    if (s_way == "manager") askForTokensForEver();

    awaitTicks();
    if (s_way == "dlclose") {
        require(dlclose(s_library));
        awaitTicks();
    }
    if (s_way == "return" || s_way == "dlclose") return 0;
    exitIfIn("main");
    std::thread(exitIfIn, "thread").detach();
    for (;;) pause();
}
