// A connection served by our channel pool: it sends back what comes, or only counts it. It can also take packets, one
// at a time.
#pragma once

#include <atomic>
#include <string>
#include <thread>

#include "qavmt_channelpool.h"
#include "qavmt_channelpoolchannel.h"
#include "qavso_inetstreamsocket.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qormt_latch.h"

namespace Tarnwell {

// Puts one socket into a channel pool and hides the pool's callbacks behind send, execute and a
// counter. The constructor starts the pool, imports the socket and waits for the latch, which
// onEvent releases once the channel is wrapped and its first read is set up; so d_channel exists
// before a caller can use it. Incoming data goes from the pool's data callback to d_channel, and
// from there to the receive callback, which counts and perhaps echoes it.
constexpr int PACKET_SIZE = 200;

template <bool HAS_PACKETS>
class Ours {
public:
    static constexpr const char* NAME = "ours";

    Ours(int handle, bool isEchoing) : Ours(std::make_unique<qavso::InetStreamSocket>(handle), isEchoing) {}
    Ours(std::unique_ptr<qavso::StreamSocket> socket, bool isEchoing, int writeBufferSize = 200)
        : d_isEchoing(isEchoing), d_writeBuffers(writeBufferSize) {
        if (d_pool.start() != 0) std::abort();
        if (d_pool.import(&socket, 1, false) != 0) std::abort();
        d_isUp.wait();
    }
    ~Ours() {
        // Stop first: the pool's callbacks use d_channel.
        d_pool.stop();
        d_channel.reset();
    }

    // The message is copied into pooled buffers once; while write answers -2, the same blob is
    // offered again, and the caller's thread yields in between. So a full queue slows the sender
    // down and loses nothing.
    void send(const std::string& message) {
        qenbb::Blob blob(&d_writeBuffers);
        qenbb::BlobUtil::append(&blob, message.data(), 0, static_cast<int>(message.size()));
        while (d_channel->write(blob) == -2) std::this_thread::yield();
    }
    template <class Job>
    void execute(Job job) {
        d_channel->channel().manager().execute(job);
    }

    std::atomic<int64_t> numReceived{0};

private:
    static qavmt::ChannelPoolConfiguration configuration() {
        qavmt::ChannelPoolConfiguration result;
        result.maxIncomingMessageSize = 4032;
        result.writeQueueLowWater = 4'194'304;
        result.writeQueueHighWater = 16'777'216;
        result.readTimeout = 0;
        result.collectTimeMetrics = false;
        return result;
    }

    void onEvent(qavmt::Channel& channel, int event) {
        // Other events pass without effect, so d_channel stays set after the channel goes down.
        if (event != qavmt::ChannelEvents::CHANNEL_UP) return;
        d_channel = std::make_shared<qavmt::ChannelPoolChannel>(channel.shared_from_this());
        const auto receive = [this](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
            if (result != qavmt::AsyncChannel::RESULT_SUCCESS) return;
            if (d_isEchoing) (void)d_channel->write(data);
            numReceived += HAS_PACKETS ? PACKET_SIZE : data.length();
            *numConsumed = HAS_PACKETS ? PACKET_SIZE : data.length();
            *numNeeded = HAS_PACKETS ? PACKET_SIZE : 1;
        };
        if (d_channel->read(1, receive) != 0) std::abort();
        d_isUp.arrive();
    }

    const bool d_isEchoing;
    qormt::Latch d_isUp{1};
    qenbb::PooledBlobBufferFactory d_readBuffers{4032}, d_writeBuffers;
    std::shared_ptr<qavmt::ChannelPoolChannel> d_channel;
    // Declared last, as it takes d_readBuffers and its callbacks use the members above; it is also
    // destroyed before them.
    qavmt::ChannelPool d_pool{
        configuration(), &d_readBuffers, [this](qavmt::Channel& channel, int event) { onEvent(channel, event); },
        [this](qavmt::Channel&, qenbb::Blob* data) { d_channel->onData(data); }, [](int, int, int, bool) {}};
};

}  // namespace Tarnwell
