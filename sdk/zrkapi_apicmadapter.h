// Makes the connections of a session's TCP transports, and hands them over to its session pool when they are ready.
#pragma once

#include "apicm_apiconnector.h"
#include "apism_apisessionfactory.h"
#include "qavmt_sessionpool.h"
#include "qutl_log.h"
#include "zrkapi_aossladapter.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell {

class ApicmAdapter {
public:
    // The session pool and the factory of its sessions outlive all connections; the pool ends before this object.
    ApicmAdapter(const PlatformProxyConfig& config, const std::string& features, apism::ApiSessionFactory* sessions,
                 qavmt::SessionPool* sessionPool);

    [[nodiscard]] int start();  // fails also when the TLS options can't be used
    void stop();                // attempts that are under way are told nothing any more

    // The callback gets the states of a session, as if the pool had connected; or only CONNECT_FAILED, CONNECT_ABORTED
    // or SESSION_ALLOCATION_FAILED. Returns the attempt, which can be cancelled.
    std::shared_ptr<apicm::ApiConnector> connect(qavmt::SessionPool::SessionStateCallback callback,
                                                 const std::string& name, const qavso::IPv4Address& address,
                                                 const qors::TimeInterval& timeout);

private:
    int import(std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info,
               const qavmt::SessionPool::SessionStateCallback& callback);
    int stateOf(int result) const;  // the session's state after a failed attempt

    qutl::ObjectCategory d_category;
    const std::string d_features;
    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
    qavmt::SessionPool* const d_sessionPool;
    apism::ApiPreEstablishedSessionFactory d_sessionFactory;
    qavmt::TcpTimerEventManager d_eventManager;
    const apiso::Channel::Settings d_channels;
    AosslAdapter d_tls;
    const apicm::ApiConnector::Settings d_settings;
};

}  // namespace Tarnwell
