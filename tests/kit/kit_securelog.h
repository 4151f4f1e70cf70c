// While it lives, the secure logs of services that ask for one go into a folder of their own.
#pragma once

#include <string>

#include "apisvsch_svcdefinition.h"

namespace Tarnwell::kit {

class SecureLog {
public:
    SecureLog();
    ~SecureLog();
    SecureLog(const SecureLog&) = delete;

    // The same definition, whose services ask for the log.
    static apisvsch::ServiceDefinition enabledIn(apisvsch::ServiceDefinition definition);

    // All records, with their headers and digests. They have been written once the session is destroyed.
    std::string text() const;

private:
    std::string d_folder;
};

}  // namespace Tarnwell::kit
