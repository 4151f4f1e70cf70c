// Picks out the packets that the network sends to a publisher, reads them and hands them to the managers. What can't be
// read or placed is logged and dropped. Runs on the thread that has read the packet, and never waits.
#pragma once

#include "qutl_log.h"
#include "zrkapi_responsemanager.h"
#include "zrkapi_serviceregistrar.h"
#include "zrkapi_subscribermanager.h"

namespace Tarnwell {

class InboundMessages {
public:
    // All of these outlive it.
    InboundMessages(const ServiceRegistrar& registrar, SubscriberManager* subscriberManager,
                    ResponseManager* responseManager, const qutl::ObjectCategory& category)
        : d_registrar(registrar),
          d_subscriberManager(*subscriberManager),
          d_responseManager(*responseManager),
          d_category(category) {}

    // False for a packet of a type that any session may get.
    bool process(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                 const ConnectionContext& connection) const;

private:
    struct Packet;

    template <class Request>
    bool decode(Request* request, const Packet& packet, const char* what) const;
    template <class Request>
    void processForSubscribers(const Packet& packet, const char* what,
                               void (SubscriberManager::*handle)(const Request&, const Requester&)) const;

    void processServiceRequest(const Packet& packet) const;
    void processResolveRequest(const Packet& packet) const;
    PermissionRequest resolveRequesterIdentity(const apimsg::MessageProlog& header) const;

    const ServiceRegistrar& d_registrar;
    SubscriberManager& d_subscriberManager;
    ResponseManager& d_responseManager;
    const qutl::ObjectCategory& d_category;
};

}  // namespace Tarnwell
