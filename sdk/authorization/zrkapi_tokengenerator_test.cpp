#include "zrkapi_tokengenerator.h"

#include <gmock/gmock.h>

#include "qutl_testobserver.h"
#include "zrkapi_testauthorization.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using enum RequestResult::Type;

namespace {

const std::string ERROR_INFO =
    "<ErrorInfo><Code>7</Code><Source>s</Source><Category>c</Category><Message>m</Message><Subcategory/></ErrorInfo>";

std::string generated(const std::string& content) {
    return "<R><GenerateTokenResponse>" + content + "</GenerateTokenResponse></R>";
}
std::string cloned(const std::string& content) {
    return "<R><CloneTokenResponse>" + content + "</CloneTokenResponse></R>";
}

struct Tokens : qutl::LoggerManagerTest {
    Tokens() {
        manager.categories().setAllThresholdLevels({.pass = qutl::Severity::TRACE});
        test.emplace();
    }
    ~Tokens() override {
        EXPECT_THAT(test->provider.open(), IsEmpty());
        EXPECT_EQ(test->context.correlationRegistry->size(), 0u);
        EXPECT_THAT(observer->takeLines(), testing::Each(testing::Not(testing::HasSubstr("secret"))));
    }

    void generate(const Ref<EventQueueImpl>& queue = nullptr) {
        const OwnedCorrelationId id = integerId(1);
        ASSERT_EQ(test->context.correlationRegistry->enter(id, test->tokenGenerator->canceller()), 0);
        ASSERT_EQ(test->tokenGenerator->generateToken({}, id, queue), 0);
    }
    void answer(RequestResult::Type result, const std::string& payload, int encoding = 1) {
        apimsg::MessageProlog header(1215, 113);
        header.setEncoding(encoding);
        test->provider.answer(test->provider.numSent() - 1, result, header, qenbb::BlobUtil::copyOf(payload));
    }
    static std::string failure(const std::string& description, const std::string& more = "") {
        return R"(14 #1 free TokenGenerationFailure = { reason = { source = "Session" category = "UNCLASSIFIED" errorCode = -1 description = ")" +
               description + "\" " + more + "} }";
    }

    std::optional<TestAuthorization> test;
};

TEST_F(Tokens, comeInOneEventOrItSaysWhyNot) {
    const std::tuple<RequestResult::Type, std::string, std::string> cases[] = {
        {FINAL_RESPONSE, generated("<Token>secret</Token>"),
         R"(14 #1 free TokenGenerationSuccess = { token = "secret" })"},
        {FINAL_RESPONSE, generated(ERROR_INFO),
         R"(14 #1 free TokenGenerationFailure = { reason = { source = "s" category = "c" errorCode = 7 description = "m" subcategory = "" } })"},
        {PARTIAL_RESPONSE, generated("<Token>secret</Token>"), failure("Unknown error")},
        {ERROR_COMM, "", failure("Unknown error")},
        {FINAL_RESPONSE, generated("<Token>a<secret</Token>"),
         failure("Failed to decode generateToken response message.")},
        {FINAL_RESPONSE, cloned("<Token>secret</Token>"), failure("Invalid generateToken response received.")},
    };
    for (const auto& [result, payload, expected] : cases) {
        generate();
        answer(result, payload);
        EXPECT_THAT(test->told(), ElementsAre(expected));
    }
    const auto& request = test->provider.last();
    EXPECT_EQ(std::tuple(request.header().messageType(), request.header().serviceCode(), request.header().encoding(),
                         request.settings.retryOnFailover),
              std::tuple(1214, 113, 2, true));

    const auto queue = make<EventQueueImpl>();
    generate(queue);
    answer(FINAL_RESPONSE, "\x30\6\xa0\4\xa0\2\xa0\0"s, 2);
    EXPECT_EQ(test->describe(queue->tryNextEvent()),
              failure("Failed to generate token response.", "subcategory = \"\" "));
    generate(queue);
    queue->purge();
    generate();
    test->cancel(1);
    EXPECT_THAT(test->provider.open(), IsEmpty());
    test->provider.stop();
    generate();
    EXPECT_THAT(test->told(), ElementsAre(failure("Failed to send token request.")));

    TokenGenerator::Request unsent;
    EXPECT_TRUE(
        failsWith(test->tokenGenerator->createRequest(&unsent, "", "", {}), 0x20002, "Empty authOptions string.\n"));
}

TEST_F(Tokens, areCopiedOrTheCallbackHearsWhyNot) {
    const auto invalid = "-1 Session UNCLASSIFIED Invalid cloneToken response received.";
    const std::tuple<RequestResult::Type, std::string, std::string> cases[] = {
        {FINAL_RESPONSE, cloned("<Token>secret1</Token><Token>secret2</Token>"), "secret1 secret2 "},
        {PARTIAL_RESPONSE, cloned("<Token>secret</Token>"), "secret "},
        {FINAL_RESPONSE, cloned(ERROR_INFO), "7 s c m"},
        {FINAL_RESPONSE, generated("<Token>secret</Token>"), invalid},
        {FINAL_RESPONSE, "<secret", "-1 Session IO_ERROR Failed to decode cloneToken response message."},
        {IO_ERROR, "", "-1 Session IO_ERROR Failed: Most likely due to connection down"},
        {ERROR_COMM, "", "-1 Session IO_ERROR Failed: Most likely due to timeout in the back-end"},
        {TIMEOUT, "", invalid},
    };
    for (const auto& [result, payload, expected] : cases) {
        std::string heard;
        test->tokenGenerator->cloneToken("secret", 2, integerId(1),
                                         [&](const DetailedResult* failure, std::span<const std::string> tokens) {
                                             if (failure)
                                                 heard += std::to_string(failure->code) + ' ' + failure->source + ' ' +
                                                          failure->category + ' ' + failure->description;
                                             for (const std::string& token : tokens) heard += token + ' ';
                                         });
        answer(result, payload);
        EXPECT_EQ(heard, expected);
    }
}

}  // namespace
