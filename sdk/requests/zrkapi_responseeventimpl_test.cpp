#include "zrkapi_responseeventimpl.h"

#include <gmock/gmock.h>

#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_testobserver.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_testservice.h"

using namespace Tarnwell;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

const std::string ANSWER = "\x30\x03\x80\x01\x07";
std::string selected(char id) { return "\x30\x07\xa0\x05"s + char(0xa0 + id) + "\x03\x80\x01\x07"; }

std::string schema() {
    qenbb::PooledBlobBufferFactory factory(100);
    qenbb::Blob blob(&factory);
    EXPECT_EQ(SessionUtil::berEncode(&blob, readTestDefinition(QUOTES_DEFINITION).schema), 0);
    return bytesOf(blob);
}

std::string tabular(char length, char format, char nameLength, const std::string& rest) {
    return std::string{0, length, 0, 0, char(format << 4), nameLength} + rest;
}

struct ResponseEvent : qutl::LoggerManagerTest {
    ResponseEvent() { manager.categories().setAllThresholdLevels({.pass = qutl::Severity::WARN}); }

    static Ref<EventImpl> makeEvent(const char* operation, int encoding, const std::string& payload) {
        const Ref<ServiceImpl> service = makeTestService(QUOTES_DEFINITION);
        return make<ResponseEventImpl>(encoding, qenbb::BlobUtil::copyOf(payload), integerId(9), 6, service,
                                       *service->findOperation(operation));
    }
};

TEST_F(ResponseEvent, hasTheMessageThatItsPayloadHoldsOrLogsWhyNot) {
    const struct {
        const char* operation;
        int encoding;
        std::string payload, message, log;
    } cases[] = {
        {"Plain", 2, ANSWER, "Answer = { price = 7 }", ""},
        {"Selected", 2, selected(0), "good = { price = 7 }", ""},
        {"Selected", 2, selected(1), "", "Response does not match any selection."},
        {"Selected", 2, "\x30\x02\xa0\x00"s, "", ""},
        {"Plain", 1, ANSWER, "", ""},
        {"Plain", 2, ANSWER.substr(0, 4), "", "BER decoder failed, loggedMessages: "},
        {"Split", 2, ANSWER, "", "Unable to decode the message. Response for the request not defined in the schema."},
        {"Split", 3, tabular(14, 2, 6, "Answer.." + schema() + ANSWER), "Answer = { price = 7 }", ""},
        {"Selected", 3, tabular(13, 2, 7, "Answers" + schema() + selected(0)), "good = { price = 7 }", ""},
        {"Selected", 3, tabular(11, 2, 5, "Int32" + schema() + "\2\1\7"), "", ""},
        {"Split", 3, tabular(12, 2, 6, "Nobody" + schema() + ANSWER), "", ""},
        {"Split", 3, "12345", "", "Failed to read tabular record header"},
        {"Split", 3, tabular(5, 2, 0, ""), "", "Invalid tabular data header."},
        {"Split", 3, tabular(10, 2, 0, "123"), "", "Invalid tabular data header."},
        {"Split", 3, tabular(10, 2, 5, "12345"), "", "Invalid tabular data header."},
        {"Split", 3, tabular(10, 2, -1, "12345"), "", "Invalid tabular data header."},
        {"Split", 3, tabular(6, 1, 0, ""), "", "Unsupported schema format 1"},
        {"Split", 3, tabular(6, 2, 0, "junk"), "", "Failed to parse dictionary"},
    };
    for (const auto& [operation, encoding, payload, expected, log] : cases) {
        SCOPED_TRACE(testing::PrintToString(payload.substr(0, 16)));
        const Ref<EventImpl> event = makeEvent(operation, encoding, payload);
        EXPECT_THAT(observer->takeLines(), ElementsAre());  // nobody has asked yet
        const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
        const auto* const message = static_cast<MessageImpl*>(messages->next());
        EXPECT_EQ(message ? oneLine(*message->elements) : "", expected);
        EXPECT_EQ(messages->next(), nullptr);
        const std::vector<std::string> lines = observer->takeLines();
        EXPECT_EQ(lines.empty(), log.empty());
        if (!lines.empty()) {
            EXPECT_THAT(lines.back(), HasSubstr("ERROR zrkapi.responseelementimpl " + log));
        }
    }
}

TEST_F(ResponseEvent, keepsItsMessageWhichMayOutliveIt) {
    for (const auto& [encoding, payload] :
         {std::pair(2, ANSWER), {3, tabular(12, 2, 6, "Answer" + schema() + ANSWER)}}) {
        Ref<EventImpl> event = makeEvent("Plain", encoding, payload);
        EXPECT_EQ(event->eventType(), 6);
        zrkapi_Message* const first = event->createMessageIterator()->next();
        EXPECT_EQ(event->createMessageIterator()->next(), first);
        const Ref message(static_cast<MessageImpl*>(first));
        event = nullptr;
        EXPECT_EQ(oneLine(*message->elements), "Answer = { price = 7 }");
        EXPECT_TRUE(message->elements->isReadOnly());
        EXPECT_EQ(CorrelationKey(message->correlationId(0)).value, 9u);
        EXPECT_STREQ(zrkapi_Service_name(message->service.get()), "//test/quotes");
    }
}

}  // namespace
