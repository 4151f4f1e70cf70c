#include "apicm_nosslnegotiator.h"

#include "apimsg_vocabulary.h"
#include "qutl_log.h"

namespace Tarnwell::apicm {
namespace {

ZRK_LOG_CATEGORY("NoSslNegotiator::readCallback");
constinit qutl::CategoryHolder s_startCategory;

using apimsg::MessageType;

}  // namespace

constinit const NoSslNegotiator::Dialect NoSslNegotiator::DIALECT{
    {s_startCategory, "NoSslNegotiator::startSslNegotiation"}, zrkLogScope, TIMEOUT, FAILED};

void NoSslNegotiator::onMessage(const apism::FirstMessage& message, const qenbb::Blob&) {
    const char* const name = MessageType::toString(message.type);
    if (message.type == MessageType::ALIVE) {
        ZRK_LOG(DEBUG) << "SSL not required for host: " << d_peer;
        return finish(SUCCESS, d_channel->release());
    }
    if (message.type == MessageType::START_TLS) {
        ZRK_LOG(WARN) << "Received message " << name << " from server, but SSL is not configured.";
    } else {
        ZRK_LOG(INFO) << "Unexpected message " << name << ", failing SSL negotiation.";
    }
    finish(FAILED);
}

}  // namespace Tarnwell::apicm
