/*
 * Makes one status event for each message of an administrative data event. createEvents() walks
 * the messages in their order and asks eventTypeOf() for the type of each. That depends on the
 * schema: the event definition of the message may have a categoryMapping property, which is looked
 * up in the table of categories.
 */
#include "zrkapi_admindatautil.h"

#include "zrkapi_messageimpl.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

// A schema gives a category by its name or by its number.
constexpr struct {
    std::string_view name;
    int eventType;
} categories[] = {{"SessionStatusEvents", ZRKAPI_EVENTTYPE_SESSION_STATUS},
                  {"SubscriptionStatusEvents", ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS},
                  {"RequestStatusEvents", ZRKAPI_EVENTTYPE_REQUEST_STATUS},
                  {"ServiceStatusEvents", ZRKAPI_EVENTTYPE_SERVICE_STATUS},
                  {"AuthorizationEvents", ZRKAPI_EVENTTYPE_AUTHORIZATION_STATUS},
                  {"ResolutionStatusEvents", ZRKAPI_EVENTTYPE_RESOLUTION_STATUS},
                  {"TopicStatusEvents", ZRKAPI_EVENTTYPE_TOPIC_STATUS},
                  {"TokenStatusEvents", ZRKAPI_EVENTTYPE_TOKEN_STATUS}};

// A message without a definition, a definition without the property, and a category that isn't in
// the table all end as ZRKAPI_EVENTTYPE_ADMIN.
int eventTypeOf(const MessageImpl& message) {
    const auto* const definition = static_cast<ServiceImpl&>(*message.service).findEventDefinition(message.type());
    const std::string* const wanted = definition ? definition->findEventProperty("categoryMapping") : nullptr;
    for (const auto& [name, eventType] : categories) {
        // The whole text must match: "TokenStatusEvents", or the plain decimal digits of
        // ZRKAPI_EVENTTYPE_TOKEN_STATUS.
        if (wanted && (*wanted == name || *wanted == std::to_string(eventType))) return eventType;
    }
    return ZRKAPI_EVENTTYPE_ADMIN;
}

}  // namespace

std::vector<Ref<EventImpl>> AdminDataUtil::createEvents(SubscriptionDataEventImpl* data) {
    std::vector<Ref<EventImpl>> events;
    const Ref<MessageIteratorImpl> messages = data->createAdminMessageIterator();
    while (auto* const message = static_cast<MessageImpl*>(messages->next())) {
        events.push_back(make<SimpleEvent>(eventTypeOf(*message), Ref<zrkapi_Message>(message)));
    }
    return events;
}

}  // namespace Tarnwell
