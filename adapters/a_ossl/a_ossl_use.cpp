#include "a_ossl_use.h"

#include <openssl/ssl.h>
#include <pthread.h>

#include <atomic>

#include "qormt_semaphore.h"

namespace Tarnwell::a_ossl {
namespace {

constexpr int EXITING = 1 << 30;
constexpr qors::TimeInterval TIME_TO_END(1, 0);

constinit std::atomic<int> s_numThreads{0};        // within a use; and the bit EXITING
constinit qormt::Semaphore* s_useEnded = nullptr;  // since the exit has begun; stays, as threads do
constinit thread_local int t_depth = 0;

// A log callback within a use may exit, or never return: as with Java, once that has ended.
void refuseFurtherUses() {
    const qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + TIME_TO_END;
    const int idle = EXITING + (t_depth > 0);
    s_numThreads |= EXITING;
    while (s_numThreads != idle && s_useEnded->waitUntil(deadline)) continue;
}

// In a new child process, which has only the thread that made it.
void forgetThreads() { s_numThreads = (s_numThreads & EXITING) + (t_depth > 0); }

bool initialize() {
    OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);  // counts only where nobody has come first
    s_useEnded = new qormt::Semaphore;
    pthread_atfork(nullptr, nullptr, forgetThreads);
    return OPENSSL_atexit(refuseFurtherUses) == 1;  // after OpenSSL's own functions, so that it runs before those
}

}  // namespace

Use::Use() {
    [[maybe_unused]] static const bool isInitialized = initialize();
    if (t_depth++ == 0) ++s_numThreads;
    d_isAllowed = !(s_numThreads & EXITING);
}

Use::~Use() {
    if (--t_depth == 0 && s_numThreads-- & EXITING) s_useEnded->post();
}

}  // namespace Tarnwell::a_ossl
