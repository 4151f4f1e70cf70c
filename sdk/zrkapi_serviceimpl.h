// A service as its schema describes it: its operations, for requests, and its events. It doesn't change once it is
// loaded, so any thread may read it.
#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "zrkapi_handles.h"
#include "zrkapi_schemadefimpl.h"

struct zrkapi_Operation {};

namespace Tarnwell {

struct ServiceImplOperation : zrkapi_Operation {
    // The possible responses are alternatives of one type.
    size_t numResponses() const { return responseNames.size(); }
    SchemaFieldDefImpl* response(size_t index) const;  // null when the type has no such alternative

    std::string name;
    std::string description;
    std::shared_ptr<SchemaFieldDefImpl> request;
    std::shared_ptr<SchemaFieldDefImpl> responses;
    std::vector<Name> responseNames;
    bool isAuthorization = false;
};

class ServiceImpl : public zrkapi_Service {
public:
    explicit ServiceImpl(Name name) : name(name) {}

    size_t numOperations() const { return operations.size(); }
    int numEvents() const { return int(events.size()); }

    // Null when there is none of that name.
    ServiceImplOperation* findOperation(std::string_view operationName) const;
    SchemaFieldDefImpl* findEvent(Name eventName) const;

    void print(std::ostream& stream, int level, int spacesPerLevel) const;

    const Name name;
    std::string description;
    Name authorizationServiceName;
    std::vector<std::shared_ptr<ServiceImplOperation>> operations;  // in the order of the schema, like the events
    std::vector<std::shared_ptr<SchemaFieldDefImpl>> events;
    std::atomic<bool> isRegisteredForPublishing{false};
};

}  // namespace Tarnwell
