// The library's logging set-up, and log categories for single objects.
#pragma once

#include <string_view>

#include "qutl_log.h"

namespace Tarnwell {

struct LoggingUtil {
    // Gives an object a category of its own, such as zrkapi.session.requestmanager.{2}. The threshold stays as it is at
    // this moment.
    static void initInstanceCategory(qutl::CategoryHolder* holder, std::string_view component, int instanceId);
};

}  // namespace Tarnwell
