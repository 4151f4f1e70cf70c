// Connections under load, beside a bare epoll loop, Boost.Asio, libuv and libevent. Each of them serves one end of a
// loopback connection on a thread of its own; the benchmark's threads are at the other end, or send through it.
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <uv.h>

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/write.hpp>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "network_libevent.h"
#include "network_ours.h"

using namespace Tarnwell;
using qavso::SocketImpUtil;

namespace {

// Each of the others does the same with a socket as Ours.
template <bool HAS_PACKETS>
class Epoll {
public:
    static constexpr const char* NAME = "epoll";

    Epoll(int handle, bool isEchoing) : d_handle(handle), d_isEchoing(isEchoing) {}
    // Shutdown makes the socket readable at its end, so an epoll_wait asleep in run returns, read
    // gives 0 and the loop stops. The handle is closed after the join: closed sooner, its number
    // could pass to another socket while the thread still uses it.
    ~Epoll() {
        SocketImpUtil::shutdown(d_handle, SHUT_RDWR);
        d_thread.join();
        SocketImpUtil::close(d_handle);
    }

    std::atomic<int64_t> numReceived{0};

private:
    void run() {
        const int epoll = epoll_create1(0);
        epoll_event event{EPOLLIN, {}};
        epoll_ctl(epoll, EPOLL_CTL_ADD, d_handle, &event);
        std::string buffer(128 * 1024, '\0');
        int length = 1;
        // The event is level-triggered: whatever a read of 128 KiB leaves in the socket makes the
        // next epoll_wait return at once.
        while (length > 0 && epoll_wait(epoll, &event, 1, -1) == 1) {
            length = SocketImpUtil::read(buffer.data(), d_handle, buffer.size());
            if (d_isEchoing && length > 0) (void)SocketImpUtil::write(d_handle, buffer.data(), length);
            // Touches one byte per packet: a read of 1,000 bytes gives offsets 0, 200, 400, 600
            // and 800. DoNotOptimize keeps the compiler from dropping the walk.
            for (int start = 0; HAS_PACKETS && start < length; start += PACKET_SIZE) {
                benchmark::DoNotOptimize(buffer[start]);
            }
            numReceived += length;
        }
        SocketImpUtil::close(epoll);
    }

    const int d_handle;
    const bool d_isEchoing;
    // Has to stay the last member: the thread starts in this initializer, and run uses the members
    // above.
    std::thread d_thread{&Epoll::run, this};
};

// One thread runs d_io, and with it the handlers, one after another. That is why d_messages and
// d_buffer have no lock; other threads get in through post.
class Asio {
public:
    static constexpr const char* NAME = "asio";

    Asio(int handle, bool isEchoing) : d_socket(d_io, boost::asio::ip::tcp::v4(), handle), d_isEchoing(isEchoing) {
        // The first read is pending before the thread starts. With nothing to do, run would return
        // at once and jobs posted later would stay undone.
        receive();
        d_thread = std::thread([this] { d_io.run(); });
    }
    ~Asio() {
        d_io.stop();
        d_thread.join();
    }

    void send(const std::string& message) {
        // The handler carries its own copy, as the caller's string may be gone when it runs.
        boost::asio::post(d_io, [this, message] {
            d_messages.push_back(message);
            // A message stays at the front until it is written, so a size of 1 means that no write
            // is under way. With A, B and C posted quickly, A starts a write, B and C just queue
            // up, and each completion starts the next. Two writes at once could mix their bytes.
            if (d_messages.size() == 1) write();
        });
    }
    template <class Job>
    void execute(Job job) {
        boost::asio::post(d_io, job);
    }

    std::atomic<int64_t> numReceived{0};

private:
    void receive() {
        d_socket.async_read_some(boost::asio::buffer(d_buffer), [this](auto error, size_t length) {
            if (error) return;
            numReceived += static_cast<int64_t>(length);
            if (!d_isEchoing) return receive();
            // The next read waits for the end of this write, because both use d_buffer.
            boost::asio::async_write(d_socket, boost::asio::buffer(d_buffer.data(), length),
                                     [this](auto, size_t) { receive(); });
        });
    }
    void write() {
        boost::asio::async_write(d_socket, boost::asio::buffer(d_messages.front()), [this](auto, size_t) {
            d_messages.pop_front();
            if (!d_messages.empty()) write();
        });
    }

    boost::asio::io_context d_io{1};
    boost::asio::ip::tcp::socket d_socket;
    const bool d_isEchoing;
    std::string d_buffer = std::string(128 * 1024, '\0');
    std::deque<std::string> d_messages;
    std::thread d_thread;
};

// Handles of libuv belong to the thread of their loop; uv_async_send is what other threads may
// call. So send queues a message under the lock and wakes the loop, and write does the rest there,
// even the closing.
class Libuv {
public:
    static constexpr const char* NAME = "libuv";

    Libuv(int handle, bool isEchoing) : d_isEchoing(isEchoing) {
        uv_loop_init(&d_loop);
        uv_async_init(&d_loop, &d_async, [](uv_async_t* async) { static_cast<Libuv*>(async->data)->write(); });
        uv_tcp_init(&d_loop, &d_socket);
        uv_tcp_open(&d_socket, handle);
        // Callbacks get just the handle and find the object through data, so this has to be set
        // before the loop runs.
        d_async.data = d_socket.data = this;
        uv_read_start(
            reinterpret_cast<uv_stream_t*>(&d_socket),
            [](uv_handle_t* socket, size_t, uv_buf_t* buffer) {
                std::string& memory = static_cast<Libuv*>(socket->data)->d_buffer;
                *buffer = uv_buf_init(memory.data(), static_cast<unsigned>(memory.size()));
            },
            [](uv_stream_t* socket, ssize_t length, const uv_buf_t* buffer) {
                auto* const self = static_cast<Libuv*>(socket->data);
                // Zero means nothing to read for now, a negative length the end or an error.
                if (length <= 0) return;
                self->numReceived += length;
                const uv_buf_t answer = uv_buf_init(buffer->base, static_cast<unsigned>(length));
                if (self->d_isEchoing) uv_try_write(socket, &answer, 1);
            });
        d_thread = std::thread([this] { uv_run(&d_loop, UV_RUN_DEFAULT); });
    }
    ~Libuv() {
        // Set before the wake-up, so that write sees it and closes both handles. Then the loop has
        // nothing left and uv_run returns; uv_loop_close has to come after that, as it refuses a
        // loop with open handles.
        d_isStopping = true;
        uv_async_send(&d_async);
        d_thread.join();
        uv_loop_close(&d_loop);
    }

    void send(const std::string& message) {
        {
            const std::lock_guard lock(d_mutex);
            d_messages.push_back(message);
        }
        uv_async_send(&d_async);
    }

    std::atomic<int64_t> numReceived{0};

private:
    // What one uv_write needs until it is done: libuv doesn't copy the bytes, so the strings live
    // here beside the request, and the callback deletes both.
    struct Batch {
        uv_write_t request;
        std::vector<std::string> messages;
    };

    void write() {
        if (d_isStopping) {
            uv_close(reinterpret_cast<uv_handle_t*>(&d_socket), nullptr);
            uv_close(reinterpret_cast<uv_handle_t*>(&d_async), nullptr);
            return;
        }
        auto* const batch = new Batch;
        {
            const std::lock_guard lock(d_mutex);
            batch->messages.swap(d_messages);
        }
        // Wake-ups may merge, so one call takes the whole queue: ten sends can end in a single
        // write. A later call can then find nothing.
        if (batch->messages.empty()) return delete batch;
        std::vector<uv_buf_t> buffers;
        for (std::string& message : batch->messages) {
            buffers.push_back(uv_buf_init(message.data(), static_cast<unsigned>(message.size())));
        }
        batch->request.data = batch;
        // The local array of buffers may go after this call, since libuv copies it; the bytes it
        // points to may not.
        uv_write(&batch->request, reinterpret_cast<uv_stream_t*>(&d_socket), buffers.data(),
                 static_cast<unsigned>(buffers.size()),
                 [](uv_write_t* request, int) { delete static_cast<Batch*>(request->data); });
    }

    const bool d_isEchoing;
    uv_loop_t d_loop;
    uv_async_t d_async;
    uv_tcp_t d_socket;
    std::string d_buffer = std::string(128 * 1024, '\0');
    std::mutex d_mutex;
    std::vector<std::string> d_messages;
    std::atomic<bool> d_isStopping{false};
    std::thread d_thread;
};

// Here open fills peer while connection is being initialized, which works because peer is a plain
// int without an initializer. On destruction peer is closed first, so the connection meets the end
// of its stream before its own destructor runs.
template <class Connection>
struct Scenario {
    explicit Scenario(bool isEchoing) : connection(open(&peer), isEchoing) {}
    ~Scenario() { SocketImpUtil::close(peer); }

    static int open(int* peer) {
        int pair[2];
        if (SocketImpUtil::socketPair(pair, SOCK_STREAM) != 0) std::abort();
        for (const int handle : pair) {
            // Without this, small messages could wait for the acknowledgement of earlier ones, and
            // a ping-pong would measure that delay.
            const int isSet = 1;
            setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &isSet, sizeof isSet);
        }
        *peer = pair[0];
        return pair[1];
    }
    // Blocks until length bytes have come, and takes no more than these, so that the next call
    // starts at the right byte. The buffer stays with the thread, which saves an allocation per
    // call.
    void receive(size_t length) const {
        static thread_local std::string buffer(256 * 1024, '\0');
        while (length > 0) length -= SocketImpUtil::read(buffer.data(), peer, std::min(length, buffer.size()));
    }

    int peer;
    Connection connection;
};

// A first batch isn't measured: in it the queues get their memory, as they have on a connection that has lived a while.
template <class Batch>
void runBatches(benchmark::State& state, int size, const Batch& batch) {
    batch();
    while (state.KeepRunningBatch(size)) batch();
}

template <class Connection>
void pingPong(benchmark::State& state) {
    const Scenario<Connection> scenario(true);
    const std::string message(64, 'x');
    for (auto _ : state) {
        (void)SocketImpUtil::write(scenario.peer, message.data(), message.size());
        scenario.receive(message.size());
    }
}

template <class Connection>
void receiveStream(benchmark::State& state) {
    Scenario<Connection> scenario(false);
    const std::string megabyte(1'000'000, 'x');
    // Sums up across batches, the unmeasured one too, because numReceived never starts again. With
    // packets that count grows by 200 at a time, and a megabyte here is exactly 5,000 of them, so
    // the two can meet.
    int64_t numSent = 0;
    // The size has to match the work of a batch: 100 iterations for 100 writes make the reported
    // time that of one megabyte.
    runBatches(state, 100, [&] {
        for (int i = 0; i < 100; ++i) numSent += SocketImpUtil::write(scenario.peer, megabyte.data(), megabyte.size());
        while (scenario.connection.numReceived < numSent) std::this_thread::yield();
    });
}

template <class Connection, int NUM_THREADS>
void sendMessages(benchmark::State& state) {
    constexpr int NUM_MESSAGES = std::is_same_v<Connection, Asio> ? 10'000 : 100'000;  // it sends one at a time
    Scenario<Connection> scenario(false);
    const std::string message(200, 'x');
    runBatches(state, NUM_MESSAGES, [&] {
        std::vector<std::thread> threads;
        for (int i = 0; i < NUM_THREADS; ++i) {
            threads.emplace_back([&] {
                // Four threads send 25,000 each, or 2,500 with Asio. NUM_THREADS has to divide
                // NUM_MESSAGES, or receive would wait for messages that nobody sends.
                for (int j = 0; j < NUM_MESSAGES / NUM_THREADS; ++j) scenario.connection.send(message);
            });
        }
        // Reads while the threads still send. A batch has 20,000,000 bytes, more than the
        // high-water mark of 16,777,216 in Ours, so joining first could leave its send retrying
        // for good.
        scenario.receive(NUM_MESSAGES * message.size());
        for (std::thread& thread : threads) thread.join();
    });
}

template <class Connection>
void runJobs(benchmark::State& state) {
    constexpr int NUM_JOBS = 100'000;
    Scenario<Connection> scenario(false);
    runBatches(state, NUM_JOBS, [&] {
        // A plain int will do, as a connection runs its jobs one after another on its thread.
        int numLeft = NUM_JOBS;
        qormt::Latch areDone(1);
        for (int i = 0; i < NUM_JOBS; ++i) {
            scenario.connection.execute([&] {
                if (--numLeft == 0) areDone.arrive();
            });
        }
        // The jobs refer to locals of this batch, so it must not return before the last of them
        // has counted down.
        areDone.wait();
    });
}

void add(const std::string& scenario, const char* library, void (*function)(benchmark::State&)) {
    // Real time, because much of the work happens on the connection's thread, which the CPU time
    // of the benchmark's own thread leaves out.
    benchmark::RegisterBenchmark((scenario + '/' + library).c_str(), function)
        ->UseRealTime()
        ->MinTime(0.1)
        ->Repetitions(9);
}

template <class... Connections>
void addReceiving() {
    (add("64-byte ping-pong", Connections::NAME, pingPong<Connections>), ...);
    (add("receive a megabyte", Connections::NAME, receiveStream<Connections>), ...);
}

template <class... Connections>
void addSending() {
    (add("200-byte message from 4 threads", Connections::NAME, sendMessages<Connections, 4>), ...);
    (add("200-byte message from 1 thread", Connections::NAME, sendMessages<Connections, 1>), ...);
}

// The initializer registers the benchmarks before main begins. Epoll has no send, so it is absent
// from the sending ones; jobs need execute, which Ours and Asio have.
const bool s_isRegistered = [] {
    addReceiving<Ours<false>, Epoll<false>, Asio, Libuv, Libevent>();
    addSending<Ours<false>, Asio, Libuv, Libevent>();
    add("receive a megabyte of 200-byte packets", "ours", receiveStream<Ours<true>>);
    add("receive a megabyte of 200-byte packets", "epoll", receiveStream<Epoll<true>>);
    add("job from another thread", "ours", runJobs<Ours<false>>);
    add("job from another thread", Asio::NAME, runJobs<Asio>);
    return true;
}();

}  // namespace
