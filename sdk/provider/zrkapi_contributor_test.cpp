/*
 * Tests the merging, the limits and the stopping of the contributor with two replaceable functions
 * in place of the encoder and the network. The fixture notes each merged request as text and as
 * its number of events. Most tests queue everything first and then call sendAll, so that the
 * batches don't depend on timing; the last one holds up the sending thread with latches instead.
 */
#include "zrkapi_contributor.h"

#include <gmock/gmock.h>

#include <thread>

#include "qenbb_blobutil.h"
#include "qormt_latch.h"
#include "qutl_testobserver.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_testpublisher.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

// What is contributed before the start is all there for the first batch.
struct Contributions : qutl::LoggerManagerTest {
    Contributions() {
        manager.categories().setDefaultThresholdLevels({0, qutl::Severity::WARN, 0, 0});
        LoggingUtil::initCategoryHolder(&category, "provider");
    }

    TestEvent makeEvent(const char* type, int size = 0) const {
        TestEvent event(service);
        EXPECT_EQ(zrkapi_EventFormatter_appendMessage(event, nullptr, Name(type), makeTestTopic(service).get()), 0);
        if (size) {
            EXPECT_EQ(zrkapi_EventFormatter_setValueInt32(event, "size", nullptr, size), 0);
        }
        return event;
    }
    // Hands over a copy of the event's request, so a test can contribute the same event
    // repeatedly.
    int contribute(const TestEvent& event) {
        return contributor.contribute(static_cast<ContributionPublishEvent&>(*event.event).copyRequest());
    }
    void sendAll() {
        ASSERT_EQ(contributor.start(), 0);
        // A second start must succeed without a second thread.
        ASSERT_EQ(contributor.start(), 0);
        // Waits for the sending thread to end, so that the tests can read sent and sizes without a
        // lock.
        contributor.stop(false);
    }

    const Ref<ServiceImpl> service = makeTestService("//test/contrib");
    qutl::ObjectCategory category;
    std::vector<std::string> sent;
    std::vector<size_t> sizes;
    // Adds no parts, so each request measures 0 bytes and size never limits the merging.
    std::function<int(RequestParts*)> onEncode = [](auto*) { return 0; };
    std::function<int(const Ref<EventQueueImpl>&)> onSend = [](const auto&) { return 0; };
    // Declared last and so destroyed first: its destructor waits for the thread, which still uses
    // the members above.
    Contributor contributor{[this](RequestParts* parts, const auto&) { return onEncode(parts); },
                            [this](const RequestImpl& request, const auto&, const auto&, const auto& answers) {
                                sent.push_back(oneLine(request.root()));
                                sizes.push_back(ContributionPublishEvent::eventsElement(request).numValues());
                                return onSend(answers);
                            },
                            category};
};

}  // namespace

TEST_F(Contributions, mergeWithTheirNeighboursOfOneKindAndLeaveTheEventAlone) {
    const TestEvent one = makeEvent("Levels", 1);
    // The last event is of the first kind again but doesn't join the first three, since that would
    // move it ahead of the Books event.
    for (const TestEvent& event : {one, one, makeEvent("Levels", 2), makeEvent("Books"), one})
        ASSERT_EQ(contribute(event), 0);
    sendAll();
    EXPECT_THAT(
        sent,
        ElementsAre("Levels = { events[] = { events = { size = 1 } events = { size = 1 } events = { size = 2 } } }",
                    "Books = { events[] = { events = { TOPIC = \"//test/contrib/a\" } } }",
                    "Levels = { events[] = { events = { size = 1 } } }"));
    EXPECT_THAT(one.read(), ElementsAre("events = { size = 1 }"));
}

TEST_F(Contributions, travelThirtyTwoToARequestAndCancelNoEarlierOne) {
    Ref<EventQueueImpl> answers;
    int numCancelled = 0;
    onSend = [&](const Ref<EventQueueImpl>& queue) {
        // Each send must first have taken out the partial response that the previous one left
        // below.
        EXPECT_EQ(queue->tryNextEvent(), nullptr);
        queue->addPendingRequest(&sizes.back(), [&] { ++numCancelled; });
        queue->pushBack(make<SimpleEvent>(ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE, nullptr));
        answers = queue;
        return 0;
    };
    // The address of an element serves as the key of a pending request, so the vector must not
    // reallocate at the second one.
    sizes.reserve(2);
    for (int i = 0; i < 40; ++i) ASSERT_EQ(contribute(makeEvent("Levels")), 0);
    sendAll();
    EXPECT_THAT(sizes, ElementsAre(32, 8));
    EXPECT_EQ(numCancelled, 0);
    answers->purge();
    EXPECT_EQ(numCancelled, 2);
}

TEST_F(Contributions, shareARequestAsFarAsAPacketHoldsThem) {
    size_t numBytes = 0;
    onEncode = [&](RequestParts* parts) {
        // Runs within contribute on this thread, so each contribution gets the size set just
        // before it.
        parts->add().payload = qenbb::BlobUtil::copyOf(std::string(numBytes, 'x'));
        return 0;
    };
    // The first two make 8 MB; a third would make 12, which is over the limit. Neither 4 + 11 nor
    // 11 + 1 fits either, and the last two share a request: 2, 1, 1, 2.
    for (const size_t numMegabytes : {4, 4, 4, 11, 1, 1}) {
        numBytes = numMegabytes << 20;
        ASSERT_EQ(contribute(makeEvent("Levels")), 0);
    }
    numBytes = 12 << 20;
    EXPECT_TRUE(failsWith(contribute(makeEvent("Levels")), ZRKAPI_ERROR_IO_ERROR, "Message is too large to send."));
    sendAll();
    EXPECT_THAT(sizes, ElementsAre(2, 1, 1, 2));
}

TEST_F(Contributions, areSentOrLoggedOnceAcceptedAndRefusedAfterAStop) {
    qormt::Latch isSending(1), mayGoOn(1);
    onSend = [&](const auto&) {
        if (sent.size() == 1) isSending.arrive();
        mayGoOn.wait();
        return sent.size() == 1 ? 0 : 9;
    };
    ASSERT_EQ(contributor.start(), 0);
    EXPECT_EQ(contributor.numAccepted(), 0u);
    ASSERT_EQ(contribute(makeEvent("Levels")), 0);
    // The first request must be with the sending function before the next two come, or they could
    // all be merged.
    isSending.wait();
    EXPECT_EQ(contributor.numAccepted(), 1u);
    EXPECT_EQ(contributor.numPassedOn(), 0u);
    ASSERT_EQ(contribute(makeEvent("Levels")) + contribute(makeEvent("Levels")), 0);

    contributor.stop(true);
    EXPECT_TRUE(failsWith(contribute(makeEvent("Levels")), 0x10009, "Session Not Started"));
    const auto stop = [&] {
        contributor.stop(false);
        EXPECT_THAT(sizes, ElementsAre(1, 2));
    };
    // Two threads stop at once; both must return only after everything is sent, though just one
    // can join.
    std::thread other(stop);
    mayGoOn.arrive();
    stop();
    other.join();
    EXPECT_EQ(contributor.numLosses(), 1);
    // The two refused events count as passed on too.
    EXPECT_EQ(contributor.numPassedOn(), 3u);
    EXPECT_THAT(
        observer->takeLines(),
        ElementsAre("WARN provider Failed to send contribution event containing 2 user events. { ResultCode=9 } "));
}
