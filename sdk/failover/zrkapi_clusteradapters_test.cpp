#include "zrkapi_clusteradapters.h"

#include <gtest/gtest.h>

#include "apimsg_subscription.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"
#include "zrkapi_serviceavailabilitymap.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_testservicemanager.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {
namespace {

using apimsg::MessageType;

// With an event without fields for each stream.
qenbb::Blob ticksOf(std::initializer_list<uint64_t> streamIds) {
    std::string bytes(8 + 16 * streamIds.size(), '\0');
    qors::storeBigEndian<uint32_t>(&bytes[4], uint32_t(streamIds.size()));
    char* event = &bytes[8];
    for (const uint64_t id : streamIds) {
        qors::storeBigEndian<uint64_t>(event, id);
        event[13] = 4;  // words
        event += 16;
    }
    return qenbb::BlobUtil::copyOf(bytes);
}

TEST(ClusterAdapters, passOnOnlyPacketsWithATickOfTheClusterSubscription) {
    TestSessionContext context;
    const ConnectionContext connection = context.proxy->connect(0), other = context.proxy->connect(1);
    const auto services = std::make_shared<TestServiceManager>();
    const auto service = make<ServiceImpl>(Name("//zrk/apiclstr"));
    services->services.set("//zrk/apiclstr", service);
    context.serviceConnectionView->setServiceConnection(connection, service);
    const auto domains = std::make_shared<RoutingDomainManager>(SessionParametersImpl());
    domains->connectionUp(false, {"server0", connection}, 0);
    SubscriptionManagerSettings settings;
    settings.serviceManager = services;
    settings.serviceAvailabilityMap =
        std::make_shared<ServiceAvailabilityMap>(std::make_shared<AuthorizationLayer>(domains, 1), 1);
    settings.pointOfPresenceIdList = std::make_shared<PointOfPresenceIdList>();
    settings.pointOfPresenceIdMap = std::make_shared<PointOfPresenceIdMap>();

    int numDataEvents = 0;
    const auto manager = ClusterAdapters::subscriptionManager(context, settings)([&](Ref<EventImpl> event) {
        numDataEvents += event->eventType() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA;
        return PublishResult::QUEUED;
    });
    SubscriptionListImpl list;
    list.entries.push_back({CorrelationIdUtil::generate(), "//zrk/apiclstr/cluster_update"});
    ASSERT_EQ(manager->subscribe(list, connection), 0);
    apimsg::SubscriptionResponse response;
    response.subscriptionResult.emplace_back().uts = list.entries[0].subscription;
    response.subscriptionResult[0].subscriptionStreamId = 7;
    qenbb::Blob payload(context.blobBufferFactory.get());
    ASSERT_EQ(SessionUtil::berEncode(&payload, response), 0);
    apimsg::MessageProlog header(MessageType::SUBSCRIPTION_RESPONSE, 0);
    header.setEncoding(apimsg::Encoding::e_BER);
    context.provider->answer(0, RequestResult::FINAL_RESPONSE, header, payload);

    const apimsg::MessageProlog data(MessageType::SUBSCRIPTION_DATA, 0);
    manager->processMessage(data, ticksOf({6, 8}), connection);
    manager->processMessage(data, ticksOf({7}), other);
    EXPECT_EQ(numDataEvents, 0);
    manager->processMessage(data, ticksOf({6, 7}), connection);
    EXPECT_EQ(numDataEvents, 1);
    EXPECT_TRUE(context.takeEvents().empty());
}

}  // namespace
}  // namespace Tarnwell
