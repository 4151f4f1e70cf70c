#include "zrkapi_recapcorrelationidutil.h"

#include "zrkapi_counted.h"

namespace Tarnwell {
namespace {

// What the id points to. Each copy that the manager was told of holds a reference.
struct RecapCidValue : Counted {
    RecapCidValue(std::function<void(uint64_t)> callback, std::weak_ptr<const PendingRecapRequestsMap> pendingRequests)
        : callback(std::move(callback)), pendingRequests(std::move(pendingRequests)) {}
    ~RecapCidValue() override { callback(reinterpret_cast<uintptr_t>(this)); }

    const std::function<void(uint64_t)> callback;
    const std::weak_ptr<const PendingRecapRequestsMap> pendingRequests;
};

RecapCidValue& valueOf(const zrkapi_ManagedPointer& pointer) { return *static_cast<RecapCidValue*>(pointer.pointer); }

int manage(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation) {
    static const char kindOfId = 0;
    switch (operation) {
        case ZRKAPI_POINTER_COPY:
            *target = *source;
            valueOf(*target).addRef();
            return 0;
        case ZRKAPI_POINTER_DESTROY:
            valueOf(*target).release();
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
    const auto value = make<RecapCidValue>(std::move(onLastCopyGone), std::move(pendingRequests));
    zrkapi_CorrelationId id{};
    id.size = sizeof id;
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue = {value.get(), {}, manage};
    return id;
}

uint64_t RecapCorrelationIdUtil::key(const zrkapi_CorrelationId& id) {
    return id.valueType == ZRKAPI_CORRELATION_POINTER ? CorrelationKey(id).value : 0;
}

std::shared_ptr<const PendingRecapRequestsMap> RecapCorrelationIdUtil::pendingRequests(const zrkapi_CorrelationId& id) {
    if (id.valueType != ZRKAPI_CORRELATION_POINTER || id.value.pointerValue.manager != manage) return nullptr;
    return valueOf(id.value.pointerValue).pendingRequests.lock();
}

}  // namespace Tarnwell
