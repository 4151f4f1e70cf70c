#include "zrkapi_servicemanagerimpl.h"

#include "qenbb_blobutil.h"
#include "qende_md5.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

std::string digestOf(const qenbb::Blob& blob) {
    const std::string bytes = qenbb::BlobUtil::bytesOf(blob);
    qende::Md5::Digest digest;
    qende::Md5(bytes.data(), int(bytes.size())).loadDigest(&digest);
    return {digest.begin(), digest.end()};
}

std::shared_ptr<const Canceller> makeCanceller(std::weak_ptr<ServiceJobQueue> weak) {
    return std::make_shared<const Canceller>([weak](std::span<const OwnedCorrelationId> ids) {
        const auto queue = weak.lock();
        if (!queue) return;
        for (const OwnedCorrelationId& id : ids) {
            if (const auto job = queue->takeJob(id)) queue->cancel(job);
        }
    });
}

}  // namespace

ServiceManagerImpl::ServiceManagerImpl(const SessionContext& context, Settings settings)
    : d_context(context),
      d_settings(std::move(settings)),
      d_statusPublisher(context, d_category),
      d_metadataManager(std::make_shared<MetadataManager>(context, d_settings.timeouts)),
      d_jobQueue(std::make_shared<ServiceJobQueue>(context.internalDispatcher, context.sessionId)),
      d_canceller(makeCanceller(d_jobQueue)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.servicemanager", context.sessionId);
}

// The application may keep a service, by any of its messages, until the process ends: nobody else would wait for the
// log. The subscription manager, which writes ticks into it on a thread of its own, has ended before.
ServiceManagerImpl::~ServiceManagerImpl() {
    for (const auto& [name, logger] : d_secureLoggers) logger->finish();
}

void ServiceManagerImpl::stop() {
    d_jobQueue->stop();
    d_metadataManager->stop();
}

// ---- Opening

void ServiceManagerImpl::openService(const std::string& name, const OwnedCorrelationId& id, Completion completion,
                                     Version version) {
    const auto weak = weak_from_this();
    const auto fetching = std::make_shared<Fetching>();
    const auto start = [weak, name, fetching](const ServiceJobQueue::JobPtr& job) {
        const auto self = weak.lock();
        if (!self) return;
        self->fetchService(name, fetching.get(), [weak, job](const auto& result, const auto& service) {
            const auto self = weak.lock();
            if (!self) return;
            self->d_jobQueue->complete(job, result, service ? self->d_registry.lentOr(service) : nullptr);
        });
    };
    const auto cancel = [weak, fetching] {
        if (const auto self = weak.lock()) self->cancelFetching(fetching.get());
    };
    const auto complete = [weak, name, id, completion = std::move(completion)](const DetailedResult& result,
                                                                               const Ref<ServiceImpl>& service) {
        if (const auto self = weak.lock()) self->onOpenComplete(name, id, result, service);
        if (completion) completion(result, service);
    };
    d_jobQueue->addJob(name, ServiceJobQueue::OPEN, {id, start, cancel, complete, version == ANY});
}

void ServiceManagerImpl::onOpenComplete(const std::string& name, const OwnedCorrelationId& id,
                                        const DetailedResult& result, const Ref<ServiceImpl>& service) {
    if (result.code == 0) {
        if (service->registeredForPublishing.exchange(false)) service->setRegistration({});  // lent in an earlier life
        announce(service);
        d_registry.set(name, service);
    }
    if (name != CLUSTER_SERVICE_NAME) {
        return d_statusPublisher.publishOutcome(AdminMessageType::SERVICE_OPENED,
                                                AdminMessageType::SERVICE_OPEN_FAILURE, name, result, id);
    }
    d_context.correlationRegistry->release(id);
    if (result.code == 0) {
        ZRK_LOG_TO(d_category, INFO) << "Cluster service has been successfully opened";
    } else {
        ZRK_LOG_TO(d_category, WARN) << "Cluster service has failed to be opened";
    }
}

void ServiceManagerImpl::announce(const Ref<ServiceImpl>& service) {
    if (service->secureLogging && !service->secureLogger) service->secureLogger = secureLoggerFor(*service);
    if (d_settings.serviceReadyCallback) d_settings.serviceReadyCallback(service);
}

// All versions and registrations of a service have the same one: two would write the same files.
std::shared_ptr<SecureLoggerImpl> ServiceManagerImpl::secureLoggerFor(const ServiceImpl& service) {
    LockGuard guard(d_mutex);
    std::shared_ptr<SecureLoggerImpl>& logger = d_secureLoggers[service.name.string()];
    if (!logger) logger = std::make_shared<SecureLoggerImpl>(service.name.string(), *service.secureLogging);
    return logger;
}

// ---- Fetching

void ServiceManagerImpl::fetchService(const std::string& name, Fetching* fetching, const Completion& completion) {
    const Ref<ServiceImpl> held = d_registry.find(name);
    if (held && held->registeredForPublishing) {
        return completion({1, "Service " + name + " has already been register()-ed", "ServiceManager", "UNCLASSIFIED"},
                          nullptr);
    }
    const auto onAnswer = [weak = weak_from_this(), name, completion](
                              const DetailedResult& result, const qenbb::Blob* schema, std::optional<int> catalogId) {
        const auto self = weak.lock();
        if (!self) return;
        if (result.code != 0) return completion(result, nullptr);
        const Ref<ServiceImpl> service = self->serviceOfAnswer(name, schema, catalogId);
        completion(service ? result : self->badSchema(name), service);
    };
    const auto version = held ? std::optional(held->version) : std::nullopt;

    LockGuard guard(fetching->d_mutex);
    const DetailedResult result =
        fetching->d_isCancelled ? MetadataManager::cancelled()
                                : d_metadataManager->resolveService(&fetching->d_requestId, name, onAnswer, version);
    guard.unlock();
    if (result.code != 0) completion(result, nullptr);
}

void ServiceManagerImpl::cancelFetching(Fetching* fetching) {
    LockGuard guard(fetching->d_mutex);
    fetching->d_isCancelled = true;
    const MetadataManager::RequestId requestId = fetching->d_requestId;
    guard.unlock();
    d_metadataManager->cancel(requestId);
}

Ref<ServiceImpl> ServiceManagerImpl::serviceOfAnswer(const std::string& name, const qenbb::Blob* schema,
                                                     std::optional<int> catalogId) {
    if (!schema) {
        ZRK_LOG_TO(d_category, DEBUG) << "SCHEMA already present";
        return d_registry.find(name);
    }
    const Ref<ServiceImpl> service = buildService(name, *schema);
    if (!service) return nullptr;
    service->serviceCatalogId = catalogId;

    LockGuard guard(d_mutex);
    const auto callback = d_schemaLoadedCallback;
    guard.unlock();
    if (callback && *callback) (*callback)(name, *schema, d_settings.fieldsetTag);
    return service;
}

void ServiceManagerImpl::setSchemaLoadedCallback(SchemaLoadedCallback callback) {
    auto shared = std::make_shared<const SchemaLoadedCallback>(std::move(callback));
    LockGuard guard(d_mutex);
    d_schemaLoadedCallback.swap(shared);
}

// ---- Building

Ref<ServiceImpl> ServiceManagerImpl::buildService(const std::string& name, const qenbb::Blob& schema) {
    const auto generateDefaultServiceId = [this] {
        const int id = d_nextDefaultServiceId++;
        ZRK_LOG_TO(d_category, DEBUG) << "Generating default Service Id: " << id;
        return id;
    };
    const Ref<ServiceImpl> service = MetadataManagerUtil::createServiceFromSchemaBlob(
        name, schema, {generateDefaultServiceId, d_settings.fieldsetTag});
    if (!service) return nullptr;
    service->adminServiceHolder = d_context.adminServiceHolder;
    service->definitionDigest = digestOf(schema);
    return service;
}

DetailedResult ServiceManagerImpl::badSchema(const std::string& name) const {
    const std::string text = "Failed to parse schema. Bad Schema for service " + name;
    ZRK_LOG_TO(d_category, ERROR) << text;
    return {1, text, "ServiceManager", "UNCLASSIFIED"};
}

int ServiceManagerImpl::loadService(const std::string& name, const qenbb::Blob& schema) {
    const Ref<ServiceImpl> service = buildService(name, schema);
    if (!service) {
        badSchema(name);
        return -1;
    }
    if (name != AdminServiceHolder::adminServiceName()) {  // which every session has from its start
        announce(service);
        if (d_registry.add(name, service)) {
            ZRK_LOG_TO(d_category, INFO) << "Service " << name << " instantiated from metadata blob";
            return 0;
        }
    }
    ZRK_LOG_TO(d_category, WARN) << "Duplicate loadService request for service " << name << " refused";
    return 1;
}

}  // namespace Tarnwell
