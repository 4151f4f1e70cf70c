// A connection served by libevent, which does with its socket what Ours does.
#pragma once

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/thread.h>

#include <atomic>
#include <string>
#include <thread>

#include "qavso_socketimputil.h"

namespace Tarnwell {

// Runs one bufferevent on an event loop in a thread of its own, counting what arrives and, if
// asked, echoing it. The wrap function decides what kind of bufferevent it is, so a caller can put
// encryption in between. Other threads call send directly, which relies on the locks that
// BEV_OPT_THREADSAFE brings. The destructor ends the loop and joins before it frees the
// bufferevent, and the base goes last.
class Libevent {
public:
    static constexpr const char* NAME = "libevent";

    using Wrap = bufferevent* (*)(event_base*, evutil_socket_t handle, int options);

    Libevent(int handle, bool isEchoing, Wrap wrap = bufferevent_socket_new) : d_isEchoing(isEchoing) {
        // Has to precede event_base_new: a base made earlier would have no locks.
        evthread_use_pthreads();
        d_base = event_base_new();
        qavso::SocketImpUtil::setBlockingMode(handle, qavso::BlockingMode::NON_BLOCKING);
        d_socket = wrap(d_base, handle, BEV_OPT_THREADSAFE | BEV_OPT_CLOSE_ON_FREE);
        const auto receive = [](bufferevent* socket, void* context) {
            auto* const self = static_cast<Libevent*>(context);
            evbuffer* const input = bufferevent_get_input(socket);
            const size_t length = evbuffer_get_length(input);
            self->numReceived += static_cast<int64_t>(length);
            if (self->d_isEchoing) {
                // Moves the input to the output without copying and leaves it empty, which is why
                // length was taken before.
                bufferevent_write_buffer(socket, input);
            } else {
                evbuffer_drain(input, length);
            }
        };
        bufferevent_setcb(d_socket, receive, nullptr, nullptr, this);
        bufferevent_enable(d_socket, EV_READ | EV_WRITE);
        d_thread = std::thread([this] { event_base_loop(d_base, EVLOOP_NO_EXIT_ON_EMPTY); });
    }
    ~Libevent() {
        event_base_loopbreak(d_base);
        d_thread.join();
        bufferevent_free(d_socket);
        event_base_free(d_base);
    }

    void send(const std::string& message) { bufferevent_write(d_socket, message.data(), message.size()); }
    size_t numUnsent() const { return evbuffer_get_length(bufferevent_get_output(d_socket)); }

    std::atomic<int64_t> numReceived{0};

private:
    const bool d_isEchoing;
    event_base* d_base;
    bufferevent* d_socket;
    std::thread d_thread;
};

}  // namespace Tarnwell
