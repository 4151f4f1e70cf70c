#include "hostile_stage.h"

#include <sanitizer/asan_interface.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "network_authorization.h"
#include "qormt_semaphore.h"
#include "zrkapi_loggingutil.h"

// A prime number, so that the changed bits lie at all places of their bytes.
size_t replayStride() { return 499; }

// The fuzzer's own books on rare features, and its look for leaks after each run, would take several times as long as
// the runs. Leaks are still found at the exit.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    static char noEntropy[] = "-entropic=0", noLeaks[] = "-detect_leaks=0";
    static auto& arguments = *new std::vector<char*>(*argv, *argv + *argc + 1);
    arguments.insert(arguments.begin() + 1, {noEntropy, noLeaks});
    *argc += 2;
    *argv = arguments.data();
    return 0;
}

// What a life frees fits into these megabytes many times. With the usual 256 all its memory would be fresh, and the
// runs would take half as long again.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=16"; }

namespace Tarnwell::hostile {
namespace {

using namespace std::chrono_literals;
using network::Authorization;

constexpr int MAX_STEPS = 48, MAX_ROUNDS = 20;
constexpr std::string_view END_OF_PACKET = "~~";

int discard(const char*, int, void*) { return 0; }

void readElement(zrkapi_Element* element) {
    zrkapi_Element* part = nullptr;
    const bool isComplex = zrkapi_Element_isComplexType(element), isArray = zrkapi_Element_isArray(element);
    if (isComplex && !isArray) {
        for (size_t i = 0; i < zrkapi_Element_numElements(element); ++i) {
            if (zrkapi_Element_getElementAt(element, &part, i) == 0) readElement(part);
        }
        return;
    }
    for (size_t i = 0; i < zrkapi_Element_numValues(element); ++i) {
        const char* text = nullptr;
        double number = 0;
        if (zrkapi_Element_getValueAsElement(element, &part, i) == 0) {
            readElement(part);
        } else if (zrkapi_Element_getValueAsString(element, &text, i) == 0) {
            require(std::strlen(text) < INT_MAX, "A text has an end");
            (void)zrkapi_Element_getValueAsFloat64(element, &number, i);
        }
    }
}

}  // namespace

// Keeps a dispatcher's one thread waiting, so that its jobs run between the steps, at the same points in each run.
class Stage::Gate : public std::enable_shared_from_this<Gate> {
public:
    explicit Gate(EventDispatcherImpl* dispatcher) : d_dispatcher(*dispatcher) {}

    void close() {
        enqueue();
        d_isClosed.wait();
    }
    // Returns when no job is left.
    void letPass() {
        if (d_dispatcher.numPendingJobs() == 0) return;
        d_mayPass.post();
        d_isClosed.wait();
    }
    void openForGood() {
        d_isOpenForGood = true;
        d_mayPass.post();
    }

private:
    void enqueue() {
        require(d_dispatcher.enqueueJob([self = shared_from_this()] { self->block(); }) == 0,
                "A dispatcher takes jobs");
    }
    void block() {
        if (d_dispatcher.numPendingJobs() == 0) {
            d_isClosed.post();
            d_mayPass.wait();
        }
        if (!d_isOpenForGood) enqueue();
    }

    EventDispatcherImpl& d_dispatcher;
    qormt::Semaphore d_isClosed, d_mayPass;
    std::atomic<bool> d_isOpenForGood = false;
};

void require(bool condition, const char* what) {
    if (condition) return;
    std::fprintf(stderr, "This doesn't hold: %s\n", what);
    std::abort();
}

Stage::Stage(uint8_t choices) : d_servers(std::make_shared<Servers>(Servers::Kind(choices % Servers::NUM_KINDS))) {
    d_settings.platformProxyFactory = d_servers;
    d_settings.timerScheduler = d_scheduler;
    SessionParametersImpl& options = d_settings.options;
    options.serverAddresses = {{"127.0.0.1", 1}, {"127.0.0.1", 2}};
    if (choices % Servers::NUM_KINDS == Servers::CLUSTERED) options.serverAddresses.pop_back();
    options.autoRestartOnDisconnection = !(choices & 4);
    options.allowMultipleCorrelatorsPerMsg = choices & 8;
    options.compat33x = choices & 64;
    if (choices & 128) options.maxPendingRequests = 3;
    require(d_scheduler->start() == 0, "The timers start");
    d_lastId.valueType = ZRKAPI_CORRELATION_INT;
}

// ---- The play

void Stage::play(const std::function<std::unique_ptr<Stage>()>& makeProgram, std::span<const uint8_t> bytes) {
    [[maybe_unused]] static const bool isQuiet =
        (setenv("ZRKAPI_LOGLEVEL", "OFF", false), LoggingUtil::initialize(), true);
    network::run([&] {
        const std::unique_ptr<Stage> stage = makeProgram();
        stage->begin();
        std::string_view steps(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        for (int count = 0; count < MAX_STEPS && !steps.empty();) {
            if (!stage->step(&steps)) continue;
            stage->settle();
            ++count;
        }
        stage->end();
    });
}

void Stage::begin() {
    start();
    d_gate = std::make_shared<Gate>(inner().context().internalDispatcher.get());
    d_gate->close();
    behaveWell();
    require(inner().state() == SessionImpl::STARTED, "The session starts");
    setScene();
    settle();
}

bool Stage::step(std::string_view* steps) {
    const char what = steps->front();
    steps->remove_prefix(1);
    switch (what) {
        case '1':
        case '2': {
            const std::string_view packet = steps->substr(0, steps->find(END_OF_PACKET));
            steps->remove_prefix(packet.size());
            apimsg::MessageProlog header;
            const int length = header.load(packet.data(), static_cast<int>(packet.size()));
            if (length >= 0) d_servers->send(what - '1', header, packet.substr(length));
            return length >= 0;
        }
        case '!':
        case '@':
            return d_servers->drop(what == '@'), true;
        case '.':
            return d_servers->serve();
        case ',':
            return behaveWell(), true;
        case '-':
        case '=':
            return d_time.advanceTimeAndWait(what == '-' ? 4s : 200s), true;
        default:
            return act(what) || actAsAnyProgram(what);
    }
}

void Stage::behaveWell() {
    settle();
    for (int round = 0; round < MAX_ROUNDS && d_servers->serve(); ++round) settle();
}

void Stage::end() {
    stop();
    settle();
    d_gate->openForGood();
    d_scheduler->stop();
    inner().stop(false);
    readEvents();
    require(d_isTerminated, "A session ends");
}

void Stage::settle() {
    d_servers->deliver();
    do {
        d_scheduler->dispatcher()->waitUntilIdle();
        d_gate->letPass();
        readEvents();
    } while (d_servers->deliver());
}

// ---- What the program reads

void Stage::readEvents() {
    for (Ref<EventImpl> event; inner().events().tryNextEvent(&event) == 0;) {
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event.get());
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            read(message, event->eventType());
        }
        zrkapi_MessageIterator_destroy(messages);
    }
}

void Stage::read(zrkapi_Message* message, int eventType) {
    react(message);
    if (zrkapi_Element* const elements = zrkapi_Message_elements(message)) readElement(elements);
    (void)zrkapi_Message_print(message, discard, this, 0, -1);
    size_t size = 0;
    if (const void* const data = zrkapi_Message_privateData(message, &size)) {
        (void)std::string(static_cast<const char*>(data), size);
    }

    if (zrkapi_Message_messageType(message) == Name("SessionTerminated")) {
        require(!std::exchange(d_isTerminated, true), "A session ends once");
    }
    for (int i = 0; i < zrkapi_Message_numCorrelationIds(message); ++i) {
        const zrkapi_CorrelationId id = zrkapi_Message_correlationId(message, i);
        if (id.valueType != ZRKAPI_CORRELATION_INT || !d_requests.contains(id.value.intValue)) continue;
        require(!d_endedRequests.contains(id.value.intValue), "Nothing comes for a request after its end");
        if (eventType == ZRKAPI_EVENTTYPE_RESPONSE || eventType == ZRKAPI_EVENTTYPE_REQUEST_STATUS) {
            d_endedRequests.insert(id.value.intValue);
        }
    }
}

// ---- What it does

bool Stage::actAsAnyProgram(char letter) {
    const auto cancel = [&](uint64_t number) {
        zrkapi_CorrelationId id = d_lastId;
        id.value.intValue = number;
        (void)zrkapi_AbstractSession_cancel(abstract(), &id, 1, nullptr, 0);
    };
    switch (letter) {
        case 'a':
            return authorize(Authorization::V2), true;
        case 'v':
            return authorize(Authorization::VC), true;
        case 'A':
            return authorize(Authorization::V2, "s3cr3t:bob"), true;
        case 'V':
            return authorize(Authorization::VC, "s3cr3t:bob"), true;
        case 'k':
            return (void)zrkapi_AbstractSession_generateToken(abstract(), newId(), nullptr), true;
        case 'o':
            return open("//zrk/exchange"), true;
        case 'x':  // the oldest operation
            return cancel(++d_lastCancelled), true;
        case 'X':
            return cancel(d_lastId.value.intValue), true;
        case 'e': {
            const int entitlement = 100;
            (void)zrkapi_Identity_hasEntitlements(identity(), findService(AUTHORIZATION), nullptr, &entitlement, 1,
                                                  nullptr, nullptr);
            return true;
        }
        case 'z':
            return stop(), true;
        default:
            return false;
    }
}

zrkapi_CorrelationId* Stage::newId() {
    ++d_lastId.value.intValue;
    return &d_lastId;
}

zrkapi_CorrelationId* Stage::newRequestId() {
    d_requests.insert(newId()->value.intValue);
    return &d_lastId;
}

void Stage::open(const char* name) { (void)zrkapi_AbstractSession_openServiceAsync(abstract(), name, newId()); }

zrkapi_Service* Stage::findService(const char* name) {
    zrkapi_Service* service = nullptr;
    (void)zrkapi_AbstractSession_getService(abstract(), &service, name);
    return service;
}

void Stage::authorize(const char* operation, const char* token) {
    zrkapi_Request* request = nullptr;
    if (zrkapi_Service_createAuthorizationRequest(findService(AUTHORIZATION), &request, operation) != 0) return;
    const auto set = [&](const char* name, const char* value) {
        (void)zrkapi_Element_setElementString(zrkapi_Request_elements(request), name, nullptr, value);
    };
    token ? set("token", token) : (set("uuid", "1001"), set("ipAddress", "10.0.0.1"));
    d_identity.reset(zrkapi_AbstractSession_createIdentity(abstract()), zrkapi_Identity_release);
    (void)zrkapi_AbstractSession_sendAuthorizationRequest(abstract(), request, identity(), newId(), nullptr, nullptr,
                                                          0);
    zrkapi_Request_destroy(request);
}

}  // namespace Tarnwell::hostile
