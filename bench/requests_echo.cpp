// Requests and their responses, with 128 bytes of payload each: from the exported function that sends to the text of
// the decoded message. Beside that a platform connection without the session above it, hiredis, libzmq, and a bare TCP
// connection, which is the least that it can take.
#include <benchmark/benchmark.h>
#include <hiredis/hiredis.h>
#include <zmq.h>
#include <zrkapi.h>

#include <algorithm>
#include <chrono>
#include <semaphore>

#include "network_referencedata.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "requests_server.h"
#include "zrkapi_platformproxyimpl.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;

namespace {

constexpr size_t PAYLOAD_LENGTH = 128;
const std::string PAYLOAD(PAYLOAD_LENGTH, 'x');

void require(bool isTrue) {
    if (!isTrue) std::abort();
}

size_t echoBytes(std::string_view requests, std::string* answers) {
    answers->append(requests);
    return requests.size();
}

// A request's payload comes back under its header, less the options.
size_t echoPackets(std::string_view requests, std::string* answers) {
    constexpr size_t HEADER_LENGTH = 24;
    const size_t length = requests.size() < 8 ? SIZE_MAX : qors::loadBigEndian<uint32_t>(&requests[4]);
    if (requests.size() < length) return 0;
    if (qors::loadBigEndian<uint16_t>(&requests[2]) != MessageType::REQUEST) return length;
    const size_t start = answers->size();
    answers->append(requests, 0, HEADER_LENGTH).append(requests, length - PAYLOAD_LENGTH, PAYLOAD_LENGTH);
    qors::storeBigEndian<uint16_t>(&(*answers)[start + 2], MessageType::RESPONSE);
    qors::storeBigEndian<uint32_t>(&(*answers)[start + 4], HEADER_LENGTH + PAYLOAD_LENGTH);
    qors::storeBigEndian<uint16_t>(&(*answers)[start + 8], HEADER_LENGTH / 4);
    return length;
}

// The simulated network shakes hands and opens the service.
template <bool hasOwnQueue>
class Ours {
public:
    Ours() {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, static_cast<unsigned short>(d_server.port()));
        d_session = zrkapi_Session_create(options, nullptr, nullptr, nullptr);
        zrkapi_SessionOptions_destroy(options);
        zrkapi_Service* service = nullptr;
        require(zrkapi_Session_start(d_session) == 0 &&
                zrkapi_Session_openService(d_session, network::ReferenceData::NAME) == 0 &&
                zrkapi_Session_getService(d_session, &service, network::ReferenceData::NAME) == 0 &&
                zrkapi_Service_createRequest(service, &d_request, "Echo") == 0 &&
                zrkapi_Element_setElementString(zrkapi_Request_elements(d_request), nullptr, d_name, d_text.c_str()) ==
                    0);
        for (zrkapi_Event* event; zrkapi_Session_tryNextEvent(d_session, &event) == 0;) zrkapi_Event_release(event);
        d_server.takeOver();
    }
    ~Ours() {
        zrkapi_Request_destroy(d_request);
        zrkapi_EventQueue_destroy(d_queue);
        zrkapi_Session_destroy(d_session);
    }

    void send() {
        zrkapi_CorrelationId id{};
        require(zrkapi_Session_sendRequest(d_session, d_request, &id, nullptr, hasOwnQueue ? d_queue : nullptr, nullptr,
                                           0) == 0);
    }

    void receive() {
        zrkapi_Event* event = hasOwnQueue ? zrkapi_EventQueue_nextEvent(d_queue, 0) : nullptr;
        require(hasOwnQueue || zrkapi_Session_nextEvent(d_session, &event, 0) == 0);
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        zrkapi_Message* message;
        zrkapi_Element* element;
        const char* text;
        require(zrkapi_MessageIterator_next(messages, &message) == 0 &&
                zrkapi_Element_getElement(zrkapi_Message_elements(message), &element, nullptr, d_name) == 0 &&
                zrkapi_Element_getValueAsString(element, &text, 0) == 0 && text == d_text);
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

private:
    const std::string d_text = PAYLOAD.substr(6);  // BER adds so much
    zrkapi_Name* const d_name = zrkapi_Name_create("text");
    network::Server d_host;
    EchoServer d_server{echoPackets, d_host.port()};
    zrkapi_Session* d_session;
    zrkapi_Request* d_request = nullptr;
    zrkapi_EventQueue* const d_queue = zrkapi_EventQueue_create();
};

class Proxy {
public:
    Proxy() {
        PlatformProxyConfig config;
        config.serverAddresses = {{"127.0.0.1", static_cast<unsigned short>(d_server.port())}};
        config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
        config.timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
        config.messageHandler = [](auto&&...) {};
        d_proxy = PlatformProxyImplDefaultFactory().create(config);
        const auto onEvent = [this](PlatformTransport::EventType type, int, const ConnectionContext& context) {
            if (type != PlatformTransport::CONNECTED) return;
            d_proxy->setPrimaryConnection(context);
            d_numDone.release();
        };
        require(d_proxy->start() == 0 && d_proxy->startPlatform(0, onEvent, {30, 0}) == 0);
        d_numDone.acquire();
        d_server.takeOver();
    }
    ~Proxy() { d_proxy->stop(false); }

    void send() {
        MessageProlog header(MessageType::REQUEST, 1);
        header.setPayloadNumBytes(d_payload.length());
        const auto onResponse = [this](auto&&...) { d_numDone.release(); };
        int id;
        require(d_proxy->sendRequest(&header, d_payload, nullptr, onResponse, &id, PRIMARY_CONNECTION) == 0);
    }
    void receive() { d_numDone.acquire(); }

private:
    network::Server d_host;
    EchoServer d_server{echoPackets, d_host.port()};
    const qenbb::Blob d_payload = qenbb::BlobUtil::copyOf(PAYLOAD);
    std::counting_semaphore<> d_numDone{0};
    std::shared_ptr<PlatformProxy> d_proxy;
};

// It writes what has been appended when it has to wait for a reply.
class Hiredis {
public:
    ~Hiredis() { redisFree(d_context); }

    void send() {
        const char* words[] = {"ECHO", PAYLOAD.data()};
        const size_t lengths[] = {4, PAYLOAD_LENGTH};
        require(redisAppendCommandArgv(d_context, 2, words, lengths) == REDIS_OK);
    }
    void receive() {
        void* reply = nullptr;
        require(redisGetReply(d_context, &reply) == REDIS_OK && static_cast<redisReply*>(reply)->str == PAYLOAD);
        freeReplyObject(reply);
    }

private:
    static size_t echoArgument(std::string_view requests, std::string* answers) {
        constexpr size_t COMMAND_LENGTH = sizeof "*2\r\n$4\r\nECHO\r\n" - 1,
                         ARGUMENT_LENGTH = sizeof "$128\r\n\r\n" - 1 + PAYLOAD_LENGTH;
        if (requests.size() < COMMAND_LENGTH + ARGUMENT_LENGTH) return 0;
        answers->append(requests, COMMAND_LENGTH, ARGUMENT_LENGTH);
        return COMMAND_LENGTH + ARGUMENT_LENGTH;
    }

    EchoServer d_server{echoArgument};
    redisContext* const d_context = redisConnect("127.0.0.1", d_server.port());
};

// A dealer that gets its own greeting back takes it for that of another dealer.
class Libzmq {
public:
    Libzmq() { require(zmq_connect(d_socket, ("tcp://127.0.0.1:" + std::to_string(d_server.port())).c_str()) == 0); }
    ~Libzmq() {
        zmq_close(d_socket);
        zmq_ctx_term(d_context);
    }

    void send() { zmq_send(d_socket, PAYLOAD.data(), PAYLOAD_LENGTH, 0); }
    void receive() {
        char reply[PAYLOAD_LENGTH];
        require(zmq_recv(d_socket, reply, sizeof reply, 0) == PAYLOAD_LENGTH &&
                std::string_view(reply, sizeof reply) == PAYLOAD);
    }

private:
    EchoServer d_server{echoBytes};
    void* const d_context = zmq_ctx_new();
    void* const d_socket = zmq_socket(d_context, ZMQ_DEALER);
};

// One write for each request; a read takes all that has come.
class Tcp {
public:
    ~Tcp() { close(d_socket); }

    void send() { require(::send(d_socket, PAYLOAD.data(), PAYLOAD_LENGTH, 0) == PAYLOAD_LENGTH); }
    void receive() {
        while (d_numUnread < PAYLOAD_LENGTH) {
            const ssize_t length = recv(d_socket, d_input, sizeof d_input, 0);
            require(length > 0);
            d_numUnread += length;
        }
        d_numUnread -= PAYLOAD_LENGTH;
    }

private:
    EchoServer d_server{echoBytes};
    const int d_socket = connectTo(d_server.port());
    char d_input[1 << 16];
    size_t d_numUnread = 0;
};

// Counts the median: what disturbs single requests says nothing of the rest.
template <class Client>
void oneAtATime(benchmark::State& state) {
    using Seconds = std::chrono::duration<double>;
    constexpr int NUM_REQUESTS = 5'000;
    Client client;
    std::vector<Seconds> times(NUM_REQUESTS);
    while (state.KeepRunningBatch(NUM_REQUESTS)) {
        for (Seconds& time : times) {
            const auto start = std::chrono::steady_clock::now();
            client.send();
            client.receive();
            time = std::chrono::steady_clock::now() - start;
        }
        const auto median = times.begin() + NUM_REQUESTS / 2;
        std::nth_element(times.begin(), median, times.end());
        state.SetIterationTime(median->count() * NUM_REQUESTS);
    }
}

// Each response is followed by a new request.
template <class Client>
void manyOutstanding(benchmark::State& state) {
    constexpr int NUM_OUTSTANDING = 1000, NUM_REQUESTS = 50'000;
    Client client;
    while (state.KeepRunningBatch(NUM_REQUESTS)) {
        for (int i = 0; i < NUM_REQUESTS + NUM_OUTSTANDING; ++i) {
            if (i >= NUM_OUTSTANDING) client.receive();
            if (i < NUM_REQUESTS) client.send();
        }
    }
}

const bool s_isRegistered = [] {
    const auto add = [](const char* name, void (*function)(benchmark::State&)) {
        return benchmark::RegisterBenchmark(name, function)->MinTime(0.1)->Repetitions(5);
    };
    add("one request at a time/ours", oneAtATime<Ours<true>>)->UseManualTime();
    add("one request at a time/our proxy alone", oneAtATime<Proxy>)->UseManualTime();
    add("one request at a time/hiredis", oneAtATime<Hiredis>)->UseManualTime();
    add("one request at a time/libzmq", oneAtATime<Libzmq>)->UseManualTime();
    add("one request at a time/tcp", oneAtATime<Tcp>)->UseManualTime();
    add("1000 requests outstanding/ours", manyOutstanding<Ours<false>>)->UseRealTime();
    add("1000 requests outstanding/our proxy alone", manyOutstanding<Proxy>)->UseRealTime();
    add("1000 requests outstanding/hiredis", manyOutstanding<Hiredis>)->UseRealTime();
    add("1000 requests outstanding/tcp", manyOutstanding<Tcp>)->UseRealTime();
    return true;
}();

}  // namespace
