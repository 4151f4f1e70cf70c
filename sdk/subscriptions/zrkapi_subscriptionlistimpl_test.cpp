#include "zrkapi_subscriptionlistimpl.h"

#include <gtest/gtest.h>

#include <memory>

#include "zrkapi_subscriptionstringutil.h"

using namespace Tarnwell;

namespace {

struct Destroy {
    void operator()(zrkapi_SubscriptionList* list) const { zrkapi_SubscriptionList_destroy(list); }
};

struct SubscriptionList : testing::Test {
    const std::unique_ptr<zrkapi_SubscriptionList, Destroy> owned{zrkapi_SubscriptionList_create()};
    zrkapi_SubscriptionList* const list = owned.get();
    zrkapi_CorrelationId id{};

    int add(const char* subscription) {
        return zrkapi_SubscriptionList_add(list, subscription, &id, nullptr, nullptr, 0, 0);
    }
    std::string stringAt(size_t index) {
        const char* subscription = "?";
        EXPECT_EQ(zrkapi_SubscriptionList_topicStringAt(list, &subscription, index), 0);
        return subscription ? subscription : "NULL";
    }
};

}  // namespace

TEST(SubscriptionString, needsATopicAfterItsService) {
    for (const char* text : {"ABC", "/ticker/ABC", "/a//b", "//zrk/mktdata/ABC", "//zrk/mktdata/a/b", "//a/b//"}) {
        EXPECT_TRUE(SubscriptionStringUtil::isValidSubscriptionString(text)) << text;
    }
    for (const char* text :
         {"", "/", "//", "///", "//zrk", "//zrk/", "//zrk/mktdata", "//zrk/mktdata/", "//zrk//x/y"}) {
        EXPECT_FALSE(SubscriptionStringUtil::isValidSubscriptionString(text)) << text;
    }
}

TEST_F(SubscriptionList, joinsFieldsAndOptions) {
    const char* fields[] = {"", "BID", nullptr, "ASK"};
    const char* options[] = {"interval=1", "delayed"};
    const struct {
        size_t numFields, numOptions;
        const char* expected;
    } cases[] = {
        {0, 0, "S"},
        {1, 0, "S"},
        {2, 0, "S?fields=BID"},
        {4, 2, "S?fields=BID,ASK&interval=1&delayed"},
        {0, 2, "S?interval=1&delayed"},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        ASSERT_EQ(zrkapi_SubscriptionList_add(list, "S", &id, fields, options, cases[i].numFields, cases[i].numOptions),
                  0);
        EXPECT_EQ(stringAt(i), cases[i].expected);
    }
}

TEST_F(SubscriptionList, generatesIdsThatAreUnset) {
    zrkapi_CorrelationId first, second;
    EXPECT_EQ(add("A"), 0);
    EXPECT_EQ(add("B"), 0);
    EXPECT_EQ(id.valueType, unsigned{ZRKAPI_CORRELATION_UNSET});
    ASSERT_EQ(zrkapi_SubscriptionList_correlationIdAt(list, &first, 0), 0);
    ASSERT_EQ(zrkapi_SubscriptionList_correlationIdAt(list, &second, 1), 0);
    EXPECT_EQ(first.valueType, unsigned{ZRKAPI_CORRELATION_AUTOGEN});
    EXPECT_EQ(second.value.intValue, first.value.intValue + 1);
}

TEST_F(SubscriptionList, refusesAnInvalidString) {
    constexpr int illegal = ZRKAPI_ERROR_ILLEGAL_ARG;
    const char* fields[] = {"BID"};
    EXPECT_EQ(add("//zrk/mktdata"), illegal);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(illegal), "Invalid subscription string: //zrk/mktdata");
    EXPECT_EQ(zrkapi_SubscriptionList_addResolved(list, "/", &id), illegal);
    EXPECT_EQ(zrkapi_SubscriptionList_add(list, nullptr, &id, fields, nullptr, 1, 0), illegal);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(illegal), "Invalid subscription string: ");
    EXPECT_EQ(zrkapi_SubscriptionList_size(list), 0);
}

TEST_F(SubscriptionList, takesAnEntryWithoutString) {
    int isResolved = -1;
    EXPECT_EQ(add(nullptr), 0);
    EXPECT_EQ(zrkapi_SubscriptionList_addResolved(list, "", &id), 0);
    EXPECT_EQ(stringAt(1), "NULL");
    EXPECT_EQ(zrkapi_SubscriptionList_isResolvedAt(list, &isResolved, 1), 0);
    EXPECT_EQ(isResolved, 0);

    EXPECT_EQ(zrkapi_SubscriptionList_addResolved(list, "A", &id), 0);
    EXPECT_EQ(zrkapi_SubscriptionList_isResolvedAt(list, &isResolved, 2), 0);
    EXPECT_EQ(isResolved, 1);
}

TEST_F(SubscriptionList, canBeAppendedToItself) {
    add("A");
    add("B");
    EXPECT_EQ(zrkapi_SubscriptionList_append(list, list), 0);
    ASSERT_EQ(zrkapi_SubscriptionList_size(list), 4);
    EXPECT_EQ(stringAt(2) + stringAt(3), "AB");

    const char* subscription = nullptr;
    int isResolved = 0;
    EXPECT_EQ(zrkapi_SubscriptionList_topicStringAt(list, &subscription, 4), ZRKAPI_ERROR_INDEX_OUT_OF_RANGE);
    EXPECT_EQ(zrkapi_SubscriptionList_correlationIdAt(list, &id, 4), ZRKAPI_ERROR_INDEX_OUT_OF_RANGE);
    EXPECT_EQ(zrkapi_SubscriptionList_isResolvedAt(list, &isResolved, 4), ZRKAPI_ERROR_INDEX_OUT_OF_RANGE);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE), "Invalid SubscriptionList index");
    EXPECT_EQ(zrkapi_SubscriptionList_clear(list), 0);
    EXPECT_EQ(zrkapi_SubscriptionList_size(list), 0);
}

TEST_F(SubscriptionList, asksForACopyOfEachIdThatItAppends) {
    int numHolds = 0;
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue = {&numHolds, {}, [](zrkapi_ManagedPointer* target, const auto* source, int operation) {
                                 if (source) *target = *source;
                                 *static_cast<int*>(target->pointer) += operation;
                                 return 0;
                             }};
    add("A");
    ASSERT_EQ(zrkapi_SubscriptionList_append(list, list), 0);
    EXPECT_EQ(numHolds, 2);
    EXPECT_EQ(zrkapi_SubscriptionList_clear(list), 0);
    EXPECT_EQ(numHolds, 0);
}

TEST_F(SubscriptionList, lendsTextsThatStayWhileItGrows) {
    const char *before = nullptr, *after = nullptr;
    ASSERT_EQ(add("ABC"), 0);
    ASSERT_EQ(zrkapi_SubscriptionList_topicStringAt(list, &before, 0), 0);
    for (int i = 0; i < 8; ++i) ASSERT_EQ(zrkapi_SubscriptionList_append(list, list), 0);
    ASSERT_EQ(zrkapi_SubscriptionList_topicStringAt(list, &after, 0), 0);
    EXPECT_EQ(static_cast<const void*>(before), after);
}
