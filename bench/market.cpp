/*
 * Turns the parameters of a Market into repeatable ticks and into StandIn servers that send them.
 * Each server is first given a service definition and a Prices source by define(), and ticksOf()
 * builds the ticks for all of them and for payload(). serveFeed() sends a long paced sequence of
 * packets, serveOneByOne() sends a stream's tick when the stream starts, and serveOneRound()
 * answers a subscription request with the results and a tick for every stream together. Streams
 * are numbered from 0, and the number is the last part of a topic.
 */
#include "market.h"

#include <random>

#include "network_cluster.h"
#include "network_metadata.h"
#include "network_streams.h"

namespace bench {
namespace {

using namespace Tarnwell::network;

Tick tickOf(const Market& market, int stream) {
    Tick tick(1);
    for (int field = 0; field < market.numFields; ++field)
        tick.add(market.idOf(field, stream), market.valueOf(stream, field));
    return tick;
}

// Reads ticksPerPacket numbers from streams. The values always follow from the stream's number,
// while idOf chooses the id under which the tick is sent: the number itself or the id a server
// gave the stream.
template <class IdOf>
Ticks ticksOf(const Market& market, const int* streams, IdOf idOf) {
    Ticks ticks;
    for (int i = 0; i < market.ticksPerPacket; ++i) ticks.add(idOf(streams[i]), tickOf(market, streams[i]));
    return ticks;
}

// Takes what follows the last slash, so a topic ending in /42 gives 42. std::stoi throws if no
// number stands there.
int numberOf(const Stream& stream) { return std::stoi(stream.uts.substr(stream.uts.rfind('/') + 1)); }

struct Prices : Source {
    Prices(const Market& market, bool greets) : market(market), greets(greets) {}
    bool has(const std::string& uts) const override { return uts != Cluster::TOPIC; }
    void start(const Stream& stream) override {
        // Only a source that greets sends a tick at the start; for the others the ticks come from
        // the server's script.
        if (greets) stream.send(tickOf(market, numberOf(stream)));
    }

    const Market market;
    const bool greets;
};

void define(Server& server, Prices* source) {
    std::string xml = std::string("<ServiceDefinition name='prices' version='1.0.0.0'><service name='") +
                      Market::SERVICE +
                      "' version='1.0.0.0'><event name='Prices' eventType='Prices'><eventId>1</eventId></event>"
                      "<defaultServiceId>700</defaultServiceId></service><schema><sequenceType name='Prices'>";
    // The ids start at 1 and include NUM_KNOWN_FIELDS, so these are the fields the schema
    // describes.
    for (int id = 1; id <= Market::NUM_KNOWN_FIELDS; ++id) {
        xml += "<element name='" + Market::nameOf(id) + "' id='" + std::to_string(id) + "' type='Float64'/>";
    }
    server.subject<Metadata>().define(readDefinition(xml + "</sequenceType></schema></ServiceDefinition>"));
    server.subject<Streams>().addSource(source);
}

}  // namespace

int Market::idOf(int field, int stream) const {
    constexpr int numShapes = 16;
    const int step = numFields / numRead;
    // Picks numRead fields at even distances. With 10 fields and 3 to read, step is 3 and the
    // fields are 0, 3 and 6; 9 is also a multiple, but 9 / 3 is not below 3.
    const bool isNamed = numRead < numFields && field % step == 0 && field / step < numRead;
    // Named fields have the same id in every stream, while the others shift with the stream, in at
    // most 16 ways. If NUM_KNOWN_FIELDS / numFields is 5, stream 5 looks like stream 0. numFields
    // must not exceed NUM_KNOWN_FIELDS, or the remainder would divide by zero.
    return idOf(field) + (isNamed ? 0 : stream % std::min(numShapes, NUM_KNOWN_FIELDS / numFields));
}

double Market::sumRead(int stream) const {
    double sum = 0;
    for (int i = 0; i < numRead; ++i) sum += valueOf(stream, fieldRead(i));
    return sum;
}

std::vector<int> Market::streamsOfTicks() const {
    std::vector<int> streams(numPackets * ticksPerPacket);
    // The generator keeps its default seed, so every call returns the same streams in the same
    // order.
    std::mt19937 random;
    for (int& stream : streams) stream = static_cast<int>(random() % numStreams);
    return streams;
}

std::string Market::payload(const int* streams) const {
    return ticksOf(*this, streams, std::identity()).payload().bytes;
}

std::unique_ptr<StandIn> Market::serveFeed(Pace* pace) const {
    Prices source(*this, false);
    const auto feed = [&](Server& server) {
        while (pace->maxUnderWay == 0) usleep(1000);
        std::vector<int64_t> ids(numStreams);
        // In a cluster one more stream is awaited, for the cluster's own topic. The source does
        // not have that topic, so it is left out of ids, which is indexed by stream number.
        for (const Stream& stream : server.subject<Streams>().awaitStreams(numStreams + isInCluster)) {
            if (source.has(stream.uts)) ids[numberOf(stream)] = stream.id;
        }
        const std::vector<int> streams = streamsOfTicks();
        std::string packets;
        // The number of streams is a multiple of ticksPerPacket, so every step finds a full
        // packet: 3 packets of 4 ticks start at 0, 4 and 8.
        for (size_t i = 0; i < streams.size(); i += ticksPerPacket) {
            packets += ticksOf(*this, &streams[i], [&](int stream) { return ids[stream]; }).packet();
        }
        // All packets are complete before the first is sent, so building them does not disturb the
        // pace.
        StandIn::sendPaced(server, packets, numPackets, pace);
    };
    return std::make_unique<StandIn>([&](Server& server) { define(server, &source); }, feed, isInCluster ? "p1" : "",
                                     isInCluster ? "east" : "");
}

std::unique_ptr<StandIn> Market::serveOneByOne() const {
    Prices source(*this, true);
    return std::make_unique<StandIn>([&](Server& server) {
        define(server, &source);
        server.subject<Streams>().answerInParts(1);
    });
}

std::unique_ptr<StandIn> Market::serveOneRound(const StandIn::Script& act) const {
    Prices source(*this, false);
    const auto prepare = [&](Server& server) {
        define(server, &source);
        Tarnwell::apimsg::SubscriptionResponse response;
        std::string ticks;
        for (int stream = 0; stream < numStreams; ++stream) {
            // The result carries the stream's number, and std::identity puts the same number into
            // its tick.
            response.subscriptionResult.push_back({topicOf(stream), {}, stream, stream, {}, {}, {}, {}});
            ticks += ticksOf(*this, &stream, std::identity()).packet();
        }
        // Results and ticks are prepared once and kept by the handler, so a request costs only its
        // header and the joining of the bytes. Response and ticks leave in one call, with the
        // response first.
        server.serve({MessageType::SUBSCRIPTION_REQUEST}, [results = Payload(response), ticks](const Packet& request) {
            request.peer.sendBytes(toBytes(request.answerHeader(MessageType::SUBSCRIPTION_RESPONSE), results) + ticks);
        });
    };
    return std::make_unique<StandIn>(prepare, act);
}

}  // namespace bench
