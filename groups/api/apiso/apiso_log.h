// Where an attempt to connect through proxies tells of its steps: its caller knows what it is for.
#pragma once

#include <string_view>

#include "qor_function.h"

namespace Tarnwell::apiso {

struct Log {
    enum Severity { e_FATAL = 1, e_ERROR, e_WARN, e_INFO, e_DEBUG, e_TRACE };

    using Callback = qor::function<void(Severity severity, std::string_view text)>;  // empty: nothing is logged
};

}  // namespace Tarnwell::apiso
