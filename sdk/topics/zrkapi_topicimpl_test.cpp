#include "zrkapi_topicimpl.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(Topic, hasOneHandle) {
    const Ref<ServiceImpl> service = make<ServiceImpl>(Name("//ns/svc"));
    zrkapi_Topic* const topic = make<TopicImpl>(-2, 0, "//ns/svc/x", "//ns/svc/x", service).detach();
    zrkapi_Topic* const other = make<TopicImpl>(-2, 0, "//ns/svc/x", "//ns/svc/x", service).detach();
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
    const Ref<TopicImpl> topic = make<TopicImpl>(-2, 0, "//ns/svc/x", "//ns/svc/x", nullptr);
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 0);
    topic->addCreation();
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 0);
    topic->setSubscriptionState(TopicImpl::CONTRIBUTED);
    EXPECT_EQ(zrkapi_Topic_isActive(topic.get()), 1);
}

TEST(Topic, keepsItsFirstSequenceModeAndNeverLowersItsNumber) {
    const Ref<TopicImpl> topic = make<TopicImpl>(-2, 0, "//ns/svc/x", "//ns/svc/x", nullptr);
    EXPECT_EQ(topic->decideSequenceMode(TopicImpl::LOCAL), TopicImpl::UNDECIDED);
    EXPECT_EQ(topic->decideSequenceMode(TopicImpl::GLOBAL), TopicImpl::LOCAL);
    EXPECT_EQ(topic->sequenceMode(), TopicImpl::LOCAL);

    EXPECT_EQ(topic->recapSequenceNumber(), 1);
    EXPECT_EQ(topic->nextSequenceNumber(), 2);
    topic->raiseSequenceNumber(1);
    EXPECT_EQ(topic->recapSequenceNumber(), 2);
    topic->raiseSequenceNumber(INT32_MAX);
    EXPECT_EQ(topic->nextSequenceNumber(), INT32_MIN);
}

TEST(Topic, mayBeNull) {
    EXPECT_EQ(zrkapi_Topic_create(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Topic_service(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Topic_isActive(nullptr), 0);
    zrkapi_Topic_destroy(nullptr);
}
