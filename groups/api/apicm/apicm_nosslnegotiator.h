// Follows the server's decision on TLS where none is set up: a server that insists on it is refused.
#pragma once

#include "apicm_sslnegotiator.h"

namespace Tarnwell::apicm {

class NoSslNegotiator : public ReadingNegotiator {
public:
    NoSslNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel)
        : ReadingNegotiator(std::move(callback), std::move(channel), DIALECT) {}

private:
    static const Dialect DIALECT;

    void onMessage(const apism::FirstMessage& message, const qenbb::Blob& data) override;
};

class NoSslNegotiatorFactory : public SslNegotiatorFactory {
public:
    std::shared_ptr<SslNegotiator> create(SslNegotiator::Callback callback,
                                          std::unique_ptr<apism::AsyncChannel> channel, apism::SessionInfo*) override {
        return std::make_shared<NoSslNegotiator>(std::move(callback), std::move(channel));
    }
};

}  // namespace Tarnwell::apicm
