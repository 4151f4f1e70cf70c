#include "zrkapi_loggingutil.h"

#include <string>

namespace Tarnwell {

void LoggingUtil::initInstanceCategory(qutl::CategoryHolder* holder, std::string_view component, int instanceId) {
    const std::string name = std::string(component) + ".{" + std::to_string(instanceId) + '}';
    qutl::Log::setCategory(holder, name.c_str());
}

}  // namespace Tarnwell
