// Asks the SOCKS5 proxy at the other end of a socket to connect on to a destination. Used on the event manager's
// thread.
#pragma once

#include <memory>

#include "apiso_log.h"
#include "qavmt_tcptimereventmanager.h"
#include "qavs5_exchange.h"
#include "qavso_inetstreamsocket.h"

namespace Tarnwell::apiso {

class Negotiator : public std::enable_shared_from_this<Negotiator> {
public:
    using Socket = std::unique_ptr<qavso::InetStreamSocket>;
    // The socket leads to the destination now; there is none after a failure.
    using Callback = qor::function<void(const qavs5::Exchange::Outcome& outcome, Socket socket)>;

    Negotiator(Socket socket, const qavs5::Exchange& exchange, qavmt::TcpTimerEventManager* eventManager,
               Callback callback);

    // A time-out of zero is none. May call back at once.
    void negotiate(const qors::TimeInterval& timeout, Log::Callback log = {});

    void cancel();  // closes the socket; doesn't call back

private:
    void onReadable();
    void proceed();
    void finish(const qavs5::Exchange::Outcome& outcome);
    Socket takeSocket();

    Socket d_socket;  // none when the negotiation is over
    qavs5::Exchange d_exchange;
    qavmt::TcpTimerEventManager* const d_eventManager;
    const Callback d_callback;
    Log::Callback d_log;
    int d_timer = 0;
};

}  // namespace Tarnwell::apiso
