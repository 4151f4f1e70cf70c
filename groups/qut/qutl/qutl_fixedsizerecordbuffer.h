// Keeps the last records, as many as fit into its size.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "qormt_mutex.h"
#include "qutl_countingallocator.h"
#include "qutl_record.h"

namespace Tarnwell::qutl {

class FixedSizeRecordBuffer {
public:
    explicit FixedSizeRecordBuffer(int maxTotalSize) : d_maxTotalSize(size_t(maxTotalSize)) {}

    // Those at the other end make room for the new one. -1 if it is too large for that.
    int pushBack(const std::shared_ptr<const Record>& record) { return push(BACK, record); }
    int pushFront(const std::shared_ptr<const Record>& record) { return push(FRONT, record); }
    // Null if there is none.
    std::shared_ptr<const Record> popBack() { return pop(BACK); }
    std::shared_ptr<const Record> popFront() { return pop(FRONT); }

    std::vector<std::shared_ptr<const Record>> takeAll();  // from front to back
    int length() const;

private:
    enum End { FRONT, BACK };

    int push(End end, const std::shared_ptr<const Record>& record);
    std::shared_ptr<const Record> pop(End end);
    std::shared_ptr<const Record> take(End end) REQUIRES(d_mutex);
    size_t totalSize() const REQUIRES(d_mutex) { return d_numRecordBytes + d_numQueueBytes; }

    const size_t d_maxTotalSize;
    mutable qormt::Mutex d_mutex;
    size_t d_numRecordBytes GUARDED_BY(d_mutex) = 0;
    size_t d_numQueueBytes GUARDED_BY(d_mutex) = 0;  // the queue's own memory counts, too
    using Allocator = CountingAllocator<std::shared_ptr<const Record>>;
    std::deque<std::shared_ptr<const Record>, Allocator> d_records GUARDED_BY(d_mutex){Allocator(&d_numQueueBytes)};
};

}  // namespace Tarnwell::qutl
