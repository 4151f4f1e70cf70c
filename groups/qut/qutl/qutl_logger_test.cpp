/*
 * Tests how loggers keep, publish and dump records, and also the record buffer, the counting
 * allocator and the configuration. The logger cases adjust the fixture's configuration, call
 * start() to build a manager with a PlaceObserver from it, and then log. The observer notes a line
 * for each published record, so the expected lists show order, cause and position at once.
 */
#include "qutl_logger.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <thread>

#include "qutl_fixedsizerecordbuffer.h"
#include "qutl_testobserver.h"

using namespace Tarnwell::qutl;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Notes messages, each with why it was published and its place.
struct PlaceObserver : Observer {
    using Observer::publish;
    // Gives "error 1 0/3" for the first of three records published by a trigger: message, cause,
    // index and length of the sequence.
    void publish(const Record& record, const Transmission::Context& context) override {
        lines.push_back(record.message + ' ' + std::to_string(context.cause) + ' ' +
                        std::to_string(context.recordIndex) + '/' + std::to_string(context.sequenceLength));
    }
    std::vector<std::string> lines;
};

class LoggerTest : public testing::Test {
protected:
    void log(int severity, const char* message) {
        Logger& logger = manager->getLogger();
        const std::shared_ptr<Record> record = logger.getRecord();
        record->message = message;
        logger.logMessage(manager->categories().setCategory("c"), severity, record);
    }
    // The configuration must be complete before this, as the manager is made from it.
    void start(const ThresholdLevels& levels) {
        EXPECT_EQ(configuration.defaults.setLevels(levels.record, levels.pass, levels.trigger, levels.triggerAll), 0);
        manager = std::make_unique<LoggerManager>(configuration);
        ASSERT_EQ(manager->observers().registerObserver(observer, "observer"), 0);
    }

    LoggerManagerConfiguration configuration;
    std::shared_ptr<PlaceObserver> observer = std::make_shared<PlaceObserver>();
    std::unique_ptr<LoggerManager> manager;
};

// In the order record, pass, trigger, trigger all: TRACE and worse is kept, nothing is published
// by itself, and ERROR or worse causes a dump.
constexpr ThresholdLevels KEEP_ALL{Severity::TRACE, 0, Severity::ERROR, 0};

}  // namespace

TEST_F(LoggerTest, publishesWhatItKeptWhenSomethingGoesWrong) {
    start(KEEP_ALL);
    log(Severity::DEBUG, "first");
    log(Severity::DEBUG, "second");
    EXPECT_THAT(observer->lines, IsEmpty());
    log(Severity::ERROR, "error");
    // The error is kept before it triggers, so it counts among the three and, as the newest, comes
    // first. The markers are sequences of their own, hence 0/1.
    EXPECT_THAT(observer->lines,
                ElementsAre("--- BEGIN RECORD DUMP CAUSED BY TRIGGER --- 1 0/1", "error 1 0/3", "second 1 1/3",
                            "first 1 2/3", "--- END RECORD DUMP CAUSED BY TRIGGER --- 1 0/1"));
    observer->lines.clear();
    manager->getLogger().publishAll(Transmission::TRIGGER);
    EXPECT_THAT(observer->lines, IsEmpty());
}

TEST_F(LoggerTest, publishesTheOldestFirstAndWithoutMarkersIfWanted) {
    configuration.logOrder = LoggerManagerConfiguration::FIFO;
    configuration.triggerMarkers = LoggerManagerConfiguration::NO_MARKERS;
    start(KEEP_ALL);
    log(Severity::DEBUG, "first");
    log(Severity::ERROR, "error");
    EXPECT_THAT(observer->lines, ElementsAre("first 1 0/2", "error 1 1/2"));
}

TEST_F(LoggerTest, publishesWhatAllLoggersKept) {
    start({Severity::TRACE, 0, 0, Severity::FATAL});
    const LoggerManager::LoggerId own = manager->allocateLogger();
    // The thread chooses the second logger for itself, so "other" is kept there while "fatal" goes
    // to the default one.
    std::thread([&] {
        manager->setLogger(own);
        log(Severity::DEBUG, "other");
    }).join();
    log(Severity::FATAL, "fatal");
    // Each logger publishes its own sequence, so both records are 0/1 rather than 0/2 and 1/2.
    // Their cause is 2, for trigger all, while the markers bear the 1 of a plain trigger.
    EXPECT_THAT(observer->lines, ElementsAre("--- BEGIN RECORD DUMP CAUSED BY TRIGGER ALL --- 1 0/1", "fatal 2 0/1",
                                             "other 2 0/1", "--- END RECORD DUMP CAUSED BY TRIGGER ALL --- 1 0/1"));
}

TEST_F(LoggerTest, servesTheThreadsThatChooseIt) {
    start({0, Severity::TRACE, 0, 0});
    const auto other = std::make_shared<PlaceObserver>();
    const LoggerManager::LoggerId own = manager->allocateLogger(other);
    manager->setLogger(own);
    log(Severity::INFO, "own");
    // The choice of a logger holds for one thread, so this new one still reaches the default
    // logger.
    std::thread([&] { log(Severity::INFO, "thread"); }).join();
    manager->deallocateLogger(own);
    log(Severity::INFO, "default");
    manager->setLogger(LoggerManager::DEFAULT_LOGGER);
    EXPECT_THAT(other->lines, ElementsAre("own 0 0/1"));
    EXPECT_THAT(observer->lines, ElementsAre("thread 0 0/1", "default 0 0/1"));
}

TEST_F(LoggerTest, asksTheProgramForFieldsNamesAndLevels) {
    configuration.userFieldsPopulator = [](std::vector<UserFieldValue>* fields) { fields->push_back("field"); };
    // Shortens names to their first letter, so "abc", "axy" and "a" all mean the category "a".
    configuration.categoryNameFilter = [](std::string_view name) { return std::string(name.substr(0, 1)); };
    configuration.defaultThresholdCallback = [](std::string_view name) {
        // The pass level is the code of the first letter, 97 for 'a', which is the highest of the
        // four and so the threshold.
        return ThresholdLevels{.record = 0, .pass = uint8_t(name[0]), .trigger = 0, .triggerAll = 0};
    };
    start({});
    EXPECT_EQ(manager->categories().setCategory("abc").threshold(), 'a');
    EXPECT_EQ(manager->categories().lookupCategory("axy")->name(), "a");
    const std::shared_ptr<Record> record = manager->getLogger().getRecord();
    manager->getLogger().logMessage(manager->categories().setCategory("a"), Severity::ERROR, record);
    // The test still holds the record, so it has not gone back to the pool, where its fields would
    // be cleared.
    EXPECT_EQ(toText(record->userFields.at(0)), "field");
    manager->categories().setDefaultThresholdLevelsCallback(nullptr);
    EXPECT_EQ(manager->categories().setCategory("b").threshold(), 0);
}

TEST(FixedSizeRecordBuffer, givesUpTheOldestRecords) {
    const auto makeRecord = [](size_t length) {
        const auto record = std::make_shared<Record>();
        record->message.assign(length, 'x');
        return record;
    };
    FixedSizeRecordBuffer buffer(10'000);
    for (size_t i = 0; i < 100; ++i) EXPECT_EQ(buffer.pushBack(makeRecord(1000 + i)), 0);
    // Larger than the whole buffer, so it is refused and the records kept so far stay.
    EXPECT_EQ(buffer.pushBack(makeRecord(10'000)), -1);
    const auto records = buffer.takeAll();
    ASSERT_GT(records.size(), 3u);
    EXPECT_LT(records.size(), 10u);
    EXPECT_EQ(records.back()->message.size(), 1099u);
    // The survivors are the last ones without a gap: with 8 left, their lengths run from 1092 to
    // 1099.
    EXPECT_EQ(records.front()->message.size(), 1100 - records.size());
    EXPECT_EQ(buffer.length(), 0);

    for (size_t i = 0; i < 100; ++i) EXPECT_EQ(buffer.pushFront(makeRecord(3000 + i)), 0);
    EXPECT_EQ(buffer.popFront()->message.size(), 3099u);
    EXPECT_EQ(buffer.popBack()->message.size(), 3098u);
    // Two fit. A third would make 9294 bytes of text alone, and the 706 left don't hold the
    // records' and the queue's own memory.
    EXPECT_EQ(buffer.popBack(), nullptr);

    EXPECT_EQ(FixedSizeRecordBuffer(1).pushBack(makeRecord(1)), -1);
}

TEST(CountingAllocator, countsBlocksWithTheirHeaders) {
    size_t total = 0;
    CountingAllocator<char> allocator(&total);
    // The size is rounded up to a multiple of 16, and 16 are added for the header, so 17 gives 32
    // + 16 = 48.
    for (const auto& [size, counted] :
         std::initializer_list<std::pair<size_t, size_t>>{{0, 16}, {1, 32}, {16, 32}, {17, 48}}) {
        char* const block = allocator.allocate(size);
        EXPECT_EQ(total, counted);
        EXPECT_GE(malloc_usable_size(block), size);  // the heap's own: who looks for lost memory finds it in use
        allocator.deallocate(block, size);
        EXPECT_EQ(total, 0u);
    }
    // Adding the header to this size would overflow; it must throw and leave the total as it was.
    EXPECT_THROW(static_cast<void>(allocator.allocate(SIZE_MAX - 8)), std::bad_alloc);
    EXPECT_EQ(total, 0u);
}

TEST(LoggerManagerConfiguration, printsItself) {
    LoggerManagerConfiguration configuration;
    EXPECT_EQ(configuration.defaults.setRecordBufferSize(0), -1);
    EXPECT_EQ(configuration.defaults.setLoggerBufferSize(1), 0);
    EXPECT_EQ(configuration.defaults.setPassLevel(256), -1);
    EXPECT_EQ(configuration.defaults.setPassLevel(96), 0);
    configuration.categoryNameFilter = [](std::string_view name) { return std::string(name); };
    LoggerManagerConfiguration other = configuration;
    other.categoryNameFilter = [](std::string_view) { return std::string(); };
    // Two different functors count as equal, since the comparison asks just whether there is one.
    EXPECT_TRUE(other == configuration);
    other.categoryNameFilter = nullptr;
    EXPECT_FALSE(other == configuration);

    std::ostringstream stream;
    configuration.print(stream, 0, 2);
    EXPECT_EQ(stream.str(),
              "[\n"
              "  Defaults:\n"
              "  [\n"
              "    recordBufferSize : 32768\n"
              "    loggerBufferSize : 1\n"
              "    recordLevel      : 0\n"
              "    passLevel        : 96\n"
              "    triggerLevel     : 0\n"
              "    triggerAllLevel  : 0\n"
              "  ]\n"
              "  User Fields Populator functor is null\n"
              "  Category Name Filter functor is not null\n"
              "  Default Threshold Callback functor is null\n"
              "  Logging order is LIFO\n"
              "  Trigger markers are BEGIN_END_MARKERS\n"
              "]\n");
}
