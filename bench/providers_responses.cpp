// Requests of 128 bytes, each answered with the same bytes: by a provider's event handler, and by a socket of libzmq.
// The asker is the same for both: a process with a blocking socket, which also takes the time.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <zmq.h>

#include <numeric>
#include <vector>

#include "providers_session.h"

using namespace bench;
using namespace Tarnwell;
using namespace std::string_literals;

namespace {

constexpr int PAYLOAD_LENGTH = 128;

struct Load {
    int numOutstanding, numRequests;  // of a round
};

struct Rounds {
    std::atomic<int> numWanted, numDone;
    std::atomic<int64_t> nsPerRequest;  // of the last
};

// Until the connection ends. Each response is as long as its request, and is followed by a new one.
void ask(int socket, std::string request, bool hasContextId, Load load, Rounds* rounds) {
    const int isOn = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
    fcntl(socket, F_SETFL, 0);
    std::vector<char> input(256 << 10);
    std::string output;
    for (uint32_t contextId = 0;; ++rounds->numDone) {
        while (rounds->numDone == rounds->numWanted) usleep(1000);
        std::vector<int64_t> times{nowNs()};
        for (int64_t numSent = 0, numBytes = 0, numAnswered = 0; numAnswered < load.numRequests;) {
            for (; numSent < std::min<int64_t>(load.numRequests, numAnswered + load.numOutstanding); ++numSent) {
                if (hasContextId) qors::storeBigEndian<uint32_t>(&request[20], ++contextId);
                output += request;
            }
            if (!sendAll(socket, output)) return;
            output.clear();
            const ssize_t length = recv(socket, input.data(), input.size(), 0);
            if (length <= 0) return;
            numAnswered = (numBytes += length) / std::ssize(request);
            times.push_back(nowNs());
        }
        if (load.numOutstanding > 1) {
            rounds->nsPerRequest = (times.back() - times.front()) / load.numRequests;
            continue;
        }
        // The median: what disturbs single requests says nothing of the rest.
        std::adjacent_difference(times.begin(), times.end(), times.begin());
        std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
        rounds->nsPerRequest = times[times.size() / 2];
    }
}

class Ours {
public:
    Ours(Load load, Rounds* rounds)
        : d_server(defineServices, [&](network::Server& server) {
              while (rounds->numWanted == 0) usleep(1000);  // the service is registered
              const std::string payload = "\x30\x80\x80\x7A" + std::string(PAYLOAD_LENGTH - 6, 'x') + "\0\0"s;
              const std::string request = network::toBytes({network::MessageType::REQUEST, ECHO_CODE}, payload);
              StandIn::takeOver(server, [&](int socket) { ask(socket, request, true, load, rounds); });
          }) {}

    void answer(int) {}  // the handler does

private:
    static void echo(zrkapi_ProviderSession* session, int eventType, zrkapi_Message* request) {
        static zrkapi_Name *const echoName = zrkapi_Name_create("Echo"), *const textName = zrkapi_Name_create("text");
        if (eventType != ZRKAPI_EVENTTYPE_REQUEST) return;
        zrkapi_Element* element;
        const char* text;
        check(zrkapi_Element_getElement(zrkapi_Message_elements(request), &element, nullptr, textName));
        check(zrkapi_Element_getValueAsString(element, &text, 0));

        const zrkapi_CorrelationId id = zrkapi_Message_correlationId(request, 0);
        zrkapi_Event* response;
        check(zrkapi_Service_createResponseEvent(zrkapi_Message_service(request), &id, &response));
        zrkapi_EventFormatter* const formatter = zrkapi_EventFormatter_create(response);
        check(zrkapi_EventFormatter_appendResponse(formatter, nullptr, echoName));
        check(zrkapi_EventFormatter_setValueString(formatter, nullptr, textName, text));
        check(zrkapi_ProviderSession_sendResponse(session, response, 0));
        zrkapi_EventFormatter_destroy(formatter);
        zrkapi_Event_release(response);
    }

    const StandIn d_server;
    const ProviderSession d_session{d_server.port(), PLAIN_SERVICE, ZRKAPI_REGISTRATIONPARTS_OPERATIONS, echo};
};

// A REP socket or a ROUTER. To both the asker is a DEALER.
template <int type>
class Libzmq {
public:
    Libzmq(Load load, Rounds* rounds)
        : d_asker([&] {
              const int socket = d_listener.accept();
              const std::string greeting = ("\xFF\0\0\0\0\0\0\0\0\x7F\x03\0NULL"s + std::string(48, '\0')),
                                ready = "\x04\x1C\x05READY\x0BSocket-Type\0\0\0\x06"s + "DEALER";
              sendAll(socket, greeting + ready);
              unsigned char heard[256];
              recv(socket, heard, greeting.size() + 2, MSG_WAITALL);
              recv(socket, heard, heard[greeting.size() + 1], MSG_WAITALL);
              const std::string delimiter = type == ZMQ_REP ? "\x01\0"s : "";
              ask(socket, delimiter + "\0\x80"s + std::string(PAYLOAD_LENGTH, 'x'), false, load, rounds);
          }) {
        const int noLimit = 0;  // a ROUTER drops what is beyond it
        zmq_setsockopt(d_socket, ZMQ_SNDHWM, &noLimit, sizeof noLimit);
        zmq_connect(d_socket, ("tcp://127.0.0.1:" + std::to_string(d_listener.port())).c_str());
    }
    ~Libzmq() {
        zmq_close(d_socket);
        zmq_ctx_term(d_context);
    }

    void answer(int numRequests) {
        char frame[PAYLOAD_LENGTH];
        for (int i = 0; i < numRequests; ++i) {
            if (type == ZMQ_ROUTER) zmq_send(d_socket, frame, zmq_recv(d_socket, frame, sizeof frame, 0), ZMQ_SNDMORE);
            zmq_send(d_socket, frame, zmq_recv(d_socket, frame, sizeof frame, 0), 0);
        }
    }

private:
    const Listener d_listener;
    const Process d_asker;
    void* const d_context = zmq_ctx_new();
    void* const d_socket = zmq_socket(d_context, type);
};

template <class Answerer>
void measure(benchmark::State& state, Load load) {
    const Shared<Rounds> rounds;
    Answerer answerer(load, rounds.get());
    while (state.KeepRunningBatch(load.numRequests)) {
        ++rounds->numWanted;
        answerer.answer(load.numRequests);
        while (rounds->numDone < rounds->numWanted) usleep(1000);
        state.SetIterationTime(1e-9 * rounds->nsPerRequest * load.numRequests);
    }
}

const bool s_isRegistered = [] {
    const auto add = [](const char* name, void (*function)(benchmark::State&, Load), Load load) {
        benchmark::RegisterBenchmark(name, function, load)->UseManualTime()->MinTime(0.1)->Repetitions(5);
    };
    add("answering one request at a time/ours", measure<Ours>, {1, 5'000});
    add("answering one request at a time/libzmq", measure<Libzmq<ZMQ_REP>>, {1, 5'000});
    add("answering 1000 outstanding/ours", measure<Ours>, {1000, 50'000});
    add("answering 1000 outstanding/libzmq", measure<Libzmq<ZMQ_ROUTER>>, {1000, 50'000});
    return true;
}();

}  // namespace
