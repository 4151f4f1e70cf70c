// Opens connections without waiting for them.
#pragma once

#include <string>

#include "qavso_ipv4address.h"
#include "qenat_type.h"
#include "qor_function.h"

namespace Tarnwell::apiso {

struct Socks5Configuration {
    int minSourcePort = 0;  // the range of local ports to connect from; both 0: any
    int maxSourcePort = 0;
    int proxyTimeoutSeconds = 0;
    int totalTimeoutSeconds = 0;

    ATTRIBUTES(Socks5Configuration) = {ATTRIBUTE(minSourcePort, "MinSourcePort", MAY_LACK),
                                       ATTRIBUTE(maxSourcePort, "MaxSourcePort", MAY_LACK),
                                       ATTRIBUTE(proxyTimeoutSeconds, "ProxyTimeoutSeconds", MAY_LACK),
                                       ATTRIBUTE(totalTimeoutSeconds, "TotalTimeoutSeconds", MAY_LACK)};
};

struct ConnectorConfiguration {
    Socks5Configuration socks5;
    int connectionTimeout = 0;  // seconds for the TCP connection; 0: as long as the system tries

    ATTRIBUTES(ConnectorConfiguration) = {ATTRIBUTE(socks5, "Socks5"),
                                          ATTRIBUTE(connectionTimeout, "ConnectionTimeout", MAY_LACK)};
};

class Connector {
public:
    enum Status { e_CONNECTED, e_FAILED, e_TIMED_OUT };

    // Runs once for each connect, on the event manager's thread. After e_FAILED the error code tells the step that
    // failed. After e_CONNECTED the receiver owns the socket, which is connected and non-blocking; else it is 0.
    using ConnectCallback = qor::function<void(int status, int errorCode, int socketHandle)>;

    virtual ~Connector() = default;

    virtual void connect(ConnectCallback callback, const qavso::IPv4Address& address);  // by default as a host name
    virtual void connect(ConnectCallback callback, const std::string& hostName, int port) = 0;

    virtual const char* statusName(int errorCode) const = 0;  // "(* NA *)" for what is no error code
};

}  // namespace Tarnwell::apiso
