// How many requests of one connection may be at the server at once. Later ones wait here, and go out in their order as
// the earlier ones end.
#pragma once

#include <list>
#include <unordered_map>
#include <vector>

#include "zrkapi_platformtransport.h"

namespace Tarnwell {

// The connection's lock guards it. Every request holds a place from the moment it is written until it is completed or
// cancelled.
class ConnectionRequestLimit {
public:
    ConnectionRequestLimit(PlatformTransport* transport, int limit) : d_transport(transport), d_limit(limit) {}

    // 0 when the request is written, or waits; else the transport's code. A limit below 1 is none.
    [[nodiscard]] int sendRequest(int requestId, const apimsg::MessageProlog& header, const qenbb::Blob& payload);
    void requestCompleted();

    // Forgets a request that waits; one that was written is cancelled at the server.
    int cancelRequest(int requestId);
    int sendCancel(int requestId);    // for a request that holds no place any more
    bool dropWaiting(int requestId);  // whether it has waited

    // Writes what there is room for. Returns the requests that the transport has refused. Once it isn't connected any
    // more, the others wait for clear(): they end with the connection.
    [[nodiscard]] std::vector<int> sendWaiting();

    // Of those that have had to wait, numbered from 1.
    uint64_t lastNumber() const { return d_lastNumber; }
    bool isWaitingUpTo(uint64_t number) const { return !d_waiting.empty() && d_waiting.front().number <= number; }

    void clear();

private:
    struct Waiting {
        uint64_t number;
        int requestId;
        apimsg::MessageProlog header;
        qenbb::Blob payload;
    };

    bool hasRoom() const { return d_limit <= 0 || d_numOutstanding < d_limit; }
    int write(const apimsg::MessageProlog& header, const qenbb::Blob& payload);

    PlatformTransport* const d_transport;
    const int d_limit;
    int d_numOutstanding = 0;
    bool d_isLost = false;  // and its end is about to be told
    uint64_t d_lastNumber = 0;
    std::list<Waiting> d_waiting;
    std::unordered_map<int, std::list<Waiting>::iterator> d_places;  // in that list, by request id
};

}  // namespace Tarnwell
