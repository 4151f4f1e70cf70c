// The definition of the service that the library's own messages belong to.
#pragma once

#include "apisvsch_svcdefinition.h"

namespace Tarnwell {

struct AdminSchema {
    static apisvsch::ServiceDefinition definition();
};

}  // namespace Tarnwell
