// For tests: SOCKS5 proxies, real ones and one that answers as it is told to.
#pragma once

#include <gmock/gmock.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "apiso_testconnecting.h"
#include "qormt_mutex.h"

namespace Tarnwell::apiso {

// Gives the answers of a script to the requests of a connection, and those of the next to the next one.
class ScriptedProxy {
public:
    using Script = std::vector<std::string>;  // an empty answer closes the connection

    explicit ScriptedProxy(std::vector<Script> scripts, size_t pieceLength = SIZE_MAX)
        : d_pieceLength(pieceLength), d_thread([this, scripts = std::move(scripts)] {
              for (const Script& script : scripts) play(script);
          }) {}
    ~ScriptedProxy() {
        qavso::SocketImpUtil::shutdown(d_listener.d_handle, SHUT_RDWR);
        d_thread.join();
        for (const int handle : d_connections) qavso::SocketImpUtil::close(handle);
    }

    qavso::Endpoint address() const { return {"127.0.0.1", d_listener.d_address.port()}; }

    std::vector<std::string> requests() {
        const qormt::LockGuard guard(d_mutex);
        return d_requests;
    }

private:
    void play(const Script& script) {
        int handle = -1;
        qavso::IPv4Address peer;
        if (qavso::SocketImpUtil::accept(&handle, &peer, d_listener.d_handle) != 0) return;
        d_connections.push_back(handle);
        const int on = 1;
        setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        for (const std::string& answer : script) {
            char request[1024];
            const int length = qavso::SocketImpUtil::read(request, handle, sizeof request);
            if (length <= 0) return;
            {
                const qormt::LockGuard guard(d_mutex);
                d_requests.emplace_back(request, length);
            }
            if (answer.empty()) qavso::SocketImpUtil::shutdown(handle, SHUT_RDWR);
            for (size_t i = 0; i < answer.size(); i += std::min(d_pieceLength, answer.size())) {
                const std::string piece = answer.substr(i, d_pieceLength);
                if (qavso::SocketImpUtil::write(handle, piece.data(), piece.size()) < 0) return;
            }
        }
    }

    const Listener d_listener;
    const size_t d_pieceLength;
    qormt::Mutex d_mutex;
    std::vector<std::string> d_requests GUARDED_BY(d_mutex);
    std::vector<int> d_connections;
    std::thread d_thread;
};

// The program of a Debian package, listening on a port that was reserved for it.
class ProxyProgram {
public:
    using Command = std::function<std::vector<std::string>(const std::string& port)>;

    explicit ProxyProgram(const Command& command) { start(command); }
    ~ProxyProgram() {
        if (d_process == 0) return;
        kill(d_process, SIGTERM);
        waitpid(d_process, nullptr, 0);
    }
    ProxyProgram(const ProxyProgram&) = delete;
    ProxyProgram& operator=(const ProxyProgram&) = delete;

    qavso::Endpoint address() const { return {"127.0.0.1", d_port.d_address.port()}; }

private:
    void start(const Command& command) {
        std::vector<std::string> words{"setpriv", "--pdeathsig", "TERM"};
        for (const std::string& word : command(std::to_string(address().port))) words.push_back(word);
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        ASSERT_EQ(posix_spawnp(&d_process, arguments[0], nullptr, nullptr, arguments.data(), environ), 0);
        while (waitpid(d_process, nullptr, WNOHANG) == 0) {
            if (isListening()) return;
            poll(nullptr, 0, 5);
        }
        d_process = 0;
        FAIL() << "The proxy doesn't start";
    }

    bool isListening() const {
        int handle = -1;
        EXPECT_EQ(qavso::SocketImpUtil::open(&handle, SOCK_STREAM), 0);
        const int result = qavso::SocketImpUtil::connect(handle, d_port.d_address);
        qavso::SocketImpUtil::close(handle);
        return result == 0;
    }

    const ReservedPort d_port;
    pid_t d_process = 0;
};

}  // namespace Tarnwell::apiso
