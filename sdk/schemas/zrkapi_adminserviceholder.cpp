#include "zrkapi_adminserviceholder.h"

#include <iterator>

#include "qutl_log.h"
#include "qutxml_decoder.h"
#include "zrkapi_adminschema.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_fieldimpl.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("admindictionaryutil");

// By type, from 1 on. The categories are the choices that the messages are selections of.
constexpr struct {
    const char* message;
    const char* category;
} messages[] = {{"SessionStarted", "SessionStatusEvents"},
                {"SessionTerminated", "SessionStatusEvents"},
                {"SessionStartupFailure", "SessionStatusEvents"},
                {"RequestFailure", "RequestStatusEvents"},
                {"SubscriptionTerminated", "SubscriptionStatusEvents"},
                {"SubscriptionStarted", "SubscriptionStatusEvents"},
                {"SubscriptionFailure", "SubscriptionStatusEvents"},
                {"SlowConsumerWarning", "AdminEvents"},
                {"ServiceOpened", "ServiceStatusEvents"},
                {"ServiceOpenFailure", "ServiceStatusEvents"},
                {"ServiceRegistered", "ServiceStatusEvents"},
                {"ServiceRegisterFailure", "ServiceStatusEvents"},
                {"ServiceDeregistered", "ServiceStatusEvents"},
                {"ServiceDeregisterFailure", "ServiceStatusEvents"},
                {"ServiceDown", "ServiceStatusEvents"},
                {"ServiceUp", "ServiceStatusEvents"},
                {"ResolutionSuccess", "ResolutionStatusEvents"},
                {"ResolutionFailure", "ResolutionStatusEvents"},
                {"TopicSubscribed", "TopicStatusEvents"},
                {"TopicUnsubscribed", "TopicStatusEvents"},
                {"TopicRecap", "TopicStatusEvents"},
                {"TopicActivated", "TopicStatusEvents"},
                {"TopicDeactivated", "TopicStatusEvents"},
                {"AuthorizationSuccess", "AuthorizationEvents"},
                {"TokenGenerationFailure", "TokenStatusEvents"},
                {"TokenGenerationSuccess", "TokenStatusEvents"},
                {"PermissionRequest", "PermissionRequestOperation"},
                {"TopicCreated", "TopicStatusEvents"},
                {"TopicCreateFailure", "TopicStatusEvents"},
                {"ServiceFailoverError", "ServiceStatusEvents"},
                {"TopicFailoverError", "TopicStatusEvents"},
                {"SessionConnectionUp", "SessionStatusEvents"},
                {"SessionConnectionDown", "SessionStatusEvents"},
                {"ServiceAvailabilityInfo", "ServiceStatusEvents"},
                {"SlowConsumerWarningCleared", "AdminEvents"},
                {"DataLoss", "AdminEvents"},
                {"TopicDeleted", "TopicStatusEvents"},
                {"TopicResubscribed", "TopicStatusEvents"},
                {"RequestTemplateAvailable", "AdminEvents"},
                {"RequestTemplatePending", "AdminEvents"},
                {"RequestTemplateTerminated", "AdminEvents"},
                {"SubscriptionStreamsActivated", "SubscriptionStatusEvents"},
                {"SubscriptionStreamsDeactivated", "SubscriptionStatusEvents"},
                {"SessionClusterInfo", "SessionStatusEvents"},
                {"SessionClusterUpdate", "SessionStatusEvents"}};

apisvsch::ServiceDefinition readDefinition() {
    apisvsch::ServiceDefinition definition;
    qutxml::Decoder decoder;
    if (decoder.decode(AdminSchema::document, &definition) != 0) ZRK_LOG(ERROR) << decoder.loggedMessages();
    return definition;
}

// Comes last of what a message is made with.
void setResubscriptionId(MessageImpl& message, std::optional<int> id) {
    if (!id) return;
    FieldImpl& elements = AdminDictionaryUtil::elements(message);
    const Name name("resubscriptionId");
    if (elements.definition().type->findPosition(name) < 0) {
        ZRK_LOG(WARN) << "The admin schema does not contain " << name.string();
    } else {
        (void)elements.setElement(name, *id);
    }
}

}  // namespace

AdminServiceHolder::AdminServiceHolder() {
    // The text is read once. The service is built for each holder: applications hang their own data on its definitions.
    static const auto& definition = *new apisvsch::ServiceDefinition(readDefinition());
    d_adminService = MetadataManagerUtil::createServiceFromDefinition(adminServiceName(), definition);
    if (!d_adminService) ZRK_LOG(ERROR) << "The built-in schema of " << adminServiceName() << " can't be used";
}

Ref<MessageImpl> AdminServiceHolder::createAdminMessage(AdminMessageType type, const OwnedCorrelationId& id,
                                                        std::optional<int> resubscriptionId) const {
    const size_t index = size_t(type) - 1;
    if (index >= std::size(messages)) {
        ZRK_LOG(ERROR) << "Unknown admin message type: " << int(type);
        return nullptr;
    }
    if (!d_adminService) return nullptr;
    const auto& [messageName, categoryName] = messages[index];
    const SchemaTypeDefImpl* const category = d_adminService->dictionary->findType(Name(categoryName));
    if (!category) {
        ZRK_LOG(ERROR) << "The admin schema does not contain categoryName=" << categoryName;
        return nullptr;
    }
    const int position = category->findPosition(Name(messageName));
    if (position < 0) {
        ZRK_LOG(ERROR) << "The admin schema does not contain eventName=" << messageName
                       << " categoryName=" << categoryName;
        return nullptr;
    }
    const Ref<MessageImpl> message =
        make<MessageImpl>(makeElement(d_adminService->dictionary, *category->elements()[position], true), id);
    setResubscriptionId(*message, resubscriptionId);
    zrkapi_HighResolutionClock_now(&message->timeReceived.emplace());
    return message;
}

Ref<MessageImpl> AdminServiceHolder::createReasonMessage(AdminMessageType type, const ErrorReason& reason,
                                                         const OwnedCorrelationId& id,
                                                         std::optional<int> resubscriptionId) const {
    const Ref<MessageImpl> message = createAdminMessage(type, id);
    if (!message) return nullptr;
    AdminDictionaryUtil::fillReason(&AdminDictionaryUtil::elements(*message), reason);
    setResubscriptionId(*message, resubscriptionId);
    return message;
}

Ref<MessageImpl> AdminServiceHolder::createErrorInfoMessage(AdminMessageType type, const apimsg::ResultCode& result,
                                                            const OwnedCorrelationId& id,
                                                            const char* exceptionsElementName,
                                                            std::optional<int> resubscriptionId) const {
    const Ref<MessageImpl> message = createReasonMessage(type, ErrorReason(result), id);
    if (!message) return nullptr;
    if (exceptionsElementName && !result.exceptions.empty()) {
        FieldImpl* const array = AdminDictionaryUtil::findOrMakeComplex(&AdminDictionaryUtil::elements(*message),
                                                                        Name(exceptionsElementName));
        if (array) AdminDictionaryUtil::fillFieldExceptions(array, result.exceptions);
    }
    setResubscriptionId(*message, resubscriptionId);
    return message;
}

}  // namespace Tarnwell
