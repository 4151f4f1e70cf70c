#include "apism_apisession.h"

#include <algorithm>
#include <ostream>

#include "apimsg_vocabulary.h"
#include "apimsgu_messageutil.h"
#include "apism_apisessionutil.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qors_assert.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimu::TimeCache;
using qenbb::Blob;
using qenbb::BlobUtil;

constexpr int MIN_MESSAGE_TYPE = 900, MAX_MESSAGE_TYPE = 1999;
constexpr uint32_t HUGE_PACKET_LENGTH = (1 << 24) - 1;

// A legacy ALIVE without a body.
const Blob& heartbeat() {
    using std::string_view_literals::operator""sv;
    static const Blob& blob = *new Blob(BlobUtil::copyOf("\0\0\3\xd8\0\0\0\x18\0\0\0\0\0\0\1\0\0\0\0\0\0\0\0\x09"sv));
    return blob;
}

// Behind payloads whose length isn't a multiple of 4.
const Blob& padding() {
    static const Blob& blob = *new Blob(BlobUtil::copyOf({"\0\0\0", 3}));
    return blob;
}

// The first bytes of a packet, for the log.
struct Dump {
    const Blob& data;
    int offset;

    friend std::ostream& operator<<(std::ostream& stream, const Dump& dump) {
        return BlobUtil::hexDump(stream, dump.data, dump.offset, std::min(dump.data.length() - dump.offset, 128));
    }
};

}  // namespace

ApiSession::ApiSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const KeepAlive::Config& keepAlive,
                       qenmt::TimerEventScheduler* scheduler)
    : d_channel(channel), d_info(info), d_keepAlive(keepAlive), d_scheduler(scheduler) {
    if (d_info.peerAddress.address() == 0) d_info.peerAddress = channel->peerAddress();
}

ApiSession::~ApiSession() { stop(); }

int ApiSession::start() {
    {
        const qormt::LockGuard lock(d_timerMutex);
        d_isStarted = true;
    }
    d_keepAlive.start(TimeCache::currentMs());
    scheduleCheck();
    return d_channel->read(ApiSessionUtil::MIN_LENGTH,
                           [this](int status, int* numConsumed, int* numNeeded, const Blob& data) {
                               onRead(status, numConsumed, numNeeded, data);
                           });
}

int ApiSession::stop() {
    int timer;
    {
        const qormt::LockGuard lock(d_timerMutex);
        d_isStarted = false;
        timer = d_timer;
    }
    if (timer != -1) d_scheduler->cancelEvent(timer, 0, true);
    d_channel->close();
    return 0;
}

void ApiSession::onRead(int status, int* numConsumed, int* numNeeded, const Blob& data) {
    if (status != qavmt::AsyncChannel::RESULT_SUCCESS) return d_channel->close();
    *numNeeded = ApiSessionUtil::MIN_LENGTH;
    *numConsumed = readPackets(numNeeded, data);
    if (*numConsumed != -1) return;
    *numConsumed = *numNeeded = 0;
    d_channel->close();
}

// The number of bytes that whole packets took, or -1 when there is one that can't be right.
int ApiSession::readPackets(int* numNeeded, const Blob& data) {
    ZRK_LOG_CATEGORY("ApiSession::readCB");
    int offset = 0;
    while (data.length() - offset >= ApiSessionUtil::MIN_LENGTH) {
        const int length = ApiSessionUtil::parsePacket(&d_prolog, &d_payload, numNeeded, data, offset);
        if (length == 0) {
            d_keepAlive.onReceived(d_timeCache->nowMs());
            break;
        }
        const int type = d_prolog.messageType();
        if (length == -1) {
            ZRK_LOG(WARN) << " failed to read packet, closing channel; peer address: " << d_info.peerAddress
                          << " offset: " << offset << " content: \n"
                          << Dump{data, offset};
            return -1;
        }
        if (type < MIN_MESSAGE_TYPE || type > MAX_MESSAGE_TYPE) {
            ZRK_LOG(WARN) << ":Bad message  type=" << type << " packetSize=" << length;
            return -1;
        }
        handlePacket();
        d_payload.removeAll();
        offset += length;
    }
    return offset;
}

void ApiSession::handlePacket() {
    ZRK_LOG_CATEGORY("ApiSession::validatePacket");
    d_keepAlive.onReceived(d_timeCache->nowMs());
    if (d_prolog.packetNumBytes() > HUGE_PACKET_LENGTH) {
        ZRK_LOG(WARN) << ":Huge packet received: from:" << d_info.peerAddress
                      << " Packet length:" << d_prolog.packetNumBytes() << ", messageType: " << d_prolog.messageType()
                      << ", SVC: " << d_prolog.serviceCode();
    }
    switch (d_prolog.messageType()) {
        case MessageType::ALIVE_REQUEST:
            return sendAliveResponse();
        case MessageType::ALIVE_RESPONSE:
            ZRK_LOG(DEBUG) << "Received Alive Response from peer: " << d_info.peerAddress;
            return;
        default:
            d_isHandling.store(true, std::memory_order_relaxed);
            handleMessage(d_prolog, d_payload);
            d_isHandling.store(false, std::memory_order_relaxed);
    }
}

int ApiSession::sendMessage(const MessageProlog& prolog, const Blob& payload, int highWaterMark) {
    QORS_ASSERT(prolog.payloadNumBytes() == static_cast<uint32_t>(payload.length()));
    d_keepAlive.onSent();
    if (prolog.versionMajor() == 0) {
        static auto& factory = *new qenbb::PooledBlobBufferFactory(256);
        Blob message(&factory);
        if (apimsgu::MessageUtil::convertToV0(&message, prolog, payload) != 0) return -1;
        return d_channel->write(message, highWaterMark);
    }
    const qenbb::BlobBuffer header(prolog.prologNumBytes());
    (void)prolog.store(header.data(), header.size(), false);
    Blob message;
    message.reserveBuffers(payload.numDataBuffers() + 2);
    message.appendDataBuffer(header);
    BlobUtil::append(&message, payload, 0, payload.length());
    BlobUtil::append(&message, padding(), 0, prolog.paddingNumBytes());
    return d_channel->write(message, highWaterMark);
}

void ApiSession::sendAliveResponse() {
    ZRK_LOG_CATEGORY("Apisession.sendAliveResponse");
    ZRK_LOG(DEBUG) << d_channel->localAddress() << " -> " << d_info.peerAddress << ": Sending Alive Response...";
    MessageProlog response = d_prolog;
    response.setMessageType(MessageType::ALIVE_RESPONSE);
    response.setPayloadNumBytes(0);
    (void)sendMessage(response, Blob());
}

void ApiSession::scheduleCheck() {
    ZRK_LOG_CATEGORY("ApiSession::startKeepAlives");
    if (!d_scheduler || d_keepAlive.nextCheckMs() == KeepAlive::NEVER) return;
    const std::chrono::milliseconds delay(d_keepAlive.nextCheckMs() - TimeCache::currentMs());
    const qormt::LockGuard lock(d_timerMutex);
    if (!d_isStarted) return;
    d_timer = d_scheduler->scheduleEvent(qors::SystemTime::nowRealtimeClock() + delay, [this] { checkPeer(); });
    if (d_timer == -1) ZRK_LOG(WARN) << "Error scheduling inactivity event";
}

void ApiSession::checkPeer() {
    const int64_t nowMs = TimeCache::currentMs();
    noteTraffic(nowMs);
    const int actions = d_keepAlive.check(nowMs);
    if (actions & KeepAlive::SEND_HEARTBEAT) (void)d_channel->write(heartbeat());
    if (actions & KeepAlive::SEND_ALIVE_REQUEST) {
        ZRK_LOG_CATEGORY("Apisession.sendAliveRequest");
        ZRK_LOG(DEBUG) << d_channel->localAddress() << " -> " << d_info.peerAddress << ": Sending Alive Request ";
        (void)sendMessage(MessageProlog(MessageType::ALIVE_REQUEST, 0), Blob());
    }
    if (actions & KeepAlive::GIVE_UP) {
        ZRK_LOG_CATEGORY("Apisession.keepAliveFailureCallback");
        ZRK_LOG(INFO) << " dead peer detected. closing connection from peer: " << d_info.peerAddress;
        d_channel->close();
    }
    scheduleCheck();  // last: stop() then waits no longer for this call
}

// Bytes that the socket took count as life too, but for a lone heartbeat; so does a packet that is still handled.
void ApiSession::noteTraffic(int64_t nowMs) {
    bool isAlive = d_isHandling;
    if (const auto* const pooled = dynamic_cast<qavmt::ChannelPoolChannel*>(d_channel)) {
        const qavmt::Channel& channel = pooled->channel();
        const int64_t numRead = channel.numBytesRead(), numWritten = channel.numBytesWritten();
        isAlive |= numRead > d_numBytesRead || numWritten > d_numBytesWritten + heartbeat().length();
        d_numBytesRead = numRead;
        d_numBytesWritten = numWritten;
    }
    if (isAlive) d_keepAlive.onReceived(nowMs);
}

}  // namespace Tarnwell::apism
