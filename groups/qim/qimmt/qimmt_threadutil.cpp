/*
 * Starts a thread with default attributes by passing them to the inherited create().
 */
#include "qimmt_threadutil.h"

namespace Tarnwell::qimmt {

int ThreadUtil::create(Handle* handle, qor::function<void()> function) {
    return create(handle, qormt::ThreadAttributes(), std::move(function));
}

}  // namespace Tarnwell::qimmt
