// Packs the entries of one kind of subscription-management request into as few messages as the size limit allows, and
// matches the results of their responses back to the entries. Every entry is reported exactly once: with its result, or
// without one when the exchange has ended.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "apimsg_resolution.h"
#include "apimsg_subscription.h"
#include "zrkapi_requestprovider.h"
#include "zrkapi_serviceimpl.h"
#include "zrkapi_sessionutil.h"

namespace Tarnwell {

// The routers that a request offers. Requests that offer the same ones, in any order, share a message.
struct RouterIds {
    explicit RouterIds(std::vector<std::string> ids);

    const std::vector<std::string> inOrder;
    std::vector<std::string> sorted;
};

// Each kind reads what it needs.
struct RequestContent {
    std::string_view name() const { return text ? std::string_view(*text) : std::string_view(); }

    std::shared_ptr<const std::string> text{};  // a topic, or the name of a data set; a desubscription has none
    int64_t handle = 0;
    Ref<ServiceImpl> service{};
    bool resolveRequired = false;
    bool disableSubscriptionData = false;
    std::shared_ptr<const RouterIds> routerIds{};
};

struct RequestContentEntry {
    int64_t id;
    RequestContent content;
    bool isAnswered = false;
};

struct RequestContentMessage {
    RequestPart packet{};
    bool isEncoded = false;  // if not, the callback is to be given SEND_FAILURE
    RequestProvider::ResponseCallback responseCallback{};
};

template <class Result>
struct ResultIdAndResult {
    int64_t id;
    const Result* result;  // for the time of the call; null where there is none
};

// False when the session has stopped: then nobody cares what has become of the entries.
template <class Result>
using ResultCallback = std::function<bool(RequestResult::Type, std::span<const ResultIdAndResult<Result>>)>;

// The kind is told by the type of its results.
template <class Result>
struct RequestContentManager {
    // Appends the messages. Their response callbacks take no lock, as the calls for one message never overlap. Entries
    // that get no message for lack of memory are reported with SEND_FAILURE.
    static void encode(std::vector<RequestContentMessage>* messages, std::vector<RequestContentEntry> entries,
                       const ResultCallback<Result>& callback, qenbb::BlobBufferFactory* factory);
};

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
