// Passes every record on to the observers that are registered by name.
#pragma once

#include <map>
#include <shared_mutex>
#include <string>

#include "qutl_observer.h"

namespace Tarnwell::qutl {

class BroadcastObserver : public Observer {
public:
    ~BroadcastObserver() override { deregisterAllObservers(); }

    // 1, and no change, if the name is taken.
    [[nodiscard]] int registerObserver(std::shared_ptr<Observer> observer, std::string_view name);
    // Returns when no record is on its way to the observer any more; 1 if there is none of this name.
    int deregisterObserver(std::string_view name);
    void deregisterAllObservers();
    std::shared_ptr<Observer> findObserver(std::string_view name) const;

    void publish(const Record& record, const Transmission::Context& context) override;
    void publish(const std::shared_ptr<const Record>& record, const Transmission::Context& context) override;
    void releaseRecords() override;

private:
    using Observers = std::map<std::string, std::shared_ptr<Observer>, std::less<>>;

    // Observers may log while they are called: this lock, unlike qormt::ReaderWriterMutex, lets readers in again though
    // a writer waits.
    mutable std::shared_mutex d_mutex;
    Observers d_observers;
};

}  // namespace Tarnwell::qutl
