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
#include "apism_sessioninfo.h"
#include "qavmt_channelpoolchannel.h"
#include "qavmt_session.h"
#include "qenmt_timereventscheduler.h"
#include "qormt_mutex.h"

namespace Tarnwell::apism {

class ApiSession : public qavmt::Session {
public:
    // The channel and the scheduler outlive the session. Without a scheduler there is no keep-alive.
    ApiSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const KeepAlive::Config& keepAlive,
               qenmt::TimerEventScheduler* scheduler);
    ~ApiSession() override;

    int start() override;  // as the channel's read
    int stop() override;   // closes the channel; waits for a check that runs on the scheduler's thread
    qavmt::AsyncChannel* channel() const override { return d_channel; }

    // Any thread may send. The payload is shared; its length must be the one that the prolog tells. As the channel's
    // write, or -1 for a prolog that the peer's form can't hold.
    [[nodiscard]] int sendMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload,
                                  int highWaterMark = INT_MAX);

    const SessionInfo& sessionInfo() const { return d_info; }

protected:
    // Gets every packet but those that keep the connection alive, on the channel's thread. The payload is emptied when
    // this returns.
    virtual void handleMessage(const apimsg::MessageProlog& prolog, const qenbb::Blob& payload) = 0;

private:
    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);
    int readPackets(int* numNeeded, const qenbb::Blob& data);
    void handlePacket();

    void sendAliveResponse();
    void checkPeer();
    void noteTraffic(int64_t nowMs);
    void scheduleCheck();

    qavmt::AsyncChannel* const d_channel;
    SessionInfo d_info;
    const std::shared_ptr<const apimu::TimeCache> d_timeCache = apimu::TimeCache::instance();

    // The packet that is read.
    apimsg::MessageProlog d_prolog;
    qenbb::Blob d_payload;

    KeepAlive d_keepAlive;  // checked on the scheduler's thread
    qenmt::TimerEventScheduler* const d_scheduler;
    std::atomic<bool> d_isHandling{false};              // a packet
    int64_t d_numBytesRead = 0, d_numBytesWritten = 0;  // at the last check, on channels that count them
    qormt::Mutex d_timerMutex;
    bool d_isStarted GUARDED_BY(d_timerMutex) = false;
    int d_timer GUARDED_BY(d_timerMutex) = -1;
};

}  // namespace Tarnwell::apism
