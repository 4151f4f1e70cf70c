// Any payload is data of a cluster subscription, twice: it goes through the handler into the routing domains.
#include "network_cluster.h"
#include "network_metadata.h"
#include "zrkapi_clusterservicehandler.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_testsessioncontext.h"
#include "zrkapi_testticks.h"

using namespace Tarnwell;

namespace {

struct Collaborators : ClusterServiceHandler::IPlatformController, ClusterServiceHandler::ISubscriptionManager {
    void addInstance(int, const ClusterServiceHandler::ClusterInstance& instance) override {
        if (instance.port < 1 || instance.port > 65535) std::abort();
    }
    void removeInstance(const PointOfPresenceId&) override {}
    void isolatedSuccess(const ConnectionContext&) override {}
    void clusterSuccess(const ConnectionContext&) override {}

    int subscribe(const SubscriptionListImpl& list, const ConnectionContext&) override {
        id = list.entries.front().id;
        return 0;
    }
    void connectionDown(const ConnectionContext&) override {}
    void processMessage(const apimsg::MessageProlog&, const qenbb::Blob&, const ConnectionContext&) override {}

    OwnedCorrelationId id;
    EventPublisher publisher;
};

struct Scene {
    Scene() {
        setenv("ZRKAPI_LOGLEVEL", "OFF", false);
        LoggingUtil::initialize();
        TestPlatformProxy::Connection& server = context.proxy->connection(connection);
        server.type = PlatformProxy::NAMED_SERVER;
        server.pointOfPresenceId = "p1";
        server.properties["CLUSTER_INFO_SUPPORTED"] = "1";
    }

    TestSessionContext context;
    const ConnectionContext connection = context.proxy->connect(0);
    const Ref<ServiceImpl> service =
        MetadataManagerUtil::createServiceFromDefinition(network::Cluster::NAME, network::definitionOf("apiclstr"));
    const std::shared_ptr<TickDeliveryContext> delivery =
        std::make_shared<TickDeliveryContext>(context.adminServiceHolder, false);
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Scene& scene = *new Scene;
    const auto domains = std::make_shared<RoutingDomainManager>(SessionParametersImpl());
    const auto others = std::make_shared<Collaborators>();
    const auto makeSubscriptionManager = [&](const EventPublisher& publisher) {
        others->publisher = publisher;
        return others;
    };
    const auto handler = ClusterServiceHandler::create(
        scene.context, {1, domains, others, makeSubscriptionManager, std::chrono::seconds(5)});
    handler->connectionUp(scene.connection);

    const TickDeliveryInfo record{others->id, scene.service};
    for (int time = 0; time < 2; ++time) {
        const auto event = SubscriptionDataEventImpl::create(
            scene.delivery, TestTicks::share({reinterpret_cast<const char*>(data), size}), scene.connection);
        event->takeLists([&](const auto&) { return TickDeliveryList::create(scene.connection, {&record, 1}); });
        others->publisher(event);
    }
    scene.context.settle();
    for (const Ref<MessageImpl>& message : scene.context.takeMessages()) TestTicks::print(*message);
    std::ostringstream() << *domains;
    return 0;
}
