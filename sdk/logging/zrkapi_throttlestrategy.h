// How a statement that may run for every event keeps the log from filling up.
#pragma once

#include "qutl_log.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell::zrklog {

class ThrottleStrategy {
public:
    virtual ~ThrottleStrategy() = default;

    // Publishes the message, or counts it.
    virtual void log(const qutl::Category* category, int severity, const char* fileName, int lineNumber,
                     const LogMessage& message) = 0;
    // Whether it is worth composing one.
    virtual bool isEnabled() const = 0;
};

}  // namespace Tarnwell::zrklog
