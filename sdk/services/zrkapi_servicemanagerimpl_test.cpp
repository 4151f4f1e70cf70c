#include "zrkapi_servicemanagerimpl.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "zrkapi_testservices.h"

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Opening : testing::Test, TestServices {};

TEST_F(Opening, BuildsHoldsAndAnnouncesTheService) {
    std::string loaded;
    manager->setSchemaLoadedCallback([&](const std::string& name, const auto&, const auto&) { loaded = name; });
    const OwnedCorrelationId id = open("//A/b");
    serve(provider, definition("//a/b", 5), 77);

    ASSERT_TRUE(service);
    EXPECT_THAT(messages(), ElementsAre("ServiceOpened //A/b"));
    EXPECT_THAT(announced, ElementsAre(service));
    EXPECT_EQ(manager->findService("//a/B"), service);
    EXPECT_EQ(manager->findServiceById(5), service);
    EXPECT_EQ(service->serviceCatalogId, 77);
    EXPECT_EQ(service->adminServiceHolder.lock(), context.adminServiceHolder);
    EXPECT_EQ(loaded, "//A/b");
}

TEST_F(Opening, FreesItsIdBeforeItsEventAndCompletesAfterIt) {
    std::string order;
    SessionContext observed = context;
    observed.statusPublisher = [&](const Ref<EventImpl>& event) {
        order +=
            std::to_string(context.correlationRegistry->size()) + " ids at event " + std::to_string(event->eventType());
        return PublishResult::QUEUED;
    };
    const auto other = std::make_shared<ServiceManagerImpl>(observed, ServiceManagerImpl::Settings{{1, 1}});
    other->openService("//a/b", enter(), [&](const auto&, const auto&) { order += ", completion"; });
    context.settle();
    answer(provider, error());
    EXPECT_EQ(order, "0 ids at event 9, completion");
}

TEST_F(Opening, AgainDownloadsOnlyANewerVersion) {
    auto current = definition("//a/b", std::nullopt);
    open("//a/b");
    open("//A/B");
    EXPECT_EQ(provider.numSent(), 1u);
    serve(provider, current);
    const Ref<ServiceImpl> first = service;
    context.settle();
    serve(provider, current);
    EXPECT_EQ(provider.numSent(), 3u);
    EXPECT_EQ(service, first);

    current.service[0].version = "1.0.0.1";
    open("//a/b");
    serve(provider, current);
    EXPECT_EQ(first->defaultServiceId, INT_MIN);
    EXPECT_EQ(manager->findService("//a/b")->defaultServiceId, INT_MIN + 1);
    EXPECT_THAT(messages(), ElementsAre("ServiceOpened //a/b", "ServiceOpened //A/B", "ServiceOpened //a/b"));
}

TEST_F(Opening, OfAnyVersionTakesTheOneThatAnotherFetches) {
    auto current = definition("//a/b", 5);
    open("//a/b");
    for (const auto version : {ServiceManager::ANY, ServiceManager::ANY, ServiceManager::NEWEST}) {
        manager->openService("//a/b", enter(), completion(), version);
    }
    serve(provider, current);
    context.settle();
    EXPECT_EQ(provider.numSent(), 3u);  // resolution, download, and a resolution for the last one
    EXPECT_EQ(results, std::vector<DetailedResult>(3));

    current.service[0].version = "1.0.0.1";
    const Ref<ServiceImpl> first = service;
    serve(provider, current);
    EXPECT_NE(service, first);
    EXPECT_EQ(results.size(), 4u);
}

struct OpeningLogged : Opening {
    OpeningLogged() {
        EXPECT_TRUE(mkdtemp(directory.data()));
        setenv("TEMP", directory.c_str(), 1);
        offered.service[0].property = {{"Logging.Enabled", "true"}};
    }
    ~OpeningLogged() override {
        std::filesystem::remove_all(directory);
        unsetenv("TEMP");
    }

    std::string directory = std::filesystem::temp_directory_path() / "serviceXXXXXX";
    apisvsch::ServiceDefinition offered = definition("//a/b", 5);
};

TEST_F(OpeningLogged, GivesAllVersionsOfAServiceOneSecureLog) {
    offered.service.push_back(offered.service[0]);
    offered.service[1].name = "//a/c";
    std::vector<std::shared_ptr<SecureLogger>> loggers;
    for (const char* const version : {"1.0.0.0", "2.0.0.0"}) {
        offered.service[0].version = version;
        open("//a/b");
        serve(provider, offered);
        loggers.push_back(service->secureLogger);
    }
    ASSERT_TRUE(loggers[0]);
    EXPECT_EQ(loggers[0], loggers[1]);
    for (const auto& file : std::filesystem::directory_iterator(directory)) {
        EXPECT_THAT(file.path().filename(), testing::StartsWith("__a_b"));
    }
}

TEST_F(OpeningLogged, FinishesTheSecureLogWithTheManagerThoughAServiceIsKept) {
    open("//a/b");
    serve(provider, offered);
    const std::string text(1000, 'x');
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(service->secureLogger->log(qutl::Severity::INFO, text.c_str()), 0);
    manager.reset();
    EXPECT_GT(std::filesystem::file_size(directory + "/__a_b.log"), 1000 * text.size());
    EXPECT_NE(service->secureLogger->log(qutl::Severity::INFO, "late"), 0);
}

TEST_F(Opening, FailsWithItsReasonAndNoService) {
    const std::string badSchema = "Failed to parse schema. Bad Schema for service //a/b";
    const auto failsWith = [&](const DetailedResult& reason) {
        EXPECT_THAT(std::exchange(results, {}), ElementsAre(reason));
        EXPECT_FALSE(service);
        EXPECT_THAT(messages(), ElementsAre(AllOf(testing::StartsWith("ServiceOpenFailure"),
                                                  testing::HasSubstr(reason.description), testing::EndsWith("//a/b"))));
        EXPECT_EQ(context.correlationRegistry->size(), 0u);
    };
    open("//a/b");
    answer(provider, error());
    failsWith({2, "Resolve for //a/b failed! errorCode = 5 - x", "MetadataManager", "BAD_ARGS"});

    open("//a/b");
    serve(provider, definition("//a/other", 5));
    failsWith({1, badSchema, "ServiceManager", "UNCLASSIFIED"});

    cancel(open("//a/b"));
    failsWith({6, "Cancel called on the request", "MetadataManager", "UNCLASSIFIED"});
    EXPECT_THAT(provider.open(), IsEmpty());

    const auto held = make<ServiceImpl>(Name("//a/b"));
    manager->registry().set("//a/b", held);
    open("//a/b");
    manager->registry().remove("//a/b");
    answer(provider, resolved("0"));
    failsWith({1, badSchema, "ServiceManager", "UNCLASSIFIED"});

    held->registeredForPublishing = true;
    manager->registry().set("//a/b", held);
    open("//a/b");
    failsWith({1, "Service //a/b has already been register()-ed", "ServiceManager", "UNCLASSIFIED"});

    manager->stop();
    open("//a/b");
    failsWith({1, "Job 0 for service //a/b cannot be submitted.", "ServiceManager", "UNCLASSIFIED"});
    EXPECT_THAT(announced, IsEmpty());
}

TEST_F(Opening, SendsNothingAfterACancelThatCameFirst) {
    ServiceManagerImpl::Fetching fetching;
    manager->cancelFetching(&fetching);
    manager->fetchService("//a/b", &fetching, completion());
    EXPECT_THAT(results, ElementsAre(MetadataManager::cancelled()));
    EXPECT_EQ(provider.numSent(), 0u);
}

TEST_F(Opening, TheClusterServicePublishesNothing) {
    open("//zrk/apiclstr");
    answer(provider, error());
    open("//zrk/apiclstr");
    serve(provider, definition("//zrk/apiclstr", 5));
    EXPECT_EQ(results.size(), 2u);
    EXPECT_THAT(announced, ElementsAre(manager->findService("//zrk/apiclstr")));
    EXPECT_THAT(messages(), IsEmpty());
    EXPECT_EQ(context.correlationRegistry->size(), 0u);
}

TEST_F(Opening, EndsOnceWhileOtherThreadsAnswerCancelAndStop) {
    constexpr int NUM_OPENS = 300;
    std::atomic<int> numEnded[NUM_OPENS]{};
    std::atomic<bool> isDone = false;
    std::thread server([&] {
        for (; !isDone; std::this_thread::yield()) {
            for (size_t number = 0; number < provider.numSent(); number += 2) {
                provider.answer(number, RequestResult::ERROR_COMM);
            }
        }
    });
    for (int i = 0; i < NUM_OPENS; ++i) {
        const OwnedCorrelationId id = enter();
        manager->openService("//a/" + std::to_string(i % 50), id, [&, i](auto&, auto&) { ++numEnded[i]; });
        if (i % 10 == 0) context.settle();
        if (i % 3 == 0) cancel(id);
        if (i == NUM_OPENS - 10) manager->stop();
    }
    isDone = true;
    server.join();
    context.settle();
    for (const auto& count : numEnded) EXPECT_EQ(count, 1);
    EXPECT_EQ(messages().size(), size_t{NUM_OPENS});
    EXPECT_EQ(context.correlationRegistry->size(), 0u);
}

TEST_F(Opening, IsNotNeededForALoadedService) {
    const auto load = [&](const std::string& name, int id) {
        return manager->loadService(name, qenbb::BlobUtil::copyOf(encoded(definition(name, id))));
    };
    EXPECT_EQ(manager->loadService("//a/b", qenbb::BlobUtil::copyOf("junk")), -1);
    EXPECT_EQ(load("//a/b", 5), 0);
    EXPECT_THAT(announced, ElementsAre(manager->findService("//a/b")));
    EXPECT_EQ(load("//a/b", 6), 1);
    EXPECT_EQ(manager->findService("//a/b")->defaultServiceId, 5);
    EXPECT_EQ(load("//zrk/admin", 7), 1);
    EXPECT_FALSE(manager->findService("//zrk/admin"));
}

}  // namespace
}  // namespace Tarnwell
