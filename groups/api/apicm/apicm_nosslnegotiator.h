// Follows the server's decision on TLS where none is set up: a server that insists on it is refused.
#pragma once

#include "apicm_sslnegotiator.h"

namespace Tarnwell::apicm {

class NoSslNegotiator : public SslNegotiator, public std::enable_shared_from_this<NoSslNegotiator> {
public:
    NoSslNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel)
        : d_callback(std::move(callback)), d_channel(std::move(channel)), d_peer(d_channel->peerAddress()) {}
    ~NoSslNegotiator() override { cancel(); }

    int startSslNegotiation() override;
    void cancel() override;

private:
    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);
    void finish(int result, std::unique_ptr<qavso::StreamSocket> socket = nullptr);

    Callback d_callback;
    std::unique_ptr<apism::AsyncChannel> d_channel;
    const qavso::IPv4Address d_peer;
};

class NoSslNegotiatorFactory : public SslNegotiatorFactory {
public:
    std::shared_ptr<SslNegotiator> create(SslNegotiator::Callback callback,
                                          std::unique_ptr<apism::AsyncChannel> channel, apism::SessionInfo*) override {
        return std::make_shared<NoSslNegotiator>(std::move(callback), std::move(channel));
    }
};

}  // namespace Tarnwell::apicm
