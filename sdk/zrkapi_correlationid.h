// Correlation ids inside the library. The record of the C interface is plain data: copying it copies no hold on what a
// POINTER id points to. OwnedCorrelationId does, by calling the application's manager function. That may do anything,
// so never copy or destroy owned ids with a lock held.
#pragma once

#include <zrkapi.h>

#include <functional>
#include <string>
#include <utility>

namespace Tarnwell {

class OwnedCorrelationId {
public:
    OwnedCorrelationId() = default;
    OwnedCorrelationId(const zrkapi_CorrelationId& id) : d_id(id) { callManager(&id.value.pointerValue); }
    OwnedCorrelationId(const OwnedCorrelationId& other) : OwnedCorrelationId(other.d_id) {}
    OwnedCorrelationId(OwnedCorrelationId&& other) noexcept : d_id(std::exchange(other.d_id, {})) {}
    ~OwnedCorrelationId() { callManager(nullptr); }
    OwnedCorrelationId& operator=(OwnedCorrelationId other) noexcept {
        std::swap(d_id, other.d_id);
        return *this;
    }

    operator const zrkapi_CorrelationId&() const { return d_id; }

private:
    void callManager(const zrkapi_ManagedPointer* source) {
        zrkapi_ManagedPointer& target = d_id.value.pointerValue;
        if (d_id.valueType != ZRKAPI_CORRELATION_POINTER || !target.manager) return;
        target.manager(&target, source, source ? ZRKAPI_POINTER_COPY : ZRKAPI_POINTER_DESTROY);
    }

    zrkapi_CorrelationId d_id{};
};

// What tells one correlation id from another: the key of maps.
struct CorrelationKey {
    CorrelationKey(const zrkapi_CorrelationId& id)
        : valueType(id.valueType),
          classId(id.classId),
          value(id.valueType == ZRKAPI_CORRELATION_POINTER ? reinterpret_cast<uintptr_t>(id.value.pointerValue.pointer)
                                                           : id.value.intValue) {}
    bool operator==(const CorrelationKey&) const = default;

    struct Hash {
        size_t operator()(const CorrelationKey& key) const { return std::hash<uint64_t>()(key.value); }
    };

    unsigned valueType;
    unsigned classId;
    uint64_t value;
};

struct CorrelationIdUtil {
    // An id of type AUTOGEN that no other in the process has. Those of lists carry their size, those of exports don't.
    static zrkapi_CorrelationId generate(unsigned size = 0);

    // The check of an id that stands for a new request or subscription: the application must not make AUTOGEN ids, and
    // an UNSET one is generated in its place. As it writes into the caller's record, it is an export's last check.
    [[nodiscard]] static int prepare(zrkapi_CorrelationId* id);

    // "[ valueType=INT classId=7 value=42 ]"
    static std::string print(const zrkapi_CorrelationId& id);
};

}  // namespace Tarnwell
