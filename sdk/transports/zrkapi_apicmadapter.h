// Makes the connections of a session's TCP transports, and hands them over to its session pool when they are ready.
#pragma once

#include <functional>

#include "apicm_connector.h"
#include "apism_apisessionfactory.h"
#include "qavmt_sessionpool.h"
#include "qutl_log.h"
#include "zrkapi_aossladapter.h"
#include "zrkapi_transportconfig.h"

namespace Tarnwell {

class ApicmAdapter {
public:
    // The session pool and the factory of its sessions outlive all connections; the pool ends before this object. Tests
    // may bring attempts of their own.
    ApicmAdapter(const TransportConfig& config, const std::string& features, apism::ApiSessionFactory* sessions,
                 qavmt::SessionPool* sessionPool, std::unique_ptr<apicm::ConnectorFactory> connectors = nullptr);
    ~ApicmAdapter() { stop(); }

    [[nodiscard]] int start();  // 0; -1 when the TLS options can't be used, -2 without a thread
    void stop();                // attempts that are under way are closed, and tell nothing any more

    // The callback gets the states of a session, as if the pool had connected; or only CONNECT_FAILED, CONNECT_ABORTED
    // or SESSION_ALLOCATION_FAILED. Returns what cancels the attempt, if that is still under way.
    std::function<void()> connect(qavmt::SessionPool::SessionStateCallback callback, const std::string& name,
                                  const qavso::IPv4Address& address, const qors::TimeInterval& timeout);

private:
    std::unique_ptr<apicm::ConnectorFactory> makeConnectorFactory(int productType);
    int import(std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info,
               const qavmt::SessionPool::SessionStateCallback& callback);
    int stateOf(int result) const;  // the session's state after a failed attempt

    qutl::ObjectCategory d_category;
    const apicm::ConnectionParameters d_parameters;  // but for what follows from the time-out
    const bool d_hasTlsOptions;
    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
    qavmt::SessionPool* const d_sessionPool;
    apism::ApiPreEstablishedSessionFactory d_sessionFactory;
    qavmt::TcpTimerEventManager d_eventManager;
    const apiso::Channel::Settings d_channels;
    AosslAdapter d_tls;
    const std::unique_ptr<apicm::ConnectorFactory> d_connectors;
};

}  // namespace Tarnwell
