// The service manager of a session. It opens services, and lends its registry, its job queue and its way of fetching a
// service to the registrar of a provider.
#pragma once

#include <atomic>
#include <climits>

#include "zrkapi_metadatamanager.h"
#include "zrkapi_servicejobqueue.h"
#include "zrkapi_servicemanager.h"
#include "zrkapi_serviceregistry.h"
#include "zrkapi_servicestatuspublisher.h"

namespace Tarnwell {

// Lives in a shared_ptr.
class ServiceManagerImpl : public ServiceManager, public std::enable_shared_from_this<ServiceManagerImpl> {
public:
    // These run with no lock held, on the thread that has the service, before anybody can find it.
    using ServiceReadyCallback = std::function<void(const Ref<ServiceImpl>&)>;  // opened, loaded or registered
    using SchemaLoadedCallback =
        std::function<void(const std::string& name, const qenbb::Blob& schema, const std::string& fieldsetTag)>;

    struct Settings {
        MetadataManager::Timeouts timeouts;
        ServiceReadyCallback serviceReadyCallback = nullptr;
        std::string fieldsetTag{};
    };

    ServiceManagerImpl(const SessionContext& context, Settings settings);
    ~ServiceManagerImpl() override;

    void openService(const std::string& name, const OwnedCorrelationId& id, Completion completion,
                     Version version = NEWEST) override;

    Ref<ServiceImpl> findService(std::string_view name) const override { return d_registry.find(name); }
    Ref<ServiceImpl> findServiceById(int id) const override { return d_registry.findById(id); }
    ServiceImpl* lendService(std::string_view name) override { return d_registry.lend(name); }

    // For openings and registrations. They fail inside its call, unless another thread has their outcome already.
    const std::shared_ptr<const Canceller>& canceller() const { return d_canceller; }

    // Ends them all in the same way, and stops the metadata manager. The request provider is stopped after this.
    void stop();

    // Holds a service without asking the network. 0; 1 when the name is held already; -1 for a schema that can't be
    // read.
    [[nodiscard]] int loadService(const std::string& name, const qenbb::Blob& schema);

    void setSchemaLoadedCallback(SchemaLoadedCallback callback);  // for those that are downloaded

    // ---- For the registrar

    // What a job fetches, one service after the other, so that it can be cancelled.
    class Fetching {
        friend class ServiceManagerImpl;

        qormt::Mutex d_mutex;  // before the metadata manager's
        MetadataManager::RequestId d_requestId GUARDED_BY(d_mutex) = 0;
        bool d_isCancelled GUARDED_BY(d_mutex) = false;
    };

    // Gives the held service where that is the current version, else a new one, which it doesn't hold yet. The
    // completion runs once, with no lock held, maybe inside this call or that of cancelFetching.
    void fetchService(const std::string& name, Fetching* fetching, const Completion& completion);
    void cancelFetching(Fetching* fetching);

    // To the service-ready callback, once it has the secure log that its definition asks for.
    void announce(const Ref<ServiceImpl>& service);

    ServiceRegistry& registry() { return d_registry; }
    ServiceJobQueue& jobQueue() { return *d_jobQueue; }
    const ServiceStatusPublisher& statusPublisher() const { return d_statusPublisher; }
    const qutl::CategoryHolder& category() const { return d_category; }

private:
    Ref<ServiceImpl> buildService(const std::string& name, const qenbb::Blob& schema);
    Ref<ServiceImpl> serviceOfAnswer(const std::string& name, const qenbb::Blob* schema, std::optional<int> catalogId);
    DetailedResult badSchema(const std::string& name) const;
    std::shared_ptr<SecureLoggerImpl> secureLoggerFor(const ServiceImpl& service);
    void onOpenComplete(const std::string& name, const OwnedCorrelationId& id, const DetailedResult& result,
                        const Ref<ServiceImpl>& service);

    qutl::ObjectCategory d_category;
    const SessionContext d_context;
    const Settings d_settings;
    const ServiceStatusPublisher d_statusPublisher;
    const std::shared_ptr<MetadataManager> d_metadataManager;
    const std::shared_ptr<ServiceJobQueue> d_jobQueue;
    const std::shared_ptr<const Canceller> d_canceller;
    ServiceRegistry d_registry;
    std::atomic<int> d_nextDefaultServiceId{INT_MIN};

    qormt::Mutex d_mutex;
    std::shared_ptr<const SchemaLoadedCallback> d_schemaLoadedCallback GUARDED_BY(d_mutex);
    std::map<std::string, std::shared_ptr<SecureLoggerImpl>> d_secureLoggers GUARDED_BY(d_mutex);  // by service names
};

}  // namespace Tarnwell
