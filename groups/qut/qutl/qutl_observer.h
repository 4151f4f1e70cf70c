// Who receives the published records.
#pragma once

#include <memory>

#include "qutl_record.h"

namespace Tarnwell::qutl {

// Why a record is published, and its place among those that are published together.
struct Transmission {
    enum Cause { PASS_THROUGH, TRIGGER, TRIGGER_ALL };

    struct Context {
        Cause cause = PASS_THROUGH;
        int recordIndex = 0;
        int sequenceLength = 1;
        bool operator==(const Context&) const = default;
    };
};

// Called on the logging thread, by many threads at once, and without an exclusive lock of the logging framework.
class Observer {
public:
    virtual ~Observer() = default;

    virtual void publish(const Record& record, const Transmission::Context& context) = 0;
    // For observers that keep records.
    virtual void publish(const std::shared_ptr<const Record>& record, const Transmission::Context& context) {
        publish(*record, context);
    }
    virtual void releaseRecords() {}
};

}  // namespace Tarnwell::qutl
