#include "zrkapi_systemutil.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <pwd.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cstring>
#include <memory>
#include <optional>
#include <system_error>

#include "qutl_log.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.SystemUtilImpl");

void logFailure(const char* call) {
    const int error = errno;
    ZRK_LOG(INFO) << call << ": " << std::generic_category().message(error);
}

std::optional<std::string> addressOf(std::string_view interface, int socket) {
    ZRK_LOG(DEBUG) << "Checking interface '" << interface << "'";
    ifreq request{};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    if (ioctl(socket, SIOCGIFFLAGS, &request) != 0) {
        logFailure("SIOCGIFFLAGS");
        ZRK_LOG(INFO) << "Could not retrieve flags for interface '" << interface << "'";
        return std::nullopt;
    }
    if ((request.ifr_flags & (IFF_UP | IFF_LOOPBACK | IFF_SLAVE)) != IFF_UP) {
        ZRK_LOG(DEBUG) << "Interface is inactive or loopback type";
        return std::nullopt;
    }
    if (ioctl(socket, SIOCGIFADDR, &request) != 0) {
        logFailure("SIOCGIFADDR");
        ZRK_LOG(INFO) << "Could not retrieve address for interface '" << interface << "'";
        return std::nullopt;
    }
    sockaddr_in address;
    std::memcpy(&address, &request.ifr_addr, sizeof address);
    char buffer[INET_ADDRSTRLEN];
    const std::string text = inet_ntop(AF_INET, &address.sin_addr, buffer, sizeof buffer);
    ZRK_LOG(DEBUG) << "Got IP address '" << text << "'";
    return text;
}

}  // namespace

bool SystemUtil::getLogonName(std::string* name, int* errorCode) {
    passwd entry, *found = nullptr;
    std::vector<char> buffer(1024);
    while ((*errorCode = getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found)) == ERANGE) {
        buffer.resize(2 * buffer.size());
    }
    if (found) *name = found->pw_name;
    return found != nullptr;
}

bool SystemUtil::getLocalIpAddresses(std::vector<std::string>* addresses) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket == -1) return logFailure("socket"), false;
    const std::unique_ptr<const int, void (*)(const int*)> closer(&socket, [](const int* open) { close(*open); });

    const std::unique_ptr<struct if_nameindex, void (*)(struct if_nameindex*)> interfaces(if_nameindex(),
                                                                                          if_freenameindex);
    if (!interfaces) return logFailure("if_nameindex"), false;
    for (const auto* interface = interfaces.get(); interface->if_index != 0; ++interface) {
        if (const auto address = addressOf(interface->if_name, socket)) addresses->push_back(*address);
    }
    return true;
}

}  // namespace Tarnwell
