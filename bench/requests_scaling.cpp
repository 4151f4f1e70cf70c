// Whether the time grows with the number of requests, and no faster: each scenario beside itself with fewer. It is the
// processor time of a session of the shared library; its server is another process.
#include <benchmark/benchmark.h>
#include <zrkapi.h>

#include <vector>

#include "network_metadata.h"
#include "network_referencedata.h"
#include "standin.h"

namespace {

using namespace bench;
using namespace Tarnwell::network;

// Runs two workloads at a full count and at half of it, so that linear growth shows as about twice
// the time. Each run creates its own server process and a Client, prepares the requests, and reads
// the processor clock of this process only around the part in question. One workload is a single
// request with a very long list, the other the recovery of many unanswered requests after a lost
// connection. A step that fails aborts the program, so no time is reported for a broken run.
void require(bool isTrue) {
    if (!isTrue) std::abort();
}

class Client {
public:
    explicit Client(const StandIn& server) {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, server.port());
        // loseConnection() gets its answers on a second connection, which the session has to make
        // by itself.
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
        d_session = zrkapi_Session_create(options, nullptr, nullptr, nullptr);
        zrkapi_SessionOptions_destroy(options);
        require(zrkapi_Session_start(d_session) == 0);
    }
    ~Client() { zrkapi_Session_destroy(d_session); }

    // Opens the service first, since a request is created from its definition. The caller destroys
    // the request.
    zrkapi_Request* createRequest(const std::string& serviceName, const char* operation) {
        zrkapi_Service* service = nullptr;
        zrkapi_Request* request = nullptr;
        require(zrkapi_Session_openService(d_session, serviceName.c_str()) == 0 &&
                zrkapi_Session_getService(d_session, &service, serviceName.c_str()) == 0 &&
                zrkapi_Service_createRequest(service, &request, operation) == 0);
        return request;
    }
    void send(zrkapi_Request* request) {
        zrkapi_CorrelationId id{};
        require(zrkapi_Session_sendRequest(d_session, request, &id, nullptr, nullptr, nullptr, 0) == 0);
    }
    // Only RESPONSE events count; others are released and passed over, so a request answered in
    // many parts still counts once. A timeout or a request status aborts, as the awaited number
    // could then not be trusted. The time limit holds for each event, not for the whole wait.
    void awaitLastResponses(int count) {
        while (count > 0) {
            zrkapi_Event* event = nullptr;
            require(zrkapi_Session_nextEvent(d_session, &event, 60'000) == 0);
            const int type = zrkapi_Event_eventType(event);
            require(type != ZRKAPI_EVENTTYPE_TIMEOUT && type != ZRKAPI_EVENTTYPE_REQUEST_STATUS);
            if (type == ZRKAPI_EVENTTYPE_RESPONSE) --count;
            zrkapi_Event_release(event);
        }
    }

private:
    zrkapi_Session* d_session = nullptr;
};

// The list travels three values at a time, and each part is answered.
double readAnswersToParts(int numParts) {
    const StandIn server(nullptr);
    Client client(server);
    zrkapi_Request* const request = client.createRequest(ReferenceData::NAME, "ClosingPrices");
    zrkapi_Element* symbols = nullptr;
    require(zrkapi_Element_getElement(zrkapi_Request_elements(request), &symbols, "symbols", nullptr) == 0);
    // 100,000 parts take 300,000 values. They are appended before the clock is read, so filling
    // the list isn't measured.
    for (int i = 0; i < 3 * numParts; ++i) {
        require(zrkapi_Element_setValueString(symbols, "ALDR", ZRKAPI_ELEMENT_INDEX_END) == 0);
    }
    const int64_t start = nowNs(CLOCK_PROCESS_CPUTIME_ID);
    client.send(request);
    client.awaitLastResponses(1);
    // Read before the request is destroyed, to keep freeing the long list out of the result.
    const int64_t end = nowNs(CLOCK_PROCESS_CPUTIME_ID);
    zrkapi_Request_destroy(request);
    return double(end - start);
}

// Each service has a code of its own, and 50 requests. They are answered on the second connection only.
double loseConnection(int numServices) {
    static constexpr int FIRST_CODE = 10'000, REQUESTS_OF_EACH = 50;
    const auto nameOf = [](int number) { return "//bench/" + std::to_string(number); };
    // Flags between this process and the server's. They are declared before the server, whose
    // functions refer to them, and so outlive it.
    const Shared<std::atomic<bool>> isLossWanted, isLost;
    const auto prepare = [&](Server& server) {
        auto definition = definitionOf("refdata");
        definition.service[0].operation.resize(1);  // "Echo"
        for (int number = 0; number < numServices; ++number) {
            definition.service[0].name = nameOf(number);
            // Two codes for each service, so that none is used twice: number 3 gets 10,006 for
            // itself and 10,007 for its operation.
            definition.service[0].defaultServiceId = FIRST_CODE + 2 * number;
            definition.service[0].operation[0].serviceId = FIRST_CODE + 2 * number + 1;
            server.subject<Metadata>().define(definition);
        }
        const auto isOurs = [](const Packet& packet) { return packet.serviceCode() >= FIRST_CODE; };
        server.serve({MessageType::REQUEST, Filter::ANY, Filter::ANY, isOurs}, [&](const Packet& packet) {
            // Before the loss, requests are taken and left unanswered, so all of them are still
            // outstanding when the connection drops.
            if (isLost->load()) packet.answer(MessageType::RESPONSE, packet.payload);
        });
    };
    const auto drop = [&](Server& server) {
        while (!isLossWanted->load()) usleep(1000);
        // Set before the drop; otherwise requests repeated on the new connection could arrive
        // while they are still being ignored, and the client would wait in vain.
        isLost->store(true);
        server.drop();
    };
    const StandIn server(prepare, drop);
    Client client(server);
    std::vector<zrkapi_Request*> requests;  // sent when all services are open, as they fill the connection
    for (int number = 0; number < numServices; ++number) {
        requests.push_back(client.createRequest(nameOf(number), "Echo"));
        require(zrkapi_Element_setElementString(zrkapi_Request_elements(requests.back()), "text", nullptr, "x") == 0);
    }
    for (zrkapi_Request* const request : requests) {
        for (int i = 0; i < REQUESTS_OF_EACH; ++i) client.send(request);
        // Destroyed before any answer has come, so the session must repeat the requests without
        // the caller's handle.
        zrkapi_Request_destroy(request);
    }
    // Opening and the calls that send lie before this. What is timed is the loss, the new
    // connection and, with 800 services, 40,000 responses.
    const int64_t start = nowNs(CLOCK_PROCESS_CPUTIME_ID);
    isLossWanted->store(true);
    client.awaitLastResponses(numServices * REQUESTS_OF_EACH);
    return double(nowNs(CLOCK_PROCESS_CPUTIME_ID) - start);
}

const bool s_isRegistered = [] {
    const auto add = [](const std::string& name, double (*run)(int), int count, int fewer) {
        for (const int number : {count, fewer}) {
            const std::string peer = number == count ? "/ours" : "/only " + std::to_string(fewer);
            // Captures by value, as the benchmark runs long after add() has returned and its
            // locals are gone.
            const auto measure = [=](benchmark::State& state) {
                // The run returns nanoseconds, and the library expects seconds: 2,000,000,000
                // becomes 2.
                for (auto _ : state) state.SetIterationTime(run(number) / 1e9);
            };
            benchmark::RegisterBenchmark((name + peer).c_str(), measure)
                ->Iterations(1)
                ->Repetitions(3)
                ->UseManualTime();
        }
    };
    add("a request in 100,000 parts", readAnswersToParts, 100'000, 50'000);
    add("connection lost under 800 services", loseConnection, 800, 400);
    return true;
}();

}  // namespace
