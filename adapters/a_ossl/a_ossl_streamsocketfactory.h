// Makes encrypted sockets, all of one context.
#pragma once

#include <memory>

#include "a_ossl_context.h"
#include "a_ossl_streamsocket.h"

namespace Tarnwell::a_ossl {

struct StreamSocketSettings {
    StreamSocket::Role role = StreamSocket::Role::CLIENT;  // of those that aren't connected yet
    int blockingMode = qavso::BlockingMode::NON_BLOCKING;
    StreamSocket::Reporting reporting{};
};

class StreamSocketFactory : public qavso::StreamSocketFactory, public Context {
public:
    explicit StreamSocketFactory(int protocol = 1, const char* ciphers = DEFAULT_CIPHERS,
                                 const StreamSocketSettings& settings = {})
        : Context(protocol, ciphers), d_settings(settings) {}

    // Both give none without a valid context; the transport is then closed.
    std::unique_ptr<qavso::StreamSocket> allocate() override;
    std::unique_ptr<StreamSocket> allocate(std::unique_ptr<qavso::StreamSocket> transport, StreamSocket::Role role);

private:
    StreamSocketSettings d_settings;
};

}  // namespace Tarnwell::a_ossl
