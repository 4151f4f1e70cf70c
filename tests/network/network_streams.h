// Subscriptions: topics are resolved and routed, and streams are opened and closed. Clients of a server with an
// instance id resolve, route and open; the others subscribe in one step. What flows in a stream is up to its source.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "apimsg_resolution.h"
#include "apimsg_subscription.h"
#include "network_server.h"
#include "network_tick.h"

namespace Tarnwell::network {

struct Stream {
    Peer peer;
    std::string uts;         // names its data set: the topic, unless that was resolved to others
    int64_t id = 0;          // in its ticks
    int64_t handle = 0;      // in requests; its server has no other with the same
    bool wantsTicks = true;  // false for a request template, which wants only recaps

    void send(const Tick& tick) const { peer.sendBytes(Ticks().add(id, tick).packet()); }
};

// Has the data of some data sets. It is called on the network's thread.
class Source {
public:
    // To be called once, at once or later: with nothing to agree, or with the reason why not.
    using Verdict = std::function<void(std::optional<apimsg::Error>)>;

    virtual bool has(const std::string& uts) const = 0;

    // A stream that the source has agreed to is started when its client has been told, and closed once: at the wish of
    // the client, with its connection (then perhaps before its start), or by Streams::lose().
    virtual void open(const Stream&, Verdict verdict) { verdict({}); }
    virtual void start(const Stream&) {}
    virtual void close(const Stream&) {}

    // A resubscription on the same handle, to a data set that the source has too.
    virtual void reopen(const Stream& /*before*/, const Stream& stream, Verdict verdict) { open(stream, verdict); }
    virtual void restart(const Stream& before, const Stream& stream) {
        close(before);
        start(stream);
    }

    virtual void recap(const Stream&) {}

protected:
    ~Source() = default;
};

class Streams : public Subject {
public:
    // A data set, and the instance id of the server that has it: by default the one of routeTo().
    struct Place {
        std::string uts;
        std::optional<std::string> routerId = {};
    };
    static constexpr const char* NOWHERE = "";  // the id of an empty route

    static apimsg::Error error(const std::string& message = "Refused", const std::string& category = "BAD_TOPIC");

    explicit Streams(Server* server);

    // The newest one that has a data set is its source. It stays until its server ends.
    void addSource(Source* source);

    // ---- How requests are answered from now on. To hold answers back, or give none, see Server.

    void refuse(const std::string& topicOrUts, const apimsg::Error& reason = error());
    void accept(const std::string& topicOrUts);  // again
    void refuseField(const std::string& field);  // topics that name it start with an exception
    void resolveTo(const std::string& topic, std::vector<Place> places);
    void routeTo(std::optional<std::string> routerId);      // by default this server, if the client reaches it
    void shareStream(const std::vector<std::string>& uts);  // their streams get one id
    void answerInParts(size_t numResults);                  // so many in a packet
    void numberAnew();  // while no stream is open: the next has the id and the handle of the first

    // ---- What has become of them

    std::vector<Stream> openStreams() const;     // by handle, which is the order of their opening
    std::vector<int64_t> closedHandles() const;  // that clients have asked to close, known or not

    // These throw when they have to wait for half a minute.
    std::vector<Stream> awaitStreams(size_t count) const;  // until exactly so many are open
    Stream awaitStream(const std::string& uts) const;      // the newest one

    // ---- What a back end does on its own

    enum Naming { BY_HANDLE, BY_ID };
    void lose(const Stream& stream, const apimsg::Error& reason = error("Lost", "UNCLASSIFIED"), Naming = BY_HANDLE);

    // Asks the client to move the stream: to that server, or to where a new request leads it.
    void reroute(const Stream& stream, const std::optional<std::string>& routerId = {}) const;
    // The same for its topic: to these data sets, or to those that a new request gives.
    void reresolve(const Stream& stream, const std::optional<std::vector<Place>>& places = {}) const;

    void onSessionEnd(const Peer& peer) override;

private:
    struct Entry {
        Stream stream;
        Source* source;
    };
    template <class Response>
    class Answer;

    void subscribe(const Packet& packet, const apimsg::SubscriptionRequest& request);
    void resubscribe(const Packet& packet, const apimsg::ResubscriptionRequest& request);
    void unsubscribe(const Packet& packet, const apimsg::DesubscriptionRequest& request);
    void resolveAndRoute(const Packet& packet, const apimsg::ResolveAndRouteRequest& request);
    void route(const Packet& packet, const apimsg::RouteRequest& request);
    void open(const Packet& packet, const apimsg::OpenRequest& request);
    void close(const Packet& packet, const apimsg::Close& request);
    void recap(const Packet& packet, const apimsg::RecapRequest& request);

    template <class Request>
    void serve(int messageType, void (Streams::*handle)(const Packet&, const Request&));
    template <class Response, class MakeResult>
    void openStream(const std::shared_ptr<Answer<Response>>& answer, const Stream& stream, const Entry* before,
                    MakeResult makeResult);
    void startStream(const Entry& entry, const std::optional<Entry>& before);
    bool closeStream(const Peer& peer, int64_t handle);

    Stream makeStream(const Peer& peer, const std::string& uts);
    const Entry* find(const Peer& peer, int64_t handle) const;
    Source* findSource(const std::string& uts) const;
    std::optional<apimsg::Error> findRefusal(const std::string& topicOrUts) const;
    std::vector<std::string> refusedFieldsOf(const std::string& topic) const;
    apimsg::ResultCode resultCodeOf(const std::string& topic, const std::optional<apimsg::Error>& refusal) const;
    apimsg::RouteSuccess routeOf(const Place& place, const apimsg::Connectivity& reachable) const;
    apimsg::TopicRouting routingOf(const std::vector<Place>& places, const apimsg::Connectivity& reachable) const;

    Server& d_server;
    std::vector<Source*> d_sources;
    std::map<int64_t, Entry> d_open;  // by handle
    std::vector<int64_t> d_closedHandles;
    int64_t d_lastNumber = 0;
    const std::shared_ptr<int> d_lifetime = std::make_shared<int>();  // verdicts hold it weakly

    std::map<std::string, apimsg::Error> d_refusals;
    std::set<std::string> d_refusedFields;
    std::map<std::string, std::vector<Place>> d_resolutions;
    std::optional<std::string> d_routerId;
    std::map<std::string, int64_t> d_sharedIds;
    size_t d_numResultsInPacket = SIZE_MAX;
};

}  // namespace Tarnwell::network
