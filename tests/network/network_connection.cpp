#include "network_connection.h"

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qutl_log.h"

namespace Tarnwell::network {
namespace {

ZRK_LOG_CATEGORY("network.Connection");

using apimsg::MessageType;
using apism::KavmuxSessionNegotiator;

// What clients can ask for once they are connected.
class Session : public apism::ApiSession {
public:
    using ApiSession::ApiSession;

private:
    void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob&) override {
        if (prolog.messageType() == MessageType::ALIVE) return;
        ZRK_LOG(ERROR) << "Nobody serves " << MessageType::toString(prolog.messageType());
    }
};

}  // namespace

void Connection::start() {
    KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = {3, 13};
    settings.features = d_settings.features;
    settings.sendsAlive = false;
    const auto onNegotiated = [weak = weak_from_this()](int result, const apism::SessionInfo& info) {
        const auto self = weak.lock();
        if (!self) return;
        if (result != KavmuxSessionNegotiator::e_SUCCESS) return self->d_channel->close();
        self->beginSession(info);
    };
    std::make_shared<KavmuxSessionNegotiator>(d_channel.get(), KavmuxSessionNegotiator::SERVER_SIDE, settings,
                                              onNegotiated)
        ->start();
}

void Connection::beginSession(const apism::SessionInfo& info) {
    const bool isLegacy = info.protocolVersion.majorVersion() == 0;
    (void)d_channel->write(qenbb::BlobUtil::copyOf(apism::KavmuxSessionUtil::createAlive(isLegacy)));
    d_session = std::make_unique<Session>(d_channel.get(), info, d_settings.keepAlive, d_scheduler);
    if (d_session->start() != 0) d_channel->close();
}

}  // namespace Tarnwell::network
