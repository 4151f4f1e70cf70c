// Collects subscription-management requests, so that many of them travel in few messages: those for the same
// connection, identity and feature usage are a batch. It has no lock: its owner adds and flushes under one of its own,
// and sends what was flushed without it.
#pragma once

#include <array>
#include <map>

#include "zrkapi_requestcontentmanager.h"

namespace Tarnwell {

class Bundler {
public:
    // In the order in which a batch sends them.
    enum Kind { SUBSCRIPTION, RESUBSCRIPTION, DESUBSCRIPTION, RESOLVE_AND_ROUTE, OPEN, ROUTE, NUM_KINDS };

    // They run where the request provider reports, or inside the sending for a message that can't be encoded.
    struct ResultCallbacks {
        ResultCallback<apimsg::SubscriptionResult> subscription;
        ResultCallback<apimsg::ResubscriptionResult> resubscription;
        ResultCallback<apimsg::DesubscriptionResult> desubscription;
        ResultCallback<apimsg::ResolveAndRouteResult> resolveAndRoute;
        ResultCallback<apimsg::OpenResult> open;
        ResultCallback<apimsg::RouteResult> route;
    };

    struct BatchKey {
        ConnectionContext connection;
        Ref<UserHandleImpl> identity{};
        std::string featureUsage{};

        bool operator<(const BatchKey& other) const;
    };

    Bundler(std::shared_ptr<RequestProvider> provider, std::shared_ptr<qenbb::BlobBufferFactory> factory,
            ResultCallbacks callbacks);

    // Returns the id of its result: 1, 2, 3 and so on.
    int64_t add(Kind kind, RequestContent content, const BatchKey& key);
    int64_t nextId() const { return d_lastId + 1; }

    // Takes out what was added. The function encodes and sends it, once; it may outlive the bundler.
    [[nodiscard]] std::function<void()> flush();

private:
    struct Sender;
    using Batch = std::array<std::vector<RequestContentEntry>, NUM_KINDS>;
    using Batches = std::map<BatchKey, Batch>;

    const std::shared_ptr<const Sender> d_sender;
    Batches d_batches;
    int64_t d_lastId = 0;
};

}  // namespace Tarnwell
