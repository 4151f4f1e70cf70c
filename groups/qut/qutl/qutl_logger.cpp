#include "qutl_logger.h"

namespace Tarnwell::qutl {

namespace {

thread_local int t_numPublications = 0;  // observers may log

struct Publication {
    Publication() { ++t_numPublications; }
    ~Publication() { --t_numPublications; }
};

}  // namespace

Logger::Logger(std::shared_ptr<Observer> observer)
    : d_observer(std::move(observer)), d_records([] { return Record(); }, [](Record* record) { record->clear(); }) {}

void Logger::logMessage(const Category& category, int severity, std::shared_ptr<Record> record) {
    const ThresholdLevels levels = category.levels();
    if (levels.maxLevel() < severity) return;
    record->stamp(severity);
    record->category = category.name();

    const Publication publication;
    if (levels.pass >= severity) d_observer->publish(std::shared_ptr<const Record>(std::move(record)), {});
}

bool Logger::isPublishing() { return t_numPublications > 0; }

}  // namespace Tarnwell::qutl
