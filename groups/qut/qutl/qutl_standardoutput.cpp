#include "qutl_standardoutput.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstdio>
#include <ctime>

namespace Tarnwell::qutl {

namespace {

// The reader of a pipe can go at any moment. Then writing raises a signal, which would end the program.
class PipeSignalBlocker {
public:
    PipeSignalBlocker() {
        sigemptyset(&d_signal);
        sigaddset(&d_signal, SIGPIPE);
        sigset_t pending;
        sigpending(&pending);
        d_wasPending = sigismember(&pending, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &d_signal, &d_maskBefore);
    }
    ~PipeSignalBlocker() {
        constexpr timespec atOnce{};
        if (!d_wasPending) sigtimedwait(&d_signal, nullptr, &atOnce);
        pthread_sigmask(SIG_SETMASK, &d_maskBefore, nullptr);
    }
    PipeSignalBlocker(const PipeSignalBlocker&) = delete;

private:
    sigset_t d_signal, d_maskBefore;
    bool d_wasPending;
};

// Then a pipe takes PIPE_BUF bytes at least.
bool isReady(int descriptor) {
    pollfd output{descriptor, POLLOUT, 0};
    return poll(&output, 1, 0) == 1 && output.revents == POLLOUT;
}

}  // namespace

void StandardOutput::print(std::string_view text) {
    const int descriptor = fileno(stdout);
    const PipeSignalBlocker blocker;
    // Not through the stream: a thread of the program that waits for the reader has locked it.
    if (ftrylockfile(stdout) == 0) {
        if (isReady(descriptor)) std::fflush(stdout);
        funlockfile(stdout);
    }
    while (!text.empty() && isReady(descriptor)) {
        const ssize_t count = write(descriptor, text.data(), std::min(text.size(), size_t{PIPE_BUF}));
        if (count <= 0) break;
        text.remove_prefix(size_t(count));
    }
}

}  // namespace Tarnwell::qutl
