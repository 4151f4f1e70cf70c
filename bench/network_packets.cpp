// Packets of 200 bytes from the socket to whoever handles them, on a thread of the library's, beside a bare loop that
// receives 128 KB at a time and walks over the packets in them.
#include <benchmark/benchmark.h>

#include <string>
#include <thread>

#include "apism_apisession.h"
#include "apism_apisessionfactory.h"
#include "qavmt_sessionpool.h"
#include "qavso_inetstreamsocket.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;
using qavso::SocketImpUtil;

namespace {

// Measures how fast packets are received when each is handled singly, once through a session pool
// and once with a plain read loop. The benchmark writes the same prepared bytes into one end of a
// socket pair, and the receiver at the other end finds the packets and counts them. The counter is
// in packets, not bytes, and is all that the two threads share: the writer waits until it has
// caught up before the next batch.
constexpr int PACKET_LENGTH = 200;

// The prolog announces what is left of the 200 bytes after itself, so that prolog and payload
// together make PACKET_LENGTH. The rest stays filled with 'x'.
std::string packets(int count) {
    apimsg::MessageProlog prolog(1000, 0);
    prolog.setPayloadNumBytes(PACKET_LENGTH - prolog.prologNumBytes());
    std::string packet(PACKET_LENGTH, 'x');
    (void)prolog.store(packet.data(), PACKET_LENGTH, false);
    std::string bytes;
    for (int i = 0; i < count; ++i) bytes += packet;
    return bytes;
}

class Ours {
public:
    explicit Ours(int handle) {
        std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(handle);
        int handleId;
        const auto ignore = [](int, int, qavmt::Session*, void*) {};
        if (d_pool.start() != 0 || d_pool.import(&handleId, ignore, &socket, &d_factory) != 0) std::abort();
    }
    ~Ours() { d_pool.stop(); }

    std::atomic<int64_t> numReceived{0};

private:
    struct Session : apism::ApiSession {
        Session(qavmt::AsyncChannel* channel, std::atomic<int64_t>* count)
            : ApiSession(channel, {}, {}, nullptr), numReceived(count) {}
        void handleMessage(const apimsg::MessageProlog&, const qenbb::Blob&) override {
            // A load and a store are enough, and cheaper than an atomic increment, as long as one
            // thread does the counting. The benchmark's thread merely reads.
            numReceived->store(*numReceived + 1, std::memory_order_relaxed);
        }
        std::atomic<int64_t>* const numReceived;
    };
    struct Factory : qavmt::SessionFactory {
        explicit Factory(std::atomic<int64_t>* count) : numReceived(count) {}
        void allocate(qavmt::AsyncChannel* channel, Callback callback) override {
            // Status 0 reports success and hands over the session, which comes back through
            // deallocate to be deleted.
            callback(0, new Session(channel, numReceived));
        }
        void deallocate(qavmt::Session* session) override { delete session; }
        std::atomic<int64_t>* const numReceived;
    };

    static qavmt::ChannelPoolConfiguration configuration() {
        qavmt::ChannelPoolConfiguration result;
        result.maxIncomingMessageSize = 4032;
        result.collectTimeMetrics = false;
        return result;
    }

    // Before d_pool, so that the factory outlives the pool that was given its address.
    Factory d_factory{&numReceived};
    qavmt::SessionPool d_pool{configuration(), [](int, int, int, void*) {}};
};

class Epoll {
public:
    explicit Epoll(int handle) : d_handle(handle) {}
    ~Epoll() {
        SocketImpUtil::shutdown(d_handle, SHUT_RDWR);
        d_thread.join();
        SocketImpUtil::close(d_handle);
    }

    std::atomic<int64_t> numReceived{0};

private:
    // Waits in read itself, without epoll. It returns when read gives 0, as after the shutdown in
    // the destructor, or an error.
    void run() {
        std::string buffer(128 * 1024, '\0');
        size_t length = 0;
        for (;;) {
            // Reads behind the start of a packet that the last round left at the front.
            const int count = SocketImpUtil::read(&buffer[length], d_handle, buffer.size() - length);
            if (count <= 0) return;
            length += count;
            size_t offset = 0;
            // The length is a big-endian number in bytes 4 to 7, so a packet's first 8 bytes must
            // be there before it can be read.
            while (length - offset >= 8) {
                const auto packetLength = qors::loadBigEndian<uint32_t>(&buffer[offset + 4]);
                if (length - offset < packetLength) break;
                offset += packetLength;
                numReceived.store(numReceived + 1, std::memory_order_relaxed);
            }
            length -= offset;
            // Moves an incomplete packet to the front. A full buffer of 131,072 bytes holds 655
            // packets, or 131,000 bytes; the other 72 move, and the next read has room for 131,000
            // more.
            buffer.copy(buffer.data(), length, offset);
        }
    }

    const int d_handle;
    std::thread d_thread{&Epoll::run, this};
};

template <class Receiver>
void receive(benchmark::State& state) {
    constexpr int NUM_PACKETS = 100'000;
    // Built once, outside the measured loop: 20,000,000 bytes per batch.
    const std::string bytes = packets(NUM_PACKETS);
    int pair[2];
    if (SocketImpUtil::socketPair(pair, SOCK_STREAM) != 0) std::abort();
    Receiver receiver(pair[0]);
    int64_t numSent = 0;
    while (state.KeepRunningBatch(NUM_PACKETS)) {
        for (size_t sent = 0; sent < bytes.size();) {
            // A write may take less than it is offered, so the next one goes on from there and no
            // packet is cut.
            sent += SocketImpUtil::write(pair[1], bytes.data() + sent, bytes.size() - sent);
        }
        numSent += NUM_PACKETS;
        while (receiver.numReceived < numSent) std::this_thread::yield();
    }
    // Closes the sending end while the receiver still exists; the receiver closes its own in its
    // destructor, which runs after this.
    SocketImpUtil::close(pair[1]);
}

BENCHMARK(receive<Ours>)->Name("receive a 200-byte packet/ours")->UseRealTime()->MinTime(0.1)->Repetitions(5);
BENCHMARK(receive<Epoll>)->Name("receive a 200-byte packet/epoll")->UseRealTime()->MinTime(0.1)->Repetitions(5);

}  // namespace
