/*
 * Takes contributions on any thread and sends them from a single one. contribute measures a
 * request and puts it in the queue; run takes batches from there, cuts them into stretches of one
 * operation that fit a packet, and send merges each stretch into its first request. The queue, the
 * counters and the flags share one mutex, which is not held during encoding or sending. After a
 * stop the running thread still empties the queue before it ends.
 */
#include "zrkapi_contributor.h"

#include <algorithm>

#include "zrkapi_labelutil.h"
#include "zrkapi_publisheventimpl.h"

namespace Tarnwell {

using qormt::LockGuard;
using qormt::ThreadUtil;

int Contributor::start() {
    LockGuard guard(d_mutex);
    if (d_isRunning || d_isStopping) return 0;
    qormt::ThreadAttributes attributes;
    attributes.threadName = "zrk.contribute";
    ThreadUtil::Handle thread;
    // The mutex is held across the creation, so the new thread blocks in takeBatch until
    // d_isRunning is set, and can't clear it too early.
    if (int rc = ThreadUtil::createWithSignalsBlocked(&thread, attributes, [this] { run(); })) return rc;
    d_thread = thread;
    d_isRunning = true;
    return 0;
}

void Contributor::close() {
    LockGuard guard(d_mutex);
    d_isClosed = true;
}

void Contributor::stop(bool isAsync) {
    LockGuard guard(d_mutex);
    d_isClosed = d_isStopping = true;
    d_changed.broadcast();
    if (isAsync) return;
    while (d_isRunning) d_changed.wait(d_mutex);
    // Several callers may wait here, but only the one that gets the handle joins. After an
    // asynchronous stop the handle stays for a later call, at the latest the destructor's.
    const auto thread = std::exchange(d_thread, std::nullopt);
    guard.unlock();
    if (thread) ThreadUtil::join(*thread);
}

int Contributor::contribute(std::unique_ptr<RequestImpl> request) {
    int64_t numBytes = 0;
    // Encodes before taking the mutex, so that a large request doesn't hold up the sending thread.
    const int refusal = measure(&numBytes, *request);
    LockGuard guard(d_mutex);
    if (d_isClosed) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Session Not Started");
    if (refusal != 0) return refusal;
    d_queue.push_back({std::move(request), numBytes});
    ++d_numAccepted;
    d_changed.signal();  // nobody else waits before the stop
    return 0;
}

int Contributor::measure(int64_t* numBytes, const RequestImpl& request) const {
    RequestParts parts;
    if (const int rc = d_encodeRequest(&parts, request)) return rc;
    for (const RequestPart& part : parts) {
        // The limit holds for each part by itself, while the sum over the parts is what run uses
        // for merging.
        if (isTooLarge(part.payload, d_category)) {
            return fail(ZRKAPI_ERROR_IO_ERROR, "Message is too large to send.");
        }
        *numBytes += part.payload.length();
    }
    return 0;
}

uint64_t Contributor::numAccepted() const {
    LockGuard guard(d_mutex);
    return d_numAccepted;
}

uint64_t Contributor::numPassedOn() const {
    LockGuard guard(d_mutex);
    return d_numPassedOn;
}

void Contributor::run() {
    for (Batch batch; takeBatch(&batch); batch.clear()) {
        for (auto first = batch.begin(); first != batch.end();) {
            int64_t numBytes = first->numBytes;
            // The sum starts with the first request, which is sent whatever its size, so each
            // round moves on. The request that ends a stretch begins the next one, with a sum of
            // its own.
            const auto end = std::find_if(first + 1, batch.end(), [&](const Contribution& next) {
                numBytes += next.numBytes;  // a little more than one packet needs for both
                return &next.request->operation() != &first->request->operation() || numBytes > MAX_PAYLOAD_LENGTH;
            });
            send({first, end});
            first = end;
        }
    }
    ZRK_LOG_TO(d_category, DEBUG) << "Done contributing.";
    LockGuard guard(d_mutex);
    d_isRunning = false;
    d_changed.broadcast();
}

bool Contributor::takeBatch(Batch* batch) {
    LockGuard guard(d_mutex);
    // Counts a batch only when run comes back for the next one: with 3 accepted and 2 still
    // queued, 1 has been passed on.
    d_numPassedOn = d_numAccepted - d_queue.size();
    while (d_queue.empty() && !d_isStopping) d_changed.wait(d_mutex);
    for (; !d_queue.empty() && batch->size() < MAX_BATCH_SIZE; d_queue.pop_front()) {
        batch->push_back(std::move(d_queue.front()));
    }
    // Empty only when stopping with nothing left, which ends run.
    return !batch->empty();
}

void Contributor::send(std::span<const Contribution> alike) {
    while (d_answers->tryNextEvent()) {  // a purge would cancel those that aren't answered yet
    }
    ZRK_LOG_TO(d_category, TRACE) << "Sending contribution event containing " << alike.size() << " user events.";
    const int rc = exported([&] {
        const RequestImpl& merged = *alike.front().request;
        FieldImpl& events = ContributionPublishEvent::eventsElement(merged);
        for (const auto& [request, numBytes] : alike.subspan(1)) {
            // Moving empties the other requests, which the batch owns. A failure here gives up the
            // whole stretch.
            if (int failure = events.moveValuesFrom(&ContributionPublishEvent::eventsElement(*request))) return failure;
        }
        return d_sendRequest(merged, CorrelationIdUtil::generate(), merged.service()->registration().identity,
                             d_answers);
    });
    if (rc == 0) return;
    // Once for the merged request, however many events were in it.
    ++d_numLosses;
    ZRK_LOG_TO(d_category, WARN) << (LogMessage() << "Failed to send contribution event containing " << alike.size()
                                                  << " user events.")
                                        .addAttribute(LabelUtil::resultCodeLabel(rc));
}

}  // namespace Tarnwell
