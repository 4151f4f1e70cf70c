#include "network_resolvers.h"

#include "network_metadata.h"

namespace Tarnwell::network {

using namespace apimsg;

namespace {

constexpr const char *SOURCE = "simulated network", *CATEGORY = "NOT_FOUND";

}  // namespace

Resolvers::Resolvers(Server* server) {
    server->subject<Metadata>().define(definitionOf("resolved"));
    server->serve({MessageType::RESOLVE_REQUEST}, decoding<ResolveRequest>(std::bind_front(&Resolvers::resolve, this)));
    server->serve({MessageType::REQUEST, OBJECT_ID_CODE},
                  decoding<ObjectIdResolveRequest>(std::bind_front(&Resolvers::resolveObjectIds, this)));
}

void Resolvers::resolveTo(const std::string& topic, const std::string& resolved) {
    run([&] { d_verdicts[topic] = {resolved, std::nullopt}; });
}

void Resolvers::refuse(const std::string& topic, const std::string& text) {
    run([&] { d_verdicts[topic] = {"", text}; });
}

void Resolvers::setTopicsPerPacket(size_t count) {
    run([&] { d_topicsPerPacket = count; });
}

Resolvers::Verdict Resolvers::verdictOn(const std::string& topic) const {
    const auto found = d_verdicts.find(topic);
    return found == d_verdicts.end() ? Verdict{topic, std::nullopt} : found->second;
}

template <class Result, class MakeResponse>
void Resolvers::answer(const Packet& request, int messageType, const std::vector<Result>& results,
                       MakeResponse make) const {
    auto begin = results.begin();
    do {
        const auto end = begin + std::min<size_t>(d_topicsPerPacket, results.end() - begin);
        request.answer(messageType, make(std::vector(begin, end)),
                       end == results.end() ? Packet::FINAL : Packet::PARTIAL);
        begin = end;
    } while (begin != results.end());
}

void Resolvers::resolve(const Packet& packet, const ResolveRequest& request) const {
    std::vector<ResolveResult> results;
    for (const std::string& topic : request.topicStringList) {
        ResolveResult& result = results.emplace_back();
        result.topicString = topic;
        if (const auto [resolved, refusal] = verdictOn(topic); refusal) {
            (void)result.responseCode.result.set(REFUSED);
            result.responseCode.resultText = refusal;
            result.responseCode.sourceId = SOURCE;
            result.responseCode.category = CATEGORY;
        } else {
            result.uniqueTopicString = resolved;
        }
    }
    answer(packet, MessageType::RESOLVE_RESPONSE, results, [](auto some) { return ResolveResponse{std::move(some)}; });
}

void Resolvers::resolveObjectIds(const Packet& packet, const ObjectIdResolveRequest& request) const {
    std::vector<ObjectIdResolveResult> results;
    for (const Topic& topic : request.topics) {
        const auto [resolved, refusal] = verdictOn(topic.topicString);
        results.push_back({topic.topicString, std::nullopt, resolved, topic.correlationId});
        if (refusal) results.back().resolveError = ErrorInfo{SOURCE, REFUSED, CATEGORY, *refusal, std::nullopt};
    }
    answer(packet, MessageType::RESPONSE, results, [](auto some) {
        ObjectIdResolveResponse response;
        response.make<ObjectIdResolveResponse::objectIdResolveResult>(std::move(some));
        return response;
    });
}

}  // namespace Tarnwell::network
