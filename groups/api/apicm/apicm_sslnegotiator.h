// After the handshake the server says whether the connection goes on in clear or with TLS. Whoever follows that
// decision is made by a factory: one that knows TLS, or NoSslNegotiatorFactory.
#pragma once

#include <memory>

#include "apism_asyncchannel.h"
#include "apism_sessioninfo.h"
#include "qavso_streamsocket.h"
#include "qor_function.h"

namespace Tarnwell::apicm {

class SslNegotiator {
public:
    enum Result { SUCCESS, TIMEOUT, FAILED, SSL_HANDSHAKE_FAILED, AUTH_FAILURE, INTERNAL_ERROR };
    static const char* toString(int result);

    // Called at most once, on the channel's thread: with the connection's socket after a success, else without. It may
    // destroy the negotiator.
    using Callback = qor::function<void(int result, std::unique_ptr<qavso::StreamSocket> socket)>;

    virtual ~SslNegotiator() = default;

    [[nodiscard]] virtual int startSslNegotiation() = 0;  // another result than 0: there will be no callback

    // Closes the connection, without a callback. On the channel's thread.
    virtual void cancel() = 0;
};

class SslNegotiatorFactory {
public:
    virtual ~SslNegotiatorFactory() = default;

    // The connection goes to the negotiator, which writes what it learns into the session information; that outlives
    // it.
    virtual std::shared_ptr<SslNegotiator> create(SslNegotiator::Callback callback,
                                                  std::unique_ptr<apism::AsyncChannel> channel,
                                                  apism::SessionInfo* info) = 0;
};

}  // namespace Tarnwell::apicm
