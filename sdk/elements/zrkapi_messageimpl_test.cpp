#include "zrkapi_messageimpl.h"

#include "zrkapi_mockelement.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

constexpr auto makeId = CorrelationIdUtil::fromInteger;

}  // namespace

TEST(Message, tellsWhatItIsAbout) {
    const auto elements = std::make_shared<MockElement>("Quote");
    const Ref<MessageImpl> message = make<MessageImpl>(elements, makeId(7));
    EXPECT_EQ(zrkapi_Message_messageType(message.get()), Name("Quote"));
    EXPECT_STREQ(zrkapi_Message_typeString(message.get()), "Quote");
    EXPECT_STREQ(zrkapi_Message_topicName(message.get()), "");
    EXPECT_EQ(zrkapi_Message_elements(message.get()), elements.get());
    EXPECT_EQ(zrkapi_Message_service(message.get()), nullptr);
    EXPECT_EQ(zrkapi_Message_fragmentType(message.get()), ZRKAPI_FRAGMENT_NONE);
    EXPECT_EQ(zrkapi_Message_recapType(message.get()), ZRKAPI_RECAPTYPE_NONE);

    size_t size = 1;
    EXPECT_EQ(zrkapi_Message_privateData(message.get(), &size), nullptr);
    EXPECT_EQ(size, 0u);
    message->privateData = "data";
    EXPECT_EQ(zrkapi_Message_privateData(message.get(), nullptr), message->privateData.data());

    zrkapi_TimePoint time{5};
    EXPECT_EQ(zrkapi_Message_timeReceived(message.get(), &time), 1);
    EXPECT_EQ(time.nanosecondsSinceEpoch, 5);
    message->timeReceived = zrkapi_TimePoint{6};
    EXPECT_EQ(zrkapi_Message_timeReceived(message.get(), &time), 0);
    EXPECT_EQ(time.nanosecondsSinceEpoch, 6);
}

TEST(Message, givesItsCorrelationIds) {
    const Ref<MessageImpl> message = make<MessageImpl>(nullptr, makeId(1));
    message->addCorrelationId(makeId(2));
    message->addCorrelationId(makeId(3));
    ASSERT_EQ(zrkapi_Message_numCorrelationIds(message.get()), 3);
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(zrkapi_Message_correlationId(message.get(), i).value.intValue, i + 1);
    EXPECT_EQ(zrkapi_Message_correlationId(message.get(), 3).valueType, unsigned{ZRKAPI_CORRELATION_UNSET});
    message->setCorrelationId(message->correlationId(2));
    ASSERT_EQ(zrkapi_Message_numCorrelationIds(message.get()), 1);
    EXPECT_EQ(zrkapi_Message_correlationId(message.get(), 0).value.intValue, 3u);
    EXPECT_EQ(zrkapi_Message_numCorrelationIds(make<MessageImpl>().get()), 0);
}

TEST(Message, isKeptByItsReferences) {
    const auto elements = std::make_shared<MockElement>("Quote");
    zrkapi_Message* const message = make<MessageImpl>(elements, makeId(7)).detach();
    EXPECT_EQ(zrkapi_Message_addRef(message), 0);
    EXPECT_EQ(zrkapi_Message_release(message), 0);
    EXPECT_EQ(elements.use_count(), 2);
    EXPECT_EQ(zrkapi_Message_release(message), 0);
    EXPECT_EQ(elements.use_count(), 1);
}

TEST(Message, printsItsFragmentAndItsElements) {
    const auto elements = std::make_shared<MockElement>("Quote");
    EXPECT_CALL(*elements, print).WillRepeatedly([](std::ostream& stream, int, int) { stream << "Quote = {}\n"; });
    const Ref<MessageImpl> message = make<MessageImpl>(elements, makeId(7));
    EXPECT_EQ(printed(zrkapi_Message_print, message.get(), 2, 4), "Quote = {}\n");
    message->fragmentType = ZRKAPI_FRAGMENT_START;
    EXPECT_EQ(printed(zrkapi_Message_print, message.get(), 2, 4),
              "        'fragmentType'='Message::FRAGMENT_START'\nQuote = {}\n");
    EXPECT_EQ(printed(zrkapi_Message_print, make<MessageImpl>().get(), 0, 0), "");
}

TEST(Message, ofNullHasNothing) {
    EXPECT_EQ(zrkapi_Message_typeString(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Message_elements(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Message_numCorrelationIds(nullptr), 0);
    EXPECT_EQ(zrkapi_Message_correlationId(nullptr, 0).valueType, 0u);
    EXPECT_EQ(zrkapi_Message_release(nullptr), 0);
    EXPECT_TRUE(failsWith(zrkapi_Message_addRef(nullptr), 0x20002, "Invalid Message handle"));
    EXPECT_TRUE(failsWith(zrkapi_Message_fragmentType(nullptr), 0x20002, "Invalid Message handle"));
}
