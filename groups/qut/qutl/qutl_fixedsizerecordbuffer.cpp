/*
 * Adds shared records at either end of a mutex-guarded deque and drops them from the other end
 * while the bytes of records and deque exceed the limit, with push() and pop() both removing
 * through take() to keep the byte count in step.
 */
#include "qutl_fixedsizerecordbuffer.h"

namespace Tarnwell::qutl {

int FixedSizeRecordBuffer::push(End end, const std::shared_ptr<const Record>& record) {
    const qormt::LockGuard guard(d_mutex);
    const size_t size = record->memorySize();
    // Refused before anything is dropped, so an oversized record costs none of those kept.
    if (d_numQueueBytes + size > d_maxTotalSize) return -1;
    end == BACK ? d_records.push_back(record) : d_records.push_front(record);
    d_numRecordBytes += size;
    while (!d_records.empty() && totalSize() > d_maxTotalSize) take(end == BACK ? FRONT : BACK);
    // Empty if the growing queue left no room even for the new record.
    return d_records.empty() ? -1 : 0;
}

std::shared_ptr<const Record> FixedSizeRecordBuffer::pop(End end) {
    const qormt::LockGuard guard(d_mutex);
    return d_records.empty() ? nullptr : take(end);
}

std::shared_ptr<const Record> FixedSizeRecordBuffer::take(End end) {
    std::shared_ptr<const Record> record = std::move(end == BACK ? d_records.back() : d_records.front());
    end == BACK ? d_records.pop_back() : d_records.pop_front();
    // Needs the size that push() added, so a record must not change while it is kept.
    d_numRecordBytes -= record->memorySize();
    return record;
}

std::vector<std::shared_ptr<const Record>> FixedSizeRecordBuffer::takeAll() {
    const qormt::LockGuard guard(d_mutex);
    const std::vector<std::shared_ptr<const Record>> records(d_records.begin(), d_records.end());
    d_records.clear();
    d_numRecordBytes = 0;
    return records;
}

int FixedSizeRecordBuffer::length() const {
    const qormt::LockGuard guard(d_mutex);
    return int(d_records.size());
}

}  // namespace Tarnwell::qutl
