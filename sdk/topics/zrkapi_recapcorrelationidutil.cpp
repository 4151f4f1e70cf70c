#include "zrkapi_recapcorrelationidutil.h"

#include <unordered_map>

#include "qens_processutil.h"
#include "qormt_mutex.h"

namespace Tarnwell {
namespace {

// What the ids stand for. They hold numbers, not addresses: the application may use a plain copy of an id when the last
// one that the manager was told of has gone.
class RecapIdTable {
public:
    static RecapIdTable& instance() {
        static auto* const table = new RecapIdTable;  // threads may drop ids while the process exits
        return *table;
    }

    uintptr_t add(std::function<void(uint64_t)> onLastCopyGone,
                  std::weak_ptr<const PendingRecapRequestsMap> pendingRequests) {
        qormt::LockGuard guard(d_mutex);
        do {  // with 32 bits they begin again some day
            ++d_lastNumber;
        } while (d_lastNumber == 0 || d_values.contains(d_lastNumber));
        d_values.emplace(d_lastNumber, Value{std::move(onLastCopyGone), std::move(pendingRequests)});
        return d_lastNumber;
    }

    void addCopy(uintptr_t number) {
        qormt::LockGuard guard(d_mutex);
        const auto found = d_values.find(number);
        if (found != d_values.end()) ++found->second.numCopies;
    }

    void removeCopy(uintptr_t number) {
        qormt::LockGuard guard(d_mutex);
        const auto found = d_values.find(number);
        if (found == d_values.end() || --found->second.numCopies > 0) return;
        const auto gone = d_values.extract(found);
        guard.unlock();
        if (gone.mapped().process.isCurrent()) gone.mapped().onLastCopyGone(number);
    }

    std::shared_ptr<const PendingRecapRequestsMap> pendingRequests(uintptr_t number) {
        qormt::LockGuard guard(d_mutex);
        const auto found = d_values.find(number);
        return found == d_values.end() ? nullptr : found->second.pendingRequests.lock();
    }

private:
    struct Value {
        std::function<void(uint64_t)> onLastCopyGone;
        std::weak_ptr<const PendingRecapRequestsMap> pendingRequests;
        qens::Process process{};
        int numCopies = 0;
    };

    qormt::Mutex d_mutex;
    std::unordered_map<uintptr_t, Value> d_values GUARDED_BY(d_mutex);
    uintptr_t d_lastNumber GUARDED_BY(d_mutex) = 0;
};

uintptr_t numberOf(const zrkapi_ManagedPointer& pointer) { return reinterpret_cast<uintptr_t>(pointer.pointer); }

int manage(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation) {
    static const char kindOfId = 0;
    switch (operation) {
        case ZRKAPI_POINTER_COPY:
            *target = *source;
            RecapIdTable::instance().addCopy(numberOf(*target));
            return 0;
        case ZRKAPI_POINTER_DESTROY:
            RecapIdTable::instance().removeCopy(numberOf(*target));
            return 0;
        case 0:  // asks what kind of id this is
            return static_cast<int>(reinterpret_cast<uintptr_t>(&kindOfId));
        default:
            return 0;
    }
}

}  // namespace

OwnedCorrelationId RecapCorrelationIdUtil::create(std::function<void(uint64_t key)> onLastCopyGone,
                                                  std::weak_ptr<const PendingRecapRequestsMap> pendingRequests) {
    const uintptr_t number = RecapIdTable::instance().add(std::move(onLastCopyGone), std::move(pendingRequests));
    zrkapi_CorrelationId id{};
    id.size = sizeof id;
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue = {reinterpret_cast<void*>(number), {}, manage};
    return id;
}

uint64_t RecapCorrelationIdUtil::key(const zrkapi_CorrelationId& id) {
    return id.valueType == ZRKAPI_CORRELATION_POINTER ? CorrelationKey(id).value : 0;
}

std::shared_ptr<const PendingRecapRequestsMap> RecapCorrelationIdUtil::pendingRequests(const zrkapi_CorrelationId& id) {
    if (id.valueType != ZRKAPI_CORRELATION_POINTER || id.value.pointerValue.manager != manage) return nullptr;
    return RecapIdTable::instance().pendingRequests(numberOf(id.value.pointerValue));
}

}  // namespace Tarnwell
