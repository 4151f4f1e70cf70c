#include "network_tickrelay.h"

#include "apimsg_subscriptiondata.h"

namespace Tarnwell::network {
namespace {

using namespace apimsg;

std::string serviceOf(const std::string& uts) { return uts.substr(0, uts.find('/', uts.find('/', 2) + 1)); }
std::string withoutQuery(const std::string& uts) { return uts.substr(0, uts.find('?')); }

Error noProvider() { return Streams::error("The service has no provider", "SVC_UNAVAILABLE"); }

Error toError(const ResultCode& code) {
    return {code.resultCode.value_or(code.result.value()), code.resultText, code.sourceId, code.category,
            code.subcategory};
}

const auto& answersOf(const SubscriptionResponse& response) { return response.subscriptionResult; }
const auto& answersOf(const ResubscriptionResponse& response) { return response.resubscriptionResult; }

}  // namespace

TickRelay::TickRelay(Server* server)
    : d_providers(server->subject<Providers>()), d_streams(server->subject<Streams>()) {
    d_streams.addSource(this);
    server->serve({MessageType::SUBSCRIPTION_DATA}, std::bind_front(&TickRelay::relayTicks, this));
    server->serve({MessageType::SUBSCRIPTION_LOST}, std::bind_front(&TickRelay::relayLoss, this));
    d_providers.onWithdrawal([this](const Registration& gone) {
        std::vector<Stream> streams;
        std::erase_if(d_topics, [&](const auto& entry) {
            const Topic& topic = entry.second;
            if (topic.provider.peer != gone.peer || topic.provider.code != gone.code) return false;
            for (const auto& [id, stream] : topic.streams) streams.push_back(stream);
            return true;
        });
        for (const Stream& stream : streams) d_streams.lose(stream, noProvider());
    });
}

bool TickRelay::has(const std::string& uts) const {
    return serviceOf(uts) == Providers::QUOTES || d_providers.findPublisher(serviceOf(uts));
}

// ---- From consumers

template <class Response>
Providers::OnAnswer TickRelay::joinOnSuccess(const Registration& provider, const Stream& stream, Verdict verdict) {
    ++d_numJoining[provider.peer];
    return [=, this](const Packet* answer) {
        if (--d_numJoining[provider.peer] == 0) d_numJoining.erase(provider.peer);
        const std::optional<Response> response = answer ? answer->payload.decode<Response>() : std::nullopt;
        if (!response || answersOf(*response).empty()) {
            verdict(noProvider());
        } else if (const auto& result = answersOf(*response).front(); result.resultCode.result.value() != 0) {
            verdict(toError(result.resultCode));
        } else {
            const Key key{provider.peer, result.subscriptionStreamId};
            d_topics.try_emplace(key, Topic{provider, {}}).first->second.streams[stream.id] = stream;
            d_keys[stream.id] = key;
            verdict({});
        }
        unsubscribeDeserted();
    };
}

void TickRelay::open(const Stream& stream, Verdict verdict) {
    const std::optional<Registration> provider = d_providers.findPublisher(serviceOf(stream.uts));
    if (!provider) return verdict(noProvider());
    d_providers.subscribe(*provider, {stream.uts}, 0, joinOnSuccess<SubscriptionResponse>(*provider, stream, verdict));
}

void TickRelay::reopen(const Stream& before, const Stream& stream, Verdict verdict) {
    if (withoutQuery(before.uts) != withoutQuery(stream.uts)) return open(stream, verdict);
    const Key key = d_keys.at(before.id);
    resubscribe(key, stream.uts, joinOnSuccess<ResubscriptionResponse>(d_topics.at(key).provider, stream, verdict));
}

// A provider gives recaps for resubscriptions.
void TickRelay::recap(const Stream& stream) {
    if (const auto key = d_keys.find(stream.id); key != d_keys.end()) resubscribe(key->second, stream.uts, nullptr);
}

void TickRelay::resubscribe(const Key& key, const std::string& uts, Providers::OnAnswer onAnswer) {
    const Registration& provider = d_topics.at(key).provider;
    d_providers.ask(provider, {MessageType::RESUBSCRIPTION_REQUEST, provider.code},
                    ResubscriptionRequest{false, {{uts, key.second}}, {}}, std::move(onAnswer));
}

void TickRelay::close(const Stream& stream) {
    const auto key = d_keys.extract(stream.id);
    const auto topic = key ? d_topics.find(key.mapped()) : d_topics.end();
    if (topic == d_topics.end()) return;
    topic->second.streams.erase(stream.id);
    if (topic->second.streams.empty()) d_deserted.insert(topic->first);
    unsubscribeDeserted();
}

// Not while a provider owes an answer: that may be for the same topic, and the unsubscription would come behind it.
void TickRelay::unsubscribeDeserted() {
    std::erase_if(d_deserted, [&](const Key& key) {
        if (d_numJoining.contains(key.first)) return false;
        const auto topic = d_topics.find(key);
        if (topic == d_topics.end() || !topic->second.streams.empty()) return true;
        const Registration& provider = topic->second.provider;
        d_providers.ask(provider, {MessageType::UNSUBSCRIPTION_REQUEST, provider.code},
                        DesubscriptionRequest{{key.second}});
        d_topics.erase(topic);
        return true;
    });
}

// ---- From providers

void TickRelay::relayTicks(const Packet& packet) {
    std::map<Peer, Ticks> packets;
    for (SubscriptionDataMsgIterator events(packet.payload.bytes); events.nextEvent();) {
        const SubscriptionDataEvent& event = events.event();
        const auto topic = d_topics.find({packet.peer, static_cast<int64_t>(event.streamId())});
        if (topic == d_topics.end()) continue;
        for (const auto& [id, stream] : topic->second.streams) {
            if (stream.wantsTicks || event.isRecapTick()) packets[stream.peer].addBytes(id, event.bytes());
        }
    }
    for (const auto& [consumer, ticks] : packets) consumer.sendBytes(ticks.packet());
}

void TickRelay::relayLoss(const Packet& packet) {
    const SubscriptionLost lost = packet.payload.decode<SubscriptionLost>().value_or(SubscriptionLost());
    for (size_t i = 0; i < std::min(lost.subscriptionStreamId.size(), lost.result.size()); ++i) {
        lose({packet.peer, lost.subscriptionStreamId[i]}, toError(lost.result[i]));
    }
}

void TickRelay::lose(const Key& key, const Error& reason) {
    const auto topic = d_topics.find(key);
    if (topic == d_topics.end()) return;
    for (const auto streams = topic->second.streams; const auto& [id, stream] : streams) d_streams.lose(stream, reason);
}

}  // namespace Tarnwell::network
