#include "zrkapi_topicimplregistry.h"

#include <gmock/gmock.h>

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

Ref<ServiceImpl> makeRegistered() {
    auto service = make<ServiceImpl>(Name("//ns/svc"));
    service->registeredForPublishing = true;
    return service;
}

struct TopicRegistry : testing::Test {
    Ref<ServiceImpl> service = makeRegistered();
    TopicImplRegistry registry{[this](std::string_view name) {
                                   const bool isKnown = name == "//ns/svc" || name == "//ns/SVC";
                                   return isKnown ? service : nullptr;
                               },
                               1};
};

}  // namespace

TEST_F(TopicRegistry, hasOneTopicForAllSpellingsOfItsService) {
    const Ref<TopicImpl> topic = registry.createTopic("//ns/SVC/x/y");
    EXPECT_EQ(topic->id, -2);
    EXPECT_EQ(topic->topicString(), "//ns/SVC/x/y");
    EXPECT_EQ(topic->key, "//ns/svc/x/y");
    EXPECT_EQ(registry.createTopic("//ns/svc/x/y"), topic);
    EXPECT_EQ(registry.find(-2), topic);

    const Ref<TopicImpl> other = registry.createTopic("//ns/svc/X/y");
    EXPECT_EQ(other->id, -3);
    EXPECT_THAT(registry.topicsOfService(service.get()), ElementsAre(topic, other));
    EXPECT_TRUE(registry.topicsOfService(nullptr).empty());
    EXPECT_FALSE(registry.createTopic("//ns/other/x"));
    service->registeredForPublishing = false;
    EXPECT_FALSE(registry.createTopic("//ns/svc/x/y"));
}

TEST_F(TopicRegistry, neverUsesAnIdAgain) {
    const Ref<TopicImpl> topic = registry.createTopic("//ns/svc/x");
    EXPECT_EQ(registry.remove(topic->id), 0);
    EXPECT_EQ(registry.remove(topic->id), 1);
    EXPECT_FALSE(registry.find(topic->id));
    EXPECT_EQ(registry.createTopic("//ns/svc/x")->id, -3);
}

TEST_F(TopicRegistry, givesAServiceThatIsRegisteredAgainTopicsOfItsOwn) {
    const Ref<TopicImpl> old = registry.createTopic("//ns/svc/x");
    service = makeRegistered();
    const Ref<TopicImpl> topic = registry.createTopic("//ns/svc/x");
    EXPECT_EQ(topic->service, service);
    EXPECT_EQ(registry.remove(old->id), 0);
    EXPECT_EQ(registry.createTopic("//ns/svc/x"), topic);
}

TEST_F(TopicRegistry, knowsControlTopics) {
    EXPECT_TRUE(registry.createTopic("//ns/svc/ZRK:CONTROL/TOPICLIST/all")->isControlTopic());
    EXPECT_TRUE(registry.createTopic("//ns/svc/ZRKCONTROL/TOPICLIST")->isControlTopic());
    EXPECT_FALSE(registry.createTopic("//ns/svc/ZRK:CONTROL/TOPIC")->isControlTopic());
    EXPECT_FALSE(registry.createTopic("//ns/svc/x/ZRKCONTROL/TOPICLIST")->isControlTopic());
}
