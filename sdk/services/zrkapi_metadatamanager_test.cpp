#include "zrkapi_metadatamanager.h"

#include <gmock/gmock.h>

#include "zrkapi_testmetadata.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {
namespace {

using namespace std::string_literals;
using apism::VersionNumber;
using testing::ElementsAre;
using testing::IsEmpty;

struct Metadata : testing::Test, TestMetadata {
    DetailedResult resolve(std::optional<VersionNumber> version = {}) {
        const auto callback = [this](const DetailedResult& result, const qenbb::Blob* blob, std::optional<int> id) {
            results.push_back(result);
            schema = blob ? std::optional(bytesOf(*blob)) : std::nullopt;
            catalogId = id;
            EXPECT_EQ(manager->cancel(requestId), 1);
        };
        return manager->resolveService(&requestId, "ab", callback, version);
    }

    TestSessionContext context;
    TestRequestProvider& provider = *context.provider;
    const std::shared_ptr<MetadataManager> manager =
        std::make_shared<MetadataManager>(context, MetadataManager::Timeouts{120'500, 60'000});
    MetadataManager::RequestId requestId = 0;
    std::vector<DetailedResult> results;
    std::optional<std::string> schema;
    std::optional<int> catalogId;
};

TEST_F(Metadata, IsResolvedAndDownloadedWithTheseBytes) {
    ASSERT_EQ(resolve().code, 0);
    EXPECT_EQ(provider.last().header().messageType(), 1214);
    EXPECT_EQ(provider.last().header().serviceCode(), 90);
    EXPECT_EQ(provider.last().header().encoding(), 2);
    EXPECT_TRUE(provider.last().settings.retryOnFailover);
    EXPECT_EQ(provider.last().settings.timeout, qors::TimeInterval(120, 500'000'000));
    EXPECT_EQ(bytesOf(provider.last().payload()), "\x30\x80\xA0\x80\xA1\x80\x80\2ab\x81\x0BLibrary:C++\0\0\0\0\0\0"s);

    answer(provider, "\x30\x80\xA0\x80\xA1\x80\xA0\x80\x30\x80\x80\2ab\x81\0031.0\x82\1\7\0\0\0\0\0\0\0\0\0\0"s);
    EXPECT_EQ(provider.last().settings.timeout, qors::TimeInterval(60, 0));
    EXPECT_EQ(bytesOf(provider.last().payload()), "\x30\x80\xA0\x80\xA0\x80\x80\2ab\x82\0031.0\x83\1\0\0\0\0\0\0\0"s);

    answer(provider,
           "\x30\x80\xA0\x80\xA0\x80\x80\2ab\x81\0031.0\xA3\x80\x80\1\1\x81\1\1\x82\1\2\x83\1\1\x84\2\xCA\xFE"
           "\0\0\0\0\0\0\0\0"s);
    EXPECT_THAT(results, ElementsAre(DetailedResult()));
    EXPECT_EQ(schema, "\xCA\xFE");
    EXPECT_EQ(catalogId, std::nullopt);
}

TEST_F(Metadata, JoinsChunksInEitherEncodingAndStartsAgainAtChunkZero) {
    ASSERT_EQ(resolve().code, 0);
    answer(provider, resolved("1", 77));
    const std::string large(2500, 'x');
    for (const auto& payload : {chunk(large, 0), chunk("lost", 1), chunk("a", 0), chunk(large, 7)}) {
        answer(provider, payload, RequestResult::PARTIAL_RESPONSE);
    }
    EXPECT_THAT(results, IsEmpty());
    answer(provider,
           "<Response><downloadResponse><fileData><chunkNumber>2</chunkNumber><data>CA FE</data></fileData>"
           "</downloadResponse></Response>",
           RequestResult::FINAL_RESPONSE, apimsg::Encoding::e_XML);
    EXPECT_EQ(schema, "a" + large + "\xCA\xFE");
    EXPECT_EQ(catalogId, 77);
}

TEST_F(Metadata, IsDownloadedUnlessTheHeldVersionWillDo) {
    const VersionNumber held(1, 0, 5, 17);
    const std::tuple<std::optional<VersionNumber>, const char*, bool> cases[] = {{held, "1.0.5.17", false},
                                                                                 {held, "1.0.4.200", false},
                                                                                 {held, "1.0.256.0", false},
                                                                                 {held, "1.0.5.18", true},
                                                                                 {held, "new", true},
                                                                                 {std::nullopt, "0.0.0.0", true},
                                                                                 {held, "2", true},
                                                                                 {VersionNumber(), "0.0.0.0", false},
                                                                                 {std::nullopt, "256.0.0.0", true}};
    for (const auto& [present, current, isDownloaded] : cases) {
        SCOPED_TRACE(current);
        results.clear();
        ASSERT_EQ(resolve(present).code, 0);
        answer(provider, resolved(current, 3));
        answer(provider, chunk("x"));
        EXPECT_THAT(results, ElementsAre(DetailedResult()));
        EXPECT_EQ(schema.has_value(), isDownloaded);
        EXPECT_EQ(catalogId, 3);
    }
}

TEST_F(Metadata, FailsOnceWithTheReasonAndLeavesNoRequestOpen) {
    using enum RequestResult::Type;
    apims::Response noInformation;
    noInformation.make<apims::Response::resolveResponse>();
    const struct {
        bool isDownload;
        RequestResult::Type type;
        std::string payload;
        int code;
        const char *description, *category;
    } cases[] = {
        {false, TIMEOUT, "", 1, "Resolve request timed out", "IO_ERROR"},
        {false, ERROR_COMM, "", 2, "Failed to send resolve request", "IO_ERROR"},
        {false, PARTIAL_RESPONSE, resolved("1"), 2, "Failed to send resolve request", "IO_ERROR"},
        {false, FINAL_RESPONSE, "junk", 5, "Failed to decode resolve response", "IO_ERROR"},
        {false, FINAL_RESPONSE, error(), 2, "Resolve for ab failed! errorCode = 5 - x", "BAD_ARGS"},
        {false, FINAL_RESPONSE, chunk("x"), 5, "Received unknown response to resolve request!", "UNCLASSIFIED"},
        {false, FINAL_RESPONSE, encoded(noInformation), 2, "No resolve information available", "UNCLASSIFIED"},
        {true, TIMEOUT, "", 3, "Download request timed out", "UNCLASSIFIED"},
        {true, IO_ERROR, "", 4, "Download request timed out", "UNCLASSIFIED"},
        {true, PARTIAL_RESPONSE, "junk", 5, "Failed to decode download response", "IO_ERROR"},
        {true, FINAL_RESPONSE, error(), 4, "Download for ab failed! errorCode = 5 - x", "BAD_ARGS"},
        {true, FINAL_RESPONSE, encoded(apims::Response()), 5, "Received unknown response to download request",
         "IO_ERROR"},
        {true, PARTIAL_RESPONSE, chunk(""), 4, "FileData size is zero", "IO_ERROR"}};
    for (const auto& [isDownload, type, payload, code, description, category] : cases) {
        results.clear();
        ASSERT_EQ(resolve().code, 0);
        if (isDownload) answer(provider, resolved("1"));
        const auto late = provider.last().callback;
        answer(provider, payload, type);
        late(TIMEOUT, {}, {});
        EXPECT_THAT(results, ElementsAre(DetailedResult(code, description, "MetadataManager", category)));
        EXPECT_EQ(schema, std::nullopt) << description;
        EXPECT_THAT(provider.open(), IsEmpty()) << description;
    }
}

TEST_F(Metadata, EndsInsideCancelAndStop) {
    ASSERT_EQ(resolve().code, 0);
    answer(provider, resolved("1", 3));
    EXPECT_EQ(manager->cancel(requestId), 0);
    EXPECT_EQ(catalogId, std::nullopt);
    ASSERT_EQ(resolve().code, 0);
    manager->stop();
    manager->stop();
    EXPECT_EQ(resolve(), DetailedResult(5, "MetadataManager was stopped", "ab", "MetadataManager"));
    EXPECT_THAT(results, ElementsAre(DetailedResult(6, "Cancel called on the request", "MetadataManager", ""),
                                     DetailedResult(6, "MetadataManager was stopped", "MetadataManager", "")));
    EXPECT_THAT(provider.open(), IsEmpty());
}

TEST_F(Metadata, EndsWhenTheProviderRefuses) {
    struct Refusing : TestRequestProvider {
        int send(std::span<const RequestPart> parts, const OwnedCorrelationId& id, ResponseCallback callback,
                 const RequestSettings& settings) override {
            return numSent() == 0 ? TestRequestProvider::send(parts, id, callback, settings) : -1;
        }
    };
    const auto refusing = std::make_shared<Refusing>();
    context.requestProvider = refusing;
    const auto other = std::make_shared<MetadataManager>(context, MetadataManager::Timeouts{1, 1});
    const auto callback = [&](const DetailedResult& result, auto, auto) { results.push_back(result); };
    ASSERT_EQ(other->resolveService(nullptr, "ab", callback, {}).code, 0);
    EXPECT_EQ(other->resolveService(nullptr, "ab", callback, {}).code, 5);
    answer(*refusing, resolved("1"));
    other->stop();
    EXPECT_THAT(results, ElementsAre(DetailedResult(6, "MetadataManager was stopped", "MetadataManager", "")));
}

}  // namespace
}  // namespace Tarnwell
