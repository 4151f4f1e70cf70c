// Makes the messages by which the library itself speaks to an application: that a session has started, a service is
// open, a subscription has failed. They belong to a service of their own, whose schema is built in. A session has one
// holder; any thread may use it.
#pragma once

#include <memory>
#include <optional>

#include "apimsg_resultcode.h"
#include "zrkapi_admindictionaryutil.h"
#include "zrkapi_deferredelement.h"
#include "zrkapi_messageimpl.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

enum class AdminMessageType {
    SESSION_STARTED = 1,
    SESSION_TERMINATED,
    SESSION_STARTUP_FAILURE,
    REQUEST_FAILURE,
    SUBSCRIPTION_TERMINATED,
    SUBSCRIPTION_STARTED,
    SUBSCRIPTION_FAILURE,
    SLOW_CONSUMER_WARNING,
    SERVICE_OPENED,
    SERVICE_OPEN_FAILURE,
    SERVICE_REGISTERED,
    SERVICE_REGISTER_FAILURE,
    SERVICE_DEREGISTERED,
    SERVICE_DEREGISTER_FAILURE,
    SERVICE_DOWN,
    SERVICE_UP,
    RESOLUTION_SUCCESS,
    RESOLUTION_FAILURE,
    TOPIC_SUBSCRIBED,
    TOPIC_UNSUBSCRIBED,
    TOPIC_RECAP,
    TOPIC_ACTIVATED,
    TOPIC_DEACTIVATED,
    AUTHORIZATION_SUCCESS,
    TOKEN_GENERATION_FAILURE,
    TOKEN_GENERATION_SUCCESS,
    PERMISSION_REQUEST,
    TOPIC_CREATED,
    TOPIC_CREATE_FAILURE,
    SERVICE_FAILOVER_ERROR,
    TOPIC_FAILOVER_ERROR,
    SESSION_CONNECTION_UP,
    SESSION_CONNECTION_DOWN,
    SERVICE_AVAILABILITY_INFO,
    SLOW_CONSUMER_WARNING_CLEARED,
    DATA_LOSS,
    TOPIC_DELETED,
    TOPIC_RESUBSCRIBED,
    REQUEST_TEMPLATE_AVAILABLE,
    REQUEST_TEMPLATE_PENDING,
    REQUEST_TEMPLATE_TERMINATED,
    SUBSCRIPTION_STREAMS_ACTIVATED,
    SUBSCRIPTION_STREAMS_DEACTIVATED,
    SESSION_CLUSTER_INFO,
    SESSION_CLUSTER_UPDATE
};

class AdminServiceHolder {
public:
    static constexpr const char* adminServiceName() { return "//zrk/admin"; }

    AdminServiceHolder();
    explicit AdminServiceHolder(Ref<ServiceImpl> adminService) : d_adminService(std::move(adminService)) {}

    // Null only if the built-in schema were damaged. Only then is another one set, before other threads use the holder.
    const Ref<ServiceImpl>& adminService() const { return d_adminService; }
    void setAdminService(Ref<ServiceImpl> service) { d_adminService = std::move(service); }

    // All give null, and log why, when there is no such message. The application can't change the message; whoever
    // makes it fills AdminDictionaryUtil::elements(*message) before the message is published.
    Ref<MessageImpl> createAdminMessage(AdminMessageType type, const OwnedCorrelationId& id,
                                        std::optional<int> resubscriptionId = {}) const;

    // The same, but the function fills it, if anybody ever reads its elements.
    Ref<MessageImpl> createDeferredMessage(AdminMessageType type, const OwnedCorrelationId& id,
                                           DeferredElement::Fill fill) const;

    // With its `reason`, which a DetailedResult can give:
    //
    //     holder.createReasonMessage(AdminMessageType::SERVICE_OPEN_FAILURE, result, id);
    Ref<MessageImpl> createReasonMessage(AdminMessageType type, const ErrorReason& reason, const OwnedCorrelationId& id,
                                         std::optional<int> resubscriptionId = {}) const;

    // With a reason from the network; the field exceptions go into the element of the given name, where the message has
    // one.
    Ref<MessageImpl> createErrorInfoMessage(AdminMessageType type, const apimsg::ResultCode& result,
                                            const OwnedCorrelationId& id, const char* exceptionsElementName = nullptr,
                                            std::optional<int> resubscriptionId = {}) const;

private:
    SchemaFieldDefImpl* findDefinition(AdminMessageType type) const;

    Ref<ServiceImpl> d_adminService;
};

}  // namespace Tarnwell
