#include "zrkapi_eventqueueimpl.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "zrkapi_simpleeventlist.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

Ref<SimpleEventList> makeEvent(int eventType) { return make<SimpleEventList>(eventType); }

struct EventQueue : testing::Test {
    const Ref<zrkapi_EventQueue> owned = Ref<zrkapi_EventQueue>::adopt(zrkapi_EventQueue_create());
    EventQueueImpl* const queue = static_cast<EventQueueImpl*>(owned.get());

    // The type of the next event, which is given back.
    int next(int timeoutMs = 0) {
        zrkapi_Event* const event = zrkapi_EventQueue_nextEvent(queue, timeoutMs);
        const int type = zrkapi_Event_eventType(event);
        zrkapi_Event_release(event);
        return type;
    }
};

}  // namespace

TEST_F(EventQueue, givesEventsInTheirOrder) {
    for (int type = 1; type <= 1000; ++type) queue->pushBack(makeEvent(type));
    for (int type = 1; type <= 1000; ++type) ASSERT_EQ(next(), type);
}

TEST_F(EventQueue, givesATimeoutEventWhenNothingComes) {
    using namespace std::chrono;
    const auto start = steady_clock::now();
    zrkapi_Event* const event = zrkapi_EventQueue_nextEvent(queue, 20);
    EXPECT_GE(steady_clock::now() - start, 20ms);
    EXPECT_EQ(zrkapi_Event_eventType(event), ZRKAPI_EVENTTYPE_TIMEOUT);

    // The iterator keeps the event.
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    zrkapi_Event_release(event);
    for (int i = 0; i < 2; ++i) {
        zrkapi_Message* message = reinterpret_cast<zrkapi_Message*>(this);
        EXPECT_EQ(zrkapi_MessageIterator_next(messages, &message), -1);
        EXPECT_EQ(message, nullptr);
    }
    zrkapi_MessageIterator_destroy(messages);
}

TEST_F(EventQueue, looksOnlyOnceWhenTheTimeoutIsNegative) {
    EXPECT_EQ(next(-1), ZRKAPI_EVENTTYPE_TIMEOUT);
    queue->pushBack(makeEvent(5));
    EXPECT_EQ(next(INT_MIN), 5);

    zrkapi_Event* event = nullptr;
    EXPECT_EQ(zrkapi_EventQueue_tryNextEvent(queue, &event), 1);
    EXPECT_EQ(event, nullptr);
    queue->pushBack(makeEvent(6));
    EXPECT_EQ(zrkapi_EventQueue_tryNextEvent(queue, &event), 0);
    EXPECT_EQ(zrkapi_Event_eventType(event), 6);
    zrkapi_Event_release(event);
}

TEST_F(EventQueue, wakesEveryReaderThatHasAnEvent) {
    constexpr int count = 20'000;
    std::atomic<int> sum{0};
    std::vector<std::thread> threads;
    for (const int timeoutMs : {0, 60'000}) {
        threads.emplace_back([&, timeoutMs] {
            for (int i = 0; i < count; ++i) sum += next(timeoutMs);
        });
    }
    for (int writer = 0; writer < 2; ++writer) {
        threads.emplace_back([&] {
            for (int i = 0; i < count; ++i) queue->pushBack(makeEvent(1));
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(sum, 2 * count);
}

TEST_F(EventQueue, cancelsItsRequestsWhenPurgedAndWhenDestroyed) {
    std::vector<int> cancelled;
    const int requests[3]{};
    const auto add = [&](int index, int mark) {
        queue->addPendingRequest(&requests[index], [&, index, mark] {
            cancelled.push_back(mark);
            queue->removePendingRequest(&requests[index]);  // it may call back
        });
    };
    add(0, 10);
    add(0, 20);
    add(1, 11);
    add(2, 12);
    queue->removePendingRequest(&requests[1]);
    queue->removePendingRequest(&requests[1]);
    queue->pushBack(makeEvent(5));
    EXPECT_EQ(zrkapi_EventQueue_purge(queue), 0);
    EXPECT_THAT(cancelled, ElementsAre(10, 12));
    EXPECT_EQ(next(-1), ZRKAPI_EVENTTYPE_TIMEOUT);
    EXPECT_EQ(zrkapi_EventQueue_purge(queue), 0);
    EXPECT_EQ(cancelled.size(), 2u);

    EventQueueImpl* const other = make<EventQueueImpl>().detach();
    other->addPendingRequest(this, [&] { cancelled.clear(); });
    zrkapi_EventQueue_destroy(other);
    EXPECT_THAT(cancelled, ElementsAre());
}

TEST_F(EventQueue, takesNoEventOfARequestThatHasEndedOrIsPurged) {
    queue->addPendingRequest(this, [] { FAIL(); });
    for (const int type : {6, 5, 4}) queue->pushBackFor(this, makeEvent(type), type == 5);
    for (const int type : {6, 5, int(ZRKAPI_EVENTTYPE_TIMEOUT)}) EXPECT_EQ(next(-1), type);

    queue->addPendingRequest(this, [&] { queue->pushBackFor(this, makeEvent(6), false); });  // it was on its way
    queue->purge();
    queue->pushBackFor(this, makeEvent(5), true);
    EXPECT_EQ(next(-1), ZRKAPI_EVENTTYPE_TIMEOUT);
}

TEST_F(EventQueue, wakesItsReadersWhenItIsDestroyed) {
    zrkapi_EventQueue* const doomed = zrkapi_EventQueue_create();
    std::vector<std::jthread> readers;
    for (const int timeoutMs : {0, 600'000}) {
        readers.emplace_back([=] {
            EXPECT_EQ(zrkapi_EventQueue_nextEvent(doomed, timeoutMs), nullptr);
            EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_STATE),
                         "The EventQueue has been destroyed");
        });
    }
    for (int numReferences = 0; numReferences != 4; std::this_thread::yield()) {  // until both hold it
        numReferences = doomed->addRef();
        doomed->release();
    }
    zrkapi_EventQueue_destroy(doomed);
}

TEST_F(EventQueue, keepsNoEventOnceItIsDestroyedThoughARequestHoldsIt) {
    const Ref<SimpleEventList> event = makeEvent(6);
    queue->addPendingRequest(this, [] {});
    queue->pushBack(event);
    queue->addRef();
    zrkapi_EventQueue_destroy(queue);
    queue->pushBack(event);
    queue->pushBackFor(this, event, false);
    EXPECT_FALSE(queue->tryNextEvent());
}

// At the moment of each fork, other threads are likely to have the queue locked.
TEST_F(EventQueue, isLeftAloneByAForkedChildThatHasNotUsedItItself) {
    std::atomic<bool> isOver{false};
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!isOver) {
                queue->pushBack(makeEvent(1));
                next(-1);
            }
        });
    }
    for (int i = 0; i < 20; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(10);
            zrkapi_EventQueue_purge(queue);
            zrkapi_EventQueue_destroy(queue);
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        if (status != 0) break;
    }
    isOver = true;
}

TEST_F(EventQueue, isPurgedByAForkedChildThatHasSentWithIt) {
    const int requests[2]{};
    int numCancelled = 0;
    queue->addPendingRequest(&requests[0], [&] { numCancelled += 10; });
    const pid_t child = fork();
    if (child == 0) {
        queue->addPendingRequest(&requests[1], [&] { ++numCancelled; });
        zrkapi_EventQueue_purge(queue);
        _exit(numCancelled);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 1);
    zrkapi_EventQueue_purge(queue);
    EXPECT_EQ(numCancelled, 10);
}

TEST_F(EventQueue, refusesNull) {
    zrkapi_Event* event = nullptr;
    EXPECT_EQ(zrkapi_EventQueue_tryNextEvent(nullptr, &event), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Null EventQueue");
    EXPECT_EQ(zrkapi_EventQueue_tryNextEvent(queue, nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Null EventPointer");
    EXPECT_EQ(zrkapi_EventQueue_nextEvent(nullptr, 0), nullptr);
    EXPECT_EQ(zrkapi_MessageIterator_create(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Event_release(nullptr), 0);
    EXPECT_EQ(zrkapi_EventQueue_destroy(nullptr), 0);
}
