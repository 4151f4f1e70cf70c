#include "zrkapi_requestcontentmanager.h"

#include <algorithm>
#include <climits>
#include <tuple>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qutl_log.h"
#include "zrkapi_requestcontentutil.h"

namespace Tarnwell {
namespace {

using apimsg::MessageType;
using Entry = RequestContentEntry;

// ---- The six kinds
//
// isInEarlierGroup  entries share messages only within a group
// start, append     write a group's request, and an entry into it
// keyOf, idsOf      which entries a result answers: those with its key, or those at the positions that it names

enum class Matching {
    FIRST_WITH_KEY,  // entries travel in the order of their keys
    ALL_WITH_KEY,    // the same, but equal ones travel as one
    POSITION_IN_BATCH,
    POSITION_IN_MESSAGE
};

using Key = std::pair<std::string_view, int64_t>;
Key keyOf(const Entry& entry) { return {entry.content.name(), entry.content.handle}; }

apimsg::Uts makeUts(const std::string& text) {
    apimsg::Uts uts;
    (void)uts.set(text);  // every text is valid
    return uts;
}

struct OneGroup {
    static bool isInEarlierGroup(const RequestContent&, const RequestContent&) { return false; }
    static void start(auto*, const RequestContent&) {}
};

struct GroupedByService {
    static bool isInEarlierGroup(const RequestContent& a, const RequestContent& b) {
        if (a.resolveRequired != b.resolveRequired) return a.resolveRequired;
        return std::less()(a.service.get(), b.service.get());
    }
    static void start(auto* request, const RequestContent& first) { request->resolveRequired = first.resolveRequired; }
};

struct GroupedByRouters {
    static constexpr Matching matching = Matching::POSITION_IN_MESSAGE;
    static constexpr int bytesPerEntry = 12;

    static bool isInEarlierGroup(const RequestContent& a, const RequestContent& b) {
        return a.routerIds != b.routerIds && a.routerIds->sorted < b.routerIds->sorted;
    }
    static void start(auto* request, const RequestContent& first) {
        for (const std::string& id : first.routerIds->inOrder) {
            apimsg::Reachable& reachable = request->connectivity.reachableList.emplace_back();
            reachable.choice.make<apimsg::ReachableChoice::routerId>(id);
        }
    }
};

template <class Result>
struct Kind;

template <>
struct Kind<apimsg::SubscriptionResult> : GroupedByService {
    using Request = apimsg::SubscriptionRequest;
    using Response = apimsg::SubscriptionResponse;
    static constexpr const char *name = "Subscription", *category = "zrkapi.SubscriptionRequestContentManager";
    static constexpr int messageType = MessageType::SUBSCRIPTION_REQUEST, bytesPerEntry = 4;
    static constexpr Matching matching = Matching::FIRST_WITH_KEY;
    static constexpr auto results = &Response::subscriptionResult;

    static void append(Request* request, const RequestContent& entry, int) {
        request->topicStringList.push_back(*entry.text);
    }
    static Key keyOf(const apimsg::SubscriptionResult& result) { return {result.uts, 0}; }
    static std::string describe(const Key& key) { return "topic \"" + std::string(key.first) + '"'; }
};

template <>
struct Kind<apimsg::ResubscriptionResult> : GroupedByService {
    using Request = apimsg::ResubscriptionRequest;
    using Response = apimsg::ResubscriptionResponse;
    static constexpr const char *name = "Resubscription", *category = "zrkapi.ResubscriptionRequestContentManager";
    static constexpr int messageType = MessageType::RESUBSCRIPTION_REQUEST, bytesPerEntry = 12;
    static constexpr Matching matching = Matching::ALL_WITH_KEY;
    static constexpr auto results = &Response::resubscriptionResult;

    static void append(Request* request, const RequestContent& entry, int) {
        request->resubscriptionList.push_back({*entry.text, entry.handle});
    }
    static Key keyOf(const apimsg::ResubscriptionResult& result) { return {result.uts, result.subscriptionHandle}; }
    static constexpr auto describe = Kind<apimsg::SubscriptionResult>::describe;
};

template <>
struct Kind<apimsg::DesubscriptionResult> : OneGroup {
    using Request = apimsg::DesubscriptionRequest;
    using Response = apimsg::DesubscriptionResponse;
    static constexpr const char *name = "Desubscription", *category = "zrkapi.DesubscriptionRequestContentManager";
    static constexpr int messageType = MessageType::UNSUBSCRIPTION_REQUEST, bytesPerEntry = 4;
    static constexpr Matching matching = Matching::ALL_WITH_KEY;
    static constexpr auto results = &Response::desubscriptionResult;

    static void append(Request* request, const RequestContent& entry, int) {
        request->subscriptionHandle.push_back(entry.handle);
    }
    static Key keyOf(const apimsg::DesubscriptionResult& result) { return {"", result.subscriptionHandle}; }
    static std::string describe(const Key& key) { return "subscription handle \"" + std::to_string(key.second) + '"'; }
};

template <>
struct Kind<apimsg::OpenResult> : OneGroup {
    using Request = apimsg::OpenRequest;
    using Response = apimsg::OpenResponse;
    static constexpr const char *name = "Open", *category = "zrkapi.OpenRequestContentManager";
    static constexpr int messageType = MessageType::OPEN_REQUEST, bytesPerEntry = 16;
    static constexpr Matching matching = Matching::POSITION_IN_BATCH;
    static constexpr auto results = &Response::resultList;

    static void append(Request* request, const RequestContent& entry, int id) {
        request->openList.push_back({id, makeUts(*entry.text), {}, {}});
        if (entry.disableSubscriptionData) request->openList.back().disableSubscriptionData.emplace();
    }
    static std::span<const int> idsOf(const apimsg::OpenResult& result) { return {&result.openId, 1}; }
};

template <>
struct Kind<apimsg::ResolveAndRouteResult> : GroupedByRouters {
    using Request = apimsg::ResolveAndRouteRequest;
    using Response = apimsg::ResolveAndRouteResponse;
    static constexpr const char *name = "ResolveAndRoute", *category = "zrkapi.ResolveAndRouteRequestContentManager",
                                *idName = "resolve and route id";
    static constexpr int messageType = MessageType::RESOLVEANDROUTE_REQUEST;
    static constexpr auto results = &Response::resultList;

    static void append(Request* request, const RequestContent& entry, int id) {
        request->resolveAndRouteList.push_back({id, *entry.text});
    }
    static std::span<const int> idsOf(const apimsg::ResolveAndRouteResult& result) {
        return {&result.resolveAndRouteId, 1};
    }
};

template <>
struct Kind<apimsg::RouteResult> : GroupedByRouters {
    using Request = apimsg::RouteRequest;
    using Response = apimsg::RouteResponse;
    static constexpr const char *name = "Route", *category = "zrkapi.RouteRequestContentManager", *idName = "route id";
    static constexpr int messageType = MessageType::ROUTE_REQUEST;
    static constexpr auto results = &Response::resultList;

    static void append(Request* request, const RequestContent& entry, int id) {
        request->routeList.push_back({id, makeUts(*entry.text)});
    }
    static std::span<const int> idsOf(const apimsg::RouteResult& result) { return result.routeIdList; }
};

template <class Result>
const qutl::CategoryHolder& category() {
    ZRK_LOG_CATEGORY(Kind<Result>::category);
    return zrkLogScope.linked();
}

template <class Result>
constexpr bool isMatchedByKey = Kind<Result>::matching <= Matching::ALL_WITH_KEY;
template <class Result>
constexpr bool isRouting = Kind<Result>::matching == Matching::POSITION_IN_MESSAGE;

// ---- A message that waits for its responses

// Decoded results are so large that a long list of them would take far longer to grow than to read. So it gets its room
// at once: for all that are missing, but no more than the payload can hold.
constexpr size_t MIN_BYTES_PER_RESULT = 10;

template <class Result>
class OpenMessage {
public:
    OpenMessage(std::span<Entry> entries, int firstId, ResultCallback<Result> callback)
        : d_entries(std::make_move_iterator(entries.begin()), std::make_move_iterator(entries.end())),
          d_numUnanswered(entries.size()),
          d_firstId(firstId),
          d_callback(std::move(callback)) {}

    void processResponse(RequestResult::Type type, const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
        const qutl::CategoryHolder& log = category<Result>();
        if (type > RequestResult::PARTIAL_RESPONSE) {
            const std::string texts = isRouting<Result> ? unansweredTexts() : "";
            if (!failRemaining(type)) return;
            if (isRouting<Result>) {
                ZRK_LOG_TO(log, WARN) << "Received unexpected response: " << type << " for:" << texts;
            } else {
                ZRK_LOG_TO(log, WARN) << "Request failed: " << type;
            }
            return;
        }

        typename K::Response response;
        (response.*K::results).reserve(std::min(d_numUnanswered, size_t(payload.length()) / MIN_BYTES_PER_RESULT));
        if (!RequestContentUtil::decode(&response, header, payload)) {
            ZRK_LOG_TO(log, WARN) << (isRouting<Result> ? "Failed to decode." : "Failed to decode response");
            failRemaining(type);
            return;
        }
        ZRK_LOG_TO(log, DEBUG) << K::name << "Response = " << qenat::printed(response);

        Outcomes outcomes;
        outcomes.reserve(std::min(d_numUnanswered, (response.*K::results).size()));
        for (const Result& result : response.*K::results) match(result, &outcomes);
        d_callback(type, outcomes);

        if (type == RequestResult::PARTIAL_RESPONSE || d_numUnanswered == 0) return;
        ZRK_LOG_TO(log, WARN) << "Received FINAL_RESPONSE, but not all the "
                              << (isRouting<Result> ? "elements" : "entries") << " in the request got a result"
                              << (isRouting<Result> ? unansweredTexts() : "");
        failRemaining(type);
    }

    std::string unansweredTexts() const {
        std::string texts;
        for (const Entry& entry : d_entries) {
            if (!entry.isAnswered) texts.append("\n>>> ").append(entry.content.name());
        }
        return texts;
    }

private:
    using K = Kind<Result>;
    using Outcomes = std::vector<ResultIdAndResult<Result>>;

    void match(const Result& result, Outcomes* outcomes) requires isMatchedByKey<Result> {
        // Among equal entries, those that have been answered come first.
        const Key key = K::keyOf(result);
        auto entry = std::ranges::partition_point(d_entries, [&](const Entry& candidate) {
            return candidate.isAnswered ? keyOf(candidate) <= key : keyOf(candidate) < key;
        });
        const auto hasKey = [&] { return entry != d_entries.end() && keyOf(*entry) == key; };
        if (!hasKey()) {
            ZRK_LOG_TO(category<Result>(), WARN)
                << "Unexpected " << K::describe(key) << " in " << K::name << "Response";
            return;
        }
        do {
            answer(&*entry++, &result, outcomes);
        } while (K::matching == Matching::ALL_WITH_KEY && hasKey());
    }

    void match(const Result& result, Outcomes* outcomes) requires(!isMatchedByKey<Result>) {
        for (const int id : K::idsOf(result)) {
            const int64_t position = int64_t{id} - d_firstId;
            const bool isKnown = position >= 0 && position < std::ssize(d_entries);
            if (isKnown && !d_entries[size_t(position)].isAnswered) {
                answer(&d_entries[size_t(position)], &result, outcomes);
            } else if constexpr (!isRouting<Result>) {
                ZRK_LOG_TO(category<Result>(), WARN) << "Unexpected open id \"" << id << "\" in OpenResponse";
            } else if (isKnown) {
                ZRK_LOG_TO(category<Result>(), WARN)
                    << "Multiple results for " << K::idName << ": " << id << ". Ignoring.";
            } else {
                ZRK_LOG_TO(category<Result>(), WARN)
                    << "Unexpected route id: " << id << " in " << K::name << "Response";
            }
        }
    }

    void answer(Entry* entry, const Result* result, Outcomes* outcomes) {
        entry->isAnswered = true;
        --d_numUnanswered;
        outcomes->push_back({entry->id, result});
    }

    bool failRemaining(RequestResult::Type type) {
        Outcomes outcomes;
        for (Entry& entry : d_entries) {
            if (!entry.isAnswered) answer(&entry, nullptr, &outcomes);
        }
        return d_callback(type, outcomes);
    }

    std::vector<Entry> d_entries;
    size_t d_numUnanswered;
    const int d_firstId;
    const ResultCallback<Result> d_callback;
};

// ---- Encoding

// Writes the first entries into the request, as many as it has room for and at least one. Returns their number.
template <class Result>
size_t fill(typename Kind<Result>::Request* request, int64_t numBytes, std::span<const Entry> entries, int firstId) {
    using K = Kind<Result>;
    const size_t maxWritten =
        K::messageType == MessageType::UNSUBSCRIPTION_REQUEST ? RequestContentUtil::MAX_HANDLES : INT_MAX;
    size_t count = 0;
    for (size_t numWritten = 0; count < entries.size(); ++count) {
        const Entry& entry = entries[count];
        if (K::matching == Matching::ALL_WITH_KEY && count > 0 && keyOf(entry) == keyOf(entries[count - 1])) continue;
        numBytes += K::bytesPerEntry + std::ssize(entry.content.name());
        if (count > 0 && (numWritten == maxWritten || numBytes > RequestContentUtil::MAX_PAYLOAD_BYTES)) break;
        K::append(request, entry.content, firstId + int(numWritten++));
    }
    return count;
}

// Takes the group, with which the entries begin, off them message by message.
template <class Result>
void encodeGroup(std::vector<RequestContentMessage>* messages, std::span<Entry>* entries, size_t groupSize,
                 const ResultCallback<Result>& callback, qenbb::BlobBufferFactory* factory) {
    using K = Kind<Result>;
    typename K::Request emptyRequest;
    K::start(&emptyRequest, entries->front().content);
    qenbb::Blob emptyPayload(factory);
    (void)SessionUtil::berEncode(&emptyPayload, emptyRequest);  // a failure shows again below

    for (size_t numDone = 0; numDone < groupSize;) {
        const int firstId = K::matching == Matching::POSITION_IN_BATCH ? int(numDone) : 0;
        typename K::Request request = emptyRequest;
        const size_t count =
            fill<Result>(&request, emptyPayload.length(), entries->first(groupSize - numDone), firstId);
        const auto open = std::make_shared<OpenMessage<Result>>(entries->first(count), firstId, callback);

        RequestContentMessage message;
        message.isEncoded = RequestContentUtil::encode(&message.packet, K::messageType, request, factory);
        message.responseCallback = std::bind_front(&OpenMessage<Result>::processResponse, open);
        if (message.isEncoded) {
            ZRK_LOG_TO(category<Result>(), DEBUG) << K::name << "Request = " << qenat::printed(request);
        } else {
            ZRK_LOG_TO(category<Result>(), WARN)
                << "Failed to encode " << K::name << " request (rc=-1) containing:" << open->unansweredTexts();
        }
        messages->push_back(std::move(message));
        *entries = entries->subspan(count);
        numDone += count;
    }
}

}  // namespace

RouterIds::RouterIds(std::vector<std::string> ids) : inOrder(std::move(ids)), sorted(inOrder) {
    std::ranges::sort(sorted);
}

template <class Result>
void RequestContentManager<Result>::encode(std::vector<RequestContentMessage>* messages, std::vector<Entry> entries,
                                           const ResultCallback<Result>& callback, qenbb::BlobBufferFactory* factory) {
    using K = Kind<Result>;
    const auto isBefore = [](const Entry& a, const Entry& b) {
        if (K::isInEarlierGroup(a.content, b.content)) return true;
        return isMatchedByKey<Result> && !K::isInEarlierGroup(b.content, a.content) && keyOf(a) < keyOf(b);
    };
    if (!std::is_sorted(entries.begin(), entries.end(), isBefore)) {
        std::stable_sort(entries.begin(), entries.end(), isBefore);
    }

    std::span<Entry> rest = entries;  // those without a message
    try {
        while (!rest.empty()) {
            const auto end = std::ranges::find_if(
                rest, [&](const Entry& entry) { return K::isInEarlierGroup(rest.front().content, entry.content); });
            encodeGroup<Result>(messages, &rest, size_t(end - rest.begin()), callback, factory);
        }
    } catch (const std::exception& exception) {
        ZRK_LOG_TO(category<Result>(), ERROR) << "Failed to make " << K::name << " requests: " << exception.what();
        std::vector<ResultIdAndResult<Result>> outcomes;
        for (const Entry& entry : rest) outcomes.push_back({entry.id, nullptr});
        callback(RequestResult::SEND_FAILURE, outcomes);
    }
}

template struct RequestContentManager<apimsg::SubscriptionResult>;
template struct RequestContentManager<apimsg::ResubscriptionResult>;
template struct RequestContentManager<apimsg::DesubscriptionResult>;
template struct RequestContentManager<apimsg::ResolveAndRouteResult>;
template struct RequestContentManager<apimsg::RouteResult>;
template struct RequestContentManager<apimsg::OpenResult>;

}  // namespace Tarnwell
