// A service as the library knows it: what an application opens or registers, what its requests name, and what the
// messages of the service are read by. DictionaryUtil makes services from their definitions.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "apism_versionnumber.h"
#include "qormt_mutex.h"
#include "zrkapi_datadictionaryimpl.h"
#include "zrkapi_handles.h"
#include "zrkapi_securelogger.h"
#include "zrkapi_serviceregistrationoptionsimpl.h"
#include "zrkapi_userhandleimpl.h"

struct zrkapi_Operation {};

namespace Tarnwell {

class AdminServiceHolder;

// A kind of request, with the responses to it.
struct ServiceImplOperation : zrkapi_Operation {
    ServiceImplOperation(std::string name, const std::string& description)
        : name(std::move(name)), description(description) {}

    const std::string name;
    const std::string& description;  // that of the service
    int serviceId = 0;
    int timeout = 0;
    bool isAuthorizationRequest = false;

    // What a request is built on: the selection of the request element's type where the service names one, else the
    // request element itself.
    SchemaFieldDefImpl* requestDefinition = nullptr;
    std::unique_ptr<SchemaFieldDefImpl> requestElement;
    Name requestSelection;  // none where the service names none

    std::unique_ptr<SchemaFieldDefImpl> responseElement;   // null when there is no response
    std::vector<SchemaFieldDefImpl*> responseDefinitions;  // selections of the response element's type

    // A request with more values of this element than that travels as several ones.
    Name pivotElementName;
    int maxPivotElementsPerRequest = 0;

    size_t numResponses() const { return responseDefinitions.size(); }
};

// A kind of message that the service sends to subscribers.
struct ServiceImplEventDefinition {
    std::unique_ptr<SchemaFieldDefImpl> element;
    std::map<std::string, std::string, std::less<>> properties;
    std::vector<int64_t> eventIds;

    const std::string* findEventProperty(std::string_view name) const;  // null when there is none
};

class ServiceImpl : public zrkapi_Service {
public:
    enum PublisherKind { PUBLISHER, REQUEST_RESPONSE_CONTRIBUTION, PUB_SUB_CONTRIBUTION };

    static constexpr int64_t RECAP_EVENT_ID = 9999;
    static constexpr int64_t FORCED_RECAP_EVENT_ID = 10000;

    explicit ServiceImpl(Name name) : name(name) {}

    // Null when there is one of that name. The service id 0 stands for the service's default.
    ServiceImplOperation* addOperation(std::string name, int serviceId);
    ServiceImplOperation* findOperation(std::string_view name) const;
    const std::vector<std::unique_ptr<ServiceImplOperation>>& operations() const { return d_operations; }
    size_t numOperations() const { return d_operations.size(); }

    // 0; or, after a line in the log, 1 when there is an event of that name and 2 when one has one of its ids.
    [[nodiscard]] int addEventDefinition(ServiceImplEventDefinition event);
    const ServiceImplEventDefinition* findEventDefinition(Name name) const;
    const ServiceImplEventDefinition* findEventDefinition(int64_t eventId) const;
    const std::vector<std::unique_ptr<ServiceImplEventDefinition>>& eventDefinitions() const { return d_events; }
    int numEventDefinitions() const { return int(d_events.size()); }

    // The distinct service ids of the operations, in their order.
    std::vector<int> getOperationServiceIds() const;
    // The ids that subscribers reach an opened service by; none for a registered one.
    void appendServiceIds(std::vector<int>* ids) const;
    bool ownsServiceId(int id) const { return id == defaultServiceId || id == subscriberResolutionServiceId; }

    // Whether topics of the service are resolved before they are subscribed to.
    bool requiresResolution() const;

    void print(std::ostream& stream, int level, int spacesPerLevel) const;

    // What the service's definition says. It doesn't change once the service is built.
    const Name name;  // in lower case
    std::string description;
    apism::VersionNumber version;
    Name authorizationServiceName = Name("");
    Name resolutionServiceName;  // none where the definition doesn't say
    PublisherKind publisherKind = PUBLISHER;
    bool publisherSupportsRecap = false;
    std::string contributionPricingSource;
    std::optional<SecureLoggingConfig> secureLogging;  // nothing for most services

    int defaultServiceId = 0;
    std::optional<int> subscriberResolutionServiceId;
    std::optional<int> publisherResolutionServiceId;

    std::shared_ptr<const DataDictionaryImpl> dictionary;

    // What the session that holds the service adds before it shares it.
    std::weak_ptr<const AdminServiceHolder> adminServiceHolder;
    std::optional<int> serviceCatalogId;  // replaces the default service id in requests and permissions
    std::string definitionDigest;         // the same for services that are described alike
    std::shared_ptr<SecureLogger> secureLogger;

    // What a provider's registration changes while the service is in use.
    struct Registration {
        Ref<UserHandleImpl> identity;
        std::shared_ptr<const ServiceRegistrationOptionsImpl> options =
            std::make_shared<ServiceRegistrationOptionsImpl>();
    };
    Registration registration() const;
    void setRegistration(Registration registration);
    std::atomic<bool> registeredForPublishing{false};
    std::atomic<bool> isBeingDeregistered{false};  // until its topics and requests have ended

private:
    int insertEventDefinition(ServiceImplEventDefinition event);

    std::vector<std::unique_ptr<ServiceImplOperation>> d_operations;
    std::unordered_map<std::string_view, ServiceImplOperation*> d_operationsByName;
    std::vector<std::unique_ptr<ServiceImplEventDefinition>> d_events;
    PositionIndex d_eventPositionsByName;
    std::unordered_map<int64_t, ServiceImplEventDefinition*> d_eventsById;

    mutable qormt::Mutex d_mutex;
    Registration d_registration GUARDED_BY(d_mutex);
};

// The services of one definition, which share a dictionary.
using ServiceImplList = std::vector<Ref<ServiceImpl>>;

}  // namespace Tarnwell
