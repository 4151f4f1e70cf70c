/*
 * Runs a SessionEventManager both ways: without a handler, where the test thread publishes and
 * then reads everything back as texts, and with one, where dispatcher threads deliver. Publishing
 * and reading work on a manager that was only constructed, so many tests don't call start().
 * Handler tests hold threads at chosen points with latches, so that the order under test is forced
 * and not left to chance. What a handler has written is read after waitForLastEvent(), stop() or a
 * latch, when it is no longer being written. Test data that a handler captures by reference is
 * declared before the manager, whose destructor stops delivery.
 */
#include "zrkapi_sessioneventmanager.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "qormt_latch.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

using Texts = std::vector<std::string>;

// Every message in these tests is one of these, whether from makeStatus(), makeMessages() or
// TestDataLoss, and describe() relies on that for its unchecked cast.
struct TestMessage : zrkapi_Message {
    explicit TestMessage(std::string text) : text(std::move(text)) {}
    const std::string text;
};

// Takes the place of a run of dropped data. It is made for the first drop, so its count begins at
// 1, and absorb() adds the later ones: five drops in a row make one event that reads "lost 5".
struct TestDataLoss : DataLossEvent {
    TestDataLoss() { ++numAlive; }
    ~TestDataLoss() override { --numAlive; }
    bool absorb(const EventImpl&) override { return ++numDropped, true; }
    int eventType() const override { return ZRKAPI_EVENTTYPE_ADMIN; }
    // Builds the text when asked, so that it has all drops absorbed up to then. The list is a
    // local, but the iterator holds a reference to it.
    Ref<MessageIteratorImpl> createMessageIterator() override {
        const Ref<SimpleEventList> event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
        event->addMessage(make<TestMessage>("lost " + std::to_string(numDropped)));
        return event->createMessageIterator();
    }
    int numDropped = 1;
    // Kept by constructor and destructor, so 0 means that neither the queue nor a reader holds one
    // any longer.
    static inline std::atomic<int> numAlive = 0;
};

// Data without messages, which describe() therefore shows as its type, the "8" in the expected
// lists. A full queue may drop it when it comes through eventPublisher().
struct TestData : DroppableEvent {
    explicit TestData(int number = 0) : number(number) {}
    int eventType() const override { return ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA; }
    Ref<MessageIteratorImpl> createMessageIterator() override { return nullptr; }
    Ref<DataLossEvent> createDataLossEvent() const override { return make<TestDataLoss>(); }
    const int number;
};

// The texts of its messages, or the type of an event without any.
Texts describe(const Ref<EventImpl>& event) {
    Texts texts;
    if (const auto messages = event->createMessageIterator()) {
        // The event owns the messages, so their texts are copied and stay valid when it is gone.
        while (zrkapi_Message* const message = messages->next()) {
            texts.push_back(static_cast<TestMessage*>(message)->text);
        }
    }
    if (texts.empty()) texts.push_back(std::to_string(event->eventType()));
    return texts;
}

SessionEventManager::Messages makeMessages() {
    return {[] { return make<TestMessage>("slow"); },
            [](uint64_t numDropped) { return make<TestMessage>("not slow, dropped " + std::to_string(numDropped)); }};
}

SessionEventManager::Settings makeSettings(size_t queueSize) {
    SessionEventManager::Settings settings;
    settings.queueSize = queueSize;
    return settings;
}

// What the application reads until nothing is left.
Texts readAll(SessionEventManager& events) {
    Texts texts;
    // Ends at the first result other than 0. The Ref belongs to the loop, so nothing that was read
    // is still held on return, which the check of numAlive depends on.
    for (Ref<EventImpl> event; events.tryNextEvent(&event) == 0;) {
        const Texts more = describe(event);
        texts.insert(texts.end(), more.begin(), more.end());
    }
    return texts;
}

// An event that isn't droppable, so a full queue takes it too, and that can be told from others by
// its text.
Ref<SimpleEventList> makeStatus(const char* text) {
    const Ref<SimpleEventList> event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SESSION_STATUS);
    event->addMessage(make<TestMessage>(text));
    return event;
}

}  // namespace

TEST(SessionEventManager, warnsAndDropsDataWhenTheApplicationIsSlow) {
    SessionEventManager events(makeSettings(8), makeMessages());  // slow from 6 to 4
    const EventPublisher publish = events.eventPublisher();
    std::vector<int> results;
    for (int i = 0; i < 12; ++i) results.push_back(publish(make<TestData>()));
    // Five are queued. The sixth reaches the upper mark of 6 and brings the warning, which counts
    // as well: 7. The seventh event makes 8, and the other five find the queue full.
    EXPECT_THAT(results, ElementsAre(0, 0, 0, 0, 0, 1, 0, -1, -1, -1, -1, -1));
    // The warning goes in front of the data. With the loss event 9 are pending, so after the
    // warning and four data events 4 are left. That is the lower mark, and the clearing message
    // goes in front of the rest.
    EXPECT_THAT(readAll(events),
                ElementsAre("slow", "8", "8", "8", "8", "not slow, dropped 5", "8", "8", "8", "lost 5"));
    EXPECT_EQ(TestDataLoss::numAlive, 0);  // one that has been read would keep the ids of subscriptions
}

TEST(SessionEventManager, countsEachEventAsPendingUntilItIsRead) {
    SessionEventManager events(makeSettings(8), makeMessages());  // slow from 6 to 4
    const EventPublisher publish = events.eventPublisher();
    for (const char* text : {"a", "b", "c", "d", "e"}) publish(makeStatus(text));
    for (const char* text : {"a", "b", "c"}) EXPECT_THAT(describe(events.nextEvent(0)), ElementsAre(text));
    EXPECT_EQ(events.numPendingEvents(), 2u);
    // Two are pending, so these three make 5 and only "i" reaches the mark of 6. If events that
    // have been read still counted, "f" would be the sixth already.
    for (const char* text : {"f", "g", "h"}) EXPECT_EQ(publish(makeStatus(text)), PublishResult::QUEUED);
    EXPECT_EQ(publish(makeStatus("i")), PublishResult::SLOW);
    // The warning makes it 7. Reading that, "d" and "e" leaves 4, so the clearing comes before
    // "f".
    EXPECT_THAT(readAll(events), ElementsAre("slow", "d", "e", "not slow, dropped 0", "f", "g", "h", "i"));
}

TEST(SessionEventManager, keepsEverythingButDataWhenTheQueueIsFull) {
    // Both marks come to 1 with this size, which start() would refuse, so the very first event
    // makes the application slow.
    SessionEventManager events(makeSettings(2), makeMessages());
    const EventPublisher publish = events.eventPublisher();
    EXPECT_EQ(publish(make<TestData>()), PublishResult::SLOW);  // the warning fills the queue
    EXPECT_EQ(publish(make<TestData>()), PublishResult::DROPPED);
    EXPECT_EQ(publish(make<TestData>()), PublishResult::DROPPED);
    EXPECT_EQ(publish(makeStatus("a")), PublishResult::QUEUED);
    // "a" is now behind the first loss event, so this drop gets a new one. If the old one absorbed
    // it, the loss would be told too early, ahead of "a".
    EXPECT_EQ(publish(make<TestData>()), PublishResult::DROPPED);
    EXPECT_EQ(events.forcedEventPublisher()(make<TestData>()), PublishResult::QUEUED);
    // Six are pending at first, and five reads bring that down to the lower mark of 1. The
    // clearing message has the sum of both losses, 2 + 1.
    EXPECT_THAT(readAll(events), ElementsAre("slow", "8", "lost 2", "a", "lost 1", "not slow, dropped 3", "8"));
}

TEST(SessionEventManager, givesAHandlerWhatItHasNotReadOfBeingSlowInOneEvent) {
    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(2);
    qormt::Latch isBusy(1), isDataHandled(4);
    Texts warnings;
    SessionEventManager events(
        makeSettings(4), makeMessages(),  // slow from 3 to 2
        [&](const Ref<EventImpl>& event) {
            // Data has a queue of its own, so the second thread can handle it while "first" holds
            // up the status queue.
            if (event->eventType() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) return isDataHandled.arrive();
            // Overwrites what was there: if the two messages came in two events, only the second
            // would be left, and the check at the end would fail.
            if (event->eventType() == ZRKAPI_EVENTTYPE_ADMIN) warnings = describe(event);
            if (describe(event).front() != "first") return;
            isBusy.arrive();
            // Keeps the warning unread until the data is handled and the application is no longer
            // slow, so that both messages are waiting together.
            isDataHandled.wait();
        },
        dispatcher);
    events.statusPublisher()(makeStatus("first"));
    isBusy.wait();
    // If the second thread were free, it could take data as fast as it is published, and the count
    // might not get to the upper mark of 3.
    qormt::Latch isPublished(1);  // until then the other thread is busy too
    ASSERT_EQ(dispatcher->enqueueJob([&] { isPublished.wait(); }), 0);
    // Forced, because a dropped event would never arrive at the latch, which waits for all four,
    // and the number dropped would not be 0.
    for (int i = 0; i < 4; ++i) events.forcedEventPublisher()(make<TestData>());
    isPublished.arrive();
    isDataHandled.wait();
    events.enqueueFinalEvent(makeStatus("end"));
    events.waitForLastEvent();
    EXPECT_THAT(warnings, ElementsAre("slow", "not slow, dropped 0"));
}

TEST(SessionEventManager, endsWithTheFinalEvent) {
    SessionEventManager events(makeSettings(8), makeMessages());
    const EventPublisher publish = events.statusPublisher();
    for (const char* text : {"a", "b", "c"}) publish(makeStatus(text));
    events.enqueueFinalEvent(makeStatus("end"));
    // The final event shuts publishers out at once, though "a", "b" and "c" are still unread.
    EXPECT_EQ(publish(makeStatus("late")), PublishResult::STOPPED);
    events.enqueueFinalEvent(makeStatus("second end"));
    EXPECT_THAT(readAll(events), ElementsAre("a", "b", "c", "end"));
    EXPECT_EQ(events.numPendingEvents(), 0u);
}

TEST(SessionEventManager, runsTheCallbacksOfInternalEventsAndHidesThem) {
    SessionEventManager events(makeSettings(8), makeMessages());
    int numCalls = 0;
    const Ref<SimpleEventList> list = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
    list->addCallback([&] { ++numCalls; });
    const Ref<EventImpl> internal = list->createInternalEvent();
    // Taken before publishing, so that the whole wait is measured. The internal event is there at
    // once; a reader that gave up after running its callback would be back well before the 50 ms.
    const auto start = std::chrono::steady_clock::now();
    events.statusPublisher()(internal);
    EXPECT_EQ(events.nextEvent(50)->eventType(), ZRKAPI_EVENTTYPE_TIMEOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
    // The same event once more: its callbacks run at each delivery, hence two calls, while the
    // reader is told that there is no event.
    events.statusPublisher()(internal);
    Ref<EventImpl> event;
    EXPECT_EQ(events.tryNextEvent(&event), 1);
    EXPECT_EQ(numCalls, 2);
}

TEST(SessionEventManager, needsAHigherUpperMarkAndAStartedDispatcher) {
    const std::string marks =
        "Specified slowConsumerHiwatermark should be sufficiently greater than slowConsumerLoWatermark.";
    // The marks are whole numbers of events: 0 and 0 for sizes 0 and 1, and 1 and 1 for size 2,
    // where 1.5 is cut to 1. Size 3 is the first that works, with 2 and 1.
    for (const size_t size : {0, 1, 2}) {
        EXPECT_TRUE(failsWith(SessionEventManager(makeSettings(size), makeMessages()).start(), ZRKAPI_ERROR_ILLEGAL_ARG,
                              marks));
    }
    EXPECT_EQ(SessionEventManager(makeSettings(3), makeMessages()).start(), 0);
    // As a float, SIZE_MAX is rounded up to a power of two that size_t can't hold, so the upper
    // mark of such a queue can't just be converted back.
    SessionEventManager::Settings unlimited = makeSettings(SIZE_MAX);
    unlimited.hiWaterMark = 1;
    EXPECT_EQ(SessionEventManager(unlimited, makeMessages()).start(), 0);

    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(1);
    SessionEventManager events(
        {}, makeMessages(), [](Ref<EventImpl>) {}, dispatcher);
    EXPECT_TRUE(failsWith(events.start(), ZRKAPI_ERROR_ILLEGAL_STATE, "Dispatcher has not been started"));
    // The failed start() has left the manager usable, so the same call succeeds once the
    // dispatcher runs.
    ASSERT_EQ(dispatcher->start(), 0);
    EXPECT_EQ(events.start(), 0);
    Ref<EventImpl> event;
    EXPECT_EQ(events.tryNextEvent(&event), -1);
    EXPECT_EQ(events.nextEvent(0), nullptr);
}

// Each of the two queues has its events handled in their order and one at a time, on however many threads.
TEST(SessionEventManager, givesAHandlerEveryEventOnce) {
    constexpr int numEvents = 100'000;
    for (const int numThreads : {1, 4}) {
        const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(numThreads);
        ASSERT_EQ(dispatcher->start(), 0);
        struct Received {
            std::atomic<bool> isRunning{false};
            int next = 0;  // unguarded: one thread at a time
        } received[2];
        std::atomic<bool> isFinal{false};
        SessionEventManager::Settings settings;
        // Puts the upper mark at 750,000, far above the 200,000 events published. So nothing is
        // dropped, and no warning comes, which the handler would take for the final event.
        settings.queueSize = 10 * numEvents;
        SessionEventManager events(
            settings, makeMessages(),
            [&](Ref<EventImpl> event) {
                if (event->eventType() != ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) {
                    isFinal = true;
                    return;
                }
                // The lowest bit tells the queue and the rest the position in it: 7 is number 3 of
                // the odd ones.
                const int number = static_cast<TestData&>(*event).number;
                Received& queue = received[number & 1];
                // Gives true if another thread is in the handler with an event of the same queue.
                EXPECT_FALSE(queue.isRunning.exchange(true));
                EXPECT_EQ(queue.next, number / 2);
                queue.next = number / 2 + 1;
                queue.isRunning = false;
            },
            dispatcher);
        ASSERT_EQ(events.start(), 0);
        std::thread publishers[2];
        for (int odd = 0; odd < 2; ++odd) {
            // Each thread gets its own copy of a publisher. Odd numbers go through
            // eventPublisher() and even ones through statusPublisher(), so each queue has a single
            // publisher and a known order.
            publishers[odd] = std::thread([&, odd, publish = odd ? events.eventPublisher() : events.statusPublisher()] {
                for (int i = 0; i < numEvents; ++i) publish(make<TestData>(2 * i + odd));
            });
        }
        for (std::thread& publisher : publishers) publisher.join();
        events.enqueueFinalEvent(makeStatus("end"));
        // Returns when the handler is done with everything, so the plain counters can be read from
        // this thread.
        events.waitForLastEvent();
        EXPECT_TRUE(isFinal);
        for (const Received& queue : received) EXPECT_EQ(queue.next, numEvents);
    }
}

// As when the handler of one session stops another one, and the two have one thread between them.
TEST(SessionEventManager, deliversTheRestOnAThreadOfTheDispatcherThatWaitsForIt) {
    for (const int numThreads : {1, 2}) {
        const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(numThreads);
        qormt::Mutex mutex;
        Texts handled;
        const auto handle = [&](const Ref<EventImpl>& event) {
            // With two threads, the status event and the data may be handled at the same time.
            qormt::LockGuard guard(mutex);
            handled.push_back(describe(event).front());
        };
        SessionEventManager events({}, makeMessages(), handle, dispatcher);
        qormt::Latch isDone(1);
        const auto end = [&] {
            events.statusPublisher()(makeStatus("status"));
            events.eventPublisher()(makeStatus("data"));
            events.enqueueFinalEvent(makeStatus("end"));
            // Runs on a thread of the dispatcher. If that is the only one, nobody else can call
            // the handler, so this call has to do it or would wait forever.
            events.waitForLastEvent();
            isDone.arrive();
        };
        ASSERT_EQ(dispatcher->enqueueJob(end), 0);
        isDone.wait();
        // The first two are in different queues, so either may be handled first.
        EXPECT_THAT(handled, testing::UnorderedElementsAre("status", "data", "end"));
        if (numThreads == 1) {
            EXPECT_EQ(handled.back(), "end");
        }
    }
}

TEST(SessionEventManager, keepsTheFinalEventBackUntilTheHandlerHasReturnedFromAllOthers) {
    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(2);
    qormt::Latch isCalled(1), mayReturn(1);
    std::atomic<bool> hasReturned{false};
    const auto handle = [&](const Ref<EventImpl>& event) {
        if (event->eventType() != ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) {
            // Fails if the final event is delivered while the other thread is still in the handler
            // with the data. In that case the job that releases it is behind this call.
            EXPECT_TRUE(hasReturned);
            return;
        }
        isCalled.arrive();
        mayReturn.wait();
        hasReturned = true;
    };
    SessionEventManager events({}, makeMessages(), handle, dispatcher);
    events.eventPublisher()(make<TestData>());
    isCalled.wait();
    events.enqueueFinalEvent(makeStatus("end"));
    ASSERT_EQ(dispatcher->enqueueJob([&] { mayReturn.arrive(); }), 0);  // behind the final event, if that is out
    events.waitForLastEvent();
}

TEST(SessionEventManager, waitsForAHandlerThatAnotherWaiterIsRunning) {
    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(1);
    qormt::Latch isCalled(1), mayReturn(1), isDone(1);
    const auto handle = [&](const Ref<EventImpl>&) {
        isCalled.arrive();
        mayReturn.wait();
    };
    SessionEventManager events({}, makeMessages(), handle, dispatcher);
    // Makes the dispatcher's only thread a waiter, which then has to call the handler itself.
    const auto end = [&] {
        events.enqueueFinalEvent(makeStatus("end"));
        events.waitForLastEvent();
        isDone.arrive();
    };
    ASSERT_EQ(dispatcher->enqueueJob(end), 0);
    isCalled.wait();
    // A second waiter, on a thread that isn't the dispatcher's. The last event has been taken from
    // the queue by now, but the handler hasn't returned, so it must go on waiting. The future
    // joins that thread when it is destroyed, which is before the manager is.
    const auto waiting = std::async(std::launch::async, [&] { events.waitForLastEvent(); });
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    mayReturn.arrive();
    isDone.wait();
}

TEST(SessionEventManager, callsAHandlerNoMoreOnceItIsClosed) {
    qormt::Latch isPublished(1), isClosed(1);
    Texts handled;
    SessionEventManager events(makeSettings(8), makeMessages(), [&](const Ref<EventImpl>& event) {
        // Holds the first call until all three are queued, so that "c" is pending when "b" closes
        // the manager.
        isPublished.wait();
        handled.push_back(describe(event).front());
        if (handled.back() != "b") return;
        events.close();
        isClosed.arrive();
    });
    ASSERT_EQ(events.start(), 0);
    for (const char* text : {"a", "b", "c"}) events.eventPublisher()(makeStatus(text));
    isPublished.arrive();
    isClosed.wait();
    // close() doesn't wait for the handler that called it, but stop() does, and so the texts can
    // be read without a lock.
    events.stop();
    EXPECT_THAT(handled, ElementsAre("a", "b"));
    EXPECT_EQ(events.numPendingEvents(), 0u);
}

TEST(SessionEventManager, hasPublishersThatOutliveIt) {
    // The manager is a temporary and gone at the end of this statement. The publisher shares its
    // core, which then refuses events.
    const EventPublisher publish = SessionEventManager({}, makeMessages()).statusPublisher();
    EXPECT_EQ(publish(makeStatus("late")), PublishResult::STOPPED);
}

TEST(SessionEventManager, stopsWhenTheHandlerHasReturned) {
    qormt::Latch isCalled(1), mayReturn(1);
    std::atomic<int> numRunning{0};
    SessionEventManager events({}, makeMessages(), [&](Ref<EventImpl>) {
        ++numRunning;
        isCalled.arrive();
        mayReturn.wait();
        --numRunning;
    });
    ASSERT_EQ(events.start(), 0);
    for (int i = 0; i < 3; ++i) events.statusPublisher()(makeStatus("a"));
    isCalled.wait();
    // stop() blocks this thread until the handler returns, so another one must let it go. If
    // stop() didn't wait, numRunning could still be 1 afterwards.
    std::thread releasing([&] { mayReturn.arrive(); });
    events.stop();
    EXPECT_EQ(numRunning, 0);
    releasing.join();
    events.waitForLastEvent();  // none will come
}
