// What the benchmarks of publishing share: a provider of quotes with ten fields, and the other ends, each a process
// that only reads.
#pragma once

#include <zrkapi.h>

#include <memory>
#include <vector>

#include "standin.h"

namespace bench {

constexpr const char* QUOTE_SERVICE = "//bench/quotes";
constexpr int TICK_LENGTH = 152, PACKET_OVERHEAD = 32;  // bytes on the wire

void check(int code);
std::string quoteTopic(int number);
void defineQuotes(Tarnwell::network::Server& server);

// Appends the same quote in protobuf's form.
void appendPeerQuote(std::string* buffer, int64_t number);

// Of libzmq's sockets, on the loopback interface.
int bindToAnyPort(void* socket);
void connectToPort(void* socket, int port);

// What a reader has got.
struct Intake {
    std::atomic<bool> isReading;
    alignas(64) std::atomic<int64_t> numBytes, lastReadAtNs;

    void readAll(int socket);         // until the connection ends
    void await(int64_t total) const;  // also until it reads at all
};

// A server that lets a provider register, subscribes to its topics, and from then on only reads.
class Sink {
public:
    explicit Sink(int numTopics);
    unsigned short port() const { return d_server.port(); }

    const Shared<Intake> intake;

private:
    const StandIn d_server;
};

class Provider {
public:
    Provider(const std::vector<unsigned short>& ports, int numTopics);
    ~Provider();

    enum Naming { BY_HANDLE, BY_TEXT };
    // The caller releases it. The first quote has this number, and each further one the next.
    zrkapi_Event* makeEvent(int topic, int numTicks, int64_t number, Naming naming = BY_HANDLE) const;
    void publish(zrkapi_Event* event) const { check(zrkapi_ProviderSession_publish(d_session, event)); }
    void publishNew(int topic, int numTicks, int64_t number, Naming naming = BY_HANDLE) const;

private:
    zrkapi_ProviderSession* d_session;
    zrkapi_Service* d_service;
    std::vector<zrkapi_Topic*> d_topics;
};

}  // namespace bench
