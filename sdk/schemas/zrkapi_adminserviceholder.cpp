/*
 * Makes the messages that the library itself sends to the application, from the built-in admin
 * schema. The constructor builds the service from the schema, and findDefinition maps a message
 * type to its definition there by way of the table of names. The create methods build on each
 * other: createErrorInfoMessage starts from createReasonMessage, and that from createAdminMessage,
 * each adding its elements. A type that can't be resolved gives a null message, which the methods
 * pass on, so callers have to check for it.
 */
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
    // The position in the table is the type less one, so type 1 is SessionStarted and type 5
    // SubscriptionTerminated. Inserting or moving a row would shift the names of the types after
    // it; the order must match AdminMessageType.
    const char* message;
    // Must be the name of a type in the schema that has the message among its elements, or
    // findDefinition logs an error and returns null.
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
    // On failure this logs and still returns what was read so far; the constructor then finds out
    // whether a service can be made from it.
    if (decoder.decode(AdminSchema::document, &definition) != 0) ZRK_LOG(ERROR) << decoder.loggedMessages();
    return definition;
}

Ref<MessageImpl> makeTimedMessage(std::shared_ptr<IElement> elements, const OwnedCorrelationId& id) {
    Ref<MessageImpl> message = make<MessageImpl>(std::move(elements), id);
    // The emplace creates the timestamp and the clock fills it in place, so the time of receipt is
    // the moment when the message is made.
    zrkapi_HighResolutionClock_now(&message->timeReceived.emplace());
    return message;
}

}  // namespace

AdminServiceHolder::AdminServiceHolder() {
    // The text is read once. The service is built for each holder: applications hang their own data on its definitions.
    static const auto& definition = *new apisvsch::ServiceDefinition(readDefinition());
    d_adminService = MetadataManagerUtil::createServiceFromDefinition(adminServiceName(), definition);
    // The holder lives on without a service, and findDefinition then returns null for each type.
    if (!d_adminService) ZRK_LOG(ERROR) << "The built-in schema of " << adminServiceName() << " can't be used";
}

SchemaFieldDefImpl* AdminServiceHolder::findDefinition(AdminMessageType type) const {
    // Converted to names once, at the first call, and shared by all holders, so that later lookups
    // needn't build names from the strings.
    static const auto names = [] {
        std::array<std::pair<Name, Name>, std::size(messages)> result;
        for (size_t i = 0; const auto& [message, category] : messages) result[i++] = {Name(message), Name(category)};
        return result;
    }();
    // The subtraction is unsigned: type 0 wraps round to the largest size_t, so the one comparison
    // below rejects it along with types past the end of the table.
    const size_t index = size_t(type) - 1;
    if (index >= std::size(messages)) {
        ZRK_LOG(ERROR) << "Unknown admin message type: " << int(type);
        return nullptr;
    }
    // Nothing is logged here, since the constructor has already reported the missing service.
    if (!d_adminService) return nullptr;
    const auto& [messageName, categoryName] = names[index];
    const SchemaTypeDefImpl* const category = d_adminService->dictionary->findType(categoryName);
    if (!category) {
        ZRK_LOG(ERROR) << "The admin schema does not contain categoryName=" << categoryName.string();
        return nullptr;
    }
    const int position = category->findPosition(messageName);
    if (position < 0) {
        ZRK_LOG(ERROR) << "The admin schema does not contain eventName=" << messageName.string()
                       << " categoryName=" << categoryName.string();
        return nullptr;
    }
    // A plain pointer into the schema, which remains the owner; the service has to outlive its
    // use.
    return &*category->elements()[position];
}

// Returns null if the type has no definition. The id is the first element set in the new tree, so
// methods that want other elements ahead of it call this without one and set it themselves.
Ref<MessageImpl> AdminServiceHolder::createAdminMessage(AdminMessageType type, const OwnedCorrelationId& id,
                                                        std::optional<int> resubscriptionId) const {
    SchemaFieldDefImpl* const definition = findDefinition(type);
    if (!definition) return nullptr;
    std::shared_ptr<FieldImpl> elements = makeElement(d_adminService->dictionary, *definition, true);
    AdminDictionaryUtil::setResubscriptionId(elements.get(), resubscriptionId);
    return makeTimedMessage(std::move(elements), id);
}

// The elements are not filled here; the fill function goes to the DeferredElement along with the
// definition. There is no resubscription id to pass, so a fill function that needs one has to
// bring it along.
Ref<MessageImpl> AdminServiceHolder::createDeferredMessage(AdminMessageType type, const OwnedCorrelationId& id,
                                                           DeferredElement::Fill fill) const {
    SchemaFieldDefImpl* const definition = findDefinition(type);
    if (!definition) return nullptr;
    return makeTimedMessage(std::make_shared<DeferredElement>(d_adminService->dictionary, *definition, std::move(fill)),
                            id);
}

Ref<MessageImpl> AdminServiceHolder::createReasonMessage(AdminMessageType type, const ErrorReason& reason,
                                                         const OwnedCorrelationId& id,
                                                         std::optional<int> resubscriptionId) const {
    // The resubscription id is left out of this call and set after the reason, which puts it
    // behind the reason in the message.
    const Ref<MessageImpl> message = createAdminMessage(type, id);
    if (!message) return nullptr;
    AdminDictionaryUtil::fillReason(&AdminDictionaryUtil::elements(*message), reason);
    AdminDictionaryUtil::setResubscriptionId(&AdminDictionaryUtil::elements(*message), resubscriptionId);
    return message;
}

Ref<MessageImpl> AdminServiceHolder::createErrorInfoMessage(AdminMessageType type, const apimsg::ResultCode& result,
                                                            const OwnedCorrelationId& id,
                                                            const char* exceptionsElementName,
                                                            std::optional<int> resubscriptionId) const {
    // Again without the resubscription id, as the exceptions are still to come before it.
    const Ref<MessageImpl> message = createReasonMessage(type, ErrorReason(result), id);
    if (!message) return nullptr;
    // The test for empty exceptions matters because findOrMakeComplex would create the array,
    // leaving an empty one in the message.
    if (exceptionsElementName && !result.exceptions.empty()) {
        FieldImpl* const array = AdminDictionaryUtil::findOrMakeComplex(&AdminDictionaryUtil::elements(*message),
                                                                        Name(exceptionsElementName));
        // Where the message type has no such array, the message goes out with its reason alone.
        if (array) AdminDictionaryUtil::fillFieldExceptions(array, result.exceptions);
    }
    AdminDictionaryUtil::setResubscriptionId(&AdminDictionaryUtil::elements(*message), resubscriptionId);
    return message;
}

}  // namespace Tarnwell
