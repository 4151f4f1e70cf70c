// The other end of a benchmark: a process of its own, so that its work doesn't count as that of the library.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string>
#include <string_view>

namespace bench {

// Does its work until it is destroyed.
class Process {
public:
    template <class Work>
    explicit Process(Work work) : d_id(fork()) {
        if (d_id != 0) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        work();
        _exit(0);
    }
    ~Process() {
        kill(d_id, SIGKILL);
        waitpid(d_id, nullptr, 0);
    }
    Process(const Process&) = delete;

private:
    const pid_t d_id;
};

// An object that processes share which are made after it.
template <class T>
class Shared {
public:
    Shared()
        : d_object(new (mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) T{}) {}
    ~Shared() { munmap(d_object, sizeof(T)); }
    Shared(const Shared&) = delete;

    T* get() const { return d_object; }
    T* operator->() const { return d_object; }

private:
    T* const d_object;
};

inline int64_t nowNs(clockid_t clock = CLOCK_MONOTONIC) {
    timespec time;
    clock_gettime(clock, &time);
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

// On the loopback interface.
class Listener {
public:
    Listener() {
        socklen_t length = sizeof d_address;
        if (bind(d_socket, address(), length) || listen(d_socket, 1) || getsockname(d_socket, address(), &length)) {
            std::abort();
        }
    }
    ~Listener() { close(d_socket); }
    Listener(const Listener&) = delete;

    int port() const { return ntohs(d_address.sin_port); }
    int accept() const { return ::accept(d_socket, nullptr, nullptr); }
    int connect() {
        const int client = socket(AF_INET, SOCK_STREAM, 0);
        return ::connect(client, address(), sizeof d_address) == 0 ? client : -1;
    }

private:
    sockaddr* address() { return reinterpret_cast<sockaddr*>(&d_address); }

    const int d_socket = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in d_address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
};

// False when the connection has ended.
inline bool sendAll(int socket, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EAGAIN) return false;
        if (pollfd wanted{socket, POLLOUT, 0}; count < 0) poll(&wanted, 1, -1);
        bytes.remove_prefix(std::max<ssize_t>(count, 0));
    }
    return true;
}

// As much of a server as nats.c needs to subscribe to the subject "x"; and a message for it.
inline int acceptNatsSubscriber(const Listener& listener) {
    const int socket = listener.accept();
    const auto exchange = [&](std::string_view said, std::string_view awaited) {
        sendAll(socket, said);
        std::string heard;
        for (char byte; !heard.ends_with(awaited) && read(socket, &byte, 1) == 1;) heard += byte;
    };
    exchange("INFO {\"max_payload\":1024}\r\n", "PING\r\n");
    exchange("PONG\r\n", "SUB");
    return socket;
}
inline std::string natsMessage(const std::string& data, const std::string& subject = "x", int subscription = 1) {
    return "MSG " + subject + " " + std::to_string(subscription) + " " + std::to_string(data.size()) + "\r\n" + data +
           "\r\n";
}

// How a receiver holds its sender back, so that no queue overflows. Both count packets.
struct Pace {
    std::atomic<int64_t> numWanted, maxUnderWay;
    std::atomic<int64_t> lastSentAtNs;
    alignas(64) std::atomic<int64_t> numHandled;
};

// Sends prepared packets of one length, round and round, until the connection ends.
inline void sendPaced(int socket, std::string_view packets, int64_t numPackets, Pace* pace) {
    const int isOn = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
    const int64_t length = packets.size() / numPackets, maxAtOnce = std::max<int64_t>(64 * 1024 / length, 1);
    for (int64_t numSent = 0;;) {
        const int64_t first = numSent % numPackets;
        const int64_t count =
            std::min({pace->numWanted - numSent, pace->maxUnderWay.load(), maxAtOnce, numPackets - first});
        if (count <= 0 || numSent + count > pace->numHandled + pace->maxUnderWay) {
            usleep(100);
            continue;
        }
        if (pace->maxUnderWay == 1) usleep(100);  // one at a time: the receiver is to be asleep
        pace->lastSentAtNs = nowNs();
        if (!sendAll(socket, packets.substr(first * length, count * length))) return;
        numSent += count;
    }
}

}  // namespace bench
