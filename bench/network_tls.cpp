// Encrypted connections, beside a bare loop over OpenSSL and libevent. The other end is the same for all: a thread that
// reads or writes as fast as it can.
#include <benchmark/benchmark.h>
#include <event2/bufferevent_ssl.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>

#include <csignal>

#include "a_ossl_streamsocketfactory.h"
#include "a_ossl_testcertificates.h"
#include "network_libevent.h"
#include "network_ours.h"

using namespace Tarnwell;
using a_ossl::StreamSocketFactory;
using a_ossl::TestCertificates;
using qavso::SocketImpUtil;
using Role = a_ossl::StreamSocket::Role;

namespace {

// Measures connections that are TLS clients, each against the same kind of server in this process.
// Scenario makes a socket pair, does the server's handshake on a helper thread while the client is
// constructed, and then lets the benchmark's thread read or write at the server's end. Clients
// share an interface of send and numReceived, so the templates below fit them all. A megabyte here
// is 1,048,576 bytes.
constexpr size_t MEGABYTE = 1 << 20;

// As our own connections have it, but for certificates.
SSL* newConnection() {
    std::signal(SIGPIPE, SIG_IGN);  // the others need it
    // Made at the first call and shared by the connections that follow, so that they don't pay for
    // a context each.
    static SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
    return SSL_new(context);
}

template <int WRITE_BUFFER_SIZE>
class OurTls : public Ours<false> {
public:
    // The handshake is over before the pool gets the socket, so the pool sees a connection that is
    // ready for data.
    OurTls(int handle, bool isEchoing) : Ours(encrypt(handle), isEchoing, WRITE_BUFFER_SIZE) {}

private:
    static std::unique_ptr<qavso::StreamSocket> encrypt(int handle) {
        static StreamSocketFactory factory;
        auto socket = factory.allocate(std::make_unique<qavso::InetStreamSocket>(handle), Role::CLIENT);
        // Waits for the server's part, so the other end has to be shaking hands on another thread
        // by now.
        if (socket->handshake(std::chrono::seconds(30)) != 0) std::abort();
        return socket;
    }
};

// Its thread reads; those who send write themselves, so that it does one or the other.
class Bare {
public:
    static constexpr const char* NAME = "openssl";

    Bare(int handle, bool isEchoing) : d_handle(handle), d_isEchoing(isEchoing) {
        SSL_set_fd(d_ssl, handle);
        if (SSL_connect(d_ssl) != 1) std::abort();
    }
    // Shutdown ends an SSL_read that waits. There is a thread to join just when receive was
    // called. SSL_free comes after the join, since the reader uses d_ssl, and it leaves the handle
    // open, because SSL_set_fd doesn't pass on ownership.
    ~Bare() {
        SocketImpUtil::shutdown(d_handle, SHUT_RDWR);
        if (d_reader.joinable()) d_reader.join();
        SSL_free(d_ssl);
        SocketImpUtil::close(d_handle);
    }

    void send(const std::string& message) { SSL_write(d_ssl, message.data(), static_cast<int>(message.size())); }
    void receive() {
        d_reader = std::thread([this] {
            // A TLS record has at most 16 KiB of plaintext, so one record fits.
            std::string buffer(16 * 1024, '\0');
            int length = 0;
            while ((length = SSL_read(d_ssl, buffer.data(), static_cast<int>(buffer.size()))) > 0) {
                if (d_isEchoing) SSL_write(d_ssl, buffer.data(), length);
                numReceived += length;
            }
        });
    }

    std::atomic<int64_t> numReceived{0};

private:
    const int d_handle;
    const bool d_isEchoing;
    SSL* const d_ssl = newConnection();
    std::thread d_reader;
};

struct EncryptedLibevent : Libevent {
    EncryptedLibevent(int handle, bool isEchoing) : Libevent(handle, isEchoing, encrypt) {}

    // Has the signature of Libevent::Wrap. It merely prepares the client's handshake, which takes
    // place later on the event loop; the options make the bufferevent close the socket when it is
    // freed.
    static bufferevent* encrypt(event_base* base, evutil_socket_t handle, int options) {
        return bufferevent_openssl_socket_new(base, handle, newConnection(), BUFFEREVENT_SSL_CONNECTING, options);
    }

    // Hides the inherited send rather than overriding it, which works because callers know the
    // exact type. The limit of 16,777,216 bytes equals the high-water mark of Ours; without it, a
    // batch of 200 MiB could pile up in memory. It is checked beforehand, so a piece of 1 MiB can
    // take the queue to 17 MiB.
    void send(const std::string& message) {
        while (numUnsent() > 16 * MEGABYTE) std::this_thread::yield();
        Libevent::send(message);
    }
};

template <class Connection>
struct Scenario {
    explicit Scenario(bool isEchoing) {
        int pair[2];
        if (SocketImpUtil::socketPair(pair, SOCK_STREAM) != 0) std::abort();
        const int isSet = 1;
        for (const int handle : pair) setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &isSet, sizeof isSet);
        peer = servers().allocate(std::make_unique<qavso::InetStreamSocket>(pair[0]), Role::SERVER);
        // Has to run beside the next statement: constructors such as that of Bare don't return
        // until the server has answered.
        std::thread handshake([this] {
            if (peer->handshake(std::chrono::seconds(30)) != 0) std::abort();
            peer->setBlockingMode(qavso::BlockingMode::BLOCKING);
        });
        connection = std::make_unique<Connection>(pair[1], isEchoing);
        // From here on the benchmark's thread uses peer, so the helper must be done with it.
        handshake.join();
    }

    static StreamSocketFactory& servers() {
        // The bundle is loaded once, at the first connection, and serves the later ones too.
        static StreamSocketFactory factory = [] {
            StreamSocketFactory result;
            const std::string bundle = TestCertificates::shared().contents("server.p12");
            if (result.useCertificateBundle(bundle, TestCertificates::PASSWORD) != 0) std::abort();
            return result;
        }();
        return factory;
    }

    void receive(size_t length) const {
        std::string buffer(64 * 1024, '\0');
        while (length > 0) length -= peer->read(buffer.data(), std::min(length, buffer.size()));
    }

    std::unique_ptr<a_ossl::StreamSocket> peer;
    // After peer, and so destroyed before it: a connection shuts down while its other end is still
    // open.
    std::unique_ptr<Connection> connection;
};

// Overloads choose at compile time: a Bare pointer matches here, and other connections, which read
// from the start, convert to void* and need nothing. Bare isn't started when it sends, as an SSL
// object can't serve two threads at once.
void startReceiving(Bare* connection) { connection->receive(); }
void startReceiving(void*) {}

template <class Connection>
void pingPong(benchmark::State& state) {
    const Scenario<Connection> scenario(true);
    startReceiving(scenario.connection.get());
    const std::string message(100, 'x');
    for (auto _ : state) {
        (void)scenario.peer->write(message.data(), message.size());
        scenario.receive(message.size());
    }
}

template <class Connection>
void receiveStream(benchmark::State& state) {
    const Scenario<Connection> scenario(false);
    startReceiving(scenario.connection.get());
    const std::string message(MEGABYTE, 'x');
    // Runs on through the batches, like the numReceived that it is compared with.
    int64_t numSent = 0;
    while (state.KeepRunningBatch(200)) {
        for (int i = 0; i < 200; ++i) numSent += scenario.peer->write(message.data(), message.size());
        while (scenario.connection->numReceived < numSent) std::this_thread::yield();
    }
}

template <class Connection, size_t MESSAGE_SIZE>
void sendStream(benchmark::State& state) {
    const Scenario<Connection> scenario(false);
    const std::string message(MESSAGE_SIZE, 'x');
    while (state.KeepRunningBatch(200)) {
        // Sends on a second thread, because SSL_write blocks when the socket is full; a single
        // thread would never get to read it empty.
        std::thread sender([&] {
            // That makes 51,200 sends of 4 KiB or 200 of 1 MiB. MESSAGE_SIZE has to divide the
            // total, or receive would wait for the missing rest.
            for (size_t i = 0; i < 200 * MEGABYTE / MESSAGE_SIZE; ++i) scenario.connection->send(message);
        });
        scenario.receive(200 * MEGABYTE);
        sender.join();
    }
}

// The two flags let one library appear with different types: ours is registered with write buffers
// of 4 KiB for the first three scenarios and of 1 MiB for the last, in both cases the size of the
// message sent.
template <class Connection>
void add(const char* library, bool isForSmallBuffers, bool isForLargeBuffers) {
    const auto add = [&](const std::string& scenario, void (*function)(benchmark::State&)) {
        benchmark::RegisterBenchmark(("TLS: " + scenario + '/' + library).c_str(), function)
            ->UseRealTime()
            ->MinTime(0.1)
            ->Repetitions(5);
    };
    if (isForSmallBuffers) {
        add("100-byte ping-pong", pingPong<Connection>);
        add("receive a megabyte", receiveStream<Connection>);
        add("send a megabyte in packets of 4 KiB", sendStream<Connection, 4096>);
    }
    if (isForLargeBuffers) add("send a megabyte in one piece", sendStream<Connection, MEGABYTE>);
}

const bool s_isRegistered = [] {
    add<OurTls<4096>>("ours", true, false);
    add<OurTls<MEGABYTE>>("ours", false, true);
    add<Bare>(Bare::NAME, true, true);
    add<EncryptedLibevent>(Libevent::NAME, true, true);
    return true;
}();

}  // namespace
