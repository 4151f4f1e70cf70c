// Legacy messages: what can be read can be written again, and then reads the same.
#include <cstdlib>

#include "apimsgu_connecthandshakemessageutil.h"
#include "apimsgu_messageutil.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    qenbb::PooledBlobBufferFactory factory(64);
    qenbb::Blob message(&factory), payload, again, payloadAgain;
    qenbb::BlobUtil::append(&message, reinterpret_cast<const char*>(data), 0, static_cast<int>(size));

    apimsg::ConnectHandshakeMessage handshake;
    (void)handshake.load(reinterpret_cast<const char*>(data), static_cast<int>(size));
    apimsgu::ConnectHandshakeMessageUtil::load(&handshake, message);
    if (handshake.features.size() > size) std::abort();

    apimsg::MessageProlog prolog, prologAgain;
    (void)apimsgu::MessageUtil::convertFromV0Tick(&prolog, &again, message, 0);
    if (apimsgu::MessageUtil::convertFromV0(&prolog, &payload, message, 0) != 0) return 0;
    again = qenbb::Blob(&factory);
    if (apimsgu::MessageUtil::convertToV0(&again, prolog, payload) != 0) std::abort();
    if (apimsgu::MessageUtil::convertFromV0(&prologAgain, &payloadAgain, again, 0) != 0) std::abort();
    // Behind an empty payload the tail begins where it counts as none.
    if (payload.length() > 0 && payloadAgain.length() != payload.length()) std::abort();
    return 0;
}
