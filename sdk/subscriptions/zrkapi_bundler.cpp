#include "zrkapi_bundler.h"

#include "zrkapi_requestcontentutil.h"

namespace Tarnwell {

struct Bundler::Sender {
    void send(const BatchKey& key, Batch* batch) const {
        std::vector<RequestContentMessage> messages;
        const auto encode = [&]<class Result>(Kind kind, const ResultCallback<Result>& callback) {
            RequestContentManager<Result>::encode(&messages, std::move((*batch)[kind]), callback, factory.get());
        };
        encode(SUBSCRIPTION, callbacks.subscription);
        encode(RESUBSCRIPTION, callbacks.resubscription);
        encode(DESUBSCRIPTION, callbacks.desubscription);
        encode(RESOLVE_AND_ROUTE, callbacks.resolveAndRoute);
        encode(OPEN, callbacks.open);
        encode(ROUTE, callbacks.route);

        for (RequestContentMessage& message : messages) {
            const auto make = [&](RequestPart* packet) {
                *packet = std::move(message.packet);
                return message.isEncoded && RequestContentUtil::addFeatureUsage(&packet->header, key.featureUsage);
            };
            // It refuses only when the session has stopped.
            (void)RequestContentUtil::send(
                provider.get(), make, message.responseCallback,
                {.identity = key.identity, .connection = key.connection, .outlivesAuthorization = true});
        }
    }

    std::shared_ptr<RequestProvider> provider;
    std::shared_ptr<qenbb::BlobBufferFactory> factory;
    ResultCallbacks callbacks;
};

bool Bundler::BatchKey::operator<(const BatchKey& other) const {
    if (connection != other.connection) return connection < other.connection;
    if (identity != other.identity) return std::less()(identity.get(), other.identity.get());
    return featureUsage < other.featureUsage;
}

Bundler::Bundler(std::shared_ptr<RequestProvider> provider, std::shared_ptr<qenbb::BlobBufferFactory> factory,
                 ResultCallbacks callbacks)
    : d_sender(std::make_shared<Sender>(Sender{std::move(provider), std::move(factory), std::move(callbacks)})) {}

int64_t Bundler::add(Kind kind, RequestContent content, const BatchKey& key) {
    d_batches[key][kind].push_back({nextId(), std::move(content)});
    return ++d_lastId;
}

std::function<void()> Bundler::flush() {
    const auto batches = std::make_shared<Batches>();
    std::function<void()> send = [sender = d_sender, batches] {
        for (auto& [key, batch] : *batches) sender->send(key, &batch);
    };
    batches->swap(d_batches);  // when nothing can fail any more
    return send;
}

}  // namespace Tarnwell
