#include "qutl_record.h"

#include <pthread.h>
#include <unistd.h>

#include "qent_epochutil.h"
#include "qent_timesource.h"

namespace Tarnwell::qutl {

void Record::stamp(int recordSeverity) {
    const qors::TimeInterval now = qent::CurrentTimeSource::now();
    timestamp =
        decltype(timestamp)(std::chrono::seconds(now.seconds()) + std::chrono::microseconds(now.nanoseconds() / 1000));
    processId = getpid();  // not kept anywhere: a fork changes it
    threadId = uint64_t(pthread_self());
    severity = recordSeverity;
}

qent::Datetime Record::datetime() const {
    return qent::Datetime(qent::EpochUtil::epoch()).addMicroseconds(timestamp.time_since_epoch().count());
}

void Record::clear() {
    constexpr size_t USUAL_LENGTH = 256;
    message.clear();
    if (message.capacity() > USUAL_LENGTH) message.shrink_to_fit();
}

}  // namespace Tarnwell::qutl
