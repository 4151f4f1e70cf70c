// One connection of a channel pool. Everything about it happens on the thread of its event manager, except that any
// thread may write: directly to the socket when nothing is on its way, so that a lone message leaves at once, and into
// a queue otherwise, so that the channel's thread sends at one go what several writers have gathered.
#pragma once

#include <array>
#include <atomic>
#include <climits>
#include <memory>
#include <optional>
#include <span>

#include "qavmt_channelpoolconfiguration.h"
#include "qavmt_tcptimereventmanager.h"
#include "qavmt_writequeue.h"
#include "qavso_streamsocket.h"
#include "qenbb_blob.h"
#include "qormt_condition.h"

namespace Tarnwell::qavmt {

struct ChannelEvents {
    enum Enum {
        CHANNEL_DOWN,
        CHANNEL_UP,
        READ_TIMEOUT,
        SEND_BUFFER_FULL,  // a message was refused; WRITE_QUEUE_LOWWATER follows
        MESSAGE_DISCARDED,
        AUTO_READ_ENABLED,
        AUTO_READ_DISABLED,
        WRITE_QUEUE_LOWWATER,
        CHANNEL_READ_CLOSED,  // these two only where the halves of a connection are closed separately
        CHANNEL_WRITE_CLOSED
    };
};

class Channel : public std::enable_shared_from_this<Channel> {
public:
    // Called on the channel's thread.
    class Owner {
    public:
        virtual void onChannelEvent(Channel& channel, int event) = 0;
        // Bytes have come; what the owner leaves in the blob it gets again with the next ones.
        virtual void onChannelData(Channel& channel, qenbb::Blob* data) = 0;

    protected:
        ~Owner() = default;
    };

    enum Type { LISTENING = 1, ACCEPTED = 2, CONNECTING = 3, CONNECTED = 4, IMPORTED = 5 };

    struct Settings {
        int channelId;
        int sourceId;
        Type type;
        bool allowHalfOpenConnections;
        bool alwaysEnqueue;
    };

    enum { SEND_CLOSED = 1, RECEIVE_CLOSED = 2, CLOSED = 3 };

    // Shutdown of one direction or both; or of receiving now, and of sending when everything is sent. Where halves
    // can't be closed separately each of them closes both, at once.
    enum ShutdownKind { RECEIVE, SEND, BOTH, GRACEFUL };

    enum WriteResult {
        QUEUE_FULL = -2,  // WRITE_QUEUE_LOWWATER follows
        CLOSING = -3,     // by this write's failure, or as soon as the queue is empty
        ABOVE_MARK = -4,  // as QUEUE_FULL, by the caller's own mark
        NOT_OPEN = -5
    };

    // The others outlive the channel.
    Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings,
            const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
            TcpTimerEventManager* manager, Owner* owner);

    // CHANNEL_UP comes first of all events.
    void start(bool enableRead);

    void enableRead();  // also offers again what the owner has left
    void disableRead();
    int shutdown(int kind);  // 0, or 1 when that was closed before
    bool isClosed(int directions = CLOSED) const { return (d_shutdownState & directions) == directions; }

    // 0 when the data are written or queued, or a WriteResult. Calls of the system are left to AfterUnlocking.
    [[nodiscard]] int write(const FramedBlob& data, int highWaterMark = INT_MAX);
    void setWriteQueueWatermarks(std::optional<int> lowWater, std::optional<int> highWater);  // none: as it is

    // In the output. The socket may send more bytes than it gets: encryption takes some, handshakes and alerts too.
    struct Place {
        int64_t end = 0;                         // the number of bytes that the channel was given before it
        std::optional<int64_t> socketEnd = {0};  // that of the bytes that the socket has sent for them, once it has
    };
    Place outputEnd(Loss loss) const;     // behind all by now whose loss would be so grave, or more
    bool isSent(Place* place) const;      // whether the own system has taken all before it
    bool hasArrived(Place* place) const;  // and the peer's system too

    // Runs on the channel's thread; destroyed without running when the pool stops before.
    void execute(TcpTimerEventManager::Callback job) { d_manager->execute(std::move(job)); }
    TcpTimerEventManager& manager() const { return *d_manager; }

    const Settings& settings() const { return d_settings; }
    int id() const { return d_settings.channelId; }
    const qavso::IPv4Address& peerAddress() const { return d_peerAddress; }  // 0 when it can't be read any more
    const qavso::IPv4Address& localAddress() const { return d_localAddress; }
    qavso::StreamSocket& socket() const { return *d_socket; }
    const qors::TimeInterval& creationTime() const { return d_creationTime; }

    int context() const { return d_context; }  // whatever the owner's user has set
    void setContext(int context) { d_context = context; }

    int64_t numBytesRead() const { return d_numBytesRead; }
    int64_t numBytesWritten() const { return d_numBytesWritten; }
    int64_t numBytesRequestedToBeWritten() const;
    int64_t writeQueueSize() const;
    int64_t recordedMaxWriteQueueSize() const;
    void resetRecordedMaxWriteQueueSize();

private:
    // Who sends. Only the writer touches the socket's sending side and d_current.
    enum class Writer { NOBODY, CALLER, MANAGER };

    TcpTimerEventManager::Callback bind(void (Channel::*function)());
    TcpTimerEventManager::Callback bindEvent(int event);
    bool post(TcpTimerEventManager::Callback job) noexcept;
    bool post(void (Channel::*function)()) { return post(bind(function)); }
    void postEvent(int event) { post(bindEvent(event)); }
    void raise(int event) { d_owner->onChannelEvent(*this, event); }

    bool isReading() const { return d_isReadEnabled && !isClosed(RECEIVE_CLOSED); }
    void startReading();
    void stopReading();
    void stopWaitingForReading();
    void readPass();
    void resumeReadPass();
    bool readSome();
    [[gnu::cold]] void readLast();
    int prepareRead(std::span<qavso::MutableBuffer> buffers);
    void deliver();
    void setReadTimer();
    void handleReadTimeout();

    int writeDirectly();
    int callManager();
    void writePass();
    int writeSome();
    int sendCurrent();
    bool takeWaiting();
    void countWritten(int length) REQUIRES(d_mutex);
    bool locate(Place* place) const REQUIRES(d_mutex);
    void becomeIdle() REQUIRES(d_mutex);
    void waitForWriting();
    void stopWaitingForWriting();
    void reportFull() REQUIRES(d_mutex);
    void reportLowWater() REQUIRES(d_mutex);

    bool close(int directions) REQUIRES(d_mutex);
    [[gnu::cold]] bool closeAfterFailedWrite() REQUIRES(d_mutex);
    void handleReadClosed();
    void handleDown();

    const std::unique_ptr<qavso::StreamSocket> d_socket;
    const Settings d_settings;
    const ReadDataPolicy::Enum d_readDataPolicy;
    qenbb::BlobBufferFactory* const d_readBuffers;
    TcpTimerEventManager* const d_manager;
    Owner* const d_owner;
    const qors::TimeInterval d_creationTime;
    qavso::IPv4Address d_peerAddress, d_localAddress;
    std::atomic<int> d_context{0};
    std::atomic<int> d_shutdownState{0};  // the closed directions; changes under the mutex
    std::atomic<int64_t> d_numBytesRead{0}, d_numBytesWritten{0};

    // Of the channel's thread.
    bool d_isReadEnabled = false;
    bool d_isReadPassPosted = false;
    bool d_isWriteRegistered = false;
    bool d_writesAfterReading = false;  // the read pass goes on with the write pass
    bool d_isDown = false;
    qenbb::Blob d_data;  // received, followed by free buffers
    int d_numNeeded;     // for the owner to be called
    int d_numReadBuffers = 1;
    qors::TimeInterval d_readTimeout;  // 0: none
    int d_readTimer = 0;               // 0: none

    WriteQueue d_current;  // of the writer

    mutable qormt::Mutex d_mutex;
    qormt::Condition d_hasCallerWritten;
    Writer d_writer GUARDED_BY(d_mutex) = Writer::NOBODY;
    WriteQueue d_waiting GUARDED_BY(d_mutex);     // follows the current one
    int64_t d_queueSize GUARDED_BY(d_mutex) = 0;  // of both
    int64_t d_maxQueueSize GUARDED_BY(d_mutex) = 0;
    int64_t d_numBytesRequested GUARDED_BY(d_mutex) = 0;
    int64_t d_lastWriteTimeNs GUARDED_BY(d_mutex) = 0;
    int64_t d_numBytesSent GUARDED_BY(d_mutex) = 0;         // by the socket, when the last write was counted
    std::array<Place, 3> d_outputEnds GUARDED_BY(d_mutex);  // by Loss
    int d_lowWater GUARDED_BY(d_mutex);
    int d_highWater GUARDED_BY(d_mutex);
    bool d_isFull GUARDED_BY(d_mutex) = false;  // reported, and not yet taken back
    bool d_closesWhenSent GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell::qavmt
