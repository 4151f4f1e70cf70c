// The managers of a session, and their wiring: who is given whom, who hears of connections and packets, and in which
// order. They are built from top to bottom, and released when all threads of the session are silent.
#pragma once

#include "zrkapi_platformcontroller.h"
#include "zrkapi_serviceregistrar.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_sessioneventmanager.h"

namespace Tarnwell {

class AuthorizationManager;
class ClusterServiceHandler;
class RequestManager;
class ServiceConnectionController;
class ServiceManagerImpl;
class ServiceRegistrarImpl;
class SubscriptionManager;
class TokenGenerator;

class SessionParts {
public:
    // For a provider's session around this one. All run with no lock of a part held.
    struct Hooks {
        std::function<void(const ConnectionContext&)> connectionDownHook = nullptr;  // after the parts have been told
        ServiceRegistrar::RegistrationHook registrationHook = nullptr;
        std::function<void(const UserHandleImpl&)> identityRemovedHook = nullptr;  // before its subscriptions end
    };

    // The context is complete but for view and request provider.
    SessionParts(SessionContext context, const SessionParametersImpl& options, Hooks hooks, SessionEventManager* events,
                 std::shared_ptr<PlatformController> platformController, const qutl::CategoryHolder& category);

    void stop(bool isAsync);

    void connectionUp(const ConnectionContext& connection);
    void connectionDown(const ConnectionContext& connection, bool isStopping);
    void connectionFailed(const ConnectionContext& connection);

    // Every packet that answers no request, on the thread that has read it.
    void processMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                        const ConnectionContext& connection) const;

    const SessionParametersImpl& options() const { return d_options; }
    const SessionContext& context() const { return d_context; }
    RequestManager& requestManager() const { return *d_requestManager; }
    const std::shared_ptr<ServiceManagerImpl>& serviceManager() const { return d_serviceManager; }
    const std::shared_ptr<ServiceRegistrarImpl>& serviceRegistrar() const { return d_serviceRegistrar; }
    TokenGenerator& tokenGenerator() const { return *d_tokenGenerator; }
    AuthorizationManager& authorizationManager() const { return *d_authorizationManager; }
    SubscriptionManager& subscriptionManager() const { return *d_subscriptionManager; }

private:
    void onConnectionAuthorized(const ConnectionContext& connection);
    void onAuthorizationFailure(const Ref<UserHandleImpl>& identity) const;
    void processAdminData(const qenbb::Blob& payload, const ConnectionContext& connection) const;
    void processErrorComm(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                          const ConnectionContext& connection) const;

    const qutl::CategoryHolder& d_category;
    const SessionParametersImpl& d_options;
    const Hooks d_hooks;
    const std::shared_ptr<PlatformController> d_platformController;
    SessionContext d_context;
    std::shared_ptr<RequestManager> d_requestManager;
    std::shared_ptr<ServiceManagerImpl> d_serviceManager;
    std::shared_ptr<ServiceRegistrarImpl> d_serviceRegistrar;  // only where there is a registration hook
    std::shared_ptr<TokenGenerator> d_tokenGenerator;
    std::shared_ptr<AuthorizationManager> d_authorizationManager;
    std::shared_ptr<SubscriptionManager> d_subscriptionManager;
    std::shared_ptr<ServiceConnectionController> d_connectionController;
    std::shared_ptr<ClusterServiceHandler> d_clusterServiceHandler;

    // Held while the parts are told of a connection, so that none hears of its coming after its loss. Before all their
    // locks.
    qormt::Mutex d_connectionMutex;
};

}  // namespace Tarnwell
