// What it costs a tick that its server is an instance of a cluster, whose subscription shares the connection. And a
// fail-over: from the moment at which the first of two servers closes to a tick of each subscription from the second.
//
// A session is connected to both servers, and nats.c connects to the second when the first has gone, without a pause.
// The servers of both have their bytes ready, and write them at once. A session also reads a result for each
// subscription, and gives the program two status messages of each; nats.c has neither.
#include "network_server.h"
#include "receivers.h"

namespace {

using namespace bench;

// Between the benchmark and its first server.
struct Closing {
    std::atomic<bool> isWanted;
    std::atomic<int64_t> doneAtNs;
};

// Each stream has one tick from each server.
class TwoRounds {
public:
    explicit TwoRounds(const Market& market) : d_numStreams(market.numStreams) {
        for (int stream = 0; stream < d_numStreams; ++stream) d_missing += 2 * market.sumRead(stream);
    }

    Closing* closing() const { return d_closing.get(); }

    void add(double sum) {
        d_missing -= sum;
        if (++d_numTicks % d_numStreams != 0) return;
        d_endNs = nowNs();
        d_hasEnded.release();
    }

    double failOver() {  // nanoseconds; NaN for a run that doesn't count
        if (!d_hasEnded.try_acquire_for(PATIENCE)) return NAN;
        d_closing->isWanted = true;
        return d_hasEnded.try_acquire_for(PATIENCE) && d_missing == 0 ? double(d_endNs - d_closing->doneAtNs) : NAN;
    }

private:
    const int d_numStreams;
    const Shared<Closing> d_closing;
    int d_numTicks = 0;
    double d_missing = 0;
    int64_t d_endNs = 0;
    std::binary_semaphore d_hasEnded{0};
};

double failOverOurs(const Market& market) {
    using namespace Tarnwell::network;
    TwoRounds rounds(market);
    const auto first = market.serveOneRound([&](Server& server) {
        while (!rounds.closing()->isWanted) usleep(1000);
        run([&] {
            rounds.closing()->doneAtNs = nowNs();
            server.behave({Behaviour::GONE});
        });
    });
    const auto second = market.serveOneRound();
    const auto onTick = [&](double sum) { rounds.add(sum); };
    Subscriber subscriber(market, BY_NAME, {first->port(), second->port()}, onTick, 8 * market.numStreams);
    subscriber.subscribe();
    return rounds.failOver();
}

// As much of a server as nats.c needs: a tick for each subscription, whose subject is the number of its stream.
void serveNats(const Market& market, const Listener& listener, Closing* closing) {
    std::vector<std::string> ticks;  // it numbers its subscriptions from 1
    for (int stream = 0; stream < market.numStreams; ++stream) {
        ticks.push_back(natsMessage(market.payload(&stream), std::to_string(stream), stream + 1));
    }
    const int socket = listener.accept(), isOn = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
    sendAll(socket, "INFO {\"max_payload\":1024}\r\n");
    std::string heard;
    while (!closing || !closing->isWanted) {
        char buffer[64 * 1024];
        if (pollfd wanted{socket, POLLIN, 0}; poll(&wanted, 1, 1) <= 0) continue;
        const ssize_t count = read(socket, buffer, sizeof buffer);
        if (count <= 0) return;
        heard.append(buffer, count);
        std::string answers;
        size_t start = 0;
        for (size_t end; (end = heard.find("\r\n", start)) != std::string::npos; start = end + 2) {
            const std::string_view line(&heard[start], end - start);
            if (line == "PING") answers += "PONG\r\n";
            if (line.starts_with("SUB ")) answers += ticks.at(std::atoi(&line[4]));
        }
        heard.erase(0, start);
        sendAll(socket, answers);
    }
    closing->doneAtNs = nowNs();
    close(socket);
}

double failOverNats(const Market& market) {
    struct Receiver {
        const Market& market;
        TwoRounds rounds;
    } receiver{market, TwoRounds(market)};
    const Listener first, second;
    const Process firstServer([&] { serveNats(market, first, receiver.rounds.closing()); });
    const Process secondServer([&] { serveNats(market, second, nullptr); });

    const std::string host = "nats://127.0.0.1:";
    const std::string urls[] = {host + std::to_string(first.port()), host + std::to_string(second.port())};
    const char* servers[] = {urls[0].c_str(), urls[1].c_str()};
    natsOptions* options = nullptr;
    natsOptions_Create(&options);
    natsOptions_SetServers(options, servers, 2);
    natsOptions_SetNoRandomize(options, true);
    natsOptions_SetReconnectWait(options, 0);
    natsOptions_SetReconnectJitter(options, 0, 0);
    natsOptions_UseGlobalMessageDelivery(options, true);  // one thread for all subscriptions, like ours
    natsConnection* connection = nullptr;
    if (natsConnection_Connect(&connection, options) != NATS_OK) std::abort();

    const auto receive = [](natsConnection*, natsSubscription*, natsMsg* message, void* closure) {
        Receiver& self = *static_cast<Receiver*>(closure);
        self.rounds.add(readPayload(self.market, natsMsg_GetData(message)));
        natsMsg_Destroy(message);
    };
    std::vector<natsSubscription*> subscriptions(market.numStreams);
    for (int stream = 0; stream < market.numStreams; ++stream) {
        natsConnection_Subscribe(&subscriptions[stream], connection, std::to_string(stream).c_str(), receive,
                                 &receiver);
    }
    const double nanoseconds = receiver.rounds.failOver();
    std::ranges::for_each(subscriptions, natsSubscription_Destroy);
    natsConnection_Destroy(connection);
    natsOptions_Destroy(options);
    nats_CloseAndWait(0);
    return nanoseconds;
}

template <double (*measure)(const Market&)>
void failOver(benchmark::State& state, const Scenario& scenario) {
    report(state, measure(scenario.market));
}

const bool s_isRegistered = [] {
    const Scenario plain{{100, 1, 4, 3, 100'000}, BY_NAME, PROCESS_TIME, 10};
    Scenario cluster = plain;
    cluster.market.isInCluster = true;
    add("a tick a packet from a cluster, whole process/ours", receive<Ours>, cluster);
    add("a tick a packet from a cluster, whole process/plain server", receive<Ours>, plain);
    add("a tick a packet from a cluster, whole process/nats.c", receive<Nats>, plain);

    const auto subscriptions = [](int count) { return Scenario{{count, 1, 4, 3, 0}, BY_NAME, {}, 0}; };
    add("fail-over of 1,000 subscriptions/ours", failOver<failOverOurs>, subscriptions(1000));
    add("fail-over of 1,000 subscriptions/nats.c", failOver<failOverNats>, subscriptions(1000));
    add("fail-over of 50,000 subscriptions/ours", failOver<failOverOurs>, subscriptions(50'000));
    add("fail-over of 50,000 subscriptions/of 25,000", failOver<failOverOurs>, subscriptions(25'000));
    return true;
}();

}  // namespace
