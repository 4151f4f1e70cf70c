// Registrations on their connections: the parts and their answers, connections that come and go, changes of ranges.
#include "zrkapi_errorutil.h"
#include "zrkapi_registrationparts.h"
#include "zrkapi_serviceregistrarimpl.h"

namespace Tarnwell {

using qormt::LockGuard;
using Parts = RegistrationParts;

std::vector<ConnectionContext> ServiceRegistrarImpl::Registration::servers() const {
    std::vector<ConnectionContext> connections;
    for (const auto& [connection, link] : links) {
        if (link.isRegistered()) connections.push_back(connection);
    }
    return connections;
}

int ServiceRegistrarImpl::Registration::partsHalfwayOn(const ConnectionContext& connection) const {
    const auto found = links.find(connection);
    return found != links.end() && found->second.isPartlyRegistered() ? found->second.partsDone : 0;
}

// ---- Connections come and go

void ServiceRegistrarImpl::connectionActive(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "ServiceManagerImpl::connectionActive(" << connection << ")";
    LockGuard guard(d_mutex);
    if (!d_activeConnections.insert(connection).second) return;
    for (const auto& [key, registration] : d_registrations) {
        if (!registration->isKnownToServers() || registration->state == Registration::REGISTERED) continue;
        addCandidate(registration.get(), connection);
        if (registration->state == Registration::PENDING && registration->links.empty()) {
            sendToFirstCandidate(registration);
        }
    }
    for (const auto& [key, registration] : d_registrations) {
        if (!registration->isKnownToServers() || registration->state != Registration::REGISTERED) continue;
        ZRK_LOG_TO(d_category, DEBUG) << "sendRegistrationRequest for already registered service "
                                      << registration->name;
        sendOn(registration, connection, Link::NEW_CONNECTION);
    }
}

// A part that is on its way there gets its failure from the proxy.
void ServiceRegistrarImpl::connectionDown(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "ServiceManagerImpl::connectionDown(" << connection << ")";
    std::vector<ServiceStatusPublisher::Availability> changes;
    LockGuard guard(d_mutex);
    d_activeConnections.erase(connection);
    for (const auto& [key, registration] : d_registrations) {
        std::erase(registration->candidates, connection);
        const auto link = registration->links.find(connection);
        if (link == registration->links.end() || !link->second.isRegistered()) continue;
        ZRK_LOG_TO(d_category, DEBUG) << "Removing Connection " << connection << " for service " << registration->name
                                      << " on part " << registration->parts();
        registration->links.erase(link);
        if (registration->state == Registration::REGISTERED && registration->parts() & Parts::PUBLISHING) {
            changes.push_back({registration->name, std::nullopt, connection, registration->servers()});
        }
    }
    d_manager->statusPublisher().publishAvailability(changes);
}

// ---- Sending

// Those come first on which the identity is known to be authorized.
void ServiceRegistrarImpl::addCandidate(Registration* registration, const ConnectionContext& connection) {
    const Ref<UserHandleImpl>& identity = registration->identity;
    if (identity && identity->isAuthorizedOn(connection)) {
        registration->candidates.push_front(connection);
    } else if (!identity || identity->mayBeUsedOn(connection)) {
        registration->candidates.push_back(connection);
    }
}

// Whether there is one.
bool ServiceRegistrarImpl::sendToFirstCandidate(const RegistrationPtr& registration) {
    while (!registration->candidates.empty()) {
        const ConnectionContext connection = registration->candidates.front();
        registration->candidates.pop_front();
        if (sendOn(registration, connection, Link::NEW_SERVICE)) return true;
    }
    ZRK_LOG_TO(d_category, WARN) << "Could not send Registration Request over any connection";
    return false;
}

void ServiceRegistrarImpl::sendToRemainingConnections(const RegistrationPtr& registration) {
    for (const ConnectionContext& connection : std::exchange(registration->candidates, {})) {
        ZRK_LOG_TO(d_category, DEBUG) << "Sending Registration Request on " << connection;
        sendOn(registration, connection, Link::NEW_SERVICE);
    }
    for (const auto& [connection, refusal] : std::exchange(registration->refusals, {})) {
        warnOfRefusal(*registration, connection, refusal);
        repeatLater(registration, connection);
    }
    ZRK_LOG_TO(d_category, DEBUG) << "Erasing service name from pendingRegistration Map";
}

void ServiceRegistrarImpl::repeatLater(const RegistrationPtr& registration, const ConnectionContext& connection) {
    const auto repeat = [weak = weak_from_this(), weakRegistration = std::weak_ptr(registration), connection] {
        const auto self = weak.lock();
        const RegistrationPtr registration = weakRegistration.lock();
        if (!self || !registration) return;
        LockGuard guard(self->d_mutex);
        const bool isWanted = registration->state == Registration::REGISTERED &&
                              self->d_activeConnections.contains(connection) &&
                              !registration->links.contains(connection);
        if (isWanted) self->sendOn(registration, connection, Link::REFUSAL);
    };
    if (d_timerScheduler->scheduleEvent(d_timerScheduler->now() + d_repeatInterval, repeat) == -1) {
        ZRK_LOG_TO(d_category, ERROR) << "Failed to schedule the registration of " << registration->name << " on "
                                      << connection;
    }
}

void ServiceRegistrarImpl::warnOfRefusal(const Registration& registration, const ConnectionContext& connection,
                                         const DetailedResult& refusal) const {
    ZRK_LOG_TO(d_category, WARN) << "Service " << registration.name << " isn't registered on " << connection
                                 << ", which has refused it: " << refusal << ". It is asked again until it accepts.";
}

// Whether its first part has left.
bool ServiceRegistrarImpl::sendOn(const RegistrationPtr& registration, const ConnectionContext& connection,
                                  Link::Occasion occasion) {
    const ServiceImpl& service = *registration->service;
    const OptionsPtr options = occasion == Link::NEW_SERVICE
                                   ? std::make_shared<ServiceRegistrationOptionsImpl>(registration->options)
                                   : service.registration().options;
    if (occasion != Link::REFUSAL && !service.subscriberResolutionServiceId &&
        options->activeSubServiceCodes.numRanges() > 0) {
        warnOfUselessRanges(registration->name);
    }
    ZRK_LOG_TO(d_category, DEBUG) << "d_serviceManagerComm_mp " << static_cast<const void*>(d_comm.get())
                                  << " service: " << static_cast<const void*>(&service)
                                  << " identity: " << static_cast<const void*>(registration->identity.get());
    registration->links[connection] = {.options = options, .occasion = occasion};
    if (!sendNextPart(registration, connection)) return true;
    registration->links.erase(connection);
    return false;
}

// Nothing while there is an answer to wait for; else how the registration has ended on that connection.
std::optional<ServiceRegistrarImpl::Outcome> ServiceRegistrarImpl::sendNextPart(const RegistrationPtr& registration,
                                                                                const ConnectionContext& connection) {
    Link& link = registration->links.at(connection);
    link.partSent = Parts::next(registration->parts(), link.partsDone, *registration->service);
    link.requestNumber = ++d_lastRequestNumber;
    if (link.isRegistered()) return Outcome();
    const auto callback = [weak = weak_from_this(), weakRegistration = std::weak_ptr(registration), connection,
                           number = link.requestNumber](const Outcome& outcome) {
        const auto self = weak.lock();
        const RegistrationPtr registration = weakRegistration.lock();
        if (self && registration) self->onAnswer(registration, connection, number, outcome);
    };
    return d_comm->registerPart(link.partSent, registration->service, registration->identity.get(), *link.options,
                                connection, link.occasion == Link::REFUSAL, callback, &link.requestId);
}

// ---- Answers

void ServiceRegistrarImpl::onAnswer(const RegistrationPtr& registration, const ConnectionContext& connection,
                                    uint64_t requestNumber, Outcome outcome) {
    ZRK_LOG_TO(d_category, TRACE) << "handleRegistrationResponse called";
    LockGuard guard(d_mutex);
    const auto link = registration->links.find(connection);
    if (link == registration->links.end() || link->second.requestNumber != requestNumber) return;  // late, or twice
    if (outcome.result.code == 0) {
        link->second.partsDone |= link->second.partSent;
        const std::optional<Outcome> last = sendNextPart(registration, connection);
        if (!last) return;
        outcome = *last;
    }
    const auto end = outcome.result.code == 0 ? onSuccess(registration.get(), connection)
                                              : onFailure(registration, connection, outcome);
    const JobPtr job = registration->job.lock();
    guard.unlock();

    if (end && job) d_manager->jobQueue().complete(job, *end, registration->service);
    if (!d_hook) return;
    guard.lock();
    const bool isInVain = outcome.result.code == 0 && registration->state != Registration::REGISTERED;  // cancelled
    guard.unlock();
    d_hook(isInVain ? ServiceJobQueue::interrupted(ServiceJobQueue::REGISTER, registration->name) : outcome.result,
           registration->service, connection);
}

// This and the next give the job's result, where the answer ends it.
std::optional<DetailedResult> ServiceRegistrarImpl::onSuccess(Registration* registration,
                                                              const ConnectionContext& connection) {
    if (registration->links.at(connection).occasion != Link::NEW_SERVICE) {
        ZRK_LOG_TO(d_category, DEBUG) << "Registration succeed again on connection " << connection;
    } else {
        ZRK_LOG_TO(d_category, DEBUG) << "Registration Success";
    }
    const bool isFirst = registration->state == Registration::PENDING;
    if (isFirst) registration->state = Registration::ACCEPTED;
    if (!d_activeConnections.contains(connection)) {
        registration->links.erase(connection);  // its loss has overtaken its answer
    } else if (!isFirst) {
        onServerGained(*registration, connection);
    }
    return isFirst ? std::optional(DetailedResult()) : std::nullopt;
}

std::optional<DetailedResult> ServiceRegistrarImpl::onFailure(const RegistrationPtr& registration,
                                                              const ConnectionContext& connection,
                                                              const Outcome& outcome) {
    const Link link = registration->links.extract(connection).mapped();
    const int earlierParts = registration->parts() & Parts::before(link.partSent);
    d_comm->deregister(outcome.acceptedCodes, connection);
    d_comm->deregister(Parts::serviceCodes(earlierParts, *registration->service), connection);
    if (registration->state != Registration::PENDING) {
        if (outcome.kind == Outcome::LOST) return std::nullopt;
        if (link.occasion != Link::REFUSAL) warnOfRefusal(*registration, connection, outcome.result);
        repeatLater(registration, connection);
        return std::nullopt;
    }
    auto& refusals = registration->refusals;
    if (outcome.kind == Outcome::REFUSED) refusals.emplace_back(connection, outcome.result);
    if (outcome.kind != Outcome::DECIDED && (sendToFirstCandidate(registration) || refusals.empty())) {
        return std::nullopt;
    }
    const DetailedResult result = outcome.kind == Outcome::DECIDED ? outcome.result : refusals.back().second;
    ZRK_LOG_TO(d_category, ERROR) << "Service Register Failed for " << registration->name
                                  << " With DetailedResult = " << result << " On Connection " << connection;
    if (outcome.kind == Outcome::DECIDED) {
        ZRK_LOG_TO(d_category, DEBUG) << "Erasing " << registration->name << " from pendingRegistration Map."
                                      << " Registration failed with result code not FAILED_TO_SEND."
                                      << " result: " << result;
    }
    withdraw(registration);
    return result;
}

// The application learns of the server, and the server of the ranges that have changed since the request left.
void ServiceRegistrarImpl::onServerGained(const Registration& registration, const ConnectionContext& connection) {
    if (registration.parts() & Parts::PUBLISHING) {
        const ServiceStatusPublisher::Availability change{registration.name, connection, {}, registration.servers()};
        d_manager->statusPublisher().publishAvailability({&change, 1});
    }
    const apisc::RangeSet& sent = registration.links.at(connection).options->activeSubServiceCodes;
    const OptionsPtr stored = registration.service->registration().options;
    if (sent == stored->activeSubServiceCodes) return;
    ZRK_LOG_TO(d_category, TRACE) << connection << " <-- Sending sub service code update for service "
                                  << registration.name;
    const auto [removed, added] = apisc::RangeSet::difference(sent, stored->activeSubServiceCodes);
    d_comm->sendSubServiceCodeStatus(registration.service->defaultServiceId, listRanges(added), listRanges(removed),
                                     connection);
}

// ---- Ranges of sub-service codes

int ServiceRegistrarImpl::sendSubServiceCodeStatus(const std::string& name, std::span<const Range> activate,
                                                   std::span<const Range> deactivate) {
    const auto refuse = [&](const char* kind) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "SubServiceCode update on %s service %s", kind, name.c_str());
    };
    ZRK_LOG_TO(d_category, DEBUG) << "sendSubServiceCodeStatus service " << name;
    LockGuard guard(d_mutex);
    const Ref<ServiceImpl> service = d_manager->findService(name);
    if (!service) {
        ZRK_LOG_TO(d_category, WARN) << "Cannot change SubServiceCode on service " << name
                                     << " which is not yet registered.";
        return refuse("a not registered");
    }
    if (!service->registeredForPublishing) return refuse("non-publisher");
    if (!service->subscriberResolutionServiceId) warnOfUselessRanges(name);

    const auto [identity, stored] = service->registration();
    const std::vector<RegistrationPtr> registrations = registrationsOf(name);
    const auto carrier = std::ranges::find_if(registrations, [parts = stored->partsToRegister](const auto& one) {
        return one->state == Registration::REGISTERED && one->isKnownToServers() &&
               (one->parts() == parts || one->parts() & Parts::PUBLISHING);
    });
    if (carrier == registrations.end()) {
        ZRK_LOG_TO(d_category, WARN) << "User specified sub service code update cannot be applied for un-registered "
                                        "service "
                                     << name;
        return refuse("non-registered");
    }
    if (activate.empty() && deactivate.empty()) return 0;

    auto options = std::make_shared<ServiceRegistrationOptionsImpl>(*stored);
    for (const Range& range : deactivate) options->activeSubServiceCodes.removeRange(range.begin, range.end);
    for (const Range& range : activate) {
        options->activeSubServiceCodes.doAddRangeValue(range.begin, range.end, range.value);
    }
    service->setRegistration({identity, std::move(options)});
    for (const ConnectionContext& connection : (*carrier)->servers()) {
        d_comm->sendSubServiceCodeStatus(service->defaultServiceId, activate, deactivate, connection);
    }
    return 0;
}

void ServiceRegistrarImpl::warnOfUselessRanges(const std::string& name) const {
    ZRK_LOG_TO(d_category, WARN) << "User specified sub service codes may not be applicable for service " << name
                                 << " because the service may not support this feature."
                                 << "Reason: missing subscriberResolutionServiceId";
}

}  // namespace Tarnwell
