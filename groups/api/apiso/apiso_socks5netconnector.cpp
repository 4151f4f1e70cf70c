/*
 * Makes a NetworkConnector usable through the Connector interface. connect() creates an attempt
 * with both time-outs and starts it; the attempt's callback reduces the outcome to connected,
 * timed out or failed. The text of a failure goes into a string that statusName() reads, shared by
 * all connects of this object, so with several under way it is that of the latest failure.
 */
#include "apiso_socks5netconnector.h"

#include <functional>

#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("SOCKS5 Connect Status");

void logStep(const qavso::Endpoint& destination, Log::Severity severity, std::string_view text) {
    ZRK_LOG_CATEGORY("apiso_socks5netconnector.logger");
    const int level = int{severity} * qutl::Severity::FATAL;  // both scales rise in equal steps
    ZRK_LOG_AT(zrkLogScope, level) << "connecting to " << destination << ": " << text;
}

}  // namespace

Socks5NetConnector::Socks5NetConnector(const qavs5::NetworkDescription& socks5Servers,
                                       qavmt::TcpTimerEventManager* eventManager,
                                       const ConnectorConfiguration& configuration)
    : d_connector(socks5Servers, eventManager, configuration.socks5.minSourcePort, configuration.socks5.maxSourcePort),
      d_proxyTimeout(configuration.socks5.proxyTimeoutSeconds, 0),
      d_totalTimeout(configuration.socks5.totalTimeoutSeconds, 0),
      d_lastFailure(std::make_shared<std::string>()) {}

void Socks5NetConnector::connect(ConnectCallback callback, const qavso::Endpoint& destination) {
    // The callback holds the string itself rather than this object, which may be gone by the time
    // the attempt ends.
    const auto attempt = d_connector.createAttempt(
        [callback = std::move(callback), lastFailure = d_lastFailure](int status, int socketHandle,
                                                                      const qavs5::DetailedStatus& detailedStatus) {
            if (status == NetworkConnector::e_SUCCESS) {
                ZRK_LOG(DEBUG) << "Connected through proxy";
                return callback(e_CONNECTED, 0, socketHandle);
            }
            // appendTo() adds to what is there, so the text of the previous failure has to go
            // first.
            lastFailure->clear();
            detailedStatus.appendTo(lastFailure.get());
            ZRK_LOG(DEBUG) << "connect error " << status << " (" << *lastFailure << ')';
            callback(status == NetworkConnector::e_TIMEOUT ? e_TIMED_OUT : e_FAILED, 0, 0);
        },
        d_proxyTimeout, d_totalTimeout, destination);
    // bind_front copies the destination, so logging doesn't depend on the caller's reference.
    d_connector.startAttempt(attempt, std::bind_front(logStep, destination));
}

const char* Socks5NetConnector::statusName(int) const { return d_lastFailure->c_str(); }

}  // namespace Tarnwell::apiso
