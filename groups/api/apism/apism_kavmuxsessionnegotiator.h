// The handshake that begins every connection, on both sides: the server greets, the client asks, the server grants. It
// settles the form of the packets, the protocol version and the compression, and each side learns who the other is.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "apism_kavmuxsessionutil.h"
#include "apism_sessioninfo.h"
#include "apism_versionnumber.h"
#include "qavmt_asyncchannel.h"

namespace Tarnwell::apism {

struct FirstMessage;

// Keeps itself alive while it waits for the peer. Everything happens on the channel's thread; cancel() is called there
// too.
class KavmuxSessionNegotiator : public std::enable_shared_from_this<KavmuxSessionNegotiator> {
public:
    enum Side { SERVER_SIDE = 1, CLIENT_SIDE = 2 };

    enum NegotiationResult {
        e_SUCCESS = 0,
        e_IO_ERROR = 1,  // also for bytes that are no message
        e_PROTOCOL_ERROR = 3,
        e_TIMEOUT = 4,
        e_NOT_GRANTED = 5  // as the settings wanted it
    };

    struct Settings {
        VersionNumber applicationVersion;
        VersionNumber protocolVersion{1, 0};  // 0 stays with the legacy form
        std::string features;                 // told to the peer
        std::vector<int> compressions;        // from 0 to 31, in the order of preference
        int timeoutSecs = 60;                 // for all of it, on channels that know time-outs; below 1: 60

        // Of a client.
        int productType = 0;
        int serialNumber = 0;

        // Of a server.
        bool sendsAlive = true;    // after the grant: there will be no TLS
        bool onlyListens = false;  // ends when the client has asked
    };

    // Called once, unless the negotiation is cancelled. What the peer sends next is still in the channel.
    using Callback = qor::function<void(int result, const SessionInfo& info)>;

    // The channel must outlive the negotiation. Hold it by std::shared_ptr.
    KavmuxSessionNegotiator(qavmt::AsyncChannel* channel, Side side, Settings settings, Callback callback);

    // Failures, too, come through the callback, maybe before this returns.
    void start();

    // There will be no callback any more, and none is kept.
    void cancel();

private:
    enum State { INITIAL, ALIVE_WAIT, CONNECTGRANT_WAIT, CONNECTASK_WAIT, COMPLETE };

    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);

    // These return the result, or that there is none yet.
    int refuseFraming(const FirstMessage& message, int failure) const;
    int refuseType(const FirstMessage& message) const;
    int handleMessage(const FirstMessage& message, const qenbb::Blob& data);
    int ask(const qenbb::Blob& hello);
    int grant();
    int useCompression();

    void recordPeer(const ConnectPacket& packet);
    void chooseCompression();
    int write(const std::string& bytes);
    void finish(int result);

    qavmt::AsyncChannel* const d_channel;
    const Side d_side;
    const Settings d_settings;
    Callback d_callback;
    SessionInfo d_info;
    State d_state = INITIAL;
    bool d_isLegacy = true;
};

}  // namespace Tarnwell::apism
