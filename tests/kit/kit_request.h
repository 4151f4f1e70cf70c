// Requests and lists of subscriptions, which a test fills and hands to a session.
#pragma once

#include <zrkapi.h>

#include <initializer_list>
#include <memory>
#include <string>
#include <utility>

#include "kit_correlationid.h"
#include "kit_message.h"

namespace Tarnwell::kit {

class Request {
public:
    explicit Request(zrkapi_Request* request) : d_request(request, zrkapi_Request_destroy) {}  // takes it over
    Request(zrkapi_Service* service, const char* operation) : Request(create(service, operation)) {}
    operator zrkapi_Request*() const { return d_request.get(); }

    Element elements() const { return zrkapi_Request_elements(*this); }
    Request set(const char* name, const std::string& value) const {
        elements().set(name, value);
        return *this;
    }
    Request append(const char* name, const Strings& values) const {
        elements().append(name, values);
        return *this;
    }

private:
    static zrkapi_Request* create(zrkapi_Service* service, const char* operation) {
        zrkapi_Request* request = nullptr;
        require(zrkapi_Service_createRequest(service, &request, operation));
        return request;
    }

    std::shared_ptr<zrkapi_Request> d_request;
};

class SubscriptionList {
public:
    SubscriptionList(std::initializer_list<std::pair<std::string, Id>> entries = {}) {
        for (const auto& [topic, id] : entries) add(topic, id);
    }
    operator zrkapi_SubscriptionList*() const { return d_list.get(); }

    void add(const std::string& topic, const Id& id) const {
        require(zrkapi_SubscriptionList_add(*this, topic.c_str(), &id, nullptr, nullptr, 0, 0));
    }
    void addResolved(const std::string& topic, const Id& id) const {
        require(zrkapi_SubscriptionList_addResolved(*this, topic.c_str(), &id));
    }

private:
    std::shared_ptr<zrkapi_SubscriptionList> d_list{zrkapi_SubscriptionList_create(), zrkapi_SubscriptionList_destroy};
};

}  // namespace Tarnwell::kit
