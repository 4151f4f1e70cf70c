// From the application's call to the end of its job, and the way back.
#include "zrkapi_serviceregistrarimpl.h"

#include "qenb_stringutil.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_registrationparts.h"

namespace Tarnwell {

using qormt::LockGuard;
using Parts = RegistrationParts;

namespace {

DetailedResult failure(int code, std::string description, const char* category) {
    return {code, std::move(description), "ServiceManager", category};
}

DetailedResult alreadyOpened(const std::string& name) {
    return failure(1, "Service " + name + " has already been open()-ed", "UNCLASSIFIED");
}

bool isSameName(std::string_view a, std::string_view b) { return qenb::StringUtil::lowerCaseCmp(a, b) == 0; }

// Those who contribute by requests register with nobody: they only need the right to send them.
DetailedResult checkContributor(const ServiceImpl& service, const UserHandleImpl* identity) {
    const std::vector<int> ids = service.getOperationServiceIds();
    std::string lacking;
    for (const int id : std::set(ids.begin(), ids.end())) {
        if (!identity || !identity->hasServiceCode(id)) lacking += (lacking.empty() ? "" : ", ") + std::to_string(id);
    }
    return lacking.empty() ? DetailedResult()
                           : failure(-1, "Service Ids: " + lacking + " not Authorized", "NOT_AUTHORIZED");
}

}  // namespace

ServiceRegistrarImpl::ServiceRegistrarImpl(const SessionContext& context,
                                           std::shared_ptr<ServiceManagerImpl> serviceManager, RegistrationHook hook,
                                           const qors::TimeInterval& repeatInterval)
    : d_manager(std::move(serviceManager)),
      d_category(d_manager->category()),
      d_comm(std::make_shared<ServiceManagerComm>(context)),
      d_hook(std::move(hook)),
      d_timerScheduler(context.timerScheduler),
      d_repeatInterval(repeatInterval) {}

// ---- The job

void ServiceRegistrarImpl::registerService(const std::string& name, const Ref<UserHandleImpl>& identity,
                                           const OwnedCorrelationId& id, const ServiceRegistrationOptionsImpl& options,
                                           Completion completion) {
    const RegistrationPtr registration(new Registration{name, identity, options});
    if (options.groupId.empty()) {
        std::call_once(d_hasUniqueId, [&] { d_uniqueId = ServiceRegistrationOptionsImplUtil::generateUniqueId(); });
        registration->options.groupId = d_uniqueId;
    }
    const auto start = [weak = weak_from_this(), registration](const JobPtr& job) {
        if (const auto self = weak.lock()) self->start(registration, job);
    };
    const auto complete = [weak = weak_from_this(), registration, id, completion = std::move(completion)](
                              DetailedResult result, const Ref<ServiceImpl>& service) {
        if (const auto self = weak.lock()) result = self->onJobComplete(registration, id, result, service);
        if (completion) completion(result, service);
    };
    d_manager->jobQueue().addJob(name, ServiceJobQueue::REGISTER, {id, start, nullptr, complete});
}

void ServiceRegistrarImpl::start(const RegistrationPtr& registration, const JobPtr& job) {
    if (const Ref<ServiceImpl> held = d_manager->findService(registration->name)) {
        return repeatOrExtend(registration, job, held);
    }
    const auto onFetched = [weak = weak_from_this(), registration, job](const DetailedResult& result,
                                                                        const Ref<ServiceImpl>& service) {
        const auto self = weak.lock();
        if (!self) return;
        if (result.code != 0) return self->d_manager->jobQueue().complete(job, result);
        self->openResolutionService(registration, job, self->d_manager->registry().lentOr(service));
    };
    d_manager->fetchService(registration->name, &registration->fetching, onFetched);
}

// A service that is held takes the same parts again, or parts that are all new.
void ServiceRegistrarImpl::repeatOrExtend(const RegistrationPtr& registration, const JobPtr& job,
                                          const Ref<ServiceImpl>& held) {
    ServiceJobQueue& queue = d_manager->jobQueue();
    if (!held->registeredForPublishing) return queue.complete(job, alreadyOpened(registration->name), held);

    const ServiceRegistrationOptionsImpl& options = registration->options;
    const auto [identity, stored] = held->registration();
    int parts = options.partsToRegister;
    const bool isValid = identity == registration->identity && Parts::resolveParts(&parts, *held) == 0;
    const int repeated = parts & stored->partsToRegister;
    if (isValid && repeated == 0) return validateAndRegister(registration, job, held);

    const bool isOtherPublisher = repeated & Parts::PUBLISHING && (options.groupId != stored->groupId ||
                                                                   options.servicePriority != stored->servicePriority);
    if (!isValid || repeated != parts || isOtherPublisher) {
        return queue.complete(
            job, failure(1, "A part of requested service registration already registered", "UNCLASSIFIED"), held);
    }
    if (options.activeSubServiceCodes != stored->activeSubServiceCodes) {
        (void)sendSubServiceCodeStatus(registration->name, listRanges(options.activeSubServiceCodes), {});
    }
    queue.complete(job, {}, held);
}

void ServiceRegistrarImpl::openResolutionService(const RegistrationPtr& registration, const JobPtr& job,
                                                 const Ref<ServiceImpl>& service) {
    const std::string name = service->resolutionServiceName ? service->resolutionServiceName.string() : "";
    if (name.empty() || isSameName(name, registration->name)) return validateAndRegister(registration, job, service);

    const auto onFetched = [weak = weak_from_this(), registration, job, service, name](
                               const DetailedResult& result, const Ref<ServiceImpl>& resolver) {
        const auto self = weak.lock();
        if (!self) return;
        ServiceManagerImpl& manager = *self->d_manager;
        if (result.code != 0) return manager.jobQueue().complete(job, result, service);
        manager.announce(resolver);
        LockGuard guard(self->d_mutex);  // it is no job of that name, so one may have registered it meanwhile
        const Ref<ServiceImpl> held = manager.findService(name);
        if (!held || !held->registeredForPublishing) manager.registry().set(name, resolver);
        guard.unlock();
        self->validateAndRegister(registration, job, service);
    };
    d_manager->fetchService(name, &registration->fetching, onFetched);
}

void ServiceRegistrarImpl::validateAndRegister(const RegistrationPtr& registration, const JobPtr& job,
                                               const Ref<ServiceImpl>& service) {
    int parts = registration->parts();
    DetailedResult result;
    LockGuard guard(d_mutex);
    if (!d_manager->jobQueue().isActive(job)) {
        ZRK_LOG_TO(d_category, DEBUG) << "registration aborted due to cancellation";
        return;
    }
    const Ref<ServiceImpl> held = d_manager->findService(registration->name);
    if (held && !held->registeredForPublishing) {
        result = alreadyOpened(registration->name);  // meanwhile, as the resolution service of another
    } else if (const int rc = Parts::resolveParts(&parts, *service)) {
        ZRK_LOG_TO(d_category, WARN) << (LogMessage()
                                         << "Service registration failed due to invalid service or registration parts")
                                            .addAttribute(LabelUtil::resultCodeLabel(rc));
        result = failure(-1, "Invalid service", "BAD_ARGS");
    } else if (isReserved(Parts::serviceCodes(parts, *service))) {
        ZRK_LOG_TO(d_category, WARN)
            << "Service registration failed because some service codes are already registered.";
        result = failure(-1, "Service code already registered", "BAD_ARGS");
    } else {
        registration->options.partsToRegister = parts;
        registration->service = service;
        registration->job = job;
        d_registrations.emplace(RegistrationKey(service->name.string(), parts), registration);
        if (registration->isKnownToServers()) {
            registration->state = Registration::PENDING;
            for (const ConnectionContext& connection : d_activeConnections) {
                addCandidate(registration.get(), connection);
            }
            sendToFirstCandidate(registration);
            return;
        }
        registration->state = Registration::ACCEPTED;
        result = checkContributor(*service, registration->identity.get());
    }
    guard.unlock();
    d_manager->jobQueue().complete(job, result, service);
}

bool ServiceRegistrarImpl::isReserved(const std::vector<int>& serviceCodes) const {
    return std::ranges::any_of(d_registrations, [&](const auto& entry) {
        const Registration& other = *entry.second;
        return std::ranges::find_first_of(serviceCodes, Parts::serviceCodes(other.parts(), *other.service)) !=
               serviceCodes.end();
    });
}

// ---- Its end. Whatever the outcome is and whoever has brought it about, it takes effect here.

DetailedResult ServiceRegistrarImpl::onJobComplete(const RegistrationPtr& registration, const OwnedCorrelationId& id,
                                                   DetailedResult result, const Ref<ServiceImpl>& service) {
    d_manager->cancelFetching(&registration->fetching);
    if (result.code == 0 && d_manager->findService(registration->name) != service) {  // not one that it extends
        service->setRegistration({registration->identity});
        service->registeredForPublishing = true;
        d_manager->announce(service);
    }
    Withdrawn withdrawn;
    LockGuard guard(d_mutex);
    if (result.code == 0 && registration->state == Registration::WITHDRAWN) {
        result = ServiceJobQueue::interrupted(ServiceJobQueue::REGISTER, registration->name);
    }
    const bool isNew = result.code == 0 && registration->state == Registration::ACCEPTED;
    if (isNew) {
        registration->state = Registration::REGISTERED;
        hold(*registration);
    } else if (result.code != 0) {
        withdrawn = withdraw(registration);
    }
    d_manager->statusPublisher().publishOutcome(AdminMessageType::SERVICE_REGISTERED,
                                                AdminMessageType::SERVICE_REGISTER_FAILURE, registration->name, result,
                                                id);
    if (isNew) {
        for (const ConnectionContext& connection : registration->servers()) onServerGained(*registration, connection);
        sendToRemainingConnections(registration);
    }
    guard.unlock();
    report(withdrawn, result);
    return result;
}

// The service says from now on what is registered of it: all its parts, and the rest as its publishing part has it.
void ServiceRegistrarImpl::hold(const Registration& registration) {
    if (registration.isKnownToServers()) {
        const OptionsPtr stored = registration.service->registration().options;
        auto options = std::make_shared<ServiceRegistrationOptionsImpl>(
            registration.parts() & Parts::PUBLISHING ? registration.options : *stored);
        options->partsToRegister = (registration.parts() | stored->partsToRegister) & ~Parts::DEFAULT;
        registration.service->setRegistration({registration.identity, std::move(options)});
    }
    d_manager->registry().set(registration.name, registration.service);
}

// ---- The way back

ServiceRegistrarImpl::Withdrawn ServiceRegistrarImpl::withdraw(const RegistrationPtr& registration) {
    if (registration->state == Registration::NOT_ENTERED || registration->state == Registration::WITHDRAWN) return {};
    registration->state = Registration::WITHDRAWN;
    Withdrawn withdrawn{registration, {}};
    const std::vector<int> codes = Parts::serviceCodes(registration->parts(), *registration->service);
    for (const auto& [connection, link] : std::exchange(registration->links, {})) {
        if (!link.isRegistered()) d_comm->dropWaitingPart(link.requestId, connection);
        d_comm->deregister(codes, connection);
        if (link.isPartlyRegistered()) withdrawn.halfDone.push_back(connection);
    }
    d_registrations.erase({registration->service->name.string(), registration->parts()});
    return withdrawn;
}

// Work may wait for the parts that will now never come.
void ServiceRegistrarImpl::report(const Withdrawn& withdrawn, const DetailedResult& result) const {
    if (!d_hook) return;
    for (const ConnectionContext& connection : withdrawn.halfDone) {
        d_hook(result, withdrawn.registration->service, connection);
    }
}

int ServiceRegistrarImpl::deregisterService(const std::string& name, const Deregistered& onDeregistered) {
    ZRK_LOG_TO(d_category, DEBUG) << "Deregistering service " << name;
    std::vector<Withdrawn> withdrawn;
    bool wasRegistered = false, wasKnown = false;

    LockGuard guard(d_mutex);
    const std::vector<JobPtr> jobs = d_manager->jobQueue().takeRegisterJobs(name);
    ZRK_LOG_TO(d_category, DEBUG) << "Canceled job number " << jobs.size();
    const Ref<ServiceImpl> service = d_manager->findService(name);
    const bool isOpened = service && !service->registeredForPublishing;
    if (isOpened) {
        ZRK_LOG_TO(d_category, WARN) << "Deregister a non-publisher service " << name;
    } else {
        if (service) {
            service->isBeingDeregistered = true;
            d_manager->registry().remove(name);
        }
        for (const RegistrationPtr& registration : registrationsOf(name)) {
            wasKnown |= registration->isKnownToServers();
            wasRegistered |= registration->isKnownToServers() && registration->state == Registration::REGISTERED;
            withdrawn.push_back(withdraw(registration));
        }
    }
    guard.unlock();

    for (const Withdrawn& one : withdrawn) report(one, ServiceJobQueue::interrupted(ServiceJobQueue::REGISTER, name));
    for (const JobPtr& job : jobs) d_manager->jobQueue().cancel(job);
    if (isOpened) return 1;
    if (service && onDeregistered) onDeregistered(service);
    if (service) service->isBeingDeregistered = false;
    if (wasRegistered) d_manager->statusPublisher().publishDeregistered(name);
    return wasKnown || !jobs.empty() ? 0 : 1;
}

int ServiceRegistrarImpl::deregisterAllServices(const UserHandleImpl* identity, const Deregistered& onDeregistered) {
    int rc = 0;
    for (const std::string& name : d_manager->registry().namesRegisteredBy(identity)) {
        rc = deregisterService(name, onDeregistered);
    }
    return rc;
}

// ---- Questions

std::vector<ServiceRegistrarImpl::RegistrationPtr> ServiceRegistrarImpl::registrationsOf(std::string_view name) const {
    std::vector<RegistrationPtr> found;
    for (const auto& [key, registration] : d_registrations) {
        if (isSameName(key.first, name)) found.push_back(registration);
    }
    return found;
}

Ref<ServiceImpl> ServiceRegistrarImpl::findRegisteredServiceById(int serviceId) const {
    return d_manager->registry().findRegisteredById(serviceId);
}

bool ServiceRegistrarImpl::isPartlyRegisteredOn(std::string_view name, const ConnectionContext& connection) const {
    LockGuard guard(d_mutex);
    return std::ranges::any_of(d_registrations, [&](const auto& entry) {
        return entry.second->partsHalfwayOn(connection) != 0 && isSameName(entry.first.first, name);
    });
}

std::string ServiceRegistrarImpl::serviceNameForResolutionId(int serviceId, const ConnectionContext& connection) const {
    if (serviceId == 0) return "";
    LockGuard guard(d_mutex);
    for (const auto& [key, registration] : d_registrations) {
        const int parts =
            registration->partsHalfwayOn(connection) & (Parts::SUBSCRIBER_RESOLUTION | Parts::PUBLISHER_RESOLUTION);
        if (std::ranges::count(Parts::serviceCodes(parts, *registration->service), serviceId)) {
            return registration->name;
        }
    }
    return "";
}

}  // namespace Tarnwell
