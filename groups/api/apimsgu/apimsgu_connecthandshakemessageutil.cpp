#include "apimsgu_connecthandshakemessageutil.h"

#include <algorithm>

#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsgu {
namespace {

// In this form the length of the features is always there.
constexpr size_t FEATURES_LENGTH = 24, FEATURES = 28;

}  // namespace

std::string ConnectHandshakeMessageUtil::create(apimsg::V0MsgHeader header,
                                                const apimsg::ConnectHandshakeMessage& message) {
    std::string body(FEATURES + message.features.size(), '\0');
    (void)message.store(body.data(), static_cast<int>(body.size()));
    header.setTotalLength(static_cast<uint32_t>(header.headerLength() + body.size()));
    return std::string(header.bytes()) + body;
}

apimsg::V0MsgHeader ConnectHandshakeMessageUtil::load(apimsg::ConnectHandshakeMessage* message,
                                                      const qenbb::Blob& data) {
    *message = {};
    apimsg::V0MsgHeader header;
    if (parseMsgHeader(&header, data, 0) != 0) return header;
    const uint32_t available = data.length() - header.headerLength();
    std::string body(std::min(header.msgLength(), available), '\0');
    qenbb::BlobUtil::copy(body.data(), data, header.headerLength(), static_cast<int>(body.size()));
    if (body.size() < FEATURES) {
        body.resize(body.size() / 4 * 4);
        body.resize(FEATURES);
    }
    const int announced = qors::loadBigEndian<int32_t>(&body[FEATURES_LENGTH]);
    const size_t featuresLength = std::min<size_t>(std::max(announced, 0), body.size() - FEATURES);
    qors::storeBigEndian<uint32_t>(&body[FEATURES_LENGTH], static_cast<uint32_t>(featuresLength));
    (void)message->load(body.data(), static_cast<int>(body.size()));
    return header;
}

int ConnectHandshakeMessageUtil::copyFeatures(const qenbb::Blob& data, char* destination) {
    apimsg::ConnectHandshakeMessage message;
    load(&message, data);
    return static_cast<int>(message.features.copy(destination, message.features.size()));
}

}  // namespace Tarnwell::apimsgu
