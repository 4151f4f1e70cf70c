// A channel of a channel pool as sessions see it: serves their reads out of what the channel receives.
#pragma once

#include <list>
#include <memory>

#include "qavmt_asyncchannel.h"
#include "qavmt_channel.h"
#include "qormt_mutex.h"

namespace Tarnwell::qavmt {

// Any thread may call every function. Pending reads are cancelled when the last owner lets go.
class ChannelPoolChannel : public AsyncChannel, public std::enable_shared_from_this<ChannelPoolChannel> {
public:
    explicit ChannelPoolChannel(std::shared_ptr<Channel> channel) : d_channel(std::move(channel)) {}
    ~ChannelPoolChannel() override { cancelRead(); }

    // Calls back on the channel's thread; -6 once this is closed.
    int timedRead(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) override;
    int write(const qenbb::Blob& data, int highWaterMark = INT_MAX) override;  // as Channel::write()
    int writeFramed(const FramedBlob& message, int highWaterMark) override;
    int setSocketOption(int option, int level, int value) override;
    void cancelRead() override;
    void close() override;  // pending reads are dropped without a call
    qavso::IPv4Address localAddress() const override { return d_channel->localAddress(); }
    qavso::IPv4Address peerAddress() const override { return d_channel->peerAddress(); }

    Channel& channel() const { return *d_channel; }

    // For whoever gets the channel's data, on the channel's thread. Takes what the requests consume.
    void onData(qenbb::Blob* data);

private:
    struct Request {
        int number;  // tells it from others when its time is over
        int numNeeded;
        int timer;  // 0: none
        ReadCallback callback;
        bool isCancelled = false;  // while it was served
    };
    using Requests = std::list<Request>;

    void handleTimeout(int number);
    Requests takeWaiting() REQUIRES(d_mutex);
    static void end(const Request& request, int result);

    const std::shared_ptr<Channel> d_channel;
    qormt::Mutex d_mutex;
    Requests d_requests GUARDED_BY(d_mutex);
    int d_lastNumber GUARDED_BY(d_mutex) = 0;
    bool d_isServing GUARDED_BY(d_mutex) = false;  // the callback of the first request runs
    bool d_isClosed GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell::qavmt
