#include "network_streams.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <utility>

namespace Tarnwell::network {
namespace {

using namespace apimsg;

// Far apart, so that a client which confuses the two, or cuts them to 32 bits, is found out.
constexpr int64_t FIRST_HANDLE = 0x1'0000'0000, FIRST_STREAM_ID = 0x5000'0000'0000;

auto& resultsOf(SubscriptionResponse& response) { return response.subscriptionResult; }
auto& resultsOf(ResubscriptionResponse& response) { return response.resubscriptionResult; }
auto& resultsOf(DesubscriptionResponse& response) { return response.desubscriptionResult; }
auto& resultsOf(RecapResponse& response) { return response.recapResults; }
auto& resultsOf(auto& response) { return response.resultList; }

ResultCode toResultCode(const std::optional<Error>& refusal) {
    ResultCode code;
    if (!refusal) return code;
    // Clients report this number, which has to lie between 1 and 14.
    (void)code.result.set(static_cast<int>(std::clamp<int64_t>(refusal->code, 1, 14)));
    code.resultText = refusal->message;
    code.sourceId = refusal->sourceId;
    code.resultCode = static_cast<int>(refusal->code);
    code.category = refusal->category;
    code.subcategory = refusal->subcategory;
    return code;
}

Error unknownHandle() { return Streams::error("No such handle", "BAD_ARGS"); }
Error unknownField() { return Streams::error("No such field", "BAD_FIELD"); }

// Every server of the network that has an instance id.
Connectivity allInstances() {
    Connectivity connectivity;
    for (const Server* const server : Server::all()) {
        const std::string& id = server->settings().instanceId;
        if (!id.empty()) connectivity.reachableList.emplace_back().choice.make<ReachableChoice::routerId>(id);
    }
    return connectivity;
}

}  // namespace

// The results of one request. Those that are known at once go together, and each later one when it comes; the last
// packet is the final one.
template <class Response>
class Streams::Answer {
public:
    using Result = typename std::remove_reference_t<decltype(resultsOf(std::declval<Response&>()))>::value_type;

    Answer(const Packet& request, size_t numResults, size_t numInPacket)
        : d_request{request.peer, request.header, {}}, d_numMissing(numResults), d_numInPacket(numInPacket) {}

    void add(Result result, std::function<void()> afterSending = nullptr) {
        resultsOf(d_response).push_back(std::move(result));
        if (afterSending) d_afterSending.push_back(std::move(afterSending));
        if (--d_numMissing == 0 || d_isLate || resultsOf(d_response).size() == d_numInPacket) send();
    }

    // The request has been walked through.
    void sendWhatIsKnown() {
        d_isLate = true;
        if (!resultsOf(d_response).empty()) send();
    }

private:
    void send() {
        const int responseType = d_request.messageType() + 1;
        d_request.answer(responseType, std::exchange(d_response, {}),
                         d_numMissing > 0 ? Packet::PARTIAL : Packet::FINAL);
        for (const auto& job : std::exchange(d_afterSending, {})) job();
    }

    const Packet d_request;
    size_t d_numMissing;
    const size_t d_numInPacket;
    bool d_isLate = false;
    Response d_response;
    std::vector<std::function<void()>> d_afterSending;
};

Error Streams::error(const std::string& message, const std::string& category) {
    return {7, message, "simulated network", category, {}};
}

template <class Request>
void Streams::serve(int messageType, void (Streams::*handle)(const Packet&, const Request&)) {
    d_server.serve({messageType}, decoding<Request>(std::bind_front(handle, this)));
}

Streams::Streams(Server* server) : d_server(*server) {
    serve(MessageType::SUBSCRIPTION_REQUEST, &Streams::subscribe);
    serve(MessageType::RESUBSCRIPTION_REQUEST, &Streams::resubscribe);
    serve(MessageType::UNSUBSCRIPTION_REQUEST, &Streams::unsubscribe);
    serve(MessageType::RESOLVEANDROUTE_REQUEST, &Streams::resolveAndRoute);
    serve(MessageType::ROUTE_REQUEST, &Streams::route);
    serve(MessageType::OPEN_REQUEST, &Streams::open);
    serve(MessageType::CLOSE, &Streams::close);
    serve(MessageType::RECAP_REQUEST, &Streams::recap);

    server->addCommand("streams", "lists the open streams", [this](std::istream&, std::ostream& output) {
        for (const Stream& stream : openStreams()) output << stream.peer.number() << ' ' << stream.uts << '\n';
        output << "open streams: " << d_open.size() << '\n';
    });
    server->addCommand("lose TOPIC", "ends the streams of a topic", [this](std::istream& arguments, std::ostream&) {
        std::string uts;
        arguments >> uts;
        for (const Stream& stream : openStreams()) {
            if (stream.uts == uts) lose(stream);
        }
    });
}

// ---- The life of a stream

Stream Streams::makeStream(const Peer& peer, const std::string& uts) {
    const int64_t number = ++d_lastNumber;
    const auto shared = d_sharedIds.find(uts);
    return {peer, uts, shared == d_sharedIds.end() ? FIRST_STREAM_ID + number : shared->second, FIRST_HANDLE + number};
}

template <class Response, class MakeResult>
void Streams::openStream(const std::shared_ptr<Answer<Response>>& answer, const Stream& stream, const Entry* before,
                         MakeResult makeResult) {
    if (const auto refusal = findRefusal(stream.uts)) return answer->add(makeResult(refusal));
    const Entry entry{stream, findSource(stream.uts)};
    const auto replaced = before ? std::optional(*before) : std::nullopt;
    const auto verdict = [=, this, lifetime = std::weak_ptr(d_lifetime)](const std::optional<Error>& refusal) {
        if (lifetime.expired()) return;
        if (refusal) return answer->add(makeResult(refusal));
        answer->add(makeResult(refusal), [=, this] { startStream(entry, replaced); });
    };
    if (before && before->source == entry.source) return entry.source->reopen(before->stream, stream, verdict);
    entry.source->open(stream, verdict);
}

void Streams::startStream(const Entry& entry, const std::optional<Entry>& before) {
    const auto& [stream, source] = entry;
    if (!stream.peer.isConnected() || (before && !d_open.contains(stream.handle))) return source->close(stream);
    d_open.insert_or_assign(stream.handle, entry);
    if (before && before->source == source) return source->restart(before->stream, stream);
    if (before) before->source->close(before->stream);
    source->start(stream);
}

bool Streams::closeStream(const Peer& peer, int64_t handle) {
    if (!find(peer, handle)) return false;
    const Entry entry = std::move(d_open.extract(handle).mapped());
    entry.source->close(entry.stream);
    return true;
}

void Streams::onSessionEnd(const Peer& peer) {
    for (const Stream& stream : openStreams()) closeStream(peer, stream.handle);
}

// ---- Subscribing in one step

void Streams::subscribe(const Packet& packet, const SubscriptionRequest& request) {
    const auto answer =
        std::make_shared<Answer<SubscriptionResponse>>(packet, request.topicStringList.size(), d_numResultsInPacket);
    for (const std::string& topic : request.topicStringList) {
        const Stream stream = makeStream(packet.peer, topic);
        openStream(answer, stream, nullptr, [this, stream](const std::optional<Error>& refusal) {
            return SubscriptionResult{
                stream.uts, resultCodeOf(stream.uts, refusal), stream.id, stream.handle, {}, {}, {}, {}};
        });
    }
    answer->sendWhatIsKnown();
}

void Streams::resubscribe(const Packet& packet, const ResubscriptionRequest& request) {
    const auto answer = std::make_shared<Answer<ResubscriptionResponse>>(packet, request.resubscriptionList.size(),
                                                                         d_numResultsInPacket);
    for (const auto& [topic, handle] : request.resubscriptionList) {
        Stream stream = makeStream(packet.peer, topic);
        stream.handle = handle;
        const auto makeResult = [this, stream](const std::optional<Error>& refusal) {
            return ResubscriptionResult{
                stream.uts, resultCodeOf(stream.uts, refusal), stream.id, stream.handle, {}, {}, {}, {}};
        };
        const Entry* const before = find(packet.peer, handle);
        before ? openStream(answer, stream, before, makeResult) : answer->add(makeResult(unknownHandle()));
    }
    answer->sendWhatIsKnown();
}

void Streams::unsubscribe(const Packet& packet, const DesubscriptionRequest& request) {
    Answer<DesubscriptionResponse> answer(packet, request.subscriptionHandle.size(), d_numResultsInPacket);
    for (const int64_t handle : request.subscriptionHandle) {
        if (d_server.settings().recordsPackets) d_closedHandles.push_back(handle);
        answer.add({closeStream(packet.peer, handle) ? ResultCode() : toResultCode(unknownHandle()), handle});
    }
}

// ---- Resolving, routing and opening

void Streams::resolveAndRoute(const Packet& packet, const ResolveAndRouteRequest& request) {
    using Choice = ResolveAndRouteResultChoice;
    Answer<ResolveAndRouteResponse> answer(packet, request.resolveAndRouteList.size(), d_numResultsInPacket);
    for (const auto& [id, topic] : request.resolveAndRouteList) {
        Choice choice;
        const auto resolution = d_resolutions.find(topic);
        const bool isItself = resolution == d_resolutions.end();
        if (const auto refusal = isItself ? findRefusal(topic) : std::nullopt) {
            choice.make<Choice::error>(*refusal);
        } else {
            TopicRouting& routing = choice.make<Choice::topicRouting>(
                routingOf(isItself ? std::vector<Place>{{topic}} : resolution->second, request.connectivity));
            if (const auto fields = refusedFieldsOf(topic); !fields.empty()) {
                routing.resolutionNoteList.emplace_back().make<ResolutionNote::fieldException>(
                    {fields, unknownField()});
            }
        }
        answer.add({id, std::move(choice)});
    }
}

void Streams::route(const Packet& packet, const RouteRequest& request) {
    Answer<RouteResponse> answer(packet, request.routeList.size(), d_numResultsInPacket);
    for (const auto& [id, uts] : request.routeList) {
        RouteResultChoice choice;
        choice.make<RouteResultChoice::routeResult>(routeOf({uts.value()}, request.connectivity));
        answer.add({{id}, std::move(choice)});
    }
}

void Streams::open(const Packet& packet, const OpenRequest& request) {
    const auto answer = std::make_shared<Answer<OpenResponse>>(packet, request.openList.size(), d_numResultsInPacket);
    for (const Open& each : request.openList) {
        Stream stream = makeStream(packet.peer, each.uts.value());
        stream.wantsTicks = !each.disableSubscriptionData;
        const Opened opened{stream.id, stream.handle, {}};
        openStream(answer, stream, nullptr, [id = each.id, opened](const std::optional<Error>& refusal) {
            OpenResult result{id, {}};
            result.choice.make<OpenResultChoice::opened>(opened);
            if (refusal) result.choice.make<OpenResultChoice::error>(*refusal);
            return result;
        });
    }
    answer->sendWhatIsKnown();
}

void Streams::close(const Packet& packet, const Close& request) {
    for (const int64_t handle : request.streamHandleList) {
        if (d_server.settings().recordsPackets) d_closedHandles.push_back(handle);
        closeStream(packet.peer, handle);
    }
}

void Streams::recap(const Packet& packet, const RecapRequest& request) {
    Answer<RecapResponse> answer(packet, request.recapList.size(), d_numResultsInPacket);
    for (const Recap& each : request.recapList) {
        if (const Entry* const found = find(packet.peer, each.subscriptionHandle)) {
            answer.add({each.subscriptionHandle, {}}, [entry = *found] { entry.source->recap(entry.stream); });
        } else {
            answer.add({each.subscriptionHandle, toResultCode(unknownHandle())});
        }
    }
}

// ---- What the answers say

const Streams::Entry* Streams::find(const Peer& peer, int64_t handle) const {
    const auto found = d_open.find(handle);
    return found != d_open.end() && found->second.stream.peer == peer ? &found->second : nullptr;
}

Source* Streams::findSource(const std::string& uts) const {
    const auto found =
        std::find_if(d_sources.rbegin(), d_sources.rend(), [&](const Source* each) { return each->has(uts); });
    return found == d_sources.rend() ? nullptr : *found;
}

std::optional<Error> Streams::findRefusal(const std::string& topicOrUts) const {
    if (const auto found = d_refusals.find(topicOrUts); found != d_refusals.end()) return found->second;
    return findSource(topicOrUts) ? std::nullopt : std::optional(error("No such topic"));
}

std::vector<std::string> Streams::refusedFieldsOf(const std::string& topic) const {
    std::vector<std::string> fields;
    for (const std::string& field : d_refusedFields) {
        if (topic.find(field, topic.find('?')) != std::string::npos) fields.push_back(field);
    }
    return fields;
}

ResultCode Streams::resultCodeOf(const std::string& topic, const std::optional<Error>& refusal) const {
    ResultCode code = toResultCode(refusal);
    for (const std::string& field : refusedFieldsOf(topic)) {
        const Error error = unknownField();
        code.exceptions.push_back(
            {field, {*error.sourceId, static_cast<int>(error.code), *error.category, *error.message, {}}});
    }
    return code;
}

RouteSuccess Streams::routeOf(const Place& place, const Connectivity& reachable) const {
    std::vector<std::string> offered;
    for (const Reachable& each : reachable.reachableList) {
        if (each.choice.selectionId() == ReachableChoice::routerId)
            offered.push_back(each.choice.get<ReachableChoice::routerId>());
    }
    const std::string& own = d_server.settings().instanceId;
    const std::string& nearest = offered.empty() || std::ranges::count(offered, own) > 0 ? own : offered.front();
    const std::string routerId = place.routerId.value_or(d_routerId.value_or(nearest));
    return routerId == NOWHERE ? RouteSuccess() : RouteSuccess{RouteSuccessRoute{routerId}};
}

TopicRouting Streams::routingOf(const std::vector<Place>& places, const Connectivity& reachable) const {
    TopicRouting routing;
    for (const Place& place : places) {
        RoutedStream& routed = routing.routedStreamList.emplace_back();
        (void)routed.dataSet.uts.set(place.uts);
        routed.routeResult = routeOf(place, reachable);
    }
    return routing;
}

// ---- For tests and other subjects

void Streams::addSource(Source* source) {
    run([&] { d_sources.push_back(source); });
}

void Streams::refuse(const std::string& topicOrUts, const Error& reason) {
    run([&] { d_refusals[topicOrUts] = reason; });
}

void Streams::accept(const std::string& topicOrUts) {
    run([&] { d_refusals.erase(topicOrUts); });
}

void Streams::refuseField(const std::string& field) {
    run([&] { d_refusedFields.insert(field); });
}

void Streams::resolveTo(const std::string& topic, std::vector<Place> places) {
    run([&] { d_resolutions[topic] = std::move(places); });
}

void Streams::routeTo(std::optional<std::string> routerId) {
    run([&] { d_routerId = std::move(routerId); });
}

void Streams::shareStream(const std::vector<std::string>& uts) {
    run([&] {
        const int64_t id = FIRST_STREAM_ID + ++d_lastNumber;
        for (const std::string& each : uts) d_sharedIds[each] = id;
    });
}

void Streams::answerInParts(size_t numResults) {
    run([&] { d_numResultsInPacket = numResults; });
}

void Streams::numberAnew() {
    run([&] { d_lastNumber = 0; });
}

std::vector<Stream> Streams::openStreams() const {
    return run([&] {
        std::vector<Stream> streams;
        for (const auto& [handle, entry] : d_open) streams.push_back(entry.stream);
        return streams;
    });
}

std::vector<int64_t> Streams::closedHandles() const {
    return run([&] { return d_closedHandles; });
}

std::vector<Stream> Streams::awaitStreams(size_t count) const {
    if (waitUntil([&] { return d_open.size() == count; })) return openStreams();
    throw std::runtime_error(std::to_string(openStreams().size()) + " streams are open, not " + std::to_string(count));
}

Stream Streams::awaitStream(const std::string& uts) const {
    std::optional<Stream> newest;
    const bool isOpen = waitUntil([&] {
        for (const auto& [handle, entry] : d_open) {
            if (entry.stream.uts == uts) newest = entry.stream;
        }
        return newest.has_value();
    });
    return isOpen ? *newest : throw std::runtime_error("No stream is open for " + uts);
}

void Streams::lose(const Stream& stream, const Error& reason, Naming naming) {
    SubscriptionLost lost{{stream.id}, {toResultCode(reason)}, {}, {}};
    if (naming == BY_HANDLE) lost.subscriptionHandles = {stream.handle};
    run([&] {
        stream.peer.send({MessageType::SUBSCRIPTION_LOST, 0}, lost);
        if (naming == BY_HANDLE) return (void)closeStream(stream.peer, stream.handle);
        for (const Stream& each : openStreams()) {
            if (each.id == stream.id) closeStream(stream.peer, each.handle);
        }
    });
}

void Streams::reroute(const Stream& stream, const std::optional<std::string>& routerId) const {
    UpdateStreams update{{{{stream.id}, {}}}, {}, allInstances()};
    if (routerId) update.rerouteList[0].newRoute = RouteSuccess{RouteSuccessRoute{*routerId}};
    stream.peer.send({MessageType::UPDATE_STREAMS, 0}, update);
}

void Streams::reresolve(const Stream& stream, const std::optional<std::vector<Place>>& places) const {
    UpdateStreams update{{}, {{{stream.handle}, {}}}, allInstances()};
    if (places) update.reresolveList[0].newResolution = run([&] { return routingOf(*places, update.connectivity); });
    stream.peer.send({MessageType::UPDATE_STREAMS, 0}, update);
}

}  // namespace Tarnwell::network
