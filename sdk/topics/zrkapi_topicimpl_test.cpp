#include "zrkapi_topicimpl.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(Topic, hasOneHandle) {
    struct Service : zrkapi_Service {};
    const Ref<zrkapi_Service> service = make<Service>();
    zrkapi_Topic* const topic = make<TopicImpl>(-2, "//ns/svc/x", "//ns/svc/x", service).detach();
    zrkapi_Topic* const other = make<TopicImpl>(-2, "//ns/svc/x", "//ns/svc/x", service).detach();
    EXPECT_EQ(zrkapi_Topic_create(topic), topic);
    EXPECT_EQ(zrkapi_Topic_compare(topic, topic), 0);
    EXPECT_EQ(zrkapi_Topic_compare(topic, other), -zrkapi_Topic_compare(other, topic));
    EXPECT_NE(zrkapi_Topic_compare(topic, other), 0);
    zrkapi_Topic_destroy(topic);
    EXPECT_EQ(zrkapi_Topic_service(topic), service.get());
    zrkapi_Topic_destroy(topic);
    zrkapi_Topic_destroy(other);
}

TEST(Topic, isActiveWhileItIsCreatedAndSubscribed) {
    const Ref<TopicImpl> topic = make<TopicImpl>(-2, "//ns/svc/x", "//ns/svc/x", nullptr);
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 0);
    topic->numCreations = 1;
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 0);
    topic->subscriptionState = 1;
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 1);
}

TEST(Topic, mayBeNull) {
    EXPECT_EQ(zrkapi_Topic_create(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Topic_service(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Topic_isActive(nullptr), 0);
    zrkapi_Topic_destroy(nullptr);
}
