#include "zrkapi_pendingrecaprequestsmap.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(PendingRecapRequests, giveEachRequestToOneTaker) {
    const auto requestFor = [](int64_t topicId) {
        return std::make_shared<RecapRequestContext>(RecapRequestContext{
            make<TopicImpl>(topicId, 0, "", "", nullptr), RecapRequestContext::RESUBSCRIPTION, NO_CONNECTION});
    };
    PendingRecapRequestsMap requests;
    const auto first = requestFor(-2);
    EXPECT_TRUE(requests.add(1, first));
    EXPECT_FALSE(requests.add(1, requestFor(-3)));
    EXPECT_EQ(requests.find(1), first);
    EXPECT_EQ(requests.take(1), first);
    EXPECT_FALSE(requests.take(1));

    for (const int key : {2, 3, 4}) requests.add(key, requestFor(key == 4 ? -3 : -2));
    EXPECT_EQ(requests.removeByTopicHandles({}), 0u);
    EXPECT_EQ(requests.removeByTopicHandles({-2, -9}), 2u);
    EXPECT_FALSE(requests.find(2));
    EXPECT_TRUE(requests.find(4));
}
