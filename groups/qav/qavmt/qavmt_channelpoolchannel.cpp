/*
 * Queues read requests and serves them in order out of the data that the channel hands to
 * onData(). A request leaves the queue when its callback needs no more bytes, when its timer
 * fires, or when reads are cancelled. d_mutex guards the queue and the flags but is released
 * around callbacks, so that these may call timedRead() or close() themselves. Reading is enabled
 * when the queue gets its first request and disabled once onData() finds the queue empty.
 */
#include "qavmt_channelpoolchannel.h"

#include <algorithm>
#include <iterator>

#include "qenbb_blobutil.h"

namespace Tarnwell::qavmt {

int ChannelPoolChannel::timedRead(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) {
    const qormt::LockGuard lock(d_mutex);
    if (d_isClosed) return -6;
    const int number = ++d_lastNumber;
    int timer = 0;
    // Less than a microsecond means no timeout: 999 ns gives 0 here and no timer, 1000 ns gives 1.
    if (timeOut.totalNanoseconds() / 1000 != 0) {
        timer = d_channel->manager().registerTimer(timeOut, [self = weak_from_this(), number] {
            if (const auto channel = self.lock()) channel->handleTimeout(number);
        });
    }
    // The timer may fire before this line is reached, but handleTimeout() then waits for d_mutex
    // and finds the request.
    d_requests.push_back({number, numBytes, timer, std::move(callback)});
    if (d_requests.size() == 1) d_channel->enableRead();
    return 0;
}

int ChannelPoolChannel::write(const qenbb::Blob& data, int highWaterMark) {
    return d_channel->write(data, highWaterMark);
}

int ChannelPoolChannel::writeFramed(const FramedBlob& message, int highWaterMark) {
    return d_channel->write(message, highWaterMark);
}

int ChannelPoolChannel::setSocketOption(int option, int level, int value) {
    return d_channel->socket().setOption(level, option, value);
}

void ChannelPoolChannel::onData(qenbb::Blob* data) {
    qormt::LockGuard lock(d_mutex);
    while (!d_isClosed && !d_requests.empty()) {
        Request& request = d_requests.front();  // stays where it is while it is served
        if (data->length() < request.numNeeded) return;
        // Makes takeWaiting() skip this request while its callback runs unlocked, so that the
        // reference stays valid.
        d_isServing = true;
        lock.unlock();
        int numConsumed = 0, numNeeded = 0;
        request.callback(RESULT_SUCCESS, &numConsumed, &numNeeded, *data);
        // A count outside the data is cut to fit: of 10 bytes, 12 consumed erases 10 and -1 erases
        // none.
        qenbb::BlobUtil::erase(data, 0, std::clamp(numConsumed, 0, data->length()));
        lock.lock();
        d_isServing = false;
        request.numNeeded = numNeeded;
        // A callback that got 4 bytes and now asks for 10 keeps its place at the front, along with
        // its timer.
        if (numNeeded != 0 && !request.isCancelled) continue;

        {
            // Destroyed at the end of this block, before the lock is taken again, so that what the
            // callback owns isn't destroyed under d_mutex.
            const Request done = std::move(request);
            d_requests.pop_front();
            lock.unlock();
            d_channel->manager().deregisterTimer(done.timer);
            if (numNeeded != 0) end(done, RESULT_CANCELED);
        }
        lock.lock();
    }
    if (!d_isClosed) d_channel->disableRead();
}

void ChannelPoolChannel::handleTimeout(int number) {
    qormt::LockGuard lock(d_mutex);
    const auto request = std::find_if(d_requests.begin(), d_requests.end(),
                                      [=](const Request& candidate) { return candidate.number == number; });
    if (request == d_requests.end()) return;
    const Request done = std::move(*request);
    d_requests.erase(request);
    if (!d_requests.empty()) d_channel->enableRead();  // there may be enough for the next one
    lock.unlock();
    end(done, RESULT_TIMEOUT);
}

// Leaves only the request that is being served.
ChannelPoolChannel::Requests ChannelPoolChannel::takeWaiting() {
    Requests waiting;
    // d_isServing counts as 0 or 1, which skips the served request; splice() moves the nodes
    // without copying callbacks.
    waiting.splice(waiting.end(), d_requests, std::next(d_requests.begin(), d_isServing), d_requests.end());
    for (const Request& request : waiting) d_channel->manager().deregisterTimer(request.timer);
    return waiting;
}

void ChannelPoolChannel::cancelRead() {
    qormt::LockGuard lock(d_mutex);
    Requests cancelled = takeWaiting();
    if (d_isServing) d_requests.front().isCancelled = true;
    const bool isClosed = d_isClosed;
    lock.unlock();
    if (isClosed || cancelled.empty()) return;
    // Doesn't capture this: the destructor calls cancelRead() too, and the job may run after the
    // object is gone.
    const auto endAll = [cancelled = std::move(cancelled)] {
        for (const Request& request : cancelled) end(request, RESULT_CANCELED);
    };
    if (d_channel->isClosed()) {
        endAll();  // its thread may not run any more
    } else {
        d_channel->execute(endAll);
    }
}

void ChannelPoolChannel::close() {
    Requests dropped;
    {
        const qormt::LockGuard lock(d_mutex);
        if (std::exchange(d_isClosed, true)) return;
        dropped = takeWaiting();
    }
    d_channel->shutdown(Channel::GRACEFUL);
}

void ChannelPoolChannel::end(const Request& request, int result) {
    int numConsumed = 0, numNeeded = 0;
    request.callback(result, &numConsumed, &numNeeded, qenbb::Blob());
}

}  // namespace Tarnwell::qavmt
