// TLS for the connections that a session makes, as its options want it.
#pragma once

#include <memory>

#include "a_ossl_apisslnegotiator.h"
#include "qutl_log.h"
#include "zrkapi_tlsoptionsimpl.h"

namespace Tarnwell {

class AosslAdapter {
public:
    // Without options, servers that ask for TLS are refused. The channels' event manager runs the TLS handshakes, too.
    AosslAdapter(const std::optional<TlsOptionsImpl>& options, const apiso::Channel::Settings& channels, int sessionId);

    // Reads the credentials and the trusted certificates: 0, or -1 when they can't be used. Before the first
    // connection.
    [[nodiscard]] int start();
    void stop();

    apicm::SslNegotiatorFactory* negotiatorFactory() { return d_negotiatorFactory.get(); }

private:
    std::unique_ptr<a_ossl::SslStreamSocketFactory> d_socketFactory;  // none without options
    std::unique_ptr<apicm::SslNegotiatorFactory> d_negotiatorFactory;
    qutl::ObjectCategory d_category;
};

}  // namespace Tarnwell
