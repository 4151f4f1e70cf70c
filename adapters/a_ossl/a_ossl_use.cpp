#include "a_ossl_use.h"

#include <openssl/ssl.h>
#include <unistd.h>

#include <atomic>

namespace Tarnwell::a_ossl {
namespace {

constexpr int EXITING = 1 << 30;

constinit std::atomic<int> s_numThreads{0};  // within a use; and the bit EXITING
constinit pid_t s_processId = 0;
constinit thread_local int t_depth = 0;

void refuseFurtherUses() {
    const int idle = EXITING + (t_depth > 0);  // a log callback within a use may exit
    int state = s_numThreads |= EXITING;
    if (getpid() != s_processId) return;  // a forked child hasn't the threads that were counted
    for (; state != idle; state = s_numThreads) s_numThreads.wait(state);
}

bool initialize() {
    OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);  // counts only where nobody has come first
    s_processId = getpid();
    return OPENSSL_atexit(refuseFurtherUses) == 1;  // after OpenSSL's own functions, so that it runs before those
}

}  // namespace

Use::Use() {
    [[maybe_unused]] static const bool isInitialized = initialize();
    if (t_depth++ == 0) ++s_numThreads;
    d_isAllowed = !(s_numThreads & EXITING);
}

Use::~Use() {
    if (--t_depth == 0 && s_numThreads-- & EXITING) s_numThreads.notify_all();
}

}  // namespace Tarnwell::a_ossl
