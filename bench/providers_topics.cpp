// Whether a provider's work grows only as its topics do: each scenario beside itself with half as many, which should
// take half the time. Both end when the event handler has had the last topic's last message.
#include <benchmark/benchmark.h>

#include <latch>

#include "providers_session.h"

using namespace bench;
using namespace Tarnwell;

namespace {

std::string topicOf(const char* service, int number) { return service + ("/security/" + std::to_string(number)); }

ProviderSession::Handler counting(const char* type, std::latch* numLeft) {
    return [numLeft, name = zrkapi_Name_create(type)](zrkapi_ProviderSession*, int, zrkapi_Message* message) {
        if (zrkapi_Message_messageType(message) == name) numLeft->count_down();
    };
}

int64_t createTopics(const char* service, int numTopics) {
    const StandIn server(defineServices);
    std::latch numLeft(numTopics);
    const ProviderSession session(server.port(), service, ZRKAPI_REGISTRATIONPARTS_PUBLISHING,
                                  counting("TopicCreated", &numLeft));
    zrkapi_TopicList* const list = zrkapi_TopicList_create(nullptr);
    const zrkapi_CorrelationId unset{};
    for (int i = 0; i < numTopics; ++i) check(zrkapi_TopicList_add(list, topicOf(service, i).c_str(), &unset));

    const int64_t start = nowNs();
    check(zrkapi_ProviderSession_createTopics(session, list, ZRKAPI_RESOLVEMODE_DONT_REGISTER_SERVICES, nullptr));
    numLeft.wait();
    const int64_t time = nowNs() - start;
    zrkapi_TopicList_destroy(list);
    return time;
}

// The server asks for a thousand topics at a time, and closes the connection when it has all replies.
int64_t subscribeAndLose(const char* service, int numTopics) {
    const Shared<std::atomic<int64_t>> start;
    const StandIn server(defineServices, [&](network::Server& server) {
        auto& providers = server.subject<network::Providers>();
        const network::Registration provider = providers.awaitRegistration(PLAIN_CODE);
        std::latch numUnanswered(numTopics);
        start->store(nowNs());
        for (int i = 0; i < numTopics;) {
            std::vector<std::string> topics(1000);
            for (std::string& topic : topics) topic = topicOf(service, i++);
            providers.subscribe(provider, topics, 0, [&](const network::Packet*) { numUnanswered.count_down(); });
        }
        numUnanswered.wait();
        server.behave({network::Behaviour::GONE}, provider.peer.number());
    });
    std::latch numLeft(numTopics);
    const ProviderSession session(server.port(), service, ZRKAPI_REGISTRATIONPARTS_PUBLISHING,
                                  counting("TopicUnsubscribed", &numLeft));
    numLeft.wait();
    return nowNs() - start->load();
}

const bool s_isRegistered = [] {
    const auto add = [](const std::string& scenario, int64_t (*run)(const char*, int), const char* service) {
        for (const auto& [name, numTopics] : {std::pair("/ours", 100'000), {"/half as many", 50'000}}) {
            const auto measure = [=, numTopics = numTopics](benchmark::State& state) {
                for (auto _ : state) state.SetIterationTime(1e-9 * run(service, numTopics));
            };
            benchmark::RegisterBenchmark((scenario + name).c_str(), measure)
                ->UseManualTime()
                ->Iterations(1)
                ->Repetitions(5);
        }
    };
    add("creating 100,000 topics", createTopics, PLAIN_SERVICE);
    add("resolving and creating 100,000 topics", createTopics, RESOLVED_SERVICE);
    add("100,000 subscriptions and their loss", subscribeAndLose, PLAIN_SERVICE);
    return true;
}();

}  // namespace
