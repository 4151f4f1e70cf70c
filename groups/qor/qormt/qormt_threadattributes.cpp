/*
 * Keeps a process-wide default stack size for threads and reads the platform's own defaults, which
 * it doesn't change.
 */
#include "qormt_threadattributes.h"

#include <pthread.h>

#include <atomic>

#include "qors_assert.h"

namespace Tarnwell::qormt {

namespace {

std::atomic<int> s_stackSize{ThreadAttributes::UNSET_SIZE};

// Freshly initialised attributes carry the platform's defaults, so no thread is needed to learn
// them.
int readNative(int (*read)(const pthread_attr_t*, size_t*)) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    size_t size = 0;
    read(&attributes, &size);
    pthread_attr_destroy(&attributes);
    return static_cast<int>(size);
}

}  // namespace

int Configuration::defaultThreadStackSize() { return s_stackSize; }

void Configuration::setDefaultThreadStackSize(int numBytes) {
    QORS_ASSERT_OPT(numBytes >= static_cast<int>(16384));
    s_stackSize = numBytes;
}

int Configuration::nativeDefaultThreadStackSize() {
    // Read once, on the first call; later changes to the platform's default don't show.
    static const int size = readNative(pthread_attr_getstacksize);
    return size;
}

int Configuration::nativeDefaultThreadGuardSize() {
    static const int size = readNative(pthread_attr_getguardsize);
    return size;
}

}  // namespace Tarnwell::qormt
