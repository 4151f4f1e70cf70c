#include "zrkapi_eventdispatcherimpl.h"

#include <gtest/gtest.h>

#include <future>
#include <vector>

using namespace Tarnwell;

namespace {

struct EventDispatcher : testing::Test {
    void create(size_t numThreads) {
        handle = Ref<zrkapi_EventDispatcher>::adopt(zrkapi_EventDispatcher_create(numThreads));
        dispatcher = static_cast<EventDispatcherImpl*>(handle.get());
    }

    Ref<zrkapi_EventDispatcher> handle;
    EventDispatcherImpl* dispatcher = nullptr;
};

}  // namespace

TEST_F(EventDispatcher, startsAndStopsAgainAndAgain) {
    create(1);
    EXPECT_EQ(zrkapi_EventDispatcher_stop(dispatcher), 1);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(dispatcher->enqueueOnDispatchQueue([] { ADD_FAILURE(); }), 1);
        EXPECT_EQ(zrkapi_EventDispatcher_start(dispatcher), 0);
        EXPECT_EQ(zrkapi_EventDispatcher_start(dispatcher), 0);
        int numRun = 0;
        for (int job = 0; job < 100; ++job) EXPECT_EQ(dispatcher->enqueueOnDispatchQueue([&] { ++numRun; }), 0);
        EXPECT_EQ(zrkapi_EventDispatcher_stop(dispatcher), 0);
        EXPECT_EQ(numRun, 100);
        EXPECT_EQ(zrkapi_EventDispatcher_stop(dispatcher), 1);
    }
    EXPECT_EQ(zrkapi_EventDispatcher_dispatchEvents(dispatcher), 0);
}

TEST_F(EventDispatcher, runsEachQueueInOrderOnItsThreads) {
    constexpr int numThreads = 2, numQueues = 4, numJobs = 500;
    create(numThreads);
    ASSERT_EQ(dispatcher->start(), 0);
    std::vector<int> done[numQueues];
    std::atomic<int> numRunning{0}, mostRunning{0};
    int ids[numQueues];
    for (int& id : ids) id = dispatcher->createQueue();
    for (int job = 0; job < numJobs; ++job) {
        for (int queue = 0; queue < numQueues; ++queue) {
            const auto run = [&, queue, job] {
                const int running = ++numRunning;
                if (running > mostRunning) mostRunning = running;
                done[queue].push_back(job);
                --numRunning;
            };
            ASSERT_EQ(dispatcher->enqueueOnQueue(run, ids[queue]), 0);
        }
    }
    EXPECT_EQ(dispatcher->stop(), 0);
    for (const auto& jobs : done) {
        ASSERT_EQ(jobs.size(), size_t{numJobs});
        EXPECT_TRUE(std::is_sorted(jobs.begin(), jobs.end()));
    }
    EXPECT_LE(mostRunning, numThreads);
}

TEST_F(EventDispatcher, runsJobsBesideTheQueuesEvenWhenNotStarted) {
    create(0);
    std::promise<int> result;
    ASSERT_EQ(dispatcher->enqueueJob([&] { result.set_value(zrkapi_EventDispatcher_stop(dispatcher)); }), 0);
    EXPECT_EQ(result.get_future().get(), ZRKAPI_ERROR_ILLEGAL_STATE);
}

TEST_F(EventDispatcher, failsItsStartWithoutAThreadAndLosesNoJobAfterIt) {
    const auto withoutThreads = [](auto function) {
        pthread_attr_t usual, impossible;
        pthread_getattr_default_np(&usual);
        pthread_attr_init(&impossible);
        pthread_attr_setguardsize(&impossible, SIZE_MAX / 2 + 1);
        pthread_attr_setstacksize(&impossible, SIZE_MAX / 2 + 1);
        pthread_setattr_default_np(&impossible);
        const int rc = function();
        pthread_setattr_default_np(&usual);
        pthread_attr_destroy(&usual);
        return rc;
    };
    create(2);
    EXPECT_EQ(withoutThreads([&] { return dispatcher->start(); }), -1);
    ASSERT_EQ(dispatcher->start(), 0);
    std::promise<void> hasRun;
    ASSERT_EQ(withoutThreads([&] { return dispatcher->enqueueJob([&] { hasRun.set_value(); }); }), 0);
    hasRun.get_future().wait();
}

TEST_F(EventDispatcher, finishesItsJobsWhenDestroyed) {
    create(1);
    std::atomic<int> numRun{0};
    for (int job = 0; job < 100; ++job) EXPECT_EQ(dispatcher->enqueueJob([&] { ++numRun; }), 0);
    handle = nullptr;
    EXPECT_EQ(numRun, 100);
}

TEST_F(EventDispatcher, refusesNull) {
    EXPECT_EQ(zrkapi_EventDispatcher_start(nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Null Event Dispatcher");
    EXPECT_EQ(zrkapi_EventDispatcher_stop(nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_EQ(zrkapi_EventDispatcher_dispatchEvents(nullptr), 0);
    zrkapi_EventDispatcher_destroy(nullptr);
}
