#include "zrkapi_servicejobqueue.h"

#include <gmock/gmock.h>

#include <thread>

#include "qor_testfailingnew.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum ServiceJobQueue::JobType;

// Jobs are known by a letter. Openings have a cancel function, which only takes note.
struct ServiceJobs : testing::Test {
    void add(char letter, const std::string& name, ServiceJobQueue::JobType type = OPEN) {
        const std::string prefix{letter, ' '};
        ServiceJobQueue::Work work{ids[letter] = CorrelationIdUtil::generate(), nullptr, nullptr, nullptr};
        work.start = [=, this](const auto& job) { note(prefix + "starts"), jobs[letter] = job; };
        if (type == OPEN) work.cancel = [=, this] { note(prefix + "is asked to end"); };
        work.completion = [=, this](const DetailedResult& result, const auto&) { note(prefix + result.description); };
        queue->addJob(name, type, work);
    }
    void cancel(char letter) {
        if (const auto job = queue->takeJob(ids[letter])) queue->cancel(job);
    }
    void note(const std::string& text) {
        qormt::LockGuard guard(mutex);
        notes.push_back(text);
    }
    std::vector<std::string> happened() {
        context.settle();
        return std::exchange(notes, {});
    }
    // Until the result is set.
    std::promise<void> holdDispatcher() {
        std::promise<void> goOn;
        EXPECT_EQ(context.internalDispatcher->enqueueOnDispatchQueue([at = goOn.get_future().share()] { at.wait(); }),
                  0);
        return goOn;
    }

    TestSessionContext context;
    const std::shared_ptr<ServiceJobQueue> queue = std::make_shared<ServiceJobQueue>(context.internalDispatcher, 1);
    std::map<char, OwnedCorrelationId> ids;
    std::map<char, ServiceJobQueue::JobPtr> jobs;
    qormt::Mutex mutex;
    std::vector<std::string> notes;
};

TEST_F(ServiceJobs, OfOneNameTakeTurnsAndHoldUpNoOthers) {
    add('a', "//x");
    add('b', "//X", REGISTER);
    add('c', "//y");
    EXPECT_THAT(happened(), ElementsAre("a starts", "c starts"));
    const auto first = jobs['a'];
    queue->complete(first, {});
    queue->complete(first, {1, "again", "", ""});
    EXPECT_THAT(happened(), ElementsAre("a Success", "b starts"));
    cancel('a');
    EXPECT_THAT(happened(), IsEmpty());
}

TEST_F(ServiceJobs, ThatWaitEndAtOnceWhenCancelled) {
    std::promise<void> goOn = holdDispatcher();
    for (const char letter : {'a', 'b', 'c'}) add(letter, "//x");
    cancel('b');
    cancel('a');  // its start is with the dispatcher
    goOn.set_value();
    EXPECT_THAT(happened(), ElementsAre("b Pending job 0 for service //x cancelled.",
                                        "a Pending job 0 for service //x cancelled.", "c starts"));
}

TEST_F(ServiceJobs, ThatRunKeepTheirTurnUntilTheyReport) {
    add('a', "//x");
    EXPECT_THAT(happened(), ElementsAre("a starts"));
    EXPECT_TRUE(queue->isActive(jobs['a']));
    cancel('a');
    cancel('a');
    add('b', "//x");
    EXPECT_FALSE(queue->isActive(jobs['a']));
    EXPECT_THAT(happened(), ElementsAre("a is asked to end"));
    queue->complete(jobs['a'], {6, "ends", "", ""});
    EXPECT_THAT(happened(), ElementsAre("a ends", "b starts"));
    queue->complete(jobs['b'], {});
    EXPECT_THAT(happened(), ElementsAre("b Success"));
}

TEST_F(ServiceJobs, ThatOpenShareTheOutcomeOfTheFirstThatStartsAfterThem) {
    std::promise<void> goOn = holdDispatcher();
    for (const char letter : {'a', 'b', 'c'}) add(letter, "//x");
    add('d', "//x", REGISTER);
    goOn.set_value();
    EXPECT_THAT(happened(), ElementsAre("a starts"));
    queue->complete(jobs['a'], {1, "fails", "", ""});
    EXPECT_THAT(happened(), ElementsAre("a fails", "b fails", "c fails", "d starts"));
    add('e', "//x");
    queue->complete(jobs['d'], {});
    EXPECT_THAT(happened(), ElementsAre("d Success", "e starts"));
    add('f', "//x");
    queue->complete(jobs['e'], {});
    EXPECT_THAT(happened(), ElementsAre("e Success", "f starts"));
}

TEST_F(ServiceJobs, ThatSpellTheNameOtherwiseHaveAnOutcomeOfTheirOwn) {
    std::promise<void> goOn = holdDispatcher();
    add('a', "//X");
    add('b', "//x");
    goOn.set_value();
    happened();
    queue->complete(jobs['a'], {1, "fails", "", ""});
    EXPECT_THAT(happened(), ElementsAre("a fails", "b starts"));
}

TEST_F(ServiceJobs, ThatAreCancelledLeaveTheOthersAnOutcomeOfTheirOwn) {
    std::promise<void> goOn = holdDispatcher();
    for (const char letter : {'a', 'b', 'c'}) add(letter, "//x");
    goOn.set_value();
    happened();
    cancel('a');
    queue->complete(jobs['a'], {6, "ends", "", ""});
    EXPECT_THAT(happened(), ElementsAre("a is asked to end", "a ends", "b starts"));
    queue->complete(jobs['b'], {});
    EXPECT_THAT(happened(), ElementsAre("b Success", "c Success"));
}

TEST_F(ServiceJobs, ThatRegisterAreTakenByTheirNameInAnyCase) {
    add('a', "//X", REGISTER);
    add('b', "//x", REGISTER);
    add('c', "//x");
    EXPECT_THAT(happened(), ElementsAre("a starts"));
    const auto taken = queue->takeRegisterJobs("//x");
    EXPECT_THAT(queue->takeRegisterJobs("//x"), IsEmpty());
    for (const auto& job : taken) queue->cancel(job);
    EXPECT_THAT(happened(), ElementsAre("a Active job 1 for service //X interrupted.",
                                        "b Pending job 1 for service //x cancelled.", "c starts"));
}

TEST_F(ServiceJobs, EndInEveryStateWhenTwoThreadsStopThem) {
    add('a', "//x");
    add('b', "//x");
    add('c', "//y", REGISTER);
    happened();
    std::promise<void> goOn = holdDispatcher();
    add('d', "//z");
    std::jthread other([&] { queue->stop(); });
    queue->stop();
    add('e', "//x", REGISTER);
    goOn.set_value();
    queue->complete(jobs['a'], {6, "ends", "", ""});
    EXPECT_THAT(happened(),
                ElementsAre("a is asked to end", "c Active job 1 for service //y interrupted.",
                            "d Pending job 0 for service //z cancelled.", "b Pending job 0 for service //x cancelled.",
                            "e Job 1 for service //x cannot be submitted.", "a ends"));
}

TEST_F(ServiceJobs, EndWhenTheDispatcherRefusesThem) {
    add('a', "//x");
    happened();
    for (const char letter : {'b', 'c'}) add(letter, "//x");
    ASSERT_EQ(context.internalDispatcher->stop(), 0);
    queue->complete(jobs['a'], {});
    add('d', "//x");
    const std::string refused = " Job 0 for service //x cannot be submitted.";
    EXPECT_THAT(notes, ElementsAre("a Success", 'b' + refused, 'c' + refused, 'd' + refused));
}

TEST_F(ServiceJobs, LeaveTheNextOneItsTurnWhereTheyFindNoMemory) {
    bool hasFailed = true;
    for (int allocation = 1; hasFailed; ++allocation) {
        ServiceJobQueue::Work work{{}, [this](const auto& job) { queue->complete(job, {}); }, nullptr, nullptr};
        try {
            const qor::FailingNew failing(allocation);
            queue->addJob("//x", OPEN, std::move(work));
            hasFailed = failing.hasFailed();
        } catch (const std::bad_alloc&) {
        }
        context.settle();
        add('a', "//x");
        EXPECT_THAT(happened(), ElementsAre("a starts")) << allocation;
        queue->complete(jobs['a'], {});
        happened();
    }
}

}  // namespace
}  // namespace Tarnwell
