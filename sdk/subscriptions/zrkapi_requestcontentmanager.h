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

}  // namespace Tarnwell
