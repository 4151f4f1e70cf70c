// Packets of 128 bytes. Received: the processor time from the socket to whoever handles them, through a session, from a
// bare loop that walks over what it receives, through libzmq and through nats.c. Sent: by four threads at once, through
// a session and through libzmq. The other end is a process of its own.
#include <benchmark/benchmark.h>
#include <nats/nats.h>
#include <sys/resource.h>
#include <unistd.h>
#include <zmq.h>

#include <string>
#include <thread>
#include <vector>

#include "apism_apisession.h"
#include "process.h"
#include "qavmt_sessionpool.h"
#include "qavso_inetstreamsocket.h"
#include "qenbb_blobutil.h"
#include "qormt_latch.h"

using namespace Tarnwell;
using qavso::SocketImpUtil;

namespace {

constexpr int PACKET_LENGTH = 128;

// The payload gets what the prolog leaves of the 128 bytes, so that the length in the prolog
// matches the packet. store() then writes over the first of the x's.
std::string makePackets(int count) {
    apimsg::MessageProlog prolog(1000, 0);
    prolog.setPayloadNumBytes(PACKET_LENGTH - prolog.prologNumBytes());
    std::string packet(PACKET_LENGTH, 'x');
    (void)prolog.store(packet.data(), PACKET_LENGTH, false);
    std::string packets;
    for (int i = 0; i < count; ++i) packets += packet;
    return packets;
}

void sendForEver(int handle, const std::string& bytes) {
    // A write may take only part of the bytes, and the next goes on from there: after 40,000 of
    // 64,000 it offers the remaining 24,000, and at 64,000 the remainder starts it over at 0. So
    // packets stay whole in the stream. It ends when a write fails, as it does once the other end
    // is closed.
    for (size_t sent = 0;; sent %= bytes.size()) {
        const int count = SocketImpUtil::write(handle, bytes.data() + sent, bytes.size() - sent);
        if (count <= 0) return;
        sent += count;
    }
}

// The benchmark uses ends[0] and its peer ends[1]. Each process closes the end it doesn't use; if
// it kept that open, it wouldn't notice that the other process has gone.
struct Connection {
    Connection() {
        if (SocketImpUtil::socketPair(ends, SOCK_STREAM) != 0) std::abort();
    }
    void send() const {
        SocketImpUtil::close(ends[0]);
        sendForEver(ends[1], makePackets(500));
    }
    void drain() const {
        SocketImpUtil::close(ends[0]);
        std::string buffer(128 * 1024, '\0');
        while (SocketImpUtil::read(buffer.data(), ends[1], buffer.size()) > 0) {
        }
    }
    int ends[2];
};

// A load and a store are cheaper than an atomic increment, but only one thread may call add(), as
// two at once would lose counts. Other threads may read count() meanwhile; no other data depends
// on it, so relaxed order is enough.
class Counter {
public:
    void add() { d_count.store(count() + 1, std::memory_order_relaxed); }
    int64_t count() const { return d_count.load(std::memory_order_relaxed); }

private:
    std::atomic<int64_t> d_count{0};
};

struct Session : apism::ApiSession {
    Session(qavmt::AsyncChannel* channel, Counter* packets) : ApiSession(channel, {}, {}, nullptr), counter(packets) {}
    void handleMessage(const apimsg::MessageProlog&, const qenbb::Blob&) override { counter->add(); }
    Counter* const counter;
};

struct SessionFactory : qavmt::SessionFactory {
    explicit SessionFactory(Counter* packets) : counter(packets) {}
    void allocate(qavmt::AsyncChannel* channel, Callback callback) override {
        callback(0, new Session(channel, counter));
    }
    void deallocate(qavmt::Session* session) override { delete session; }
    Counter* const counter;
};

// As that of a session's transports.
qavmt::ChannelPoolConfiguration configuration() {
    qavmt::ChannelPoolConfiguration result;
    result.writeQueueLowWater = 4 << 20;
    // Room for 131,072 packets of 128 bytes, less than a third of the 400,000 in a batch of the
    // senders.
    result.writeQueueHighWater = 16 << 20;
    result.maxIncomingMessageSize = 4032;
    result.collectTimeMetrics = false;
    return result;
}

// The order of the members matters: the peer starts before the constructor closes ends[1] here,
// and the pool comes last, so that it is destroyed before the factory it uses.
class Ours : public Counter {
public:
    Ours() {
        std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(d_connection.ends[0]);
        SocketImpUtil::close(d_connection.ends[1]);
        int handleId;
        const auto ignore = [](int, int, qavmt::Session*, void*) {};
        if (d_pool.start() != 0 || d_pool.import(&handleId, ignore, &socket, &d_factory) != 0) std::abort();
    }
    ~Ours() { d_pool.stop(); }

private:
    Connection d_connection;
    bench::Process d_peer{[this] { d_connection.send(); }};
    SessionFactory d_factory{this};
    qavmt::SessionPool d_pool{configuration(), [](int, int, int, void*) {}};
};

class Loop : public Counter {
public:
    ~Loop() {
        // The shutdown makes a blocked read return, which ends run(). The descriptor is closed
        // only after the join, as the thread could otherwise read from a number that meanwhile
        // belongs to something else.
        SocketImpUtil::shutdown(d_connection.ends[0], SHUT_RDWR);
        d_thread.join();
        SocketImpUtil::close(d_connection.ends[0]);
    }

private:
    void run() {
        std::string buffer(128 * 1024, '\0');
        // length counts the bytes at the front of the buffer that aren't handled yet. Before each
        // read that is less than a packet, so there is room.
        for (size_t length = 0;;) {
            const int count = SocketImpUtil::read(&buffer[length], d_connection.ends[0], buffer.size() - length);
            if (count <= 0) return;
            length += count;
            size_t offset = 0;
            // The packet's length is in bytes 4 to 7, so it takes 8 bytes to know it.
            while (length - offset >= 8) {
                const auto packetLength = qors::loadBigEndian<uint32_t>(&buffer[offset + 4]);
                if (length - offset < packetLength) break;
                offset += packetLength;
                add();
            }
            length -= offset;
            // The start of a cut-off packet moves to the front, and the next read appends to it:
            // of 300 bytes, two packets take 256, and 44 are kept.
            buffer.copy(buffer.data(), length, offset);
        }
    }

    Connection d_connection;
    bench::Process d_peer{[this] { d_connection.send(); }};
    std::thread d_thread{[this] {
        SocketImpUtil::close(d_connection.ends[1]);
        run();
    }};
};

// Both libzmq benchmarks bind this one port, so their receiving ends can't exist at the same time:
// the second bind would abort.
constexpr const char* ADDRESS = "tcp://127.0.0.1:28194";

class Libzmq : public Counter {
public:
    // The thread sees the flag within the receive timeout of 100 ms. It must end before the socket
    // is closed, as a ZeroMQ socket isn't for two threads at once, and zmq_ctx_term() waits until
    // the sockets are closed.
    ~Libzmq() {
        d_isEnding = true;
        d_thread.join();
        zmq_close(d_socket);
        zmq_ctx_term(d_context);
    }

private:
    static void send() {
        void* const socket = zmq_socket(zmq_ctx_new(), ZMQ_PUSH);
        zmq_connect(socket, ADDRESS);
        const std::string packet = makePackets(1);
        while (zmq_send(socket, packet.data(), packet.size(), 0) > 0) {
        }
    }
    void* bind() const {
        void* const socket = zmq_socket(d_context, ZMQ_PULL);
        const int timeoutMs = 100;
        zmq_setsockopt(socket, ZMQ_RCVTIMEO, &timeoutMs, sizeof timeoutMs);
        if (zmq_bind(socket, ADDRESS) != 0) std::abort();
        return socket;
    }

    // The peer starts before this process has a ZeroMQ context. It may connect before the address
    // is bound, since ZeroMQ keeps trying.
    bench::Process d_peer{send};
    std::atomic<bool> d_isEnding{false};
    void* const d_context = zmq_ctx_new();
    void* const d_socket = bind();
    std::thread d_thread{[this] {
        zmq_msg_t message;
        zmq_msg_init(&message);
        while (!d_isEnding) {
            if (zmq_msg_recv(&message, d_socket, 0) >= 0) add();
        }
        zmq_msg_close(&message);
    }};
};

class Nats : public Counter {
public:
    Nats() {
        // The closure is given as a Counter* and has to be cast back from void* to that same type.
        // The callback owns the message and must destroy it.
        const auto receive = [](natsConnection*, natsSubscription*, natsMsg* message, void* counter) {
            static_cast<Counter*>(counter)->add();
            natsMsg_Destroy(message);
        };
        const std::string url = "nats://127.0.0.1:" + std::to_string(d_listener.port());
        if (natsConnection_ConnectTo(&d_connection, url.c_str()) != NATS_OK ||
            natsConnection_Subscribe(&d_subscription, d_connection, "x", receive, static_cast<Counter*>(this)) !=
                NATS_OK) {
            std::abort();
        }
        natsSubscription_SetPendingLimits(d_subscription, -1, -1);  // it drops nothing
    }
    ~Nats() {
        natsSubscription_Destroy(d_subscription);
        natsConnection_Destroy(d_connection);
        // This waits for the library's threads to end, so that no callback adds to a counter that
        // is gone.
        nats_CloseAndWait(0);
    }

private:
    void serve() const {
        std::string messages;
        for (int i = 0; i < 500; ++i) messages += bench::natsMessage(makePackets(1));
        sendForEver(bench::acceptNatsSubscriber(d_listener), messages);
    }

    const bench::Listener d_listener;
    bench::Process d_peer{[this] { serve(); }};
    natsConnection* d_connection = nullptr;
    natsSubscription* d_subscription = nullptr;
};

class OurSender {
public:
    OurSender() {
        std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(d_connection.ends[0]);
        SocketImpUtil::close(d_connection.ends[1]);
        int handleId;
        // The pointer is set before arrive(), so that the constructor, once past wait(), leaves a
        // session that send() can use.
        const auto onState = [this](int state, int, qavmt::Session* session, void*) {
            if (state != qavmt::SessionPool::SESSION_UP) return;
            d_session = static_cast<apism::ApiSession*>(session);
            d_isUp.arrive();
        };
        if (d_pool.start() != 0 || d_pool.import(&handleId, onState, &socket, &d_factory) != 0) std::abort();
        d_isUp.wait();
    }
    ~OurSender() { d_pool.stop(); }

    // Several threads call this on one session. A refused packet is tried again, so the call
    // returns when all of its packets have been accepted, which may be before the peer has read
    // them.
    void send(int count) const {
        apimsg::MessageProlog prolog(1000, 0);
        const int payloadLength = PACKET_LENGTH - prolog.prologNumBytes();
        prolog.setPayloadNumBytes(payloadLength);
        const qenbb::Blob payload = qenbb::BlobUtil::copyOf(std::string(payloadLength, 'x'));
        while (count > 0) {
            if (d_session->sendMessage(prolog, payload) == 0) {
                --count;
            } else {
                std::this_thread::yield();  // the queue is full
            }
        }
    }

private:
    Connection d_connection;
    bench::Process d_peer{[this] { d_connection.drain(); }};
    Counter d_unused;
    SessionFactory d_factory{&d_unused};
    apism::ApiSession* d_session = nullptr;
    qormt::Latch d_isUp{1};
    qavmt::SessionPool d_pool{configuration(), [](int, int, int, void*) {}};
};

class LibzmqSender {
public:
    ~LibzmqSender() { zmq_ctx_term(d_context); }

    // Each thread has a socket of its own, as only the context may be shared. Without lingering,
    // closing drops what is still queued, so that zmq_ctx_term() needn't wait for it.
    void send(int count) const {
        void* const socket = zmq_socket(d_context, ZMQ_PUSH);
        const int noLinger = 0;
        zmq_setsockopt(socket, ZMQ_LINGER, &noLinger, sizeof noLinger);
        zmq_connect(socket, ADDRESS);
        const std::string packet = makePackets(1);
        while (count-- > 0) zmq_send(socket, packet.data(), packet.size(), 0);
        zmq_close(socket);
    }

private:
    static void drain() {
        void* const socket = zmq_socket(zmq_ctx_new(), ZMQ_PULL);
        if (zmq_bind(socket, ADDRESS) != 0) std::abort();
        char packet[PACKET_LENGTH];
        while (zmq_recv(socket, packet, sizeof packet, 0) >= 0) {
        }
    }

    bench::Process d_peer{drain};
    void* const d_context = zmq_ctx_new();
};

template <class Sender>
void send(benchmark::State& state) {
    constexpr int NUM_PACKETS = 400'000, NUM_THREADS = 4;
    const Sender sender;
    // A pass counts as 400,000 iterations, 100,000 from each thread, so the reported time is per
    // packet. Starting and joining the threads is part of it.
    while (state.KeepRunningBatch(NUM_PACKETS)) {
        std::vector<std::thread> threads;
        for (int i = 0; i < NUM_THREADS; ++i) threads.emplace_back([&] { sender.send(NUM_PACKETS / NUM_THREADS); });
        for (std::thread& thread : threads) thread.join();
    }
}

// Of all threads but this one, which only waits.
double processorSeconds() {
    const auto used = [](int who) {
        rusage usage;
        getrusage(who, &usage);
        const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec * 1e-6; };
        return seconds(usage.ru_utime) + seconds(usage.ru_stime);
    };
    // RUSAGE_SELF leaves out child processes, so the peer's work doesn't count either.
    return used(RUSAGE_SELF) - used(RUSAGE_THREAD);
}

template <class Receiver>
void receive(benchmark::State& state) {
    constexpr int NUM_PACKETS = 500'000;
    // The first packet is awaited before any timing, which keeps starting and connecting out of
    // the result.
    Receiver receiver;
    while (receiver.count() == 0) usleep(1000);
    while (state.KeepRunningBatch(NUM_PACKETS)) {
        const double start = processorSeconds();
        const int64_t first = receiver.count();
        while (receiver.count() < first + NUM_PACKETS) usleep(1000);
        // The wait looks about once a millisecond and so overshoots; the time is scaled back to
        // the batch. If 520,000 packets took 0.26 s, 0.25 s is reported for 500,000.
        state.SetIterationTime((processorSeconds() - start) * NUM_PACKETS /
                               static_cast<double>(receiver.count() - first));
    }
}

// The variable is there to run the lambda at start-up. Receivers report processor time that they
// measure themselves, hence manual time. Senders take real time, as the main thread only joins the
// others and uses little processor time of its own.
const bool s_isRegistered = [] {
    const auto add = [](const char* name, void (*function)(benchmark::State&)) {
        return benchmark::RegisterBenchmark(name, function)->MinTime(0.1)->Repetitions(5);
    };
    add("receive a packet/ours", receive<Ours>)->UseManualTime();
    add("receive a packet/loop", receive<Loop>)->UseManualTime();
    add("receive a packet/libzmq", receive<Libzmq>)->UseManualTime();
    add("receive a packet/nats.c", receive<Nats>)->UseManualTime();
    add("send a packet from 4 threads/ours", send<OurSender>)->UseRealTime();
    add("send a packet from 4 threads/libzmq", send<LibzmqSender>)->UseRealTime();
    return true;
}();

}  // namespace
