/*
 * Keeps two servers busy: they send ticks that carry their own stamps, collect the numbers of
 * contributions, and fail in ways drawn by chance. The constructor gives each server its subjects
 * and the rules that refuse or ignore some packets; tick, topicsOfTicks and awaitContributions
 * then ask those subjects on both servers. Streams has StampedQuotes start, recap and close a
 * stream, and tick advances the streams in between. Troubles pile up from one misbehave to the
 * next until a later call, or recover, mends the server.
 */
#include "stress_network.h"

#include "network_answers.h"
#include "network_authorization.h"
#include "network_cluster.h"
#include "network_contributions.h"
#include "network_marketdata.h"
#include "network_providers.h"
#include "network_referencedata.h"
#include "network_routes.h"
#include "stress_chance.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

using namespace network;

constexpr const char* OWN_PREFIX = "//zrk/mktdata/stamped/";
constexpr const char* CLUSTER = "both";
constexpr int NOBODYS_PORT = 1;
constexpr int CODES[] = {MarketData::CODE, ReferenceData::ECHO_CODE,  Providers::QUOTES_CODE,  Providers::HISTORY_CODE,
                         Metadata::CODE,   Contributions::QUOTE_CODE, Contributions::HINT_CODE};

class StampedQuotes final : public Subject, Source {
public:
    explicit StampedQuotes(Server* server) { server->subject<Streams>().addSource(this); }

    void tick(int epoch) {
        for (auto& [handle, quotes] : d_quotes) {
            if (quotes.stream.wantsTicks) quotes.sendNext(epoch);
        }
    }
    void addTopicsTo(std::set<int>* topics) const {
        for (const auto& [handle, quotes] : d_quotes) {
            if (quotes.stream.wantsTicks) topics->insert(numberOfTopic(quotes.stream.uts));
        }
    }

private:
    struct Quotes {
        Stream stream;
        int number;
        int64_t sequence = 0;

        // Counts before it sends, so the first tick of a stream is number 1 and a recap can repeat
        // the number of the last tick.
        void sendNext(int epoch) {
            ++sequence;
            stream.send(stamped(MarketData::QUOTE, epoch));
        }
        Tick stamped(int eventId, int epoch) const {
            Tick tick(eventId);
            tick.add(MarketData::BID, double(numberOfTopic(stream.uts))).add(MarketData::ASK, double(number));
            return tick.add(MarketData::LAST, double(epoch)).add(MarketData::SEQUENCE, sequence);
        }
    };

    bool has(const std::string& uts) const override { return uts.starts_with(OWN_PREFIX); }
    void start(const Stream& stream) override {
        // Shared by the sources of both servers: a stream that moves from one to the other gets a
        // new number, so its sequence may begin again at 1 without looking like a gap.
        static int lastNumber = 0;
        Quotes& quotes = d_quotes[stream.handle] = {stream, ++lastNumber};
        // Epoch 0 comes before any that beginEpoch starts, so neither this tick nor a recap can
        // pass for a tick sent since then.
        if (stream.wantsTicks) quotes.sendNext(0);
    }
    void close(const Stream& stream) override { d_quotes.erase(stream.handle); }
    void recap(const Stream& stream) override {
        stream.send(d_quotes.at(stream.handle).stamped(MarketData::SOLICITED_RECAP, 0).recap(Tick::SOLICITED));
    }

    std::map<int64_t, Quotes> d_quotes;  // by handle
};

// Sees them before anybody can refuse them. Those that are sent again, as their answer is missing, come twice.
class Arrivals final : public Subject {
public:
    // Only looks: once its numbers have been entered, each packet goes on to whoever answers it.
    explicit Arrivals(Server* server) {
        for (const int code : {Contributions::QUOTE_CODE, Contributions::HINT_CODE}) {
            server->serve(Contributions::requests(code), [=, this](const Packet& packet) {
                if (!packet.option(OptionType::PROTOCOL_OPTION_AUTH_USER_INFO)) fail("A contribution names nobody");
                const Contribution contribution = packet.payload.decode<Contribution>().value();
                for (const ContributedQuote& quote : contribution.events) {
                    enter(packet.peer.number(), static_cast<int64_t>(quote.last));
                }
                server->passOn(packet);
            });
        }
    }

    // The connection is dropped here, so a number that came twice, over two connections or to two
    // servers, counts once.
    void addTo(std::set<int64_t>* numbers, int64_t first, int64_t last) const {
        for (const auto& [connection, number] : d_arrived) {
            if (first <= number && number <= last) numbers->insert(number);
        }
    }

private:
    // Pairs sort by connection, then by number, so the next higher one tells whether a later
    // number of the same stream came first. If 3'000'000'007 follows 3'000'000'008 on one
    // connection, both divide to 3 and the check fails. If 2'000'000'009 follows it, 2 and 3
    // differ, and streams may overtake each other. A number that is already there has been sent
    // again, which is allowed.
    void enter(int connection, int64_t number) {
        const auto [place, isNew] = d_arrived.emplace(connection, number);
        const auto next = std::next(place);
        if (!isNew || next == d_arrived.end() || next->first != connection) return;
        if (next->second / MAX_CONTRIBUTIONS == number / MAX_CONTRIBUTIONS) fail("A contribution has been overtaken");
    }

    std::set<std::pair<int, int64_t>> d_arrived;  // with their connections
};

void failRequestsWithoutProvider(Server& server) {
    // Asked anew for each packet, so requests pass once the service is registered and fail again
    // when it is gone.
    const auto hasNoProvider = [&server](const Packet& packet) {
        return !server.subject<Providers>().find(Registration::OPERATIONS, packet.serviceCode());
    };
    server.serve({MessageType::REQUEST, Providers::HISTORY_CODE, Filter::ANY, hasNoProvider}, failWith(0));
}

// Now and then, also when all is calm: as if something behind the server had taken too long.
void failSomeSubscriptions(Server& server) {
    const auto isUnlucky = [](const Packet&) { return oneIn(20); };
    for (const int type : {MessageType::SUBSCRIPTION_REQUEST, MessageType::RESOLVEANDROUTE_REQUEST,
                           MessageType::ROUTE_REQUEST, MessageType::OPEN_REQUEST}) {
        server.serve({type, Filter::ANY, Filter::ANY, isUnlucky}, failWith(Packet::BACKEND_TIMEOUT));
    }
}

// A session that never hears of the cluster has to do with the servers that it is connected to.
void ignoreSomeClusterSubscriptions(Server& server) {
    // Searches the raw bytes, as the topic's name is all it needs. The client gets no answer at
    // all here, not even a failure.
    const auto isUnlucky = [](const Packet& packet) {
        return packet.payload.bytes.find(Cluster::TOPIC) != std::string::npos && oneIn(20);
    };
    server.serve({MessageType::RESOLVEANDROUTE_REQUEST, Filter::ANY, Filter::ANY, isUnlucky}, ignore);
}

// Ends what misbehave does to behaviour, held packets, registrations and routes. A blocked port
// stays blocked, as the server's other one still leads to it.
void recoverServer(Server& server) {
    server.behave({});
    server.release();
    server.subject<Providers>().accept(Providers::QUOTES_CODE);
    for (const int code : CODES) server.subject<Routes>().up(code);
}

// Unblocks both first: two calls that pick different ports would otherwise cut the server off
// altogether.
void blockEither(Server& server, int secondPort) {
    for (const int port : {server.port(), secondPort}) server.unblock(port);
    server.block(anyOf({server.port(), secondPort}));
}

// An instance may leave its cluster before, and come back as another one.
void restart(Server& server) {
    // Counted over both servers, so that no new name comes twice: "renamed1", then "renamed2".
    static int numRenamed = 0;
    const std::string id = server.settings().instanceId;
    if (id.empty()) return server.restart(id);
    Cluster& cluster = server.subject<Cluster>();
    if (!oneIn(3)) cluster.leave();
    server.restart(oneIn(2) ? id : "renamed" + std::to_string(++numRenamed));
    cluster.join(CLUSTER);
}

void troubleConnection(Server& server) {
    const std::vector<Peer> peers = server.peers();
    if (peers.empty()) return;
    const auto mood = anyOf({Behaviour::GONE, Behaviour::HOSTILE, Behaviour::SILENT, Behaviour::SLOW});
    server.behave({mood, 0, std::chrono::milliseconds(2)}, peers[below(peers.size())].number());
}

void troubleStream(Server& server, bool isClustered) {
    Streams& streams = server.subject<Streams>();
    const std::vector<Stream> open = streams.openStreams();
    if (open.empty()) return;
    const Stream& stream = open[below(open.size())];
    // In a cluster, losing, rerouting and resolving again are equally likely, a third each.
    // Without one there is nowhere to move a stream, so it is lost.
    if (!isClustered || oneIn(3)) return streams.lose(stream);
    const std::vector<Server*> servers = Server::all();
    const std::string anyInstance = servers[below(servers.size())]->settings().instanceId;
    oneIn(2) ? streams.reroute(stream, anyOf<std::optional<std::string>>({anyInstance, {}}))
             : streams.reresolve(stream);
}

}  // namespace

// Number 3 gives "//zrk/quotes/ticker/3", number 4 "//zrk/mktdata/stamped/4".
std::string topicNamed(int number) {
    return (number < NUM_PROVIDED_TOPICS ? "//zrk/quotes/ticker/" : OWN_PREFIX) + std::to_string(number);
}

// Reads what follows the last slash, so it works for contributed topics too. Throws when no number
// stands there.
int numberOfTopic(const std::string& topic) { return std::stoi(topic.substr(topic.rfind('/') + 1)); }

Network::Network(bool isClustered, kit::Road road) : d_isClustered(isClustered), d_road(road) {
    const bool isBehindTunnel = oneIn(2);  // then only the program knows addresses that lead to the servers
    for (size_t i = 0; i < d_servers.size(); ++i) {
        Settings settings = isClustered ? Cluster::instance(std::to_string(i)) : Settings();
        settings.tls = kit::serverSettings(road).tls;
        settings.recordsPackets = false;
        d_servers[i] = std::make_unique<Server>(settings);
        d_secondPorts[i] = d_servers[i]->addPort();
        d_servers[i]->subject<StampedQuotes>();
        d_servers[i]->subject<Arrivals>();
        failRequestsWithoutProvider(*d_servers[i]);
        failSomeSubscriptions(*d_servers[i]);
        if (!isClustered) continue;
        Cluster& cluster = d_servers[i]->subject<Cluster>();
        ignoreSomeClusterSubscriptions(*d_servers[i]);
        // Comes before join, so that the cluster doesn't hear of the real port first.
        if (isBehindTunnel) cluster.announcePort(NOBODYS_PORT);
        cluster.join(CLUSTER);
    }
}

// The server drawn first always gives both its ports, the other one three times in four. So the
// list has two or four entries and holds, for each server in it, a port that isn't blocked.
std::vector<int> Network::ports() const {
    std::vector<int> ports;
    const int first = below(2);
    for (const int i : {first, 1 - first}) {
        if (i != first && oneIn(4)) break;
        for (const int port : {d_servers[i]->port(), d_secondPorts[i]}) {
            ports.insert(ports.begin() + below(ports.size() + 1), port);
        }
    }
    return ports;
}

void Network::tick() {
    run([&] {
        for (const auto& server : d_servers) server->subject<StampedQuotes>().tick(epoch());
    });
}

std::set<int> Network::topicsOfTicks() const {
    return run([&] {
        std::set<int> topics;
        for (const auto& server : d_servers) server->subject<StampedQuotes>().addTopicsTo(&topics);
        return topics;
    });
}

// Collects anew on each try. Comparing sizes is enough, as the set holds only distinct numbers
// within the bounds: from 7'000'000'002 to 7'000'000'005, four are needed. An empty range succeeds
// at once.
bool Network::awaitContributions(int64_t first, int64_t last) const {
    return waitUntil([&] {
        std::set<int64_t> arrived;
        for (const auto& server : d_servers) server->subject<Arrivals>().addTo(&arrived, first, last);
        return std::ssize(arrived) == last - first + 1;
    });
}

void Network::misbehave() {
    const int number = below(d_servers.size());
    Server& server = *d_servers[number];
    run([&] {
        // Cases 0 to 12 bring trouble or change; the remaining seven of 20 mend the server, so
        // that clients get through now and then.
        switch (below(20)) {
            case 0:
                return oneIn(2) ? server.drop()
                                : server.behave({anyOf({Behaviour::GONE, Behaviour::SILENT}), below(6)});
            case 1:
            case 2:
            case 3:
                return troubleConnection(server);
            case 4:
            case 5:
                return server.subject<Routes>().down(CODES[below(std::size(CODES))]);
            case 6:
                return server.hold({Filter::ANY, CODES[below(std::size(CODES))]});
            case 7:
            case 8:
                return troubleStream(server, d_isClustered);
            case 9:
                if (oneIn(2)) return server.subject<Authorization>().revoke("bob");
                return server.subject<Authorization>().entitle("ann", {100, 101 + below(3)});
            case 10:
                return blockEither(server, d_secondPorts[number]);
            case 11:
                return restart(server);
            case 12:
                if (!d_isClustered) return server.subject<Providers>().refuse(Providers::QUOTES_CODE);
                return oneIn(3) ? server.subject<Cluster>().leave() : server.subject<Cluster>().join(CLUSTER);
            default:
                return recoverServer(server);
        }
    });
}

void Network::recover() {
    for (const auto& server : d_servers) recoverServer(*server);
}

void Network::maintain() {
    run([&] {
        for (size_t i = 0; i < d_servers.size(); ++i) {
            restart(*d_servers[i]);
            blockEither(*d_servers[i], d_secondPorts[i]);
        }
    });
}

}  // namespace Tarnwell::stress
