/*
 * Turns channels into sessions for the pool: one factory first runs a handshake, the other looks
 * up what was negotiated earlier under the channel's two addresses. Both end in makeSession(),
 * which passes the new session to the pool's callback; a failure on the way gives the callback -1
 * and null instead.
 */
#include "apism_apisessionfactory.h"

#include "qenbb_blobutil.h"
#include "qutl_log.h"

namespace Tarnwell::apism {

void SessionPoolFactory::makeSession(qavmt::AsyncChannel* channel, const SessionInfo& info, const Callback& callback) {
    std::unique_ptr<ApiSession> session = d_sessions->allocate(channel, info);
    // Worked out before release() empties the pointer: within one call the order of the arguments
    // isn't fixed. The callback's receiver then owns the session, until deallocate().
    const int result = session ? 0 : -1;
    callback(result, session.release());
}

NegotiatingSessionFactory::NegotiatingSessionFactory(ApiSessionFactory* sessions, Negotiator::Side side,
                                                     Negotiator::Settings settings, CompressionSupplier compressions)
    : SessionPoolFactory(sessions),
      d_side(side),
      d_settings(std::move(settings)),
      d_compressions(std::move(compressions)) {
    ZRK_LOG_CATEGORY("ApiServerSessionFactory::ApiServerSessionFactory");
    if (side == Negotiator::SERVER_SIDE)
        ZRK_LOG(DEBUG) << static_cast<void*>(this) << " features = " << d_settings.features;
}

void NegotiatingSessionFactory::addAliveRequestFeature() {
    // Any mention counts, whatever its value, so a second call adds nothing.
    if (d_settings.features.find("ALIVE_REQUEST_SUPPORTED") != std::string::npos) return;
    d_settings.features += "ALIVE_REQUEST_SUPPORTED: 1\r\n";
}

void NegotiatingSessionFactory::allocate(qavmt::AsyncChannel* channel, Callback callback) {
    ZRK_LOG_CATEGORY("ApiServerSessionFactory::allocate");
    if (d_side == Negotiator::SERVER_SIDE) {
        ZRK_LOG(DEBUG) << static_cast<void*>(this)
                       << " creating server negotiator with features = " << d_settings.features;
    }
    // A copy for each handshake: what the supplier and prepare() add stays out of the next one.
    // prepare() runs last and sees the compressions.
    Negotiator::Settings settings = d_settings;
    if (d_compressions) d_compressions(&settings.compressions);
    if (!prepare(&settings, *channel)) return callback(-1, nullptr);
    // Channel and callback are copied, as the handshake may end after this returns; the factory
    // itself must still exist then.
    const auto onNegotiated = [=, this](int result, const SessionInfo& info) {
        if (result != Negotiator::e_SUCCESS) return callback(-1, nullptr);
        makeSession(channel, info, callback);
    };
    std::make_shared<Negotiator>(channel, d_side, std::move(settings), onNegotiated)->start();
}

void ApiPreEstablishedSessionFactory::add(const SessionInfo& info) {
    const qormt::LockGuard lock(d_mutex);
    // A later add for the same two addresses replaces the earlier info.
    d_pending.insert_or_assign({info.peerAddress, info.localAddress}, info);
}

int ApiPreEstablishedSessionFactory::remove(const SessionInfo& info) {
    const qormt::LockGuard lock(d_mutex);
    return d_pending.erase({info.peerAddress, info.localAddress}) == 1 ? 0 : -1;
}

void ApiPreEstablishedSessionFactory::allocate(qavmt::AsyncChannel* channel, Callback callback) {
    std::map<Addresses, SessionInfo>::node_type pending;
    {
        const qormt::LockGuard lock(d_mutex);
        // Taking the entry out lets it serve one channel only, and makes a later remove() answer
        // -1. The lock ends with this block, so the callback may call add() or remove().
        pending = d_pending.extract({channel->peerAddress(), channel->localAddress()});
    }
    if (!pending) return callback(-1, nullptr);

    // A legacy ALIVE. When it can't be sent the channel is down, and the session will hear of that.
    using std::string_view_literals::operator""sv;
    (void)channel->write(qenbb::BlobUtil::copyOf("\0\0\3\xd8\0\0\0\x18\0\0\0\0\0\0\1\0\0\0\0\0\0\0\0\0"sv));
    // Comes after the write, so the ALIVE precedes anything that the session sends.
    makeSession(channel, pending.mapped(), callback);
}

}  // namespace Tarnwell::apism
