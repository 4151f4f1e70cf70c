// What the benchmarks of ticks send: streams whose ticks are some prices, of a type that knows many more.
#pragma once

#include <memory>
#include <vector>

#include "standin.h"

namespace bench {

struct Market {
    static constexpr const char* SERVICE = "//bench/prices";
    static constexpr int NUM_KNOWN_FIELDS = 2000;

    int numStreams;
    int ticksPerPacket;
    int numFields;             // of a tick
    int numRead;               // of those
    int numPackets;            // then they repeat
    bool isInCluster = false;  // the server of its feed, which has the cluster subscription too

    static std::string topicOf(int stream) { return std::string(SERVICE) + "/ticker/" + std::to_string(stream); }
    static std::string nameOf(int fieldId) { return "field_" + std::to_string(fieldId); }
    int idOf(int field) const { return 1 + field * (NUM_KNOWN_FIELDS / numFields); }
    int idOf(int field, int stream) const;  // as in a real feed, streams differ in the fields that nobody knows by name
    int fieldRead(int index) const { return index * (numFields / numRead); }

    // The first field is the number of the stream. All sums of them are exact.
    static double valueOf(int stream, int field) { return stream + 0.25 * field; }
    double sumRead(int stream) const;

    std::vector<int> streamsOfTicks() const;  // at random, but always the same

    // The payload of the packet with these ticks, with the stream numbers for ids.
    std::string payload(const int* streams) const;

    // Servers of its streams. The first sends the packets when all streams are open. The second answers for each stream
    // in a packet of its own, and lets a tick follow. The third expects one request for all streams, and has its answer
    // ready, with such a tick for each behind it.
    std::unique_ptr<StandIn> serveFeed(Pace* pace) const;
    std::unique_ptr<StandIn> serveOneByOne() const;
    std::unique_ptr<StandIn> serveOneRound(const StandIn::Script& act = nullptr) const;
};

}  // namespace bench
