// Publishes finished records.
#pragma once

#include <memory>

#include "qencc_objectpool.h"
#include "qutl_category.h"
#include "qutl_observer.h"

namespace Tarnwell::qutl {

class Logger {
public:
    explicit Logger(std::shared_ptr<Observer> observer);
    ~Logger() { d_observer->releaseRecords(); }  // they belong to the pool

    // An empty record, from where it comes back with its last reference.
    std::shared_ptr<Record> getRecord() { return d_records.getShared(); }

    // Completes the record and publishes it, if the severity reaches the category's levels.
    void logMessage(const Category& category, int severity, std::shared_ptr<Record> record);

    // Whether the calling thread is publishing a record right now, and may so hold locks of observers.
    static bool isPublishing();

private:
    const std::shared_ptr<Observer> d_observer;
    qencc::ObjectPool<Record> d_records;
};

}  // namespace Tarnwell::qutl
