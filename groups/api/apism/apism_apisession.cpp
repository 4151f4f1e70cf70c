#include "apism_apisession.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <ostream>

#include "apimsg_servicecodeprinter.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_messageutil.h"
#include "apism_apisessionutil.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qors_assert.h"
#include "qors_bigendian.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using apimu::TimeCache;
using qenbb::Blob;
using qenbb::BlobUtil;
using qormt::LockGuard;

constexpr int MIN_MESSAGE_TYPE = 900, MAX_MESSAGE_TYPE = 1999;
constexpr uint32_t HUGE_PACKET_LENGTH = (1 << 24) - 1;

// A legacy ALIVE without a body.
const Blob& heartbeat() {
    using std::string_view_literals::operator""sv;
    static const Blob& blob = *new Blob(BlobUtil::copyOf("\0\0\3\xd8\0\0\0\x18\0\0\0\0\0\0\1\0\0\0\0\0\0\0\0\x09"sv));
    return blob;
}

qenbb::BlobBufferFactory* bufferFactory() {
    static auto* const factory = new qenbb::PooledBlobBufferFactory(256);
    return factory;
}

// The fixed part of the header of a packet that can't be right. Options and payloads behind it may be secrets.
struct Dump {
    const Blob& data;
    int offset;

    friend std::ostream& operator<<(std::ostream& stream, const Dump& dump) {
        const int length = std::min(dump.data.length() - dump.offset, apimsg::MessageProlog::HEADER_LENGTH);
        return BlobUtil::hexDump(stream << " content: \n", dump.data, dump.offset, length);
    }
};

int64_t nowMicroseconds() { return qors::SystemTime::nowRealtimeClock().totalNanoseconds() / 1000; }

// The answer brings the time back.
MessageProlog makeAliveRequest(bool hasTimestamp) {
    MessageProlog request(MessageType::ALIVE_REQUEST, 0);
    if (!hasTimestamp) return request;
    char time[sizeof(int64_t)];
    qors::storeBigEndian<int64_t>(time, nowMicroseconds());
    (void)request.addOption(OptionType::PROTOCOL_OPTION_TIMESTAMP, {time, sizeof time});
    return request;
}

const qavmt::Channel* pooled(qavmt::AsyncChannel* channel) {
    const auto* const adapter = dynamic_cast<qavmt::ChannelPoolChannel*>(channel);
    return adapter ? &adapter->channel() : nullptr;
}

SessionInfo withPeer(SessionInfo info, const qavmt::AsyncChannel& channel) {
    if (info.peerAddress.address() == 0) info.peerAddress = channel.peerAddress();
    return info;
}

}  // namespace

ApiSession::ApiSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const KeepAlive::Config& keepAlive,
                       Scheduler scheduler)
    : d_channel(channel),
      d_pooled(pooled(channel)),
      d_info(withPeer(info, *channel)),
      d_keepAlive(channel->localAddress(), d_info.peerAddress),
      d_config(keepAlive),
      d_scheduler(scheduler) {}

ApiSession::~ApiSession() { ApiSession::stop(); }

int ApiSession::start() {
    const int rc = d_channel->read(ApiSessionUtil::MIN_LENGTH,
                                   [this](int status, int* numConsumed, int* numNeeded, const Blob& data) {
                                       onRead(status, numConsumed, numNeeded, data);
                                   });
    if (rc != 0) return rc;
    LockGuard lock(d_mutex);
    d_isStarted = true;
    restartKeepAlives(&lock);
    return 0;
}

int ApiSession::stop() {
    {
        LockGuard lock(d_mutex);
        d_isStarted = false;
        restartKeepAlives(&lock);
    }
    close();
    return 0;
}

void ApiSession::close() {
    d_channelState = CLOSED;
    d_channel->close();
}

// ---- Receiving

void ApiSession::onRead(int status, int* numConsumed, int* numNeeded, const Blob& data) {
    ZRK_LOG_CATEGORY("ApiSession::readCB");
    ZRK_LOG(TRACE) << " state: " << status << " peer address: " << d_info.peerAddress;  // the bytes may hold secrets
    if (status != qavmt::AsyncChannel::RESULT_SUCCESS) return close();
    d_keepAlive.onReceived(d_timeCache->nowMs());
    d_isHandling = true;
    const bool isSound = readPackets(numConsumed, numNeeded, data);
    d_isHandling = false;
    if (!isSound) {
        *numNeeded = 0;
        return close();
    }
    if (*numNeeded == 0) *numNeeded = ApiSessionUtil::MIN_LENGTH;
    ZRK_LOG(TRACE) << static_cast<void*>(d_channel) << "  peer address: " << d_info.peerAddress
                   << " numNeeded=" << *numNeeded << " numConsumed=" << *numConsumed;
}

// False at a packet that can't be right.
bool ApiSession::readPackets(int* numConsumed, int* numNeeded, const Blob& data) {
    ZRK_LOG_CATEGORY("ApiSession::readCB");
    ApiSessionUtil::Position position;
    const auto refuse = [&](const char* reason) {
        ZRK_LOG(WARN) << reason << " peer address: " << d_info.peerAddress << " offset: " << position.offset
                      << " numConsumed: " << *numConsumed << " numNeeded: " << *numNeeded
                      << Dump{data, position.offset};
        return false;
    };
    while (data.length() - position.offset >= ApiSessionUtil::MIN_LENGTH) {
        const auto result = ApiSessionUtil::parsePacket(&d_prolog, &d_payload, numNeeded, &position, data);
        if (result == ApiSessionUtil::UNUSABLE) return refuse(" failed to read packet, closing channel; rc: -1");
        if (result == ApiSessionUtil::INCOMPLETE) {
            if (*numNeeded > ApiSessionUtil::MAX_LENGTH) return refuse(":Packet size field too big ");
            ZRK_LOG(TRACE) << "Received Packet header waiting for more";
            break;
        }
        if (!handlePacket()) return false;
        d_payload.removeAll();
        *numConsumed = position.offset;
    }
    return true;
}

bool ApiSession::handlePacket() {
    ZRK_LOG_CATEGORY("ApiSession::validatePacket");
    const int type = d_prolog.messageType();
    const uint32_t length = d_prolog.packetNumBytes();
    if (length > HUGE_PACKET_LENGTH) {
        ZRK_LOG(WARN) << ":Huge packet received: from:" << d_info.peerAddress << " Packet length:" << length
                      << ", messageType: " << type << ", SVC: " << apimsg::ServiceCodePrinter{d_prolog.serviceCode()};
    }
    if (type < MIN_MESSAGE_TYPE || type > MAX_MESSAGE_TYPE) {
        ZRK_LOG(WARN) << ":Bad message  type=" << type << " packetSize=" << length;
        return false;
    }
    if (type == MessageType::ALIVE_REQUEST) {
        if (isAliveTrafficAllowed()) sendAliveResponse();
    } else if (type == MessageType::ALIVE_RESPONSE) {
        onAliveResponse();
    } else {
        handleMessage(d_prolog, d_payload);
    }
    return true;
}

// ---- Sending

int ApiSession::sendMessage(const MessageProlog& prolog, const Blob& payload, int highWaterMark, qavmt::Loss loss) {
    if (prolog.versionMajor() == 0) return sendMessageV0(prolog, payload, highWaterMark, loss);
    ZRK_LOG_CATEGORY("ApiSession::sendMessage");
    QORS_ASSERT(prolog.payloadNumBytes() == static_cast<uint32_t>(payload.length()));
    d_keepAlive.onSent();
    qavmt::FramedBlob message(prolog.bytes(), payload, {"\0\0\0", static_cast<size_t>(prolog.paddingNumBytes())}, loss);
    std::string fullForm;
    if (prolog.isShortProlog()) {
        fullForm.resize(message.header.size());
        (void)prolog.store(fullForm.data(), prolog.prologNumBytes(), false);
        message.header = fullForm;
    }
    ZRK_LOG(TRACE) << "sending blob of length: " << message.length() << " to: " << d_info.peerAddress;
    return d_channel->writeFramed(message, highWaterMark);
}

int ApiSession::sendMessageV0(const MessageProlog& prolog, const Blob& payload, int highWaterMark, qavmt::Loss loss) {
    ZRK_LOG_CATEGORY("ApiSession::sendMessageV0");
    d_keepAlive.onSent();
    Blob message(bufferFactory());
    if (apimsgu::MessageUtil::convertToV0(&message, prolog, payload) != 0) return -1;
    ZRK_LOG(TRACE) << "Optimized V0 blob send, total length=" << message.length() << " to: " << d_info.peerAddress;
    return d_channel->writeFramed({message, loss}, highWaterMark);
}

int ApiSession::writeIovecs(const qavso::ConstBuffer* buffers, int count) {
    return writeBlob(qavso::IoVecUtil::blob(buffers, count, 0, bufferFactory()));
}

// ---- Questions and answers

void ApiSession::sendAliveRequest(bool hasTimestamp) {
    ZRK_LOG_CATEGORY("Apisession.sendAliveRequest");
    ZRK_LOG(DEBUG) << d_channel->localAddress() << " -> " << d_info.peerAddress << ": Sending "
                   << (hasTimestamp ? "RTT" : "Alive") << " Request ";
    (void)sendMessage(makeAliveRequest(hasTimestamp), Blob());
}

void ApiSession::sendAliveResponse() {
    ZRK_LOG_CATEGORY("Apisession.sendAliveResponse");
    ZRK_LOG(DEBUG) << d_channel->localAddress() << " -> " << d_info.peerAddress << ": Sending Alive Response...";
    MessageProlog response = d_prolog;
    response.setMessageType(MessageType::ALIVE_RESPONSE);
    response.setPayloadNumBytes(0);
    (void)sendMessage(response, Blob());
}

void ApiSession::onAliveResponse() {
    ZRK_LOG_CATEGORY("ApiSession::validatePacket");
    ZRK_LOG(DEBUG) << "Received Alive Response from peer: " << d_info.peerAddress;
    const auto timestamp = d_prolog.findOption(OptionType::PROTOCOL_OPTION_TIMESTAMP);
    if (timestamp != d_prolog.optionsEnd() && timestamp->data().size() == sizeof(int64_t)) {
        // Without a sign: the peer may say anything.
        const auto sent = qors::loadBigEndian<uint64_t>(timestamp->data().data());
        d_roundTripMicroseconds = static_cast<int64_t>(static_cast<uint64_t>(nowMicroseconds()) - sent);
        ZRK_LOG(DEBUG) << "RTT: " << roundTripMicroseconds() << " microseconds";
    }
    if (d_prolog.contextIdNumWords() == 1 && d_prolog.contextId() != 0) {
        d_peerChecks.onAnswer(static_cast<int>(ntohl(d_prolog.contextId())));
    }
}

int ApiSession::checkPeer(int timeoutMs, PeerChecks::Callback callback) {
    ZRK_LOG_CATEGORY("apisession.checkPeer");
    LockGuard lock(d_mutex);
    if (!std::holds_alternative<AliveCheckConfig>(d_config) || timeoutMs < 1) return -1;
    const Scheduler scheduler = d_scheduler;
    lock.unlock();

    const int handle = d_peerChecks.add(std::move(callback), scheduler, std::chrono::milliseconds(timeoutMs));
    if (handle == 0) return -2;
    ZRK_LOG(DEBUG) << "Checking Peer: " << d_info.peerAddress
                   << " by sending an Alive Request: " << d_channel->localAddress() << " -> "
                   << d_channel->peerAddress() << ", handle: " << handle;
    MessageProlog request = makeAliveRequest(true);
    request.setContextId(htonl(static_cast<uint32_t>(handle)));  // travels in this machine's byte order
    ZRK_LOG(DEBUG) << "Sending On demand AliveRequest... handle: " << handle;
    if (sendMessage(request, Blob()) == 0) return 0;
    ZRK_LOG(ERROR) << "Failed to write Alive Request";
    return d_peerChecks.withdraw(handle) ? -3 : 0;  // else its time was over already, and the callback knows
}

// ---- Keeping alive

bool ApiSession::setKeepAliveMechanism(const KeepAlive::Config& config, Scheduler scheduler) {
    ZRK_LOG_CATEGORY("ApiSession::setKeepAliveMechanism");
    LockGuard lock(d_mutex);
    if (scheduler.isOfOtherKind(d_scheduler)) {
        ZRK_LOG(WARN) << "Incorrect scheduler is provided. The setting needs " << scheduler.kind()
                      << " to be used instead of " << d_scheduler.kind() << '.';
        return false;
    }
    if (!scheduler && !d_scheduler) {
        ZRK_LOG(WARN) << "setKeepAliveMechanism needs a valid EventScheduler.";
        return false;
    }
    if (scheduler) d_scheduler = scheduler;
    d_config = config;
    restartKeepAlives(&lock);
    return true;
}

// Ends the checks as they were, and begins new ones if the session is started. Releases the lock meanwhile.
void ApiSession::restartKeepAlives(LockGuard* lock) {
    const int generation = ++d_generation;
    if (const Scheduler::Cancel cancel = d_cancelCheck) {  // it stays: whoever comes meanwhile has to wait too
        lock->unlock();
        cancel(true);
        lock->lock();
    }
    if (generation != d_generation || !d_isStarted || !d_scheduler) return;
    d_keepAlive.start(d_config, TimeCache::currentMs());
    scheduleCheck();
}

void ApiSession::scheduleCheck() {
    ZRK_LOG_CATEGORY("ApiSession::startKeepAlives");
    if (d_keepAlive.nextCheckMs() == KeepAlive::NEVER) return;
    const std::chrono::milliseconds delay(d_keepAlive.nextCheckMs() - TimeCache::currentMs());
    d_cancelCheck = d_scheduler.schedule(delay, [this, generation = d_generation] { runCheck(generation); });
    if (!d_cancelCheck) ZRK_LOG(WARN) << "Error scheduling inactivity event";
}

void ApiSession::runCheck(int generation) {
    LockGuard lock(d_mutex);
    if (generation != d_generation) return;
    const int64_t nowMs = TimeCache::currentMs();
    if (d_keepAlive.judgesPeerAt(nowMs)) d_keepAlive.noteTraffic(traffic(), nowMs);
    const int actions = d_keepAlive.check(nowMs);
    lock.unlock();

    if (actions & KeepAlive::GIVE_UP) return keepAliveFailureCallback();
    if (actions & KeepAlive::SEND_HEARTBEAT) {
        ZRK_LOG_CATEGORY("Apisession.keepAliveSendClockCB");
        ZRK_LOG(DEBUG) << d_channel->localAddress() << " -> " << d_info.peerAddress << ": Sending AliveHB ";
        if (isAliveTrafficAllowed()) (void)d_channel->write(heartbeat());
    }
    if (actions & KeepAlive::SEND_ALIVE_REQUEST) sendAliveRequest(false);
    if (actions & KeepAlive::MEASURE_ROUND_TRIP) sendAliveRequest(true);

    lock.lock();
    if (generation == d_generation) scheduleCheck();  // last: stop() then waits no longer for this call
}

KeepAlive::Traffic ApiSession::traffic() const {
    KeepAlive::Traffic traffic;
    traffic.isHandling = d_isHandling;
    if (!d_pooled) return traffic;
    traffic.numBytesRead = d_pooled->numBytesRead();
    traffic.numBytesWritten = d_pooled->numBytesWritten();
    qavso::TcpProgress progress;
    if (qavso::SocketImpUtil::getTcpProgress(&progress, d_pooled->socket().handle()) == 0) {
        progress.numBytesUnsent += d_pooled->writeQueueSize();
        traffic.progress = progress;
    }
    return traffic;
}

void ApiSession::keepAliveFailureCallback() {
    ZRK_LOG_CATEGORY("Apisession.keepAliveFailureCallback");
    const ChannelState before = d_channelState.exchange(DEAD_PEER);
    std::string text = " dead peer detected. closing connection from peer: ";
    qutl::appendText(&text, d_info.peerAddress);
    text += " channel ID: " + std::to_string(d_pooled ? d_pooled->id() : 0) +
            " prev channel state: " + std::array{"Open", "Closed", "Dead Peer"}[before];
    if (before == DEAD_PEER) {
        ZRK_LOG(WARN) << text;
    } else {
        ZRK_LOG(INFO) << text;
    }
    d_channel->close();
}

}  // namespace Tarnwell::apism
