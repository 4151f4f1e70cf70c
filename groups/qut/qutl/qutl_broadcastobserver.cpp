#include "qutl_broadcastobserver.h"

#include <mutex>
#include <utility>

namespace Tarnwell::qutl {

int BroadcastObserver::registerObserver(std::shared_ptr<Observer> observer, std::string_view name) {
    const std::unique_lock guard(d_mutex);
    return d_observers.try_emplace(std::string(name), std::move(observer)).second ? 0 : 1;
}

int BroadcastObserver::deregisterObserver(std::string_view name) {
    std::unique_lock guard(d_mutex);
    const auto found = d_observers.find(name);
    if (found == d_observers.end()) return 1;
    const Observers::node_type removed = d_observers.extract(found);
    guard.unlock();
    removed.mapped()->releaseRecords();
    return 0;
}

void BroadcastObserver::deregisterAllObservers() {
    std::unique_lock guard(d_mutex);
    const Observers removed = std::exchange(d_observers, {});
    guard.unlock();
    for (const auto& [name, observer] : removed) observer->releaseRecords();
}

std::shared_ptr<Observer> BroadcastObserver::findObserver(std::string_view name) const {
    const std::shared_lock guard(d_mutex);
    const auto found = d_observers.find(name);
    return found == d_observers.end() ? nullptr : found->second;
}

void BroadcastObserver::publish(const Record& record, const Transmission::Context& context) {
    const std::shared_lock guard(d_mutex);
    for (const auto& [name, observer] : d_observers) observer->publish(record, context);
}

void BroadcastObserver::publish(const std::shared_ptr<const Record>& record, const Transmission::Context& context) {
    const std::shared_lock guard(d_mutex);
    for (const auto& [name, observer] : d_observers) observer->publish(record, context);
}

void BroadcastObserver::releaseRecords() {
    const std::shared_lock guard(d_mutex);
    for (const auto& [name, observer] : d_observers) observer->releaseRecords();
}

}  // namespace Tarnwell::qutl
