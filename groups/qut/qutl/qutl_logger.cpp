/*
 * Completes a record whose severity some level of its category asks for, then keeps it, publishes
 * it, or dumps what was kept, as the levels say. Kept records wait in d_kept until publishAll()
 * takes them out and passes them to the observer. A dump is framed by marker records unless the
 * configuration turns them off. While logMessage() is at this, a counter of the thread makes
 * isPublishing() true.
 */
#include "qutl_logger.h"

#include <algorithm>

#include "qutl_attributecontext.h"

namespace Tarnwell::qutl {

namespace {

// A count rather than a flag: when a record logged by an observer is done, the outer publication
// is still going on.
thread_local int t_numPublications = 0;  // observers may log

struct Publication {
    Publication() { ++t_numPublications; }
    ~Publication() { --t_numPublications; }
};

}  // namespace

Logger::Logger(std::shared_ptr<Observer> observer, const LoggerManagerConfiguration& configuration,
               std::function<void()> publishAllLoggers)
    : d_observer(std::move(observer)),
      d_configuration(configuration),
      d_publishAllLoggers(std::move(publishAllLoggers)),
      d_records([] { return Record(); }, [](Record* record) { record->clear(); }),
      d_kept(configuration.defaults.recordBufferSize()) {}

Logger::~Logger() {
    d_observer->releaseRecords();  // they belong to the pool
    d_kept.takeAll();
}

void Logger::logMessage(const Category& category, int severity, std::shared_ptr<Record> record) {
    const ThresholdLevels levels = AttributeContext::determineThresholdLevels(category);
    if (levels.maxLevel() < severity) return;
    record->stamp(severity);
    record->category = category.name();
    if (d_configuration.userFieldsPopulator) d_configuration.userFieldsPopulator(&record->userFields);

    const Publication publication;
    const std::shared_ptr<const Record> finished = std::move(record);
    // Kept before the triggers are looked at, so a record that triggers a dump can be part of it.
    if (levels.record >= severity) d_kept.pushBack(finished);
    if (levels.pass >= severity) d_observer->publish(finished, {});
    if (levels.trigger >= severity) dump(*finished, "TRIGGER", [this] { publishAll(Transmission::TRIGGER); });
    if (levels.triggerAll >= severity) dump(*finished, "TRIGGER ALL", d_publishAllLoggers);
}

void Logger::publishAll(Transmission::Cause cause) {
    // Observers may wait for threads that log: no lock is held for them.
    std::vector<std::shared_ptr<const Record>> records = d_kept.takeAll();
    // The buffer gives the oldest first, so LIFO needs them turned round.
    if (d_configuration.logOrder == LoggerManagerConfiguration::LIFO) std::ranges::reverse(records);
    Transmission::Context context{cause, 0, int(records.size())};
    for (const auto& record : records) {
        d_observer->publish(record, context);
        ++context.recordIndex;
    }
}

bool Logger::isPublishing() { return t_numPublications > 0; }

template <class Dump>
void Logger::dump(const Record& cause, const std::string& causeName, Dump dump) {
    const auto mark = [&](const char* place) {
        if (d_configuration.triggerMarkers == LoggerManagerConfiguration::NO_MARKERS) return;
        // The marker is a copy of the record that caused the dump, so it bears its time, category
        // and source position, but a message of its own and no user fields.
        const std::shared_ptr<Record> marker = getRecord();
        *marker = cause;
        marker->userFields.clear();
        marker->message = std::string("--- ") + place + " RECORD DUMP CAUSED BY " + causeName + " ---";
        d_observer->publish(std::shared_ptr<const Record>(marker), {Transmission::TRIGGER, 0, 1});
    };
    mark("BEGIN");
    dump();
    mark("END");
}

}  // namespace Tarnwell::qutl
