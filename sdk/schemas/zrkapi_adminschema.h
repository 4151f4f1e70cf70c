// The definition of the service that the library's own messages belong to: the XML document beside this file, which is
// built into the library.
#pragma once

#include <string_view>

namespace Tarnwell {

struct AdminSchema {
    static const std::string_view document;
};

}  // namespace Tarnwell
