// One request at a time, and its response, of 128 bytes each: through a platform connection, through libzmq, and over a
// bare TCP connection, which is the least that it can take. The servers are threads of this process.
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <zmq.h>

#include <algorithm>
#include <chrono>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "apimsg_vocabulary.h"
#include "apism_testserver.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_platformproxyimpl.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using qavso::SocketImpUtil;

namespace {

constexpr int PACKET_LENGTH = 128;

class Ours {
public:
    Ours() {
        PlatformProxyConfig config;
        config.serverAddresses = {{"127.0.0.1", static_cast<unsigned short>(d_server.address().port())}};
        config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
        config.timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
        config.messageHandler = [](auto&&...) {};
        d_proxy = PlatformProxyImplDefaultFactory().create(config);
        const auto onEvent = [this](PlatformTransport::EventType type, int, const ConnectionContext& context) {
            if (type != PlatformTransport::CONNECTED) return;
            d_proxy->setPrimaryConnection(context);
            d_isDone.release();
        };
        if (d_proxy->start() != 0 || d_proxy->startPlatform(0, onEvent, {30, 0}) != 0) std::abort();
        d_isDone.acquire();
    }
    ~Ours() { d_proxy->stop(false); }

    void request() {
        MessageProlog header(apimsg::MessageType::REQUEST, 1);
        header.setPayloadNumBytes(d_payload.length());
        const auto onResponse = [this](auto&&...) { d_isDone.release(); };
        int id;
        if (d_proxy->sendRequest(&header, d_payload, nullptr, onResponse, &id, PRIMARY_CONNECTION) != 0) std::abort();
        d_isDone.acquire();
    }

private:
    apism::HandlerFactory d_sessions{[](apism::ApiSession& session, MessageProlog header, const qenbb::Blob& payload) {
        header.setMessageType(apimsg::MessageType::RESPONSE);
        (void)session.sendMessage(header, payload);
    }};
    apism::NegotiatingSessionFactory d_factory{&d_sessions, apism::KavmuxSessionNegotiator::SERVER_SIDE, {}};
    apism::TestServer d_server{&d_factory};

    const qenbb::Blob d_payload =
        qenbb::BlobUtil::copyOf(std::string(PACKET_LENGTH - MessageProlog().prologNumBytes(), 'x'));
    std::binary_semaphore d_isDone{0};
    std::shared_ptr<PlatformProxy> d_proxy;
};

class Libzmq {
public:
    Libzmq() {
        char address[100];
        size_t length = sizeof address;
        if (zmq_bind(d_server, "tcp://127.0.0.1:*") != 0 ||
            zmq_getsockopt(d_server, ZMQ_LAST_ENDPOINT, address, &length) != 0 || zmq_connect(d_client, address) != 0) {
            std::abort();
        }
        d_thread = std::thread([this] {
            char packet[PACKET_LENGTH];
            while (zmq_recv(d_server, packet, sizeof packet, 0) > 0) zmq_send(d_server, packet, sizeof packet, 0);
            zmq_close(d_server);
        });
    }
    ~Libzmq() {
        zmq_close(d_client);
        zmq_ctx_shutdown(d_context);
        d_thread.join();
        zmq_ctx_term(d_context);
    }

    void request() {
        zmq_send(d_client, d_packet, sizeof d_packet, 0);
        zmq_recv(d_client, d_packet, sizeof d_packet, 0);
    }

private:
    void* const d_context = zmq_ctx_new();
    void* const d_server = zmq_socket(d_context, ZMQ_REP);
    void* const d_client = zmq_socket(d_context, ZMQ_REQ);
    char d_packet[PACKET_LENGTH] = {};
    std::thread d_thread;
};

class Tcp {
public:
    Tcp() {
        if (SocketImpUtil::socketPair(d_ends, SOCK_STREAM) != 0) std::abort();
        const int isOn = 1;
        for (const int end : d_ends) setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
        d_thread = std::thread([this] {
            char packet[PACKET_LENGTH];
            while (recv(d_ends[1], packet, sizeof packet, MSG_WAITALL) > 0) send(d_ends[1], packet, sizeof packet, 0);
        });
    }
    ~Tcp() {
        shutdown(d_ends[0], SHUT_RDWR);
        d_thread.join();
        for (const int end : d_ends) SocketImpUtil::close(end);
    }

    void request() {
        send(d_ends[0], d_packet, sizeof d_packet, 0);
        recv(d_ends[0], d_packet, sizeof d_packet, MSG_WAITALL);
    }

private:
    int d_ends[2];
    char d_packet[PACKET_LENGTH] = {};
    std::thread d_thread;
};

// Counts the median: what disturbs single requests says nothing of the rest.
template <class Client>
void request(benchmark::State& state) {
    using Seconds = std::chrono::duration<double>;
    constexpr int NUM_REQUESTS = 5'000;
    Client client;
    std::vector<Seconds> times(NUM_REQUESTS);
    while (state.KeepRunningBatch(NUM_REQUESTS)) {
        for (Seconds& time : times) {
            const auto start = std::chrono::steady_clock::now();
            client.request();
            time = std::chrono::steady_clock::now() - start;
        }
        const auto median = times.begin() + NUM_REQUESTS / 2;
        std::nth_element(times.begin(), median, times.end());
        state.SetIterationTime(median->count() * NUM_REQUESTS);
    }
}

const bool s_isRegistered = [] {
    const auto add = [](const char* name, void (*function)(benchmark::State&)) {
        benchmark::RegisterBenchmark(name, function)->UseManualTime()->MinTime(0.1)->Repetitions(5);
    };
    add("request and response/ours", request<Ours>);
    add("request and response/libzmq", request<Libzmq>);
    add("request and response/tcp", request<Tcp>);
    return true;
}();

}  // namespace
