#include "network_resolvers.h"

#include "apimsg_topicstring.h"
#include "network_testclient.h"

namespace Tarnwell::network {
namespace {

using namespace apimsg;

TEST(Resolvers, renameAndRefuseOnBothRoads) {
    Server server;
    TestClient client(server);
    Resolvers& resolvers = server.subject<Resolvers>();
    resolvers.resolveTo("b", "B");
    resolvers.refuse("c", "No");
    resolvers.setTopicsPerPacket(2);

    client.send(1206, Resolvers::PUBLISHER_RESOLUTION_CODE, ResolveRequest{{"a", "b", "c"}, {}, {}});
    const Packet partial = client.next(), last = client.next();
    EXPECT_EQ(std::tuple(partial.messageType(), partial.header.flags(), last.header.flags()), std::tuple(1207, 1, 0));
    const auto results = partial.payload.decode<ResolveResponse>().value().resolveResult;
    EXPECT_EQ(results.at(0).uniqueTopicString, "a");
    EXPECT_EQ(results.at(1).uniqueTopicString, "B");
    EXPECT_EQ(last.payload.decode<ResolveResponse>().value().resolveResult.at(0).responseCode.resultText, "No");

    client.send(1214, Resolvers::OBJECT_ID_CODE, ObjectIdResolveRequest{{{"c", "", 0}, {"b", "", 1}}});
    const auto response = client.next().payload.decode<ObjectIdResolveResponse>().value();
    const auto& objects = response.get<ObjectIdResolveResponse::objectIdResolveResult>();
    EXPECT_EQ(objects.at(0).resolveError.value().errorMessage, "No");
    EXPECT_EQ(std::tuple(objects.at(1).resolvedTopicString, objects.at(1).correlationId), std::tuple("B", 1));
}

}  // namespace
}  // namespace Tarnwell::network
