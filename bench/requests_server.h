// The server of all who ask here: a thread with a blocking socket, which answers whatever has come in one write, and
// does no more than its client's protocol needs.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

inline sockaddr_in loopback(int port) { return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}}; }

inline int withoutDelay(int socket) {
    const int isOn = 1;
    if (setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn) != 0) std::abort();
    return socket;
}

inline int connectTo(int port) {
    const sockaddr_in address = loopback(port);
    const int client = withoutDelay(socket(AF_INET, SOCK_STREAM, 0));
    if (connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) std::abort();
    return client;
}

// Serves one client, until that hangs up.
class EchoServer {
public:
    // Appends the answer to the first request, and returns that request's length; 0 while it isn't whole.
    using Protocol = std::function<size_t(std::string_view requests, std::string* answers)>;

    // With the port of a host, it only passes bytes on between the client and that host until takeOver().
    explicit EchoServer(Protocol protocol, int hostPort = 0) : d_protocol(std::move(protocol)) {
        sockaddr_in address = loopback(0);
        socklen_t length = sizeof address;
        auto* const name = reinterpret_cast<sockaddr*>(&address);
        if (bind(d_listener, name, length) != 0 || listen(d_listener, 1) != 0 ||
            getsockname(d_listener, name, &length) != 0) {
            std::abort();
        }
        d_port = ntohs(address.sin_port);
        d_thread = std::jthread([this, hostPort] {
            const int client = withoutDelay(accept(d_listener, nullptr, nullptr));
            close(d_listener);
            if (hostPort != 0) mediate(client, connectTo(hostPort));
            serve(client);
            close(client);
        });
    }

    int port() const { return d_port; }
    void takeOver() { d_hasTakenOver = true; }  // while nothing is on its way

private:
    void mediate(int client, int host) {
        pollfd ends[] = {{client, POLLIN, 0}, {host, POLLIN, 0}};
        while (poll(ends, 2, -1) > 0 && !d_hasTakenOver) {
            const int from = ends[0].revents ? 0 : 1;
            const ssize_t length = recv(ends[from].fd, d_input.data(), d_input.size(), 0);
            if (length <= 0) break;
            send(ends[1 - from].fd, d_input.data(), length, MSG_NOSIGNAL);
        }
        close(host);
    }

    void serve(int client) {
        std::string answers;
        size_t numKept = 0;
        for (ssize_t length; (length = recv(client, &d_input[numKept], d_input.size() - numKept, 0)) > 0;) {
            std::string_view requests(d_input.data(), numKept + length);
            while (const size_t used = d_protocol(requests, &answers)) requests.remove_prefix(used);
            if (!answers.empty()) send(client, answers.data(), answers.size(), MSG_NOSIGNAL);
            answers.clear();
            numKept = requests.size();
            std::memmove(d_input.data(), requests.data(), numKept);
        }
    }

    const Protocol d_protocol;
    const int d_listener = socket(AF_INET, SOCK_STREAM, 0);
    int d_port;
    std::atomic<bool> d_hasTakenOver = false;
    std::vector<char> d_input = std::vector<char>(1 << 16);
    std::jthread d_thread;
};
