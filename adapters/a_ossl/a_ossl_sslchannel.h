// The channel on which the encrypted messages of a negotiation are read.
#pragma once

#include "a_ossl_streamsocket.h"
#include "apiso_channel.h"

namespace Tarnwell::a_ossl {

// As every channel, but for what it logs, and for this: writeRaw() answers -1 when the socket fails.
class SslChannel : public apiso::Channel {
public:
    SslChannel(std::unique_ptr<StreamSocket> socket, const Settings& settings);
};

}  // namespace Tarnwell::a_ossl
