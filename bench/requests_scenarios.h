// How clients are made to ask: a client sends a request by send(), and takes the oldest response by receive().
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "apimsg_vocabulary.h"
#include "qors_bigendian.h"
#include "requests_server.h"

constexpr size_t PAYLOAD_LENGTH = 128;
inline const std::string PAYLOAD(PAYLOAD_LENGTH, 'x');

inline void require(bool isTrue) {
    if (!isTrue) std::abort();
}

// A request's payload comes back under its header, less the options.
inline size_t echoPackets(std::string_view requests, std::string* answers) {
    using Tarnwell::apimsg::MessageType;
    namespace qors = Tarnwell::qors;
    constexpr size_t HEADER_LENGTH = 24;
    const size_t length = requests.size() < 8 ? SIZE_MAX : qors::loadBigEndian<uint32_t>(&requests[4]);
    if (requests.size() < length) return 0;
    if (qors::loadBigEndian<uint16_t>(&requests[2]) != MessageType::REQUEST) return length;
    const size_t start = answers->size();
    answers->append(requests, 0, HEADER_LENGTH).append(requests, length - PAYLOAD_LENGTH, PAYLOAD_LENGTH);
    qors::storeBigEndian<uint16_t>(&(*answers)[start + 2], MessageType::RESPONSE);
    qors::storeBigEndian<uint32_t>(&(*answers)[start + 4], HEADER_LENGTH + PAYLOAD_LENGTH);
    qors::storeBigEndian<uint16_t>(&(*answers)[start + 8], HEADER_LENGTH / 4);
    return length;
}

// Counts the median: what disturbs single requests says nothing of the rest.
template <class Client>
void oneAtATime(benchmark::State& state) {
    using Seconds = std::chrono::duration<double>;
    constexpr int NUM_REQUESTS = 5'000;
    Client client;
    std::vector<Seconds> times(NUM_REQUESTS);
    while (state.KeepRunningBatch(NUM_REQUESTS)) {
        for (Seconds& time : times) {
            const auto start = std::chrono::steady_clock::now();
            client.send();
            client.receive();
            time = std::chrono::steady_clock::now() - start;
        }
        const auto median = times.begin() + NUM_REQUESTS / 2;
        std::nth_element(times.begin(), median, times.end());
        state.SetIterationTime(median->count() * NUM_REQUESTS);
    }
}

// Each response is followed by a new request.
template <class Client>
void manyOutstanding(benchmark::State& state) {
    constexpr int NUM_OUTSTANDING = 1000, NUM_REQUESTS = 50'000;
    Client client;
    while (state.KeepRunningBatch(NUM_REQUESTS)) {
        for (int i = 0; i < NUM_REQUESTS + NUM_OUTSTANDING; ++i) {
            if (i >= NUM_OUTSTANDING) client.receive();
            if (i < NUM_REQUESTS) client.send();
        }
    }
}

inline auto* addScenario(const char* name, void (*function)(benchmark::State&)) {
    return benchmark::RegisterBenchmark(name, function)->MinTime(0.1)->Repetitions(5);
}
