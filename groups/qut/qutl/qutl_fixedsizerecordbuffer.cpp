#include "qutl_fixedsizerecordbuffer.h"

namespace Tarnwell::qutl {

int FixedSizeRecordBuffer::pushBack(const std::shared_ptr<const Record>& record) {
    const qormt::LockGuard guard(d_mutex);
    const size_t size = record->memorySize();
    if (d_allocator.numBytesTotal() + size > d_maxTotalSize) return -1;
    d_records.push_back(record);
    d_numRecordBytes += size;
    while (!d_records.empty() && totalSize() > d_maxTotalSize) {
        d_numRecordBytes -= d_records.front()->memorySize();
        d_records.pop_front();
    }
    return d_records.empty() ? -1 : 0;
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
