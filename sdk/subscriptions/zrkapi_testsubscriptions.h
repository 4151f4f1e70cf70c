// A subscription manager between a scripted application and two scripted servers, for tests and fuzz targets on one
// thread. The test says what happens and when each request is answered; it reads what was sent and told as lines of
// text. All along the world keeps book of what must never happen, and check() looks at what must hold in the end.
#pragma once

#include <map>
#include <set>
#include <sstream>

#include "apimsg_resolution.h"
#include "apimsg_selfdesceventformatter.h"
#include "apimsg_subscription.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "apimsg_vocabulary.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qenmt_testtimesource.h"
#include "qutxml_decoder.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_requestcontentutil.h"
#include "zrkapi_serviceavailabilitymap.h"
#include "zrkapi_subscriptionmanager.h"
#include "zrkapi_testplatformproxy.h"
#include "zrkapi_testrequestprovider.h"
#include "zrkapi_testservicemanager.h"

namespace Tarnwell {

using Lines = std::vector<std::string>;

template <class T>
RequestPart packetOf(const T& value) {
    static auto& factory = *new qenbb::PooledBlobBufferFactory(1000);
    RequestPart packet;
    if (!RequestContentUtil::encode(&packet, 0, value, &factory)) std::abort();
    return packet;
}

template <class T>
T contentOf(const qenbb::Blob& payload) {
    T value;
    if (SessionUtil::berDecode(&value, payload) != 0) std::abort();
    return value;
}

// How a server answers every entry of a request.
struct Answer {
    enum Verdict { GOOD, REFUSED, NO_SELECTION, LEFT_OUT };

    RequestResult::Type type = RequestResult::FINAL_RESPONSE;
    Verdict verdict = GOOD;
    std::optional<std::vector<std::string>> routers{};  // one for each data set, "" for none; else the server itself
    std::optional<int64_t> handle{};                    // else a new one. A stream's id is its handle + 100
};

class SubscriptionWorld {
public:
    enum Road { LEGACY, ROUTED };
    static constexpr unsigned CODE = 600;  // of //t/s, which is open; //t/other, which isn't, has the next

    struct Stream {
        int64_t id;
        std::string uts;
        bool isForRecaps = false;
        bool isLost = false;  // and may be closed all the same
    };
    struct Server {
        std::string name;
        std::optional<ConnectionContext> connection{};
        bool hasName = true;                  // on the routed road
        bool isMember = false;                // of its cluster
        std::map<int64_t, Stream> streams{};  // by handle, until closed
    };

    static Ref<ServiceImpl> makeService(const std::string& name, unsigned code) {
        apisvsch::ServiceDefinition definition;
        const std::string xml = R"(<ServiceDefinition name="s" version="1.0.0.0"><service name=")" + name +
                                R"(" version="1.0.0.0"><event name="Quote" eventType="Quote"><eventId>1</eventId>
            <eventId>9999</eventId></event><defaultServiceId>)" +
                                std::to_string(code) +
                                R"(</defaultServiceId></service><schema><sequenceType name="Quote">
            <element name="stream" id="1" type="Int64"/></sequenceType></schema></ServiceDefinition>)";
        if (qutxml::Decoder().decode(xml, &definition) != 0) std::abort();
        return MetadataManagerUtil::createServiceFromDefinition(name, definition);
    }
    static const Ref<ServiceImpl>& service(int index = 0) {
        static const auto& services =
            *new ServiceImplList{makeService("//t/s", CODE), makeService("//t/other", CODE + 1)};
        return services[size_t(index)];
    }

    explicit SubscriptionWorld(Road road) : road(road) {
        static const auto& holder = *new auto(std::make_shared<const AdminServiceHolder>());
        context.adminServiceHolder = holder;
        context.blobBufferFactory = d_factory;
        context.statusPublisher = [this](Ref<EventImpl> event) {
            qormt::LockGuard guard(d_mutex);
            d_events.push_back(std::move(event));
            return PublishResult::QUEUED;
        };
        context.correlationRegistry = registry;
        context.platformProxy = proxy;
        context.serviceConnectionView = view;
        context.requestProvider = provider;
        context.timerScheduler = d_timers;
        settings = {"//t/s",  "/",          false,        false,      context.statusPublisher,
                    services, availability, d_routerList, d_routerMap};
        manager = SubscriptionManager::create(context, settings);
        services->services.set("//t/s", service());
        connect(0), connect(1);
    }

    // ---- The application. Ids are numbers.

    static OwnedCorrelationId idOf(int number) { return CorrelationIdUtil::fromInteger(number); }
    static int numberOf(const zrkapi_CorrelationId& id) { return int(id.value.intValue); }

    int subscribe(std::initializer_list<SubscriptionListImpl::Entry> entries, const std::string& label = "",
                  const Ref<UserHandleImpl>& identity = nullptr, std::optional<ConnectionContext> connection = {}) {
        for (const auto& entry : entries) (void)registry->add(entry.id, manager->canceller());
        const int rc = codeOf([&] { return manager->subscribe({entries}, identity, label, connection); });
        for (const auto& entry : entries) rc ? registry->release(entry.id) : void(d_books[numberOf(entry.id)] = {});
        return rc;
    }
    int subscribe(int id, const std::string& topic) { return subscribe({{idOf(id), topic}}); }

    int resubscribe(int id, const std::string& topic, std::optional<int> resubscriptionId, bool isResolved = false) {
        const int rc = manager->resubscribe({{{idOf(id), topic, isResolved}}}, "", resubscriptionId);
        if (rc == 0 && resubscriptionId) d_books[id].resubscriptions.push_back(*resubscriptionId);
        return rc;
    }

    int createTemplate(int number, const std::string& topic) {
        const OwnedCorrelationId id = idOf(number);
        (void)registry->add(id, manager->canceller());
        Ref<RequestTemplateImpl> made;
        const int rc = codeOf([&] { return manager->subscribeSnapshot(&made, topic, id, nullptr); });
        rc ? registry->release(id) : void((templates[number] = made, d_books[number] = {.isTemplate = true}));
        return rc;
    }
    int sendRequest(int templateId, int id) {
        const int rc = templates.at(templateId)->sendRequest(idOf(id));
        if (rc == 0) d_books[id] = {.isRequest = true};
        return rc;
    }

    void cancel(int id) {
        const auto entry = registry->take(idOf(id));
        if (!entry) return;
        if (d_books[id].isRequest) told(), d_books[id].hasEnded = true;
        (*entry->canceller)({&entry->id, 1});
    }

    // The messages since the last call, such as "1 Started s1". Streams are numbered as they are first named.
    Lines told() {
        qormt::LockGuard guard(d_mutex);
        const std::vector<Ref<EventImpl>> events = std::exchange(d_events, {});
        guard.unlock();
        Lines lines;
        for (const Ref<EventImpl>& event : events) {
            event->beforeDelivery();
            const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
            const size_t numBefore = lines.size();
            while (zrkapi_Message* const message = messages ? messages->next() : nullptr) {
                lastMessage = Ref(static_cast<MessageImpl*>(message));
                lines.push_back(read(event->eventType(), *lastMessage));
            }
            d_numUnreadable += event->eventType() == ZRKAPI_EVENTTYPE_RESPONSE && lines.size() == numBefore;
        }
        return lines;
    }

    // ---- The network, with what the session does about it

    void passReconnectionInterval() {
        if (context.timerScheduler->start() != 0) std::abort();
        d_time.advanceTimeAndWait(settings.reconnectionInterval);
        context.timerScheduler->stop();
    }

    void connect(int index) {
        Server& server = servers[size_t(index)];
        const ConnectionContext connection = *(server.connection = proxy->connect(index));
        const bool isNamed = road == ROUTED && server.hasName;
        if (isNamed) {
            proxy->connection(connection).properties["CLUSTER_INSTANCE_ID"] = server.name;
            d_routerList->add(server.name);
            d_routerMap->add(server.name, connection);
        }
        d_domains->connectionUp(isNamed, {endpointOf(server), connection}, index);
        if (isNamed) d_domains->addEndpoint(clusterOf(server), server.name, {server.name, connection});
        server.isMember = isNamed;
        failOver();
        manager->connectionUp(connection);
    }

    // Its cluster, in which it is alone, while its connection stays.
    void leaveCluster(int index) {
        Server& server = servers[size_t(index)];
        d_routerList->remove(server.name);
        d_routerMap->remove(server.name, *server.connection);
        (void)d_domains->removeEndpoint(clusterOf(server), server.name);
        server.isMember = false;
    }
    void joinCluster(int index) {
        Server& server = servers[size_t(index)];
        d_domains->addEndpoint(clusterOf(server), server.name, {server.name, *server.connection});
        d_routerList->add(server.name);
        d_routerMap->add(server.name, *server.connection);
        server.isMember = true;
    }

    void lose(int index) {
        receiveCloses();
        Server& server = servers[size_t(index)];
        const ConnectionContext connection = *std::exchange(server.connection, std::nullopt);
        server.streams.clear();
        server.isMember = false;
        proxy->connection(connection).isUp = false;
        for (const size_t number : provider->open()) {
            if (provider->sent(number).settings.connection == connection) answerRequest(number);
        }
        d_routerList->remove(server.name);
        d_routerMap->remove(server.name, connection);
        d_domains->connectionDown(endpointOf(server));
        manager->connectionDown(connection);
        availability->removeConnection(connection);
        failOver();
    }

    void setService(int index, bool isUp) {
        const ConnectionContext connection = *servers[size_t(index)].connection;
        isUp ? availability->markServiceAvailable(connection, CODE)
             : availability->markServiceUnavailable(connection, CODE);
        isUp ? manager->serviceUp(connection, CODE) : manager->serviceDown(connection, CODE);
        failOver();
    }

    void completeOpening(bool isOpened = true) {
        if (isOpened) services->services.set("//t/other", service(1)), failOver();
        services->complete(isOpened ? service(1) : nullptr);
    }

    // The packets since the last call, such as "a Route //t/s/A#0 via a b". Closes come after requests.
    Lines sent() {
        Lines lines;
        for (; d_numRequestsRead < provider->numSent(); ++d_numRequestsRead) {
            const TestRequestProvider::Request& request = provider->sent(d_numRequestsRead);
            lines.push_back(describe(request.header(), request.payload(), *request.settings.connection));
        }
        for (; d_numClosesRead < proxy->numSent(); ++d_numClosesRead) {
            const TestPlatformProxy::Packet& packet = proxy->sent(d_numClosesRead);
            lines.push_back(describe(packet.header, packet.payload, packet.connection));
        }
        return lines;
    }

    // A request on a connection that has gone ends with IO_ERROR, whatever the answer.
    void answerRequest(size_t number, const Answer& how = {}) {
        receiveCloses();
        const TestRequestProvider::Request& request = provider->sent(number);
        Server& server = servers[size_t(request.settings.connection->platformId())];
        const bool isUp = server.connection == request.settings.connection;
        const bool isClose = request.header().messageType() == apimsg::MessageType::UNSUBSCRIPTION_REQUEST;
        if (!isUp || (how.type != RequestResult::FINAL_RESPONSE && !isClose)) {
            return provider->answer(number, isUp ? how.type : RequestResult::IO_ERROR);
        }
        std::vector<int64_t> recaps;
        const RequestPart response = respond(&server, request, how, &recaps);
        provider->answer(number, how.type, response.header, response.payload);
        for (const int64_t id : sendsRecaps ? recaps : std::vector<int64_t>()) tick(server, id, 9999);
    }
    void answer(const Answer& how = {}) { answerRequest(provider->open().at(0), how); }  // the oldest
    void answerAll() {
        for (int round = 0; !provider->open().empty(); ++round) {
            if (round == 20) return fault("requests follow each other without end");
            for (const size_t number : provider->open()) answerRequest(number);
        }
    }

    qenbb::Blob ticksOf(int64_t streamId, uint32_t eventId = 1, int fragment = 0) const {
        apimsg::SelfDescEventFormatter event(
            {.streamId = uint64_t(streamId), .eventId = eventId, .eventSubType = fragment});
        event.appendNumber(1, apimsg::SelfDescDataType::e_LONG64, streamId);
        apimsg::SubscriptionDataMsgFormatter message(d_factory.get());
        message.appendEvent(event.event());
        return message.blob();
    }
    void tick(const Server& server, int64_t streamId, uint32_t eventId = 1, int fragment = 0) {
        manager->processSubscriptionDataMessage(ticksOf(streamId, eventId, fragment), *server.connection);
    }

    static apimsg::ResultCode resultCode(bool isGood) {
        apimsg::ResultCode code;
        if (!isGood) (void)code.result.set(2), code.resultText = "Refused";
        return code;
    }
    static apimsg::RouteSuccess routeTo(const std::string& router) {
        return router.empty() ? apimsg::RouteSuccess() : apimsg::RouteSuccess{{{router}}};
    }
    static apimsg::TopicRouting resolution(const std::string& topic, const std::vector<std::string>& routers) {
        apimsg::TopicRouting routing;
        for (const std::string& router : routers) {
            const std::string uts = topic + '#' + std::to_string(routing.routedStreamList.size());
            routing.routedStreamList.push_back({{}, routeTo(router)});
            (void)routing.routedStreamList.back().dataSet.uts.set(uts);
        }
        return routing;
    }

    void report(int index, const apimsg::SubscriptionLost& lost) {
        const RequestPart packet = packetOf(lost);
        manager->processSubscriptionLostMessage(packet.header, packet.payload, *servers[size_t(index)].connection);
    }
    void report(int index, apimsg::UpdateStreams update) {
        for (const Server& server : servers) {
            update.connectivity.reachableList.emplace_back().choice.make<apimsg::ReachableChoice::routerId>(
                server.name);
        }
        const RequestPart packet = packetOf(update);
        manager->processUpdateStreams(packet.header, packet.payload, *servers[size_t(index)].connection);
    }
    void loseStream(int index, int64_t handle) {
        servers[size_t(index)].streams.at(handle).isLost = true;
        report(index, apimsg::SubscriptionLost{{}, {resultCode(false)}, {handle}, {}});
    }
    void reroute(int index, int64_t streamId, const std::string& router = "") {
        report(index, apimsg::UpdateStreams{{{{streamId}, routeTo(router)}}, {}, {}});
    }
    void reresolve(int index, int64_t handle, const std::optional<apimsg::TopicRouting>& resolution = {}) {
        report(index, apimsg::UpdateStreams{{}, {{{handle}, resolution}}, {}});
    }

    void receiveCloses() {
        for (; d_numClosesReceived < proxy->numSent(); ++d_numClosesReceived) {
            const TestPlatformProxy::Packet& packet = proxy->sent(d_numClosesReceived);
            close(&servers[size_t(packet.connection.platformId())],
                  contentOf<apimsg::Close>(packet.payload).streamHandleList);
        }
    }

    // ---- In the end

    // Everything comes up, under its name, and is answered, also by servers that have left their cluster. Then every
    // subscription has had its outcomes and ticks on exactly the streams that it was told are active, every template
    // answers, and no other stream is open. Returns all faults.
    Lines check() {
        heal();
        for (auto& [id, book] : d_books) book.tickedBy.clear();
        std::set<int64_t> used;
        for (const Server& server : servers) {
            for (const auto& [handle, stream] : server.streams) {
                if (!stream.isLost) tick(server, stream.id);
            }
        }
        d_recapped.clear();
        for (const auto& [id, requestTemplate] : templates) {
            if (!d_books[id].hasEnded && sendRequest(id, --d_lastOwnId) != 0) fault("a template refuses", id);
        }
        answerAll();
        told();

        size_t numLive = 0;
        for (const auto& [id, book] : d_books) {
            if (book.hasEnded || (book.isRequest && d_numUnreadable-- > 0)) continue;
            ++numLive;
            used.insert(book.tickedBy.begin(), book.tickedBy.end());
            if (book.isRequest) fault("a request is never answered", id);
            if (book.isTemplate && !templates.contains(id)) fault("a released template stays", id);
            if (book.isRequest || book.isTemplate) continue;
            if (!book.hasStarted) fault("never started", id);
            if (!book.resubscriptions.empty()) fault("a resubscription has no outcome", id);
            if (book.tickedBy.empty() != book.isResolvedToNothing) fault("silent, or not", id);
            if (book.tickedBy.size() != book.activeStreams.size()) fault("other streams tick than are active", id);
        }
        for (const Server& server : servers) {
            for (const auto& [handle, stream] : server.streams) {
                if (!stream.isLost && !(stream.isForRecaps ? d_recapped : used).contains(stream.id)) {
                    fault("a stream is left open: " + stream.uts);
                }
            }
        }
        if (registry->size() != numLive || manager->subscriptions().size() != numLive) fault("ids are kept");
        return faults;
    }

    const Road road;
    const std::shared_ptr<TestPlatformProxy> proxy = std::make_shared<TestPlatformProxy>();
    const std::shared_ptr<TestRequestProvider> provider = std::make_shared<TestRequestProvider>();
    const std::shared_ptr<TestServiceManager> services = std::make_shared<TestServiceManager>();
    const std::shared_ptr<CorrelationRegistry> registry = std::make_shared<CorrelationRegistry>();
    const std::shared_ptr<ServiceConnectionView> view = std::make_shared<ServiceConnectionView>();

private:
    // What the application has been told of one id.
    struct Book {
        bool isTemplate = false, isRequest = false;
        bool hasStarted = false, hasEnded = false, isResolvedToNothing = false;
        std::deque<int> resubscriptions{};
        std::set<std::string> activeStreams{};
        std::set<int64_t> tickedBy{};
    };

    // An exception leaves no id either.
    static int codeOf(const std::function<int()>& call) {
        try {
            return call();
        } catch (const std::bad_alloc&) {
            return ZRKAPI_ERROR_INTERNAL_ERROR;
        }
    }

    static std::string endpointOf(const Server& server) {
        return server.hasName ? server.name : "made up for " + server.name;
    }
    static std::string clusterOf(const Server& server) { return "cluster of " + server.name; }

    void fault(const std::string& text, std::optional<int> id = {}) {
        faults.push_back(id ? std::to_string(*id) + ": " + text : text);
    }

    void failOver() {
        for (const Ref<ServiceImpl>& open : {services->findService("//t/s"), services->findService("//t/other")}) {
            const unsigned code = open ? unsigned(open->defaultServiceId) : 0;
            const auto usable = availability->getAvailableConnections({&code, 1});
            if (!open || usable.empty()) continue;
            if (std::find(usable.begin(), usable.end(), view->getServiceConnection(*open)) == usable.end()) {
                view->setServiceConnection(usable.front(), open);
            }
            manager->failover({code});
        }
    }

    void heal() {
        sendsRecaps = true;
        for (int index = 0; index < 2; ++index) {
            Server& server = servers[size_t(index)];
            if (server.connection && !server.hasName) lose(index);
            if (!server.connection) server.hasName = true, connect(index);
            setService(index, true);
            manager->serviceUp(*servers[size_t(index)].connection, CODE + 1);  // wakes what has run out of servers
        }
        do {
            while (!services->openings.empty()) completeOpening();
            answerAll();
        } while (!services->openings.empty());
        receiveCloses();
        told();
    }

    static Lines valuesOf(const IElement* element, const char* member = nullptr) {
        if (element && member && !element->isArray()) return valuesOf(element->findElement(Name(member)));
        Lines values;
        for (size_t i = 0; element && i < element->numValues(); ++i) {
            IElement* inner = nullptr;
            const char* text = "";
            if (!member) (void)element->getValueAsString(&text, i);
            const bool isInner = member && element->getValueAsElement(&inner, i) == 0;
            values.push_back(isInner ? valuesOf(inner->findElement(Name(member))).at(0) : text);
        }
        return values;
    }

    std::string read(int eventType, const MessageImpl& message) {
        const auto field = [&](const char* name, const char* member = nullptr) {
            return valuesOf(message.elements->findElement(Name(name)), member);
        };
        const int id = numberOf(message.correlationId(0));
        std::string type(message.type().string());
        for (const std::string_view prefix : {"Subscription", "Streams", "RequestTemplate"}) {
            if (type.starts_with(prefix)) type.erase(0, prefix.size());
        }
        if (eventType == ZRKAPI_EVENTTYPE_RESPONSE) type = "Response";
        if (eventType == ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE) type = "Partial";
        std::string line = std::to_string(id) + ' ' + type;

        Book& book = d_books[id];
        if (book.hasEnded) fault(type + " after the end", id);
        const Lines resubscription = field("resubscriptionId");
        for (const std::string& number : resubscription) {
            line += " r" + number;
            if (book.resubscriptions.empty() || std::to_string(book.resubscriptions.front()) != number) {
                fault("an outcome out of turn", id);
            } else {
                book.resubscriptions.pop_front();
            }
        }
        for (const std::string& stream : type == "Started" ? field("streamIds") : field("streams", "id")) {
            line += " s" + std::to_string(d_streamNumbers.emplace(stream, d_streamNumbers.size() + 1).first->second);
            if (type == "Activated") book.activeStreams.insert(stream), book.isResolvedToNothing = false;
            if (type == "Deactivated" && !book.activeStreams.erase(stream)) fault("deactivated twice", id);
        }

        if (type == "Started") {
            const bool isFirst = field("reason").at(0) == "Subscriber made a subscription";
            if (std::exchange(book.hasStarted, true) == isFirst) fault("started out of turn", id);
            book.isResolvedToNothing = field("streamIds").empty();
        } else if (type == "Quote") {
            if (!book.hasStarted) fault("a tick before the start", id);
            book.tickedBy.insert(std::stoll(field("stream").empty() ? "0" : field("stream")[0]));
        } else if (type == "Failure" || type == "Terminated" || type == "RequestFailure" || type == "Response") {
            for (const std::string& description : field("reason", "description")) line += ": " + description;
            book.hasEnded = type != "Failure" || !book.hasStarted;
        }
        return line;
    }

    std::string describe(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                         const ConnectionContext& connection) const {
        using namespace apimsg;
        std::ostringstream line;
        const auto list = [&](const char* name, const auto& entries, const auto& text) {
            line << ' ' << name;
            for (const auto& entry : entries) line << ' ' << std::invoke(text, entry);
        };
        const auto uts = [](const auto& entry) { return entry.uts.value(); };
        const auto router = [](const Reachable& entry) { return entry.choice.get<ReachableChoice::routerId>(); };

        line << servers[size_t(connection.platformId())].name;
        if (const int type = header.messageType(); type == MessageType::SUBSCRIPTION_REQUEST) {
            const auto request = contentOf<SubscriptionRequest>(payload);
            list(request.resolveRequired ? "Subscribe" : "SubscribeResolved", request.topicStringList, std::identity());
        } else if (type == MessageType::RESUBSCRIPTION_REQUEST) {
            list("Resubscribe", contentOf<ResubscriptionRequest>(payload).resubscriptionList,
                 [](const Resubscription& entry) {
                     return entry.topicString + '@' + std::to_string(entry.subscriptionHandle);
                 });
        } else if (type == MessageType::UNSUBSCRIPTION_REQUEST) {
            list("Unsubscribe", contentOf<DesubscriptionRequest>(payload).subscriptionHandle, std::identity());
        } else if (type == MessageType::RESOLVEANDROUTE_REQUEST) {
            const auto request = contentOf<ResolveAndRouteRequest>(payload);
            list("Resolve", request.resolveAndRouteList, &ResolveAndRoute::topic);
            list("via", request.connectivity.reachableList, router);
        } else if (type == MessageType::ROUTE_REQUEST) {
            const auto request = contentOf<RouteRequest>(payload);
            list("Route", request.routeList, uts);
            list("via", request.connectivity.reachableList, router);
        } else if (type == MessageType::OPEN_REQUEST) {
            list("Open", contentOf<OpenRequest>(payload).openList, uts);
        } else if (type == MessageType::RECAP_REQUEST) {
            list("Recap", contentOf<RecapRequest>(payload).recapList, &Recap::subscriptionHandle);
        } else {
            list("Close", contentOf<Close>(payload).streamHandleList, std::identity());
        }
        return line.str();
    }

    RequestPart respond(Server* server, const TestRequestProvider::Request& request, const Answer& how,
                        std::vector<int64_t>* recaps) {
        using namespace apimsg;
        const bool isGood = how.verdict == Answer::GOOD;
        const std::vector<std::string> routers = how.routers.value_or(std::vector{server->name});
        const auto open = [&](const std::string& uts, bool isForRecaps) {
            const int64_t handle = how.handle ? *how.handle : ++d_lastHandle;
            if (isGood) server->streams[handle] = {handle + 100, uts, isForRecaps};
            return Opened{handle + 100, handle, {}};
        };
        const auto choose = [&](auto* choice, auto good) {
            if (isGood) choice->template make<0>(std::move(good));
            if (how.verdict == Answer::REFUSED) choice->template make<1>({2, "Refused", {}, {}, {}});
        };
        const auto each = [&]<class Response, class Result>(std::vector<Result> Response::*results, const auto& entries,
                                                            const auto& fill) {
            Response response;
            for (const auto& entry : entries) fill(entry, &(response.*results).emplace_back());
            return packetOf(how.verdict == Answer::LEFT_OUT ? Response() : response);
        };

        const qenbb::Blob& payload = request.payload();
        switch (request.header().messageType()) {
            case MessageType::SUBSCRIPTION_REQUEST:
                return each(
                    &SubscriptionResponse::subscriptionResult, contentOf<SubscriptionRequest>(payload).topicStringList,
                    [&](const std::string& topic, SubscriptionResult* result) {
                        const Opened stream = open(topic, false);
                        *result = {topic, resultCode(isGood), stream.streamId, stream.streamHandle, {}, {}, {}, {}};
                    });
            case MessageType::RESUBSCRIPTION_REQUEST:
                return each(&ResubscriptionResponse::resubscriptionResult,
                            contentOf<ResubscriptionRequest>(payload).resubscriptionList,
                            [&](const Resubscription& entry, ResubscriptionResult* result) {
                                const auto found = server->streams.find(entry.subscriptionHandle);
                                const bool isDone = isGood && found != server->streams.end() && !found->second.isLost;
                                if (isDone && !availability->isServiceUnavailable(*server->connection, CODE)) {
                                    found->second.id += 1000;
                                }
                                *result = {entry.topicString,
                                           resultCode(isDone),
                                           isDone ? found->second.id : 0,
                                           entry.subscriptionHandle,
                                           {},
                                           {},
                                           {},
                                           {}};
                            });
            case MessageType::UNSUBSCRIPTION_REQUEST:
                return each(&DesubscriptionResponse::desubscriptionResult,
                            contentOf<DesubscriptionRequest>(payload).subscriptionHandle,
                            [&](int64_t handle, DesubscriptionResult* result) {
                                close(server, {handle});
                                *result = {resultCode(isGood), handle};
                            });
            case MessageType::RESOLVEANDROUTE_REQUEST:
                return each(&ResolveAndRouteResponse::resultList,
                            contentOf<ResolveAndRouteRequest>(payload).resolveAndRouteList,
                            [&](const ResolveAndRoute& entry, ResolveAndRouteResult* result) {
                                result->resolveAndRouteId = entry.id;
                                choose(&result->choice, resolution(entry.topic, routers));
                            });
            case MessageType::ROUTE_REQUEST:
                return each(&RouteResponse::resultList, contentOf<RouteRequest>(payload).routeList,
                            [&](const Route& entry, RouteResult* result) {
                                result->routeIdList = {entry.id};
                                choose(&result->choice, routeTo(routers.empty() ? "" : routers.front()));
                            });
            case MessageType::OPEN_REQUEST:
                return each(&OpenResponse::resultList, contentOf<OpenRequest>(payload).openList,
                            [&](const Open& entry, OpenResult* result) {
                                result->openId = entry.id;
                                choose(&result->choice,
                                       open(entry.uts.value(), entry.disableSubscriptionData.has_value()));
                            });
            default: {
                const int64_t handle = contentOf<RecapRequest>(payload).recapList.at(0).subscriptionHandle;
                const auto found = server->streams.find(handle);
                const bool isDone = isGood && found != server->streams.end() && !found->second.isLost;
                if (isDone) recaps->push_back(found->second.id), d_recapped.insert(found->second.id);
                return packetOf(RecapResponse{{{handle, resultCode(isDone)}}});
            }
        }
    }

    void close(Server* server, const std::vector<int64_t>& handles) {
        for (const int64_t handle : handles) {
            if (!server->streams.erase(handle)) fault("closed twice: " + std::to_string(handle));
        }
    }

    const std::shared_ptr<qenbb::BlobBufferFactory> d_factory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
    const std::shared_ptr<PointOfPresenceIdList> d_routerList = std::make_shared<PointOfPresenceIdList>();
    const std::shared_ptr<PointOfPresenceIdMap> d_routerMap = std::make_shared<PointOfPresenceIdMap>();
    const std::shared_ptr<RoutingDomainManager> d_domains =
        std::make_shared<RoutingDomainManager>(SessionParametersImpl());

    const std::shared_ptr<qenmt::TimerEventScheduler> d_timers =
        std::make_shared<qenmt::TimerEventScheduler>(qors::SystemClockType::e_REALTIME, nullptr, 10, 10);
    qenmt::TestTimeSource d_time{d_timers->dispatcher()};

    qormt::Mutex d_mutex;
    std::vector<Ref<EventImpl>> d_events GUARDED_BY(d_mutex);
    std::map<int, Book> d_books;
    int d_numUnreadable = 0;  // responses with a tick that the schema lacks: they have no message, and so no id
    std::map<std::string, size_t> d_streamNumbers;
    std::set<int64_t> d_recapped;
    size_t d_numRequestsRead = 0, d_numClosesRead = 0, d_numClosesReceived = 0;
    int64_t d_lastHandle = 0;
    int d_lastOwnId = 0;

public:
    const std::shared_ptr<ServiceAvailabilityMap> availability =
        std::make_shared<ServiceAvailabilityMap>(std::make_shared<AuthorizationLayer>(d_domains, 1), 1);
    std::array<Server, 2> servers{{{"a"}, {"b"}}};  // each a domain of its own; the first is preferred
    bool sendsRecaps = true;                        // right behind the answer to their request
    Lines faults;
    Ref<MessageImpl> lastMessage;
    SessionContext context;
    SubscriptionManagerSettings settings;
    std::shared_ptr<SubscriptionManager> manager;
    std::map<int, Ref<RequestTemplateImpl>> templates;
};

}  // namespace Tarnwell
