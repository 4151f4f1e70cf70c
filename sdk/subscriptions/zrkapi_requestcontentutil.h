// What all requests about subscriptions have in common: how they are written, read and sent, and how much one may hold.
#pragma once

#include "zrkapi_requestprovider.h"
#include "zrkapi_sessionutil.h"

namespace Tarnwell {

struct RequestContentUtil {
    static constexpr int64_t MAX_PAYLOAD_BYTES = 11'324'620;  // as estimated: nine tenths of what a server takes
    static constexpr size_t MAX_HANDLES = 100'000;            // in one message

    // The control messages of subscriptions travel in BER. A payload in another encoding counts as empty.
    template <class T>
    [[nodiscard]] static bool encode(RequestPart* packet, int messageType, const T& value,
                                     qenbb::BlobBufferFactory* factory);
    template <class T>
    [[nodiscard]] static bool decode(T* newMessage, const apimsg::MessageProlog& header, const qenbb::Blob& payload);

    // Makes a request by a function that answers whether that has worked, and sends it. Whatever throws on the way, its
    // callback gets an outcome: somebody waits for it. Returns what the provider does.
    static int send(RequestProvider* provider, const auto& make, const RequestProvider::ResponseCallback& callback,
                    const RequestSettings& settings);

    // False where the header has no room for it. An empty text needs none.
    [[nodiscard]] static bool addFeatureUsage(apimsg::MessageProlog* header, std::string featureUsage);

private:
    static void describe(RequestPart* packet, int messageType);
    static bool isBer(const apimsg::MessageProlog& header);
};

template <class T>
bool RequestContentUtil::encode(RequestPart* packet, int messageType, const T& value,
                                qenbb::BlobBufferFactory* factory) {
    qenbb::Blob payload(factory);
    if (SessionUtil::berEncode(&payload, value) != 0) return false;
    packet->payload = payload;
    describe(packet, messageType);
    return true;
}

template <class T>
bool RequestContentUtil::decode(T* newMessage, const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
    return !isBer(header) || SessionUtil::berDecodeNew(newMessage, payload) == 0;
}

int RequestContentUtil::send(RequestProvider* provider, const auto& make,
                             const RequestProvider::ResponseCallback& callback, const RequestSettings& settings) {
    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    try {
        if (RequestPart packet; make(&packet)) {
            return provider->sendRequest(packet.header, packet.payload, id, callback, settings);
        }
    } catch (const std::exception&) {
        provider->cancelRequest(id);  // it may have left
    }
    callback(RequestResult::SEND_FAILURE, {}, {});
    return 0;
}

}  // namespace Tarnwell
