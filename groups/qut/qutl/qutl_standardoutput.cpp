#include "qutl_standardoutput.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <string>

#include "qors_descriptor.h"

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

// Then a pipe takes PIPE_BUF bytes at least, but a terminal perhaps only one.
bool isReady(int descriptor, int timeoutMs) {
    pollfd output{descriptor, POLLOUT, 0};
    return poll(&output, 1, timeoutMs) == 1 && output.revents == POLLOUT;
}

// Opens the terminal once more, to write without waiting: the flags of the program's descriptor are its shell's, too.
int openAgain(int terminal) {
    // That of another user, as after su, opens only by the name of the process's own.
    const bool isOfThisProcess = tcgetsid(terminal) != -1;
    const std::string path = isOfThisProcess ? "/dev/tty" : "/proc/self/fd/" + std::to_string(terminal);
    return qors::Descriptor::keepOffStandardStreams(open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
}

// Whoever reads may be a moment behind, and a terminal refuses a text while somebody else writes, or a burst is shown.
// That passes, unless nobody reads any more.
constinit std::atomic<bool> isRead{true};

void printOnTerminal(int terminal, std::string_view text) {
    const int opened = openAgain(terminal);
    const int descriptor = opened == -1 ? terminal : opened;
    const size_t maxLength = opened == -1 ? 1 : text.size();
    for (int numRefusals = 0; numRefusals < 10 && !text.empty() && isReady(descriptor, isRead ? 10 : 0);) {
        const ssize_t count = write(descriptor, text.data(), std::min(text.size(), maxLength));
        if (count > 0) {
            text.remove_prefix(size_t(count));
        } else {
            ++numRefusals;
        }
    }
    isRead = text.empty();
    if (opened != -1) close(opened);
}

}  // namespace

void StandardOutput::print(std::string_view text) {
    const int descriptor = fileno(stdout);
    const PipeSignalBlocker blocker;
    if (isatty(descriptor)) return printOnTerminal(descriptor, text);
    const int timeoutMs = isRead ? 10 : 0;
    isRead = isReady(descriptor, timeoutMs);
    if (!isRead) return;
    // Not through the stream: a thread of the program that waits for the reader has locked it.
    if (ftrylockfile(stdout) == 0) {
        std::fflush(stdout);
        funlockfile(stdout);
    }
    while (!text.empty() && isReady(descriptor, timeoutMs)) {
        const ssize_t count = write(descriptor, text.data(), std::min(text.size(), size_t{PIPE_BUF}));
        if (count <= 0) break;
        text.remove_prefix(size_t(count));
    }
    isRead = text.empty();
}

}  // namespace Tarnwell::qutl
