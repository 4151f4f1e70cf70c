/*
 * Repeats the whole life of a registered service, on one session and one server, and checks that
 * nothing stays behind. Each cycle deregisters, opens another service in a new version, registers
 * again, publishes one tick to one subscriber and deletes the topic. The constructor registers
 * first, so that the first cycle has something to withdraw.
 */
#include "stress_registrar.h"

#include "kit_leftovers.h"
#include "kit_options.h"
#include "kit_publishing.h"
#include "kit_securelog.h"
#include "network_contributions.h"
#include "network_metadata.h"
#include "network_providers.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

using network::Contributions;
using network::Metadata;
using network::Providers;

constexpr int NUM_CYCLES = 30;
constexpr const char* TOPIC = "//zrk/quotes/ticker/a";

void check(const testing::AssertionResult& result) {
    if (!result) fail(result.message());
}

class Registrar {
public:
    Registrar() {
        d_publisher.start();
        d_lentFirst = d_publisher.offer(Providers::QUOTES);
    }

    void withdrawAndRegister() {
        kit::require(zrkapi_ProviderSession_deregisterService(d_publisher, Providers::QUOTES));
        openNewVersion();
        // The pointer from the first offer stands for the version; opening another service in
        // between mustn't change what is lent.
        if (d_publisher.offer(Providers::QUOTES) != d_lentFirst) fail("The same version is lent as another service");
        const kit::Topic topic = d_publisher.create(TOPIC);

        Providers& providers = d_server.subject<Providers>();
        providers.subscribe(providers.awaitRegistration(Providers::QUOTES_CODE), {TOPIC});
        d_publisher.await("TopicRecap");
        const kit::Formatter event(d_lentFirst);
        kit::require(d_publisher.publish(event.message("Quote", topic).set("bid", 1)));
        (void)d_server.await({network::MessageType::SUBSCRIPTION_DATA});
        // Recorded packets would otherwise pile up from cycle to cycle and look like a leak.
        d_server.forgetPackets();

        zrkapi_Topic* deleted = topic;
        kit::require(zrkapi_ProviderSession_deleteTopics(d_publisher, &deleted, 1));
    }

private:
    // Of a service that keeps a secure log, and is never lent.
    void openNewVersion() {
        apisvsch::ServiceDefinition definition = network::definitionOf("quotes");
        definition.service.erase(definition.service.begin());
        definition.service.front().version = "1.0.0." + std::to_string(++d_version);
        d_server.subject<Metadata>().define(kit::SecureLog::enabledIn(definition));
        kit::require(zrkapi_AbstractSession_openService(d_publisher.abstract(), Contributions::NAME));
    }

    network::Server d_server;
    kit::Publisher d_publisher{kit::Options(d_server.port())};
    zrkapi_Service* d_lentFirst = nullptr;
    int d_version = 0;
};

}  // namespace

void registerAgainAndAgain() {
    const kit::SecureLog log;
    Registrar registrar;
    const auto work = [&] {
        for (int cycle = 0; cycle < NUM_CYCLES; ++cycle) registrar.withdrawAndRegister();
    };
    // A first run that isn't measured, so that what is allocated once and kept doesn't count.
    // Descriptors and threads are also compared with those after it.
    work();
    const kit::Leftovers before;
    check(kit::leavesNoMemory(work));
    check(before.noDescriptorsOrThreads());
}

}  // namespace Tarnwell::stress
