// The operations of qormt::ThreadUtil, and a thread for those who have no wishes about it.
#pragma once

#include "qormt_threadutil.h"

namespace Tarnwell::qimmt {

struct ThreadUtil : qormt::ThreadUtil {
    using qormt::ThreadUtil::create;
    [[nodiscard]] static int create(Handle* handle, qor::function<void()> function);  // to be joined
};

}  // namespace Tarnwell::qimmt
