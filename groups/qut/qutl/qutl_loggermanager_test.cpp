/*
 * Checks logging from the statement down to what an observer receives or standard error shows. The
 * fixture's tests log through an installed manager and compare the lines that its observer took,
 * which takeLines() also removes. The plain tests build a BroadcastObserver or CategoryManager of
 * their own and need no singleton. Several tests follow a CategoryHolder, the link between a
 * statement and its category, whose threshold must change along with the category's levels.
 */
#include "qutl_loggermanager.h"

#include <gmock/gmock.h>

#include <thread>

#include "qors_log.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

using namespace Tarnwell;
using namespace Tarnwell::qutl;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

ZRK_LOG_CATEGORY("test.scope");

// Sets the pass level alone, the one that decides whether a record is published at once.
constexpr ThresholdLevels passLevel(Severity::Level level) { return {.pass = uint8_t(level)}; }

LoggerManagerConfiguration withLevels(const ThresholdLevels& levels) {
    LoggerManagerConfiguration configuration;
    configuration.defaults.setLevels(levels);
    return configuration;
}

}  // namespace

// A smaller number is more severe, and a record passes if its severity is not above the level. At
// ERROR the WARN is dropped; at INFO the DEBUG is. The 1 is the number of categories that the
// pattern matched.
TEST_F(LoggerManagerTest, publishesWhatReachesTheLevelOfItsCategory) {
    ZRK_LOG(ERROR) << "one";
    ZRK_LOG(WARN) << "two";
    EXPECT_EQ(manager.categories().setThresholdLevels("test.*", passLevel(Severity::INFO)), 1);
    ZRK_LOG(INFO) << "three";
    ZRK_LOG(DEBUG) << "four";
    EXPECT_THAT(observer->takeLines(), ElementsAre("ERROR test.scope one", "INFO test.scope three"));
}

// The first statement links the holder and copies the category's threshold into it. Shutdown must
// unlink it again, or the next statement would use a category of a manager that is gone.
TEST_F(LoggerManagerTest, leavesStatementsToStandardErrorWhenItGoes) {
    ZRK_LOG(ERROR) << "links the holder";
    EXPECT_EQ(zrkLogHolder.threshold, int{Severity::ERROR});
    LoggerManager::shutDownSingleton();
    EXPECT_EQ(zrkLogHolder.threshold, int{CategoryHolder::UNLINKED});
    testing::internal::CaptureStderr();
    ZRK_LOG(ERROR) << "alone";
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("UNINITIALIZED_LOGGER_MANAGER alone"));
}

TEST_F(LoggerManagerTest, isMadeOnce) {
    // The default level is ERROR, which would hide the warning that is expected below.
    manager.categories().setAllThresholdLevels(passLevel(Severity::WARN));
    // A null observer registers nothing, so the fixture's observer stays the one that observer()
    // finds.
    EXPECT_EQ(&LoggerManager::initSingleton(nullptr), &manager);
    EXPECT_THAT(observer->takeLines(), ElementsAre("WARN  QUTL logger manager has already been initialized!"));
    EXPECT_EQ(manager.observer(), observer);

    // A local manager must not be adopted, as shutdown would delete it. The last shutdown comes
    // before it goes out of scope, so that the singleton never points to a dead object.
    LoggerManager own({});
    EXPECT_EQ(LoggerManager::initSingleton(&own, false), -1);
    LoggerManager::shutDownSingleton();
    EXPECT_EQ(LoggerManager::initSingleton(&own, false), 0);
    EXPECT_EQ(LoggerManager::singleton(), &own);
    LoggerManager::shutDownSingleton();
}

TEST_F(LoggerManagerTest, leavesErrnoAlone) {
    // The using declaration keeps the overload for shared records visible, which the override
    // would hide.
    struct Failing : Observer {
        using Observer::publish;
        void publish(const Record&, const Transmission::Context&) override { errno = ENOSPC; }
    };
    ASSERT_EQ(manager.observers().registerObserver(std::make_shared<Failing>(), "failing"), 0);
    // Set after the registration, so that only the log statement stands between this value and the
    // check. The observer overwrites it with ENOSPC on the way.
    errno = ECONNRESET;
    ZRK_LOG(ERROR) << "lost";
    EXPECT_EQ(errno, ECONNRESET);
}

TEST_F(LoggerManagerTest, givesACategoryLevelsOfItsOwnOrOfItsParentOrTheDefaults) {
    // Static, because the fixture's manager outlives the locals of this body and goes on writing
    // to the holders that are linked to its categories.
    static constinit CategoryHolder holder;
    CategoryManager& categories = manager.categories();
    Category* const parent = categories.setCategoryLevels("a", passLevel(Severity::INFO));
    // "a.b" is new and takes INFO from "a". Once it has TRACE of its own, the calls on the parent
    // below are checked on the parent alone: DEBUG from the current defaults, then ERROR from
    // those that the manager was made with.
    EXPECT_EQ(Log::setCategoryHierarchically(&holder, "a.b")->name(), "a.b");
    EXPECT_EQ(holder.threshold, int{Severity::INFO});
    categories.setCategoryLevels("a.b", passLevel(Severity::TRACE));
    EXPECT_EQ(holder.threshold, int{Severity::TRACE});
    categories.setDefaultThresholdLevels(passLevel(Severity::DEBUG));
    categories.setCategoryThresholdsToCurrentDefaults(parent);
    EXPECT_EQ(parent->threshold(), int{Severity::DEBUG});
    categories.setCategoryThresholdsToFactoryDefaults(parent);
    EXPECT_EQ(parent->threshold(), int{Severity::ERROR});
}

TEST_F(LoggerManagerTest, takesOverTheLogOfLastResort) {
    const auto log = [](int severity) { qors::Log::logMessage(severity, "file", 1, "last"); };
    log(qors::LogSeverity::ERROR);
    log(qors::LogSeverity::WARN);
    // The WARN is missing because the category QORS.LOG passes only ERROR and worse by default.
    EXPECT_THAT(observer->takeLines(), ElementsAre("ERROR QORS.LOG last"));

    testing::internal::CaptureStderr();
    log(qors::LogSeverity::FATAL);  // a failed assertion, which must be seen whatever the observers do
    // With levels of zero, observers get nothing. The ERROR is then lost altogether, while the
    // FATAL still reaches standard error. That makes two lines there, but one at the observer,
    // from before this call.
    manager.categories().setAllThresholdLevels({});
    log(qors::LogSeverity::ERROR);
    log(qors::LogSeverity::FATAL);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "FATAL file:1 last\nFATAL file:1 last\n");
    EXPECT_THAT(observer->takeLines(), ElementsAre("FATAL QORS.LOG last"));
}

// A message logged from within publish() would publish again and so call the same observer without
// end. The handler sees that the thread is publishing and writes to standard error instead, while
// the outer record still arrives.
TEST_F(LoggerManagerTest, reportsWhatGoesWrongWhilePublishingToStandardError) {
    struct Complainer : Observer {
        using Observer::publish;
        void publish(const Record&, const Transmission::Context&) override {
            qors::Log::logMessage(qors::LogSeverity::ERROR, "file", 1, "inside");
        }
    };
    ASSERT_EQ(manager.observers().registerObserver(std::make_shared<Complainer>(), "complainer"), 0);
    testing::internal::CaptureStderr();
    ZRK_LOG(ERROR) << "outside";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "ERROR file:1 inside\n");
    EXPECT_THAT(observer->takeLines(), ElementsAre("ERROR test.scope outside"));
}

// A second observer under a taken name is refused with 1 and gets nothing. The record has severity
// 0, shown as OFF, and an empty category, which leaves the two blanks before the message.
TEST(BroadcastObserver, knowsItsObserversByName) {
    const auto first = std::make_shared<TestObserver>(), second = std::make_shared<TestObserver>();
    BroadcastObserver observers;
    EXPECT_EQ(observers.registerObserver(first, "a"), 0);
    EXPECT_EQ(observers.registerObserver(second, "a"), 1);
    EXPECT_EQ(observers.findObserver("a"), first);
    Record record;
    record.message = "m";
    observers.publish(record, {});
    EXPECT_EQ(observers.deregisterObserver("a"), 0);
    EXPECT_EQ(observers.deregisterObserver("a"), 1);
    observers.publish(record, {});
    EXPECT_THAT(first->takeLines(), ElementsAre("OFF  m"));
    EXPECT_THAT(second->takeLines(), IsEmpty());
}

TEST(CategoryManager, findsCategoriesByNamePrefixAndParent) {
    CategoryManager categories(withLevels(passLevel(Severity::ERROR)));
    ASSERT_TRUE(categories.addCategory("a", passLevel(Severity::WARN)));
    ASSERT_TRUE(categories.addCategory("a.b", passLevel(Severity::INFO)));
    EXPECT_FALSE(categories.addCategory("a.b", {}));
    EXPECT_EQ(categories.addCategoryHierarchically("a.b.c")->threshold(), int{Severity::INFO});
    // The parent is found by prefix alone, without regard to dots: "ab" takes WARN from "a", as
    // "a.b.c" takes INFO from the longer "a.b".
    EXPECT_EQ(categories.addCategoryHierarchically("ab")->threshold(), int{Severity::WARN});
    EXPECT_EQ(categories.addCategoryHierarchically("x")->threshold(), int{Severity::ERROR});
    EXPECT_FALSE(categories.addCategoryHierarchically("x"));

    // "a.*" matches "a.b" and "a.b.c" but not "a". Without the star a pattern is a whole name, and
    // there is no "a.". The star alone matches the five names and the default category, hence 6.
    EXPECT_EQ(categories.setThresholdLevels("a.*", {}), 2);
    EXPECT_EQ(categories.setThresholdLevels("a.", {}), 0);
    EXPECT_EQ(categories.setThresholdLevels("*", {}), 6);
}

TEST(CategoryManager, givesTheDefaultCategoryAtItsLimit) {
    CategoryHolder holder;
    CategoryManager categories(withLevels({}));
    // The default category, whose name is empty, counts too, so "a" fills the limit of 2. After
    // that setCategory() gives the default one, whereas addCategory() gives null. A limit of 0
    // lifts the bound.
    categories.setMaxNumCategories(2);
    EXPECT_EQ(categories.setCategory("a").name(), "a");
    EXPECT_EQ(categories.setCategory("b", &holder).name(), "");
    EXPECT_EQ(holder.category.load()->name(), "");
    EXPECT_FALSE(categories.addCategory("b", {}));
    categories.setMaxNumCategories(0);
    EXPECT_EQ(categories.setCategory("b").name(), "b");
}

// The end of the second object must leave the category in place, as the first still uses it; the
// end of the first removes it.
TEST_F(LoggerManagerTest, forgetsTheCategoriesOfObjectsWithTheLastOfThem) {
    CategoryManager& categories = manager.categories();
    const int numBefore = categories.numCategories();
    {
        ObjectCategory first;
        first.category = &categories.setCategory("test.object");
        {
            ObjectCategory second;
            second.category = &categories.setCategory("test.object");
        }
        EXPECT_EQ(categories.lookupCategory("test.object"), first.category);
    }
    EXPECT_EQ(categories.numCategories(), numBefore);
}

TEST(CategoryManager, losesNoChangeOfLevels) {
    // Each thread links 1250 names of its own, such as 1250 to 2499 for the second. At each
    // multiple of 100 it changes all levels, to TRACE at 200 and to WARN at 300, while the others
    // are still linking.
    constexpr int numThreads = 8, numNames = 10'000 / numThreads;
    std::vector<CategoryHolder> holders(numThreads * numNames);
    CategoryManager categories(withLevels({}));
    std::vector<std::thread> threads;
    for (int thread = 0; thread < numThreads; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = thread * numNames; i < (thread + 1) * numNames; ++i) {
                categories.setCategory(std::to_string(i), &holders[i]);
                if (i % 100 == 0) {
                    categories.setAllThresholdLevels(passLevel(i % 200 ? Severity::WARN : Severity::TRACE));
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    // Which change came last is left to chance, but the defaults show it. A holder or category
    // with another level was linked during a change and missed it.
    const int last = categories.defaultThresholdLevels().pass;
    EXPECT_NE(last, 0);
    for (const CategoryHolder& holder : holders) {
        EXPECT_EQ(holder.threshold, last);
        EXPECT_EQ(holder.category.load()->threshold(), last);
    }
}

TEST_F(LoggerManagerTest, isAdministeredByNumbers) {
    // 256 is outside 0 to 255, so nothing is added and the same name succeeds next. The third call
    // fails because the name is taken.
    EXPECT_EQ(LoggingAdmin::addCategory("a", 0, 256, 0, 0), 1);
    EXPECT_EQ(LoggingAdmin::addCategory("a", 1, 2, 3, 4), 0);
    EXPECT_EQ(LoggingAdmin::addCategory("a", 1, 2, 3, 4), 1);
    EXPECT_EQ(LoggingAdmin::recordLevel("a"), 1);
    EXPECT_EQ(LoggingAdmin::passLevel("a"), 2);
    EXPECT_EQ(LoggingAdmin::triggerLevel("a"), 3);
    EXPECT_EQ(LoggingAdmin::triggerAllLevel("a"), 4);
    EXPECT_EQ(LoggingAdmin::passLevel("b"), -1);

    EXPECT_EQ(LoggingAdmin::setThresholdLevels("*", 0, -1, 0, 0), -1);
    EXPECT_EQ(LoggingAdmin::setThresholdLevels("a*", 0, 96, 0, 0), 1);
    EXPECT_EQ(LoggingAdmin::setAllThresholdLevels(0, 0, 0, 256), -1);
    // Neither the pattern, which changed only "a", nor the rejected call has touched the defaults.
    // The next call changes both the categories and the defaults.
    EXPECT_EQ(LoggingAdmin::defaultPassThresholdLevel(), int{Severity::ERROR});
    EXPECT_EQ(LoggingAdmin::setAllThresholdLevels(5, 6, 7, 8), 0);
    EXPECT_EQ(LoggingAdmin::passLevel("a"), 6);
    EXPECT_EQ(LoggingAdmin::defaultTriggerAllThresholdLevel(), 8);
    LoggingAdmin::resetDefaultThresholdLevels();
    EXPECT_EQ(LoggingAdmin::defaultPassThresholdLevel(), int{Severity::ERROR});

    LoggingAdmin::setMaxNumCategories(LoggingAdmin::numCategories());
    EXPECT_EQ(LoggingAdmin::addCategory("b", 0, 0, 0, 0), 1);
}
