// The session that lives on a connection once its peers have shaken hands: packets in, packets out, and the signs of
// life that keep it open or show that the peer is gone.
#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <memory>

#include "apimsg_messageprolog.h"
#include "apimu_timecache.h"
#include "apism_keepalive.h"
#include "apism_peerchecks.h"
#include "apism_scheduler.h"
#include "apism_sessioninfo.h"
#include "qavmt_channelpoolchannel.h"
#include "qavmt_session.h"
#include "qormt_mutex.h"

namespace Tarnwell::apism {

// Any thread may call every function. The scheduler's thread calls virtual functions: a session that has a scheduler is
// stopped before its destruction begins, by its pool or by the destructor of the derived class.
class ApiSession : public qavmt::Session {
public:
    // The channel and the scheduler outlive the session. Without a scheduler there is no keep-alive.
    ApiSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const KeepAlive::Config& keepAlive,
               Scheduler scheduler);
    ~ApiSession() override;

    int start() override;  // as the channel's read
    int stop() override;   // closes the channel; waits for a check that runs on the scheduler's thread
    qavmt::AsyncChannel* channel() const override { return d_channel; }
    const SessionInfo& sessionInfo() const { return d_info; }
    int setSocketOption(int option, int level, int value) { return d_channel->setSocketOption(option, level, value); }

    // ---- Sending. All answer as the channel's write.

    // The payload is shared; its length must be the one that the prolog tells. A prolog of version 0 goes out as by
    // sendMessageV0().
    [[nodiscard]] int sendMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload,
                                  int highWaterMark = INT_MAX, qavmt::Loss loss = qavmt::Loss::UNNOTICED);
    [[nodiscard]] int sendMessage(const std::shared_ptr<const apimsg::MessageProlog>& prolog,
                                  const qenbb::Blob& payload, int highWaterMark = INT_MAX) {
        return sendMessage(*prolog, payload, highWaterMark);
    }
    // In legacy form; -1 for a prolog that it can't hold.
    [[nodiscard]] int sendMessageV0(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload,
                                    int highWaterMark = INT_MAX, qavmt::Loss loss = qavmt::Loss::UNNOTICED);

    // Whole packets, as they are. The first shares the bytes, the second copies them.
    [[nodiscard]] int writeBlob(const qenbb::Blob& packets, int highWaterMark = INT_MAX) {
        return d_channel->write(packets, highWaterMark);
    }
    [[nodiscard]] int writeIovecs(const qavso::ConstBuffer* buffers, int count);

    // ---- Signs of life

    // From now on, with the given scheduler or else the one that the session has. False, and no change, when there is
    // none, or one of the other kind. Waits as stop() does.
    bool setKeepAliveMechanism(const KeepAlive::Config& config, Scheduler scheduler = nullptr);

    // Asks the peer now. 0, and the callback is told on the channel's thread, the scheduler's, or the one that destroys
    // the session. Without a callback: -1 for a session with heartbeats or a time-out below 1, -2 when too many checks
    // are open, -3 when the question can't be sent.
    [[nodiscard]] int checkPeer(int timeoutMs, PeerChecks::Callback callback);

    int64_t roundTripMicroseconds() const { return d_roundTripMicroseconds; }  // as last measured; 0 before

protected:
    // Gets every packet but those that keep the connection alive, on the channel's thread. The payload is emptied when
    // this returns.
    virtual void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) = 0;

    virtual bool isAliveTrafficAllowed() const { return true; }  // heartbeats, and answers to the peer's questions
    virtual void keepAliveFailureCallback();                     // closes the channel

    const qavmt::Channel* pooledChannel() const { return d_pooled; }  // null for one that belongs to no pool

private:
    enum ChannelState { OPEN, CLOSED, DEAD_PEER };

    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);
    bool readPackets(int* numConsumed, int* numNeeded, const qenbb::Blob& data);
    bool handlePacket();
    void close();

    void sendAliveRequest(bool hasTimestamp);
    void sendAliveResponse();
    void onAliveResponse();

    void restartKeepAlives(qormt::LockGuard* lock) REQUIRES(d_mutex) NO_THREAD_SAFETY_ANALYSIS;
    void scheduleCheck() REQUIRES(d_mutex);
    void runCheck(int generation);
    KeepAlive::Traffic traffic() const;

    qavmt::AsyncChannel* const d_channel;
    const qavmt::Channel* const d_pooled;  // the same one, if it belongs to a pool
    const SessionInfo d_info;
    const std::shared_ptr<const apimu::TimeCache> d_timeCache = apimu::TimeCache::instance();
    std::atomic<ChannelState> d_channelState{OPEN};

    // The packet that is read.
    apimsg::MessageProlog d_prolog;
    qenbb::Blob d_payload;
    std::atomic<bool> d_isHandling{false};

    KeepAlive d_keepAlive;  // started and checked under the mutex
    PeerChecks d_peerChecks;
    std::atomic<int64_t> d_roundTripMicroseconds{0};

    qormt::Mutex d_mutex;
    bool d_isStarted GUARDED_BY(d_mutex) = false;
    KeepAlive::Config d_config GUARDED_BY(d_mutex);
    Scheduler d_scheduler GUARDED_BY(d_mutex);
    int d_generation GUARDED_BY(d_mutex) = 0;  // a check of an earlier one does nothing
    Scheduler::Cancel d_cancelCheck GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::apism
