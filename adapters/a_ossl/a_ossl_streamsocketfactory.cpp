#include "a_ossl_streamsocketfactory.h"

#include "qavso_inetstreamsocket.h"

namespace Tarnwell::a_ossl {

std::unique_ptr<qavso::StreamSocket> StreamSocketFactory::allocate() {
    auto transport = qavso::InetStreamSocketFactory().allocate();
    return transport ? allocate(std::move(transport), d_settings.role) : nullptr;
}

std::unique_ptr<StreamSocket> StreamSocketFactory::allocate(std::unique_ptr<qavso::StreamSocket> transport,
                                                            StreamSocket::Role role) {
    auto socket = StreamSocket::create(*this, std::move(transport), role, d_settings.reporting);
    if (socket) socket->setBlockingMode(d_settings.blockingMode);
    return socket;
}

}  // namespace Tarnwell::a_ossl
