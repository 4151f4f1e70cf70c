// The registrar of a provider's session. A registration is a job of the service manager: the service is fetched, its
// parts are sent to one server after the other until one answers, and its first success ends the job. From then on it
// goes to all other connections, and to every new one.
#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "zrkapi_servicemanagercomm.h"
#include "zrkapi_servicemanagerimpl.h"
#include "zrkapi_serviceregistrar.h"

namespace Tarnwell {

// Lives in a shared_ptr, until the service manager is stopped: that ends the registrations under way.
class ServiceRegistrarImpl : public ServiceRegistrar, public std::enable_shared_from_this<ServiceRegistrarImpl> {
public:
    // A server that refuses a registered service, or to answer, is asked again after the interval.
    ServiceRegistrarImpl(const SessionContext& context, std::shared_ptr<ServiceManagerImpl> serviceManager,
                         RegistrationHook hook, const qors::TimeInterval& repeatInterval);

    // These call nobody back. A connection is active once the session's identities have been authorized on it.
    void connectionActive(const ConnectionContext& connection);
    void connectionDown(const ConnectionContext& connection);

    void registerService(const std::string& name, const Ref<UserHandleImpl>& identity, const OwnedCorrelationId& id,
                         const ServiceRegistrationOptionsImpl& options, Completion completion) override;
    std::shared_ptr<const Canceller> canceller() const override { return d_manager->canceller(); }
    int deregisterService(const std::string& name, const Deregistered& onDeregistered) override;
    int deregisterAllServices(const UserHandleImpl* identity, const Deregistered& onDeregistered) override;
    int sendSubServiceCodeStatus(const std::string& name, std::span<const Range> activate,
                                 std::span<const Range> deactivate) override;

    Ref<ServiceImpl> findRegisteredServiceById(int serviceId) const override;
    bool isPartlyRegisteredOn(std::string_view name, const ConnectionContext& connection) const override;
    std::string serviceNameForResolutionId(int serviceId, const ConnectionContext& connection) const override;

private:
    using JobPtr = ServiceJobQueue::JobPtr;
    using Outcome = ServiceManagerComm::Outcome;
    using OptionsPtr = std::shared_ptr<const ServiceRegistrationOptionsImpl>;

    // A registration on one connection.
    struct Link {
        OptionsPtr options;          // whose group, priority and ranges are sent there
        int partsDone = 0;           // that the server has accepted
        int partSent = 0;            // that waits for its answer; 0: all are done
        uint64_t requestNumber = 0;  // of that part
        int requestId = 0;           // the connection's name for it
        enum Occasion {
            NEW_SERVICE,
            NEW_CONNECTION,  // which came up later
            REFUSAL          // on the same connection, of which the log has told
        } occasion = NEW_SERVICE;

        bool isRegistered() const { return partSent == 0; }
        bool isPartlyRegistered() const { return partsDone != 0 && partSent != 0; }
    };

    // One call of registerService. Once it is entered, the mutex guards it, and its service codes are reserved.
    struct Registration {
        const std::string name;
        const Ref<UserHandleImpl> identity;
        ServiceRegistrationOptionsImpl options;  // the parts are resolved before it is entered
        ServiceManagerImpl::Fetching fetching{};

        enum State {
            NOT_ENTERED,  // so it ends where it only repeats an earlier one
            PENDING,      // no server has accepted it: it has at most one link
            ACCEPTED,     // and its job is about to end
            REGISTERED,
            WITHDRAWN
        } state = NOT_ENTERED;
        Ref<ServiceImpl> service{};
        std::weak_ptr<ServiceJobQueue::Job> job{};
        std::deque<ConnectionContext> candidates{};  // that haven't been tried, until it is registered
        std::vector<std::pair<ConnectionContext, DetailedResult>> refusals{};  // to answer, until then
        std::map<ConnectionContext, Link> links{};

        int parts() const { return options.partsToRegister; }
        bool isKnownToServers() const { return service->publisherKind != ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION; }
        std::vector<ConnectionContext> servers() const;                 // where it is registered
        int partsHalfwayOn(const ConnectionContext& connection) const;  // those done there, while others are not
    };
    using RegistrationPtr = std::shared_ptr<Registration>;
    using RegistrationKey = std::pair<std::string, int>;  // the name in lower case, and the parts

    // What a withdrawn registration leaves to do once the mutex is released.
    struct Withdrawn {
        RegistrationPtr registration;
        std::vector<ConnectionContext> halfDone;
    };

    // The job, in zrkapi_serviceregistrarimpl.cpp
    void start(const RegistrationPtr& registration, const JobPtr& job);
    void repeatOrExtend(const RegistrationPtr& registration, const JobPtr& job, const Ref<ServiceImpl>& held);
    void openResolutionService(const RegistrationPtr& registration, const JobPtr& job, const Ref<ServiceImpl>& service);
    void validateAndRegister(const RegistrationPtr& registration, const JobPtr& job, const Ref<ServiceImpl>& service);
    bool isReserved(const std::vector<int>& serviceCodes) const REQUIRES(d_mutex);
    DetailedResult onJobComplete(const RegistrationPtr& registration, const OwnedCorrelationId& id,
                                 DetailedResult result, const Ref<ServiceImpl>& service);
    void hold(const Registration& registration) REQUIRES(d_mutex);
    Withdrawn withdraw(const RegistrationPtr& registration) REQUIRES(d_mutex);
    void report(const Withdrawn& withdrawn, const DetailedResult& result) const;
    std::vector<RegistrationPtr> registrationsOf(std::string_view name) const REQUIRES(d_mutex);

    // Its connections, in zrkapi_serviceregistrarimpl_connections.cpp
    void addCandidate(Registration* registration, const ConnectionContext& connection) REQUIRES(d_mutex);
    bool sendToFirstCandidate(const RegistrationPtr& registration) REQUIRES(d_mutex);
    void sendToRemainingConnections(const RegistrationPtr& registration) REQUIRES(d_mutex);
    void repeatLater(const RegistrationPtr& registration, const ConnectionContext& connection) REQUIRES(d_mutex);
    void warnOfRefusal(const Registration& registration, const ConnectionContext& connection,
                       const DetailedResult& refusal) const;
    bool sendOn(const RegistrationPtr& registration, const ConnectionContext& connection, Link::Occasion occasion)
        REQUIRES(d_mutex);
    std::optional<Outcome> sendNextPart(const RegistrationPtr& registration, const ConnectionContext& connection)
        REQUIRES(d_mutex);
    void onAnswer(const RegistrationPtr& registration, const ConnectionContext& connection, uint64_t requestNumber,
                  Outcome outcome);
    std::optional<DetailedResult> onSuccess(Registration* registration, const ConnectionContext& connection)
        REQUIRES(d_mutex);
    std::optional<DetailedResult> onFailure(const RegistrationPtr& registration, const ConnectionContext& connection,
                                            const Outcome& outcome) REQUIRES(d_mutex);
    void onServerGained(const Registration& registration, const ConnectionContext& connection) REQUIRES(d_mutex);
    void warnOfUselessRanges(const std::string& name) const;

    const std::shared_ptr<ServiceManagerImpl> d_manager;
    const qutl::CategoryHolder& d_category;
    const std::shared_ptr<ServiceManagerComm> d_comm;
    const RegistrationHook d_hook;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler;
    const qors::TimeInterval d_repeatInterval;

    std::once_flag d_hasUniqueId;
    std::string d_uniqueId;  // the group of those that name none

    // Packets and events leave under it, so that their order is that of the changes. It also guards changes of what
    // services say of their registration.
    mutable qormt::Mutex d_mutex;
    std::map<RegistrationKey, RegistrationPtr> d_registrations GUARDED_BY(d_mutex);
    std::set<ConnectionContext> d_activeConnections GUARDED_BY(d_mutex);
    uint64_t d_lastRequestNumber GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell
