#include "zrkapi_topicstringutil.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(TopicString, isSplitBehindItsService) {
    const struct {
        const char *text, *serviceName, *topic;
        bool isReserved = false, isControlTopicList = false;
    } cases[] = {
        {"//ns/svc/a/b?x", "//ns/svc", "a/b?x"},
        {"//ns/svc/", "//ns/svc", ""},
        {"//ns/svc", "", ""},
        {"///svc/ZRK:a", "", ""},
        {"//ns//a", "", ""},
        {"/ns/svc/a", "", ""},
        {"//ns/svc/ZRK", "//ns/svc", "ZRK"},
        {"//ns/svc/zrk:a", "//ns/svc", "zrk:a"},
        {"//ns/svc/ZRK:CONTROL/TOPIC", "//ns/svc", "ZRK:CONTROL/TOPIC", true},
        {"//ns/svc/ZRK:CONTROL/TOPICLIST/a", "//ns/svc", "ZRK:CONTROL/TOPICLIST/a", true, true},
        {"//ns/svc/ZRKCONTROL/TOPICLIST", "//ns/svc", "ZRKCONTROL/TOPICLIST", false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(TopicStringUtil::serviceName(c.text), c.serviceName);
        EXPECT_EQ(TopicStringUtil::topic(c.text), c.topic);
        EXPECT_EQ(TopicStringUtil::hasTopic(c.text), *c.topic != '\0');
        EXPECT_EQ(TopicStringUtil::isReserved(c.text), c.isReserved);
        EXPECT_EQ(TopicStringUtil::isControlTopicList(c.text), c.isControlTopicList);
    }
}

TEST(TopicString, losesItsQueryOrItsService) {
    EXPECT_EQ(TopicStringUtil::removeQuery("//ns/svc/a?x=1?y=2"), "//ns/svc/a");
    EXPECT_EQ(TopicStringUtil::removeQuery("//ns/svc/a"), "//ns/svc/a");
    EXPECT_EQ(TopicStringUtil::withServiceName("//ns/svc/a/b", "//other/name"), "//other/name/a/b");
}
