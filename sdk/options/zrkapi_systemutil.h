// What requests and ids tell of this machine. Any thread may ask.
#pragma once

#include <string>
#include <vector>

namespace Tarnwell {

struct SystemUtil {
    // Of the process's real user. False, and the system's error number, when the user database doesn't know him.
    [[nodiscard]] static bool getLogonName(std::string* name, int* errorCode);

    // Appends the IPv4 addresses of the interfaces that are up and lead out. False when they can't be listed.
    [[nodiscard]] static bool getLocalIpAddresses(std::vector<std::string>* addresses);
};

}  // namespace Tarnwell
