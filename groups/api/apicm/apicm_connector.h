// An attempt to connect to a server, as its owner sees it, and whoever makes such attempts.
#pragma once

#include <memory>

#include "apicm_hostconfig.h"
#include "apism_sessioninfo.h"
#include "qavs5_networkdescription.h"
#include "qavso_streamsocket.h"
#include "qor_function.h"

namespace Tarnwell::apicm {

// Any thread may call it. Once begun it keeps itself alive until it has ended.
class Connector {
public:
    enum Result {
        NO_SSL_NEGOTIATOR = -100,
        CANCELLED = -1,
        SUCCESS,
        TCP_FAILED,
        CHANNEL_FAILED,
        NEGOTIATION_FAILED,
        SSL_FAILED,
        TIMED_OUT,
        INTERNAL_ERROR,
        TRANSFORMATION_FAILED
    };
    static const char* resultName(int result);

    // The socket comes with a success only.
    using ResultCallback =
        qor::function<void(int result, std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info)>;

    virtual ~Connector() = default;

    // 0, and the callback comes exactly once, never inside this call; -1 when it was begun or cancelled before.
    virtual int connect() = 0;
    virtual void cancel() = 0;
};

class ConnectorFactory {
public:
    virtual ~ConnectorFactory() = default;

    // Without proxies the connection is direct.
    virtual std::shared_ptr<Connector> create(Connector::ResultCallback callback, const HostConfig& host,
                                              const qavs5::NetworkDescription& socks5Servers) = 0;
};

}  // namespace Tarnwell::apicm
