// Does with a finished record what the levels of its category say: keeps it, publishes it, or publishes what was kept.
#pragma once

#include <functional>
#include <memory>

#include "qencc_objectpool.h"
#include "qutl_fixedsizerecordbuffer.h"
#include "qutl_loggermanagerconfiguration.h"
#include "qutl_observer.h"

namespace Tarnwell::qutl {

class Category;

class Logger {
public:
    // The last function publishes what all loggers keep.
    Logger(std::shared_ptr<Observer> observer, const LoggerManagerConfiguration& configuration,
           std::function<void()> publishAllLoggers);
    ~Logger();

    // An empty record, from where it comes back with its last reference.
    std::shared_ptr<Record> getRecord() { return d_records.getShared(); }

    void logMessage(const Category& category, int severity, std::shared_ptr<Record> record);

    // Publishes the records that were kept, and forgets them.
    void publishAll(Transmission::Cause cause);

    // Whether the calling thread is publishing a record right now, and may so hold locks of observers.
    static bool isPublishing();

private:
    template <class Dump>
    void dump(const Record& cause, const std::string& causeName, Dump dump);

    const std::shared_ptr<Observer> d_observer;
    const LoggerManagerConfiguration d_configuration;
    const std::function<void()> d_publishAllLoggers;
    qencc::ObjectPool<Record> d_records;
    FixedSizeRecordBuffer d_kept;
};

}  // namespace Tarnwell::qutl
