// The source of the streams of registered services. Each stream is a subscription at the provider, which has one stream
// for a topic on this connection: so its ticks and recaps reach all who want the topic. When the last of them leaves,
// the provider is told; when the provider ends the topic, deregisters or goes, they lose their streams.
#pragma once

#include "network_providers.h"
#include "network_streams.h"

namespace Tarnwell::network {

class TickRelay final : public Subject, Source {
public:
    explicit TickRelay(Server* server);

private:
    struct Topic {
        Registration provider;
        std::map<int64_t, Stream> streams;  // by their ids
    };
    using Key = std::pair<Peer, int64_t>;  // the provider, and its id of the topic

    bool has(const std::string& uts) const override;
    void open(const Stream& stream, Verdict verdict) override;
    void reopen(const Stream& before, const Stream& stream, Verdict verdict) override;
    void close(const Stream& stream) override;
    void recap(const Stream& stream) override;

    template <class Response>
    Providers::OnAnswer joinOnSuccess(const Registration& provider, const Stream& stream, Verdict verdict);
    void resubscribe(const Key& key, const std::string& uts, Providers::OnAnswer onAnswer);
    void unsubscribeDeserted();

    void relayTicks(const Packet& packet);
    void relayLoss(const Packet& packet);
    void lose(const Key& key, const apimsg::Error& reason);

    Providers& d_providers;
    Streams& d_streams;
    std::map<Key, Topic> d_topics;
    std::map<int64_t, Key> d_keys;  // by the id of a stream
    std::set<Key> d_deserted;
    std::map<Peer, int> d_numJoining;  // by provider
};

}  // namespace Tarnwell::network
