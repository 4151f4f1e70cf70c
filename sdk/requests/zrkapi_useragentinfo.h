// How the library describes itself and its process to the servers.
#pragma once

#include <string>

namespace Tarnwell {

struct UserAgentInfo {
    // Made once in each process, and filled up with zero bytes to whole words.
    static const std::string& userAgentString();

    static std::string libraryVersion();  // its four numbers, with dots between
};

}  // namespace Tarnwell
