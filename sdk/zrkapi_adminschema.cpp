/*
 * Builds the description of the messages that the library itself sends, as a service definition
 * made from tables in the code. definition() takes plain rows from categories() and sequences(),
 * and makeTypes() and makeElements() turn them into schema types in the order of the rows. The
 * parts are joined by names alone: an event names a category, a category names its messages, and a
 * message names the types of its elements. Nothing here looks these names up, so a misspelt one
 * passes through this code unnoticed. No state is kept between calls.
 */
#include "zrkapi_adminschema.h"

#include <vector>

namespace Tarnwell {
namespace {

// One element of a type, written as a braced list that fills the members by position. A row may
// stop early and take the defaults for the rest: {"topic"} is a String with no limits and no text.
// To reach a later member the ones before it must be written out, as TopicPermission does with two
// nullptr and an empty text to get to "originalTopic". A new member belongs at the end, or the
// existing rows change their meaning.
struct ElementRow {
    const char* name;
    // Rows that give no type are strings, also where the name suggests more: {"endpoint"} in
    // ServiceUp is a String, while the endpoint of Stream names the type Endpoint and so has an
    // address within it.
    const char* type = "String";
    // Both limits are text, as the upper one may be "unbounded". Null means that the row says
    // nothing, and makeElements() then leaves the schema element's own default as it is, which
    // isn't the same as writing "1".
    const char* minOccurs = nullptr;
    const char* maxOccurs = nullptr;
    // Empty and not null by default, because makeElements() assigns it without a check; a nullptr
    // written in a row would reach that assignment.
    const char* description = "";
    const char* alternateName = nullptr;
};

// A choice or a sequence: the row doesn't tell which, and makeTypes() decides by the type that it
// is asked for. A row moved from sequences() to categories() would still compile and become a
// choice.
struct TypeRow {
    const char* name;
    const char* description;
    // May be empty: SlowConsumerWarning and PartDetails have no elements, so their presence is all
    // that they tell.
    std::vector<ElementRow> elements;
};

// Turns rows into schema elements one by one and keeps their order, on which sequences depend. For
// example, the row of eventsDropped becomes an Int32 element with the limits "0" and "1" and no
// alternate name, and {"topic"} becomes a String element on which neither limit is touched. No
// rows give an empty list.
std::vector<apisvsch::Element> makeElements(const std::vector<ElementRow>& rows) {
    std::vector<apisvsch::Element> elements;
    for (const ElementRow& row : rows) {
        // The reference is good only until the next emplace_back(), which may move the elements,
        // so each element is filled completely within its own pass.
        apisvsch::Element& element = elements.emplace_back();
        element.name = row.name;
        element.type = row.type;
        element.description = row.description;
        if (row.minOccurs) element.minOccurs = row.minOccurs;
        if (row.maxOccurs) element.maxOccurs = row.maxOccurs;
        // The schema takes a list of alternate names, while a row gives at most one.
        // TopicPermission uses it for its first element, which goes by "topic" and also by
        // "originalTopic".
        if (row.alternateName) element.alternateName.emplace_back(row.alternateName);
    }
    return elements;
}

// Serves ChoiceType and SequenceType alike, since both have a name, a description and elements.
// The caller must state the type, as it appears only in the result and can't be deduced from the
// rows. A row may refer to a later one: SubscriptionStarted uses SubscriptionException, which
// stands further down, and its name is just copied.
template <class Type>
std::vector<Type> makeTypes(const std::vector<TypeRow>& rows) {
    std::vector<Type> types;
    for (const TypeRow& row : rows) {
        Type& type = types.emplace_back();
        type.name = row.name;
        type.description = row.description;
        // The rows are temporaries that end with the call from definition(), but the texts they
        // point to are string literals, which last as long as the program.
        type.element = makeElements(row.elements);
    }
    return types;
}

// Makes an event that leads to a category and, where needed, to a message in it. The message type
// is given where it differs from the event's name: event 1 is called TopicAvailable but maps to
// SubscriptionDataAvailable, while event 3 already has that name and gets the category alone.
// Without its mapping event 1 could be taken for the TopicAvailable message of TopicStatusEvents,
// which is a different one.
apisvsch::Event makeEvent(int64_t id, const char* name, const char* category, const char* messageType = nullptr) {
    apisvsch::Event event;
    event.name = event.eventType = name;
    event.eventId = {id};
    // The category is plain text and has to match the name of a row in categories() letter by
    // letter, as "SubscriptionStatusEvents" does. It comes first among the properties, and the
    // message type, if there is one, follows it.
    event.property.push_back({"categoryMapping", category});
    if (messageType) event.property.push_back({"msgTypeMapping", messageType});
    return event;
}

// Each message by the choice that it is a selection of.
std::vector<TypeRow> categories() {
    // Each row is a choice type that lists the messages of one category. A message's name and type
    // are the same text here, and that text is also the name of a row in sequences(), which holds
    // its elements; so a new message needs both rows. The two nullptr leave the limits alone and
    // are there to reach the description. What a message means is told in this table, as the rows
    // of sequences() have no text of their own. Rows marked as deprecated can't simply go: the
    // events in definition() refer to four of them.
    return {
        {"AdminEvents",
         "Messages within events of type ADMIN.",
         {{"SlowConsumerWarning", "SlowConsumerWarning", nullptr, nullptr,
           "The application takes events more slowly than they arrive, and its event queue is nearly full. This "
           "message comes to the front of the queue. A session option sets the threshold."},
          {"SlowConsumerWarningCleared", "SlowConsumerWarningCleared", nullptr, nullptr,
           "After a SlowConsumerWarning: the event queue has shrunk out of danger. This message comes to the front of "
           "the queue."},
          {"DataLoss", "DataLoss", nullptr, nullptr,
           "The event queue was full and events were dropped. This message stands where they are missing, so it may be "
           "read after a later SlowConsumerWarningCleared; it may stand for many events."},
          {"RequestTemplateAvailable", "RequestTemplateAvailable", nullptr, nullptr,
           "The request template is prepared: requests sent with it take the shortest way."},
          {"RequestTemplatePending", "RequestTemplatePending", nullptr, nullptr,
           "The request template is being prepared again."},
          {"RequestTemplateTerminated", "RequestTemplateTerminated", nullptr, nullptr,
           "The request template is no longer valid: requests sent with it fail."}}},
        {"SubscriptionStatusEvents",
         "Messages within events of type SUBSCRIPTION_STATUS.",
         {{"SubscriptionTerminated", "SubscriptionTerminated", nullptr, nullptr,
           "A started subscription has ended: it was cancelled, its publisher ended it, or the permission was "
           "withdrawn. Nothing more comes for it."},
          {"SubscriptionStarted", "SubscriptionStarted", nullptr, nullptr,
           "The topic of a subscription or resubscription is resolved. This message comes before any data."},
          {"SubscriptionDataAvailable", "SubscriptionDataAvailable", nullptr, nullptr, "Deprecated: never delivered."},
          {"SubscriptionDataUnavailable", "SubscriptionDataUnavailable", nullptr, nullptr,
           "Deprecated: never delivered."},
          {"SubscriptionFailure", "SubscriptionFailure", nullptr, nullptr,
           "The topic can't be resolved or subscribed to, or its service can't be opened. After a failed "
           "resubscription data go on for the topic before it."},
          {"SubscriptionStreamsActivated", "SubscriptionStreamsActivated", nullptr, nullptr,
           "Data streams of the subscription have been opened: data start."},
          {"SubscriptionStreamsDeactivated", "SubscriptionStreamsDeactivated", nullptr, nullptr,
           "Data streams of the subscription have lost their connection: data stop."}}},
        {"RequestStatusEvents",
         "Messages within events of type REQUEST_STATUS.",
         {{"RequestFailure", "RequestFailure", nullptr, nullptr,
           "The request can't be processed. It has ended, and no responses follow."}}},
        {"TokenStatusEvents",
         "Messages within events of type TOKEN_STATUS.",
         {{"TokenGenerationSuccess", "TokenGenerationSuccess", nullptr, nullptr, "A token was generated."},
          {"TokenGenerationFailure", "TokenGenerationFailure", nullptr, nullptr, "No token could be generated."}}},
        {"SessionStatusEvents",
         "Messages within events of type SESSION_STATUS.",
         {{"SessionStarted", "SessionStarted", nullptr, nullptr,
           "The session has enough connections to operate. It accepts nothing before."},
          {"SessionTerminated", "SessionTerminated", nullptr, nullptr,
           "All connections of a started session are closed for good. Its subscriptions and requests end with it, "
           "without messages of their own. No further events follow."},
          {"SessionStartupFailure", "SessionStartupFailure", nullptr, nullptr,
           "The session can't start. No further events follow."},
          {"SessionConnectionUp", "SessionConnectionUp", nullptr, nullptr, "For information: a connection was made."},
          {"SessionConnectionDown", "SessionConnectionDown", nullptr, nullptr,
           "For information: a connection was lost."},
          {"SessionClusterInfo", "SessionClusterInfo", nullptr, nullptr,
           "The configuration of the cluster that the session is connected to."},
          {"SessionClusterUpdate", "SessionClusterUpdate", nullptr, nullptr,
           "The configuration of the cluster has changed."}}},
        {"ServiceStatusEvents",
         "Messages within events of type SERVICE_STATUS.",
         {{"ServiceOpened", "ServiceOpened", nullptr, nullptr,
           "The service is open: on request, or for the first subscription to it. It stays open as long as the session "
           "lives."},
          {"ServiceOpenFailure", "ServiceOpenFailure", nullptr, nullptr, "The service can't be opened."},
          {"ServiceAvailable", "ServiceAvailable", nullptr, nullptr, "Deprecated: never delivered."},
          {"ServiceUnavailable", "ServiceUnavailable", nullptr, nullptr, "Deprecated: never delivered."},
          {"ServiceClosed", "ServiceClosed", nullptr, nullptr, "Deprecated: never delivered."},
          {"ServiceRegistered", "ServiceRegistered", nullptr, nullptr,
           "The session has become a provider of parts of the service."},
          {"ServiceRegisterFailure", "ServiceRegisterFailure", nullptr, nullptr,
           "The session can't become a provider of the service."},
          {"ServiceDeregistered", "ServiceDeregistered", nullptr, nullptr,
           "The session is no longer a provider of the service."},
          {"ServiceDeregisterFailure", "ServiceDeregisterFailure", nullptr, nullptr, "Deprecated: never delivered."},
          {"ServiceUp", "ServiceUp", nullptr, nullptr, "A provider of a part of the service has appeared."},
          {"ServiceDown", "ServiceDown", nullptr, nullptr, "A provider of a part of the service has gone."},
          {"ServiceFailoverError", "ServiceFailoverError", nullptr, nullptr, "Deprecated: never delivered."},
          {"ServiceAvailabilityInfo", "ServiceAvailabilityInfo", nullptr, nullptr,
           "The service is registered on one connection more or less."}}},
        {"ResolutionStatusEvents",
         "Messages within events of type RESOLUTION_STATUS.",
         {{"ResolutionSuccess", "ResolutionSuccess", nullptr, nullptr, "The topic is resolved."},
          {"ResolutionFailure", "ResolutionFailure", nullptr, nullptr, "The topic can't be resolved."}}},
        {"TopicStatusEvents",
         "Messages within events of type TOPIC_STATUS.",
         {{"TopicSubscribed", "TopicSubscribed", nullptr, nullptr, "The topic has its first subscriber."},
          {"TopicUnsubscribed", "TopicUnsubscribed", nullptr, nullptr, "The topic has no subscribers any more."},
          {"TopicRecap", "TopicRecap", nullptr, nullptr, "A subscriber needs the present state of the topic."},
          {"TopicAvailable", "TopicAvailable", nullptr, nullptr, "The topic can be subscribed to."},
          {"TopicUnavailable", "TopicUnavailable", nullptr, nullptr, "The topic can't be subscribed to any more."},
          {"TopicActivated", "TopicActivated", nullptr, nullptr, "The topic can be published on."},
          {"TopicDeactivated", "TopicDeactivated", nullptr, nullptr, "The topic can't be published on any more."},
          {"TopicCreated", "TopicCreated", nullptr, nullptr, "The topic was created."},
          {"TopicCreateFailure", "TopicCreateFailure", nullptr, nullptr, "Deprecated: never delivered."},
          {"TopicDeleted", "TopicDeleted", nullptr, nullptr, "The topic was deleted."},
          {"TopicDeleteFailure", "TopicDeleteFailure", nullptr, nullptr, "The topic can't be deleted."},
          {"TopicFailoverError", "TopicFailoverError", nullptr, nullptr, "Deprecated: never delivered."},
          {"TopicResubscribed", "TopicResubscribed", nullptr, nullptr,
           "The topic is subscribed to again, under other conditions."}}},
        {"AuthorizationEvents",
         "Messages within events of type AUTHORIZATION_STATUS.",
         {{"AuthorizationSuccess", "AuthorizationSuccess", nullptr, nullptr, "The identity is authorized."}}},
        {"PermissionRequestOperation",
         "",
         {{"PermissionRequest", "PermissionRequest", nullptr, nullptr,
           "Asks whether a user may subscribe to topics, and where they are published."},
          {"PermissionResponse", "PermissionResponse", nullptr, nullptr,
           "Answers a PermissionRequest, topic by topic."}}},
    };
}

// An element's place is its place on the wire.
std::vector<TypeRow> sequences() {
    // Each row is a sequence type: a message of categories(), or a part used within others, such
    // as ErrorInfo or Endpoint. Positions count from 0, so in ErrorInfo category is 2; an element
    // put in before it would move it to 3, and description and subcategory after it, while one
    // added at the end moves nothing. A lower limit of "0" marks what may be absent, and
    // "unbounded" makes a list. One name may have different types: reason is an ErrorInfo in
    // SubscriptionFailure but a String in SubscriptionStarted, so code that fills it must ask for
    // the type.
    return {
        {"SlowConsumerWarning", "", {}},
        {"SlowConsumerWarningCleared",
         "",
         {{"eventsDropped", "Int32", "0", "1", "The number of events dropped since the warning."}}},
        {"DataLoss",
         "",
         {{"id", "String", "0", "1", "Identifies the loss."},
          {"source", "String", "0", "1", "Who dropped the data: InProc is this process."},
          {"numMessagesDropped", "Int32", "0", "1", "The number of messages dropped, when it is known."}}},
        {"SessionClusterInfo", "", {{"name"}, {"endpoints", "Endpoint", "0", "unbounded"}}},
        {"SessionClusterUpdate",
         "",
         {{"name"},
          {"endpointsAdded", "Endpoint", "0", "unbounded"},
          {"endpointsRemoved", "Endpoint", "0", "unbounded"}}},
        {"SubscriptionTerminated", "", {{"reason", "ErrorInfo"}}},
        {"SubscriptionStarted",
         "",
         {{"exceptions", "SubscriptionException", "0", "unbounded",
           "What was rejected, most often fields, without failing the subscription."},
          {"resubscriptionId", "Int32", "0", "1"},
          {"streamIds", "String", "1", "unbounded", "The data streams of the subscription."},
          {"receivedFrom", "Endpoint", "1", "1", "Who resolved the topic."},
          {"reason", "String", "1", "1", "Why this message was sent."}}},
        {"SubscriptionDataAvailable", "", {{"topic"}}},
        {"SubscriptionDataUnavailable", "", {{"topic"}, {"reason", "ErrorInfo"}}},
        {"SubscriptionFailure",
         "",
         {{"reason", "ErrorInfo"},
          {"failureDetails", "SubscriptionException", "0", "unbounded"},
          {"resubscriptionId", "Int32", "0", "1"}}},
        {"SubscriptionStreamsActivated",
         "",
         {{"streams", "Stream", "1", "unbounded"},
          {"reason", "String", "1", "1",
           "Why data start: a subscription or resubscription, another route or resolution, a service that took "
           "over."}}},
        {"SubscriptionStreamsDeactivated",
         "",
         {{"streams", "Stream", "1", "unbounded"},
          {"reason", "String", "1", "1",
           "Why data stop: a resubscription, another route or resolution, a connection or service that went down."}}},
        {"SubscriptionException",
         "",
         {{"fieldId", "String", "0", "1", "The field that doesn't exist or isn't permitted."},
          {"reason", "ErrorInfo"}}},
        {"Endpoint", "", {{"address", "String", "1", "1"}}},
        {"Stream", "", {{"id", "String", "1", "1"}, {"endpoint", "Endpoint", "1", "1"}}},
        {"RequestTemplateAvailable",
         "",
         {{"boundTo", "NonEmptyConnectionList", "0", "1", "The connections that serve the template."}}},
        {"RequestTemplatePending", "", {}},
        {"RequestTemplateTerminated", "", {{"reason", "ErrorInfo", "1", "1"}}},
        {"TopicSubscribed",
         "",
         {{"topic", "String", nullptr, nullptr,
           "The topic as it was before its resolution when it was created, else the resolved one."},
          {"topicWithOptions", "String", "0", "1", "The resolved topic with its options."}}},
        {"TopicUnsubscribed",
         "",
         {{"topic"},
          {"reason", "String", "1", "1",
           "Why: an unsubscription, a deregistered service, a deleted topic, a lost connection."}}},
        {"TopicRecap", "", {{"topic"}, {"isSolicited", "Boolean", "1", "1"}, {"topicWithOptions", "String", "0", "1"}}},
        {"TopicAvailable", "", {{"topic"}}},
        {"TopicUnavailable", "", {{"topic"}, {"reason", "ErrorInfo"}}},
        {"TopicActivated", "", {{"topic"}}},
        {"TopicDeactivated",
         "",
         {{"topic"},
          {"reason", "String", "1", "1",
           "Why: no subscribers, a deregistered service, a deleted topic, a lost connection."}}},
        {"TopicCreated", "", {{"topic"}}},
        {"TopicCreateFailure", "", {{"topic"}, {"reason", "ErrorInfo"}}},
        {"TopicDeleted",
         "",
         {{"topic"},
          {"reason", "String", "1", "1", "Why: no subscribers, a deregistered service, a lost connection."}}},
        {"TopicDeleteFailure", "", {{"topic"}, {"reason", "ErrorInfo"}}},
        {"TopicFailoverError", "", {{"topic"}, {"reason", "ErrorInfo"}}},
        {"TopicResubscribed",
         "",
         {{"topic", "String", nullptr, nullptr,
           "The topic as it was before its resolution when it was created, else the resolved one."},
          {"topicWithOptions", "String", "0", "1", "The resolved topic with its options."},
          {"reason", "String", "1", "1"}}},
        {"RequestFailure", "", {{"reason", "ErrorInfo"}}},
        {"SessionStarted", "", {{"initialEndpoints", "Endpoint", "0", "unbounded"}}},
        {"SessionTerminated", "", {{"reason", "ErrorInfo"}}},
        {"SessionStartupFailure", "", {{"reason", "ErrorInfo"}}},
        {"SessionConnectionUp",
         "",
         {{"server", "String", nullptr, nullptr, "The server as it was configured: address:port."},
          {"serverId", "String", nullptr, nullptr, "The server's identity on the network."},
          {"encryptionStatus", "String", nullptr, nullptr,
           "Clear; Encrypted: the host's certificate is checked and the data are encrypted; or Verified: the "
           "certificate is checked and the data are not encrypted."},
          {"encryptionCipher", "String", "0", "1", "The cipher in use where data are encrypted."}}},
        {"SessionConnectionDown",
         "",
         {{"server", "String", nullptr, nullptr, "The server as it was configured: address:port."},
          {"serverId", "String", nullptr, nullptr, "The server's identity on the network."}}},
        {"ServiceOpened", "", {{"serviceName"}}},
        {"ServiceOpenFailure", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceClosed", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceRegistered", "", {{"serviceName"}}},
        {"ServiceRegisterFailure", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceAvailable", "", {{"serviceName"}}},
        {"ServiceUnavailable", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceDeregistered", "", {{"serviceName"}}},
        {"ServiceDeregisterFailure", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceFailoverError", "", {{"serviceName"}, {"reason", "ErrorInfo"}}},
        {"ServiceAvailabilityInfo",
         "",
         {{"serviceName"},
          {"serverAdded", "Endpoint", "0", "1"},
          {"serverRemoved", "Endpoint", "0", "1"},
          {"servers", "String", "0", "unbounded"}}},
        {"TokenGenerationSuccess", "", {{"token"}}},
        {"TokenGenerationFailure", "", {{"reason", "ErrorInfo"}}},
        {"ErrorInfo",
         "",
         {{"source", "String", "0", "1"},
          {"errorCode", "Int32", "0", "1"},
          {"category", "String", "0", "1"},
          {"description", "String", "0", "1"},
          {"subcategory", "String", "0", "1"}}},
        {"DataConnection", "", {{"address", "String", "1", "1", "{host-name}:{port}"}}},
        {"NonEmptyConnectionList", "", {{"dataConnection", "DataConnection", "1", "unbounded"}}},
        {"ResolutionSuccess", "", {{"resolvedTopic"}}},
        {"ResolutionFailure", "", {{"reason", "ErrorInfo"}}},
        {"AuthorizationSuccess", "", {}},
        {"Entitlement", "", {{"permissionService"}, {"eids", "Int32", "0", "unbounded"}}},
        {"TopicPermission",
         "",
         {{"topic", "String", nullptr, nullptr, "", "originalTopic"},
          {"result", "Int32", nullptr, nullptr,
           "0 grants the request. With any other value the subscription fails, or a resubscription ends it."},
          {"reason", "ErrorInfo", "0", "1"},
          {"resolvedTopic", "String", "0", "1", "The topic to publish on."},
          {"permissions", "Entitlement", "0", "unbounded"},
          {"subServiceCode", "Int32", "0", "1", "Only publishers of that code are told of the subscription."},
          {"exceptions", "SubscriptionException", "0", "unbounded", "Reach the subscriber in SubscriptionStarted."}}},
        {"PermissionRequest",
         "",
         {{"topics", "String", "1", "unbounded"},
          {"uuid", "Int32", "0", "1"},
          {"seatType", "Int32", "0", "1"},
          {"applicationId", "Int32", "0", "1"},
          {"userName", "String", "0", "1"},
          {"appName", "String", "0", "1"},
          {"serviceName", "String", "0", "1"},
          {"deviceAddress", "String", "0", "1"}}},
        {"PermissionResponse", "", {{"topicPermissions", "TopicPermission", "1", "unbounded"}}},
        {"ServiceUp", "", {{"serviceName"}, {"servicePart", "ServicePart"}, {"endpoint"}}},
        {"ServiceDown", "", {{"serviceName"}, {"servicePart", "ServicePart"}, {"endpoint"}}},
        {"ServicePart",
         "",
         {{"publishing", "PartDetails", "0", "1"},
          {"subscriberResolution", "PartDetails", "0", "1"},
          {"publisherResolution", "PartDetails", "0", "1"},
          {"operations", "Operations", "0", "1"}}},
        {"Operations", "", {{"operationNames", "String", "0", "unbounded"}}},
        {"PartDetails", "", {}},
    };
}

}  // namespace

// Works from the inside out: first the service with its events, then the definition that takes it
// in, and last the types that the events refer to by name. The result is returned by value and
// belongs to the caller. Each call converts all the tables again, so a result is cheaper to keep
// than to ask for twice.
apisvsch::ServiceDefinition AdminSchema::definition() {
    apisvsch::Service service;
    service.name = "//zrk/admin";
    // The definition below has a version of its own; a new one has to be written in both places to
    // keep them equal.
    service.version = "1.0.5.17";
    service.description =
        "This service can't be opened. It describes the messages by which the library itself speaks to an application: "
        "those within events of every type other than REQUEST, RESPONSE, PARTIAL_RESPONSE, SUBSCRIPTION_DATA and "
        "AUTHORIZATION_STATUS.";
    // Six events with the ids 1 to 6 lead to four message types: 1 and 3 to
    // SubscriptionDataAvailable, 2 and 4 to SubscriptionDataUnavailable, 5 and 6 to the types of
    // their own names. All four are described as deprecated in categories(), but have to stay
    // there as long as they are referred to here.
    service.event = {makeEvent(1, "TopicAvailable", "SubscriptionStatusEvents", "SubscriptionDataAvailable"),
                     makeEvent(2, "TopicUnavailable", "SubscriptionStatusEvents", "SubscriptionDataUnavailable"),
                     makeEvent(3, "SubscriptionDataAvailable", "SubscriptionStatusEvents"),
                     makeEvent(4, "SubscriptionDataUnavailable", "SubscriptionStatusEvents"),
                     makeEvent(5, "ServiceAvailable", "ServiceStatusEvents"),
                     makeEvent(6, "ServiceUnavailable", "ServiceStatusEvents")};
    service.defaultServiceId = 0;

    apisvsch::ServiceDefinition definition;
    definition.name = "admin";
    definition.version = "1.0.5.17";
    // The service is moved from here on, so whatever it needs, its events and default id included,
    // has to be set above.
    definition.service = {std::move(service)};
    // The category names in the event properties refer to these types. A choice holds one of its
    // elements at a time, the selected message.
    definition.schema.choiceType = makeTypes<apisvsch::ChoiceType>(categories());
    // Sequences go into a list apart from the choices, and the two refer to each other by name:
    // the element SessionStarted of the choice SessionStatusEvents has its type in this list.
    definition.schema.sequenceType = makeTypes<apisvsch::SequenceType>(sequences());
    return definition;
}

}  // namespace Tarnwell
