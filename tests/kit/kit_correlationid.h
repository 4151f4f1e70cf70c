// Correlation ids that stand for numbers.
#pragma once

#include <zrkapi.h>

#include <atomic>
#include <cstdint>

namespace Tarnwell::kit {

// Made from a number wherever one is wanted. The library may fill in one that is made from nothing.
struct Id : zrkapi_CorrelationId {
    Id() : zrkapi_CorrelationId{} { size = sizeof(zrkapi_CorrelationId); }
    Id(int64_t number) : Id() {
        valueType = ZRKAPI_CORRELATION_INT;
        value.intValue = static_cast<uint64_t>(number);
    }
    Id(const zrkapi_CorrelationId& id) : zrkapi_CorrelationId(id) {}

    int64_t number() const {
        if (valueType == ZRKAPI_CORRELATION_POINTER) return reinterpret_cast<intptr_t>(value.pointerValue.pointer);
        return static_cast<int64_t>(value.intValue);
    }
};

// Makes ids of type POINTER, whose manager counts the library's copies. It outlives them.
class CountedIds {
public:
    Id operator()(intptr_t number) {
        Id id;
        id.valueType = ZRKAPI_CORRELATION_POINTER;
        id.value.pointerValue = {reinterpret_cast<void*>(number), {}, manage};
        id.value.pointerValue.userData[0].pointerValue = this;
        return id;
    }

    int numCopiesMade() const { return d_numMade; }
    int numCopiesAlive() const { return d_numMade - d_numDestroyed; }

private:
    static int manage(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation) {
        if (operation == ZRKAPI_POINTER_COPY) *target = *source;
        CountedIds& self = *static_cast<CountedIds*>(target->userData[0].pointerValue);
        ++(operation == ZRKAPI_POINTER_COPY ? self.d_numMade : self.d_numDestroyed);
        return 0;
    }

    std::atomic<int> d_numMade = 0, d_numDestroyed = 0;
};

}  // namespace Tarnwell::kit
