/*
 * Exercises the C functions of the event formatter against mock events and a mock message, so that
 * what is tested is the formatter's own work: its checks, the conversion of arguments and the
 * forwarding of calls. The fixture makes one formatter for a publish event and one for a response
 * event, and by default both events hand out the same mock message. A test therefore appends a
 * message first and then states what that message has to receive. Failures are compared by error
 * code and by text.
 */
#include "zrkapi_eventformatterimpl.h"

#include <gmock/gmock.h>

#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::_;
using testing::DoAll;
using testing::Eq;
using testing::Field;
using testing::NiceMock;
using testing::Return;
using testing::SetArgPointee;
using testing::VariantWith;

namespace {

// The formatter gets at this message through the pointer that an append call writes. What depth
// returns decides whether a further message may be appended.
struct MockMessage : PublishMessageInfo {
    MOCK_METHOD(int, setValue, (Name, Value), (override));
    MOCK_METHOD(int, appendValue, (Value), (override));
    MOCK_METHOD(int, pushElement, (Name), (override));
    MOCK_METHOD(int, appendElement, (), (override));
    MOCK_METHOD(int, popElement, (), (override));
    MOCK_METHOD(int, depth, (), (const, override));
};

// Both mock events report the same event type, also the one for responses. The formatter must
// therefore tell them apart by something other than eventType, which the test of the two kinds of
// event relies on.
template <class Event>
struct MockEvent : Event {
    int eventType() const override { return ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA; }
    Ref<MessageIteratorImpl> createMessageIterator() override { return nullptr; }
};

struct MockPublishEvent : MockEvent<PublishEventImpl> {
    MOCK_METHOD(int, appendMessage, (PublishMessageInfo**, zrkapi_Topic*, Name, std::optional<int>), (override));
    MOCK_METHOD(int, appendRecapMessage, (PublishMessageInfo**, const Recap&), (override));
    MOCK_METHOD(Ref<zrkapi_Topic>, findRecapTopic, (const zrkapi_CorrelationId&), (const, override));
};

struct MockResponseEvent : MockEvent<OutResponseEventImpl> {
    MOCK_METHOD(int, appendMessage, (PublishMessageInfo**, Name), (override));
};

struct Topic : zrkapi_Topic {};

// Members are built in the order of their declaration: the events before the formatters that are
// created from them, and the owners before the raw pointers taken from them. Destruction runs the
// other way, so a formatter is destroyed while its event is still referenced here.
struct EventFormatter : testing::Test {
    struct Destroy {
        void operator()(zrkapi_EventFormatter* formatter) const { zrkapi_EventFormatter_destroy(formatter); }
    };
    using Owned = std::unique_ptr<zrkapi_EventFormatter, Destroy>;

    const Ref<NiceMock<MockPublishEvent>> publishEvent = make<NiceMock<MockPublishEvent>>();
    const Ref<NiceMock<MockResponseEvent>> responseEvent = make<NiceMock<MockResponseEvent>>();
    const Owned publishFormatter{zrkapi_EventFormatter_create(publishEvent.get())};
    const Owned responseFormatter{zrkapi_EventFormatter_create(responseEvent.get())};
    zrkapi_EventFormatter* const publish = publishFormatter.get();
    zrkapi_EventFormatter* const response = responseFormatter.get();
    const Ref<zrkapi_Topic> topic = make<Topic>(), other = make<Topic>();
    const Name quote{"Quote"};
    NiceMock<MockMessage> message;

    EventFormatter() {
        // Depth 1 is a message with no element open in it, the state in which another message may
        // follow.
        ON_CALL(message, depth).WillByDefault(Return(1));
        // Writes the address of the mock through the first argument and reports success. An
        // EXPECT_CALL without an action of its own falls back on this, so the tests below still
        // get a message from the calls that they expect.
        ON_CALL(*publishEvent, appendMessage).WillByDefault(DoAll(SetArgPointee<0>(&message), Return(0)));
        ON_CALL(*publishEvent, appendRecapMessage).WillByDefault(DoAll(SetArgPointee<0>(&message), Return(0)));
        ON_CALL(*responseEvent, appendMessage).WillByDefault(DoAll(SetArgPointee<0>(&message), Return(0)));
    }
};

}  // namespace

TEST_F(EventFormatter, needsAMessageFirst) {
    // Nothing has been appended yet, so setters, pushes, pops and appends must all fail with the
    // same error, whatever their arguments. The calls are wrapped in lambdas so that one loop can
    // run and check them.
    const std::function<int()> calls[] = {
        [&] { return zrkapi_EventFormatter_setValueInt32(publish, nullptr, quote, 1); },
        [&] { return zrkapi_EventFormatter_setValueNull(publish, nullptr, quote); },
        [&] { return zrkapi_EventFormatter_pushElement(publish, nullptr, quote); },
        [&] { return zrkapi_EventFormatter_popElement(publish); },
        [&] { return zrkapi_EventFormatter_appendValueString(publish, "a"); },
        [&] { return zrkapi_EventFormatter_appendElement(publish); },
    };
    for (const auto& call : calls) EXPECT_TRUE(failsWith(call(), 0x10009, "Empty element stack"));
    EXPECT_EQ(zrkapi_EventFormatter_create(nullptr), nullptr);
}

TEST_F(EventFormatter, fillsTheMessageThatWasAppendedLast) {
    // The type is passed as text and has to arrive as the equal Name, and the 7 as an optional
    // that holds 7.
    EXPECT_CALL(*publishEvent, appendMessage(_, topic.get(), quote, Eq(7)));
    EXPECT_EQ(zrkapi_EventFormatter_appendMessageSeq(publish, "Quote", nullptr, topic.get(), 7), 0);
    // Two rules in one call: the 2 must arrive as true, not as a number, and the text "Quote" wins
    // over the Name next to it.
    EXPECT_CALL(message, setValue(quote, VariantWith<bool>(true)));
    EXPECT_EQ(zrkapi_EventFormatter_setValueBool(publish, "Quote", Name("ignored"), 2), 0);
    EXPECT_CALL(message, setValue(quote, VariantWith<std::monostate>(_)));
    EXPECT_EQ(zrkapi_EventFormatter_setValueNull(publish, nullptr, quote), 0);
    // The code 5 that the message returns must come back to the caller unchanged.
    EXPECT_CALL(message, appendValue(VariantWith<std::string>("text"))).WillOnce(Return(5));
    EXPECT_EQ(zrkapi_EventFormatter_appendValueString(publish, "text"), 5);

    // Without a sequence number the event must see an empty optional, not 0. Return(5) replaces
    // the default action, so this call fails and writes no message pointer.
    EXPECT_CALL(*publishEvent, appendMessage(_, topic.get(), quote, Eq(std::nullopt))).WillOnce(Return(5));
    EXPECT_EQ(zrkapi_EventFormatter_appendMessage(publish, nullptr, quote, topic.get()), 5);
    // After the failed append the pop still reaches the earlier message: a failure must not take
    // the current message from the formatter.
    EXPECT_CALL(message, popElement);
    EXPECT_EQ(zrkapi_EventFormatter_popElement(publish), 0);
}

TEST_F(EventFormatter, appendsMessagesOnlyOutsideOfElements) {
    ASSERT_EQ(zrkapi_EventFormatter_appendMessage(publish, nullptr, quote, topic.get()), 0);
    ASSERT_EQ(zrkapi_EventFormatter_appendResponse(response, nullptr, quote), 0);
    // Both formatters hold the same mock, so this one change puts both of them inside an open
    // element. It comes after the first appends, which need depth 1 or no message at all.
    ON_CALL(message, depth).WillByDefault(Return(2));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendMessage(publish, nullptr, quote, topic.get()), 0x10009,
                          "Attempted to append a message with non-empty stack from previous message"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendRecapMessage(publish, topic.get(), nullptr), 0x10009,
                          "Attempted to append a message with non-empty stack from previous message"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendResponse(response, nullptr, quote), 0x10009,
                          "Attempted to append a message with non-empty stack"));
}

// Each function is given the formatter of the other kind of event. The recap call passes no
// correlation id here, as with one the lookup of the topic would fail first.
TEST_F(EventFormatter, tellsEventsApart) {
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendMessage(response, nullptr, quote, topic.get()), 1,
                          "Attempted to append a message to non-publishing event"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendRecapMessage(response, topic.get(), nullptr), 1,
                          "Attempted to append a message to non-publishing event"));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendResponse(publish, nullptr, quote), 1,
                          "Attempted to append response message to non-response event"));
}

TEST_F(EventFormatter, findsTheTopicOfARecapThatWasAskedFor) {
    // An empty id is enough, since a pointer that is not null already leads to findRecapTopic.
    // Until the test sets an action, the mock returns an empty Ref, which stands for an unknown
    // request.
    const zrkapi_CorrelationId id{};
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendRecapMessage(publish, nullptr, &id), 0x20002,
                          "The provided correlationId doesn't correspond to a recap request on this service"));
    // A response event with an id reports the id and not the wrong kind of event, which pins the
    // order of the two checks.
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendRecapMessage(response, topic.get(), &id), 0x20002,
                          "The provided correlationId doesn't correspond to a recap request on this service"));

    // From here on the lookup succeeds, and a topic that the caller names must be the one found.
    ON_CALL(*publishEvent, findRecapTopic).WillByDefault(Return(topic));
    EXPECT_TRUE(failsWith(zrkapi_EventFormatter_appendRecapMessage(publish, other.get(), &id), 0x20002,
                          "User-provided topic doesn't match the topic referenced in the correlationId"));
    using Recap = PublishEventImpl::Recap;
    // The caller passes no topic this time, so the one in the Recap can only come from the lookup.
    EXPECT_CALL(*publishEvent,
                appendRecapMessage(_, AllOf(Field(&Recap::topic, topic.get()), Field(&Recap::type, quote),
                                            Field(&Recap::fragmentType, ZRKAPI_FRAGMENT_START))));
    EXPECT_EQ(zrkapi_EventFormatter_appendFragmentedRecapMessage(publish, "Quote", nullptr, nullptr, &id,
                                                                 ZRKAPI_FRAGMENT_START),
              0);
}

TEST_F(EventFormatter, checksItsArguments) {
    // Some rows break two rules at once and so fix which check comes first: a null topic is
    // reported before a missing type, and a missing name before the empty element stack, although
    // no message has been appended. The row with the unknown type shows that a valid Name does not
    // make up for a bad text.
    const struct {
        int code;
        const char* text;
        std::function<int()> call;
    } cases[] = {
        {0x20002, "Null EventFormatter", [&] { return zrkapi_EventFormatter_popElement(nullptr); }},
        {0x20002, "Null EventFormatter",
         [&] { return zrkapi_EventFormatter_setValueInt32(nullptr, nullptr, nullptr, 1); }},
        {0x20002, "Null Topic",
         [&] { return zrkapi_EventFormatter_appendMessage(publish, nullptr, nullptr, nullptr); }},
        {0x20002, "Both typeString and typeName are null",
         [&] { return zrkapi_EventFormatter_appendMessage(publish, nullptr, nullptr, topic.get()); }},
        {0x6000D, "Sub-element 'a type that no schema has' does not exist.",
         [&] { return zrkapi_EventFormatter_appendMessage(publish, "a type that no schema has", quote, topic.get()); }},
        {0x20002, "Both topic and correlationId cannot be null",
         [&] { return zrkapi_EventFormatter_appendRecapMessage(publish, nullptr, nullptr); }},
        {0x20002, "Both typeString and typeName are null",
         [&] { return zrkapi_EventFormatter_pushElement(publish, nullptr, nullptr); }},
    };
    for (const auto& [code, text, call] : cases) EXPECT_TRUE(failsWith(call(), code, text));

    // With a message in place, the null text is all that is wrong with the next call.
    ASSERT_EQ(zrkapi_EventFormatter_appendMessage(publish, nullptr, quote, topic.get()), 0);
    EXPECT_TRUE(
        failsWith(zrkapi_EventFormatter_setValueString(publish, nullptr, quote, nullptr), 0x20002, "Null value"));
}
