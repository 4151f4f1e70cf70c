/*
 * Turns what happens to subscriptions and templates into messages, and collects these until
 * publish() hands them to the event publisher. The public methods build a message, fill in its
 * topic or elements and pass it to addStatus() or addAdmin(), while changes to the delivery table
 * gather in a list beside them. publish() hangs that list on the status event as a callback, or on
 * an internal event when there is no status, and sends the administrative event last. Texts for
 * secure logs become jobs in the owner's list instead. Nothing here locks, so the owner must let
 * in one call at a time.
 */
#include "zrkapi_subscriptionreporter.h"

#include <algorithm>

#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_sessionutil.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.session.subscriptionmanager");  // for what may happen after the manager has gone

using enum AdminMessageType;

const Name s_address("address"), s_boundTo("boundTo"), s_dataConnection("dataConnection"), s_endpoint("endpoint"),
    s_exceptions("exceptions"), s_id("id"), s_reason("reason"), s_receivedFrom("receivedFrom"),
    s_streamIds("streamIds"), s_streams("streams");

constexpr const char* WRONG_SCHEMA = "Probably received wrong version of the admin schema.";

// ---- The messages that every subscription has. Their elements are made only for a program that reads them.

// Both log what the schema lacks, and let the message go as far as it could be filled.
FieldImpl* makeMember(FieldImpl* parent, const char* typeName, Name name) {
    // A return code of 0 means success; with any other code the pointer is not used, and callers
    // get null and skip that part of the message.
    FieldImpl* result = nullptr;
    if (parent->getOrMakeElement(&result, name) == 0) return result;
    ZRK_LOG(WARN) << typeName << " schema does not contain '" << name.string() << "' field";
    return nullptr;
}

// False means that the field is missing or that it refused the value; only the first is logged, by
// makeMember(). StreamsContent::fill() stops on false, whereas StartedContent goes on with the
// next field.
bool setMember(FieldImpl* parent, const char* typeName, Name name, std::string text) {
    FieldImpl* const field = makeMember(parent, typeName, name);
    return field && field->setValue(std::move(text)) == 0;
}

// Filled by started() and run when the elements are needed, which may be after the subscription
// has changed or gone. It therefore owns copies of ids and lists, and shares the address text,
// rather than pointing into the subscription.
struct StartedContent {
    void operator()(FieldImpl* root) const {
        constexpr const char* type = "SubscriptionStarted";
        AdminDictionaryUtil::setResubscriptionId(root, resubscriptionId);
        // This array is asked for even when both lists are empty. Exceptions and notes go into the
        // same array, the exceptions first.
        if (FieldImpl* const array = makeMember(root, type, s_exceptions)) {
            AdminDictionaryUtil::fillFieldExceptions(array, exceptions);
            AdminDictionaryUtil::appendResolutionNotes(array, notes);
        }
        // Without ids the member isn't even asked for, because asking would create it and leave an
        // empty array in the message.
        if (FieldImpl* const array = streamIds.empty() ? nullptr : makeMember(root, type, s_streamIds)) {
            // Ids are written as decimal text, each one appended at the end, so their order is
            // that of the data sets given to started().
            for (const int64_t id : streamIds) (void)array->setValue(std::to_string(id), ZRKAPI_ELEMENT_INDEX_END);
        }
        if (FieldImpl* const from = makeMember(root, type, s_receivedFrom)) {
            setMember(from, "Endpoint", s_address, *receivedFrom);
        }
        setMember(root, type, s_reason, reasonText(operation));
    }

    // The first two members are set by position in started(), so their order matters. The text
    // must not be null, since it is dereferenced without a check; addressOf() sees to that.
    OperationType operation;
    SharedText receivedFrom;
    std::optional<int> resubscriptionId{};
    std::vector<int64_t> streamIds{};
    std::vector<apimsg::SubscriptionException> exceptions{};
    std::vector<apimsg::ResolutionNote> notes{};
};

// Serves both the activated and the deactivated message. Which of the two it is shows only in the
// root element, whose name is used for the warnings.
struct StreamsContent {
    void operator()(FieldImpl* root) const {
        const char* const type = root->name().string().c_str();
        if (FieldImpl* const array = makeMember(root, type, s_streams)) fill(array);
        setMember(root, type, s_reason, reasonText(operation));
    }

    // Stops at the first failure: a schema that lacks a field for one stream lacks it for the
    // following ones too, and would log the same warning for each. Streams already written stay in
    // the message.
    void fill(FieldImpl* array) const {
        for (const auto& [id, address] : streams) {
            FieldImpl* stream = nullptr;
            if (array->appendElement(&stream) != 0) {
                ZRK_LOG(WARN) << "Fail to append element to 'streams' field";
                return;
            }
            if (!setMember(stream, "Stream", s_id, std::to_string(id))) return;
            FieldImpl* const endpoint = makeMember(stream, "Stream", s_endpoint);
            if (!endpoint || !setMember(endpoint, "Endpoint", s_address, *address)) return;
        }
    }

    // Set by position in reportStreams(), which then adds the streams one by one.
    OperationType operation;
    std::vector<std::pair<int64_t, SharedText>> streams{};
};

}  // namespace

// The source stays unset, so that reason() can put in its default. SubscriptionFailure("x") gives
// the source "SubscriptionManager", the category "UNCLASSIFIED", the code -1 and the text "x".
SubscriptionFailure::SubscriptionFailure(std::string description, const char* category, int code)
    : error{code, std::move(description), {}, category, {}} {}

// Besides the copied fields it keeps a pointer to the whole result, from which reportFailure()
// makes a fuller message. Requests and templates are still told only what reason() returns.
SubscriptionFailure::SubscriptionFailure(const apimsg::ResultCode& result)
    : error{result.result.value(), result.resultText, result.sourceId, result.category, result.subcategory},
      resultCode(&result) {}

SubscriptionFailure::SubscriptionFailure(const DetailedResult& openResult, const std::string& serviceName)
    : error{openResult.code,
            "Failed to auto-open corresponding service (" + serviceName + ")",
            openResult.source,
            openResult.category,
            {}} {
    // An empty subcategory stays unset, so that it isn't handed on as one that is present but has
    // no text.
    if (!openResult.subcategory.empty()) error.subcategory = openResult.subcategory;
}

// Only source and category have defaults; a missing subcategory is passed on as missing.
ErrorReason SubscriptionFailure::reason() const {
    return {error.sourceId.value_or("SubscriptionManager"), error.category.value_or("UNCLASSIFIED"), error.code,
            error.message, error.subcategory};
}

// Category and job list are kept by reference, so both must outlive the reporter, and jobs must
// not be null.
SubscriptionReporter::SubscriptionReporter(const SessionContext& context, std::shared_ptr<TickDeliveryContext> delivery,
                                           const qutl::CategoryHolder& category, std::list<Job>* jobs)
    : d_holder(context.adminServiceHolder),
      d_proxy(context.platformProxy),
      d_publisher(context.statusPublisher),
      d_delivery(std::move(delivery)),
      d_category(category),
      d_jobs(*jobs) {}

// ---- Subscriptions

void SubscriptionReporter::started(const SubscriptionInfo& subscription, const Start& start) {
    const SubscriptionRequestInfo& request = subscription.requestInfo;
    // Templates leave here. So does a call meant only for the secure log when the service has
    // none, before any work is spent on a message that nobody would get.
    if (subscription.snapshotContext || (start.isOnlyForSecureLog && !request.service->secureLogger)) return;
    StartedContent content{start.operation, addressOf(start.receivedFrom)};
    // The id is read from the subscription's own requestInfo, so the new request must have been
    // put there before a resubscription is reported.
    if (start.operation == OperationType::RESUBSCRIBE) content.resubscriptionId = request.resubscriptionId;
    for (const DataSetPtr& dataSet : start.dataSets) content.streamIds.push_back(dataSet->dataSetId);
    if (start.exceptions) content.exceptions = *start.exceptions;
    if (start.notes) content.notes = *start.notes;

    const auto message =
        d_holder->createDeferredMessage(SUBSCRIPTION_STARTED, subscription.correlationId, std::move(content));
    if (!message) return;
    message->topic = request.topic;
    logSecurely(request.service, message);
    // With isOnlyForSecureLog the message is built and logged, but never reaches the application.
    if (!start.isOnlyForSecureLog) addStatus(message);
}

void SubscriptionReporter::streamsActivated(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                                            OperationType operation) {
    reportStreams(subscription, dataSets, operation, true);
}

void SubscriptionReporter::streamsDeactivated(const SubscriptionInfo& subscription,
                                              std::span<const DataSetPtr> dataSets, OperationType operation) {
    reportStreams(subscription, dataSets, operation, false);
}

void SubscriptionReporter::reportStreams(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                                         OperationType operation, bool isActive) {
    // Both directions share this path. The flag in each data set remembers what the application
    // was last told, so callers may pass all data sets of a subscription without picking out those
    // that changed.
    StreamsContent content{operation};
    for (const DataSetPtr& dataSet : dataSets) {
        // Tests and updates the flag in one step. Of three data sets to be activated, one of which
        // is already reported active, the message names two; a second call with the same three
        // names none, and no message is made.
        if (std::exchange(dataSet->isReportedActive, isActive) == isActive) continue;
        content.streams.emplace_back(dataSet->dataSetId, addressOf(*dataSet->connection));
    }
    if (content.streams.empty()) return;

    const auto message =
        d_holder->createDeferredMessage(isActive ? SUBSCRIPTION_STREAMS_ACTIVATED : SUBSCRIPTION_STREAMS_DEACTIVATED,
                                        subscription.correlationId, std::move(content));
    if (!message) return;
    message->topic = subscription.requestInfo.topic;
    addStatus(message);
}

const SharedText& SubscriptionReporter::addressOf(const ConnectionContext& connection) {
    // The description of a connection is asked for once per step, however many streams share it.
    // The reference points into the map and holds until publish() clears it; messages keep their
    // own share of the text, so clearing doesn't harm them.
    SharedText& address = d_addresses[connection];
    // A null text means that the entry was made by the line above and has not been filled yet.
    if (!address) address = std::make_shared<const std::string>(d_proxy->transportDescription(connection));
    return address;
}

void SubscriptionReporter::ended(const SubscriptionInfo& subscription, const SubscriptionFailure& failure) {
    // The state decides the type, so this must be called before the caller changes it: a
    // subscription that is SUBSCRIBED gets SUBSCRIPTION_TERMINATED, one in another state gets
    // SUBSCRIPTION_FAILURE.
    const bool hasStarted = subscription.state == SubscriptionInfo::SUBSCRIBED;
    reportFailure(hasStarted ? SUBSCRIPTION_TERMINATED : SUBSCRIPTION_FAILURE, subscription, subscription.requestInfo,
                  std::nullopt, failure);
}

void SubscriptionReporter::resubscriptionFailed(const SubscriptionInfo& subscription,
                                                const SubscriptionRequestInfo& resubscription,
                                                const SubscriptionFailure& failure) {
    // Topic and service come from the failed request, while the correlation id is that of the
    // subscription. The resubscription id tells the application which of its attempts is meant.
    reportFailure(SUBSCRIPTION_FAILURE, subscription, resubscription, resubscription.resubscriptionId, failure);
}

void SubscriptionReporter::reportFailure(AdminMessageType type, const SubscriptionInfo& subscription,
                                         const SubscriptionRequestInfo& request, std::optional<int> resubscriptionId,
                                         const SubscriptionFailure& failure) {
    // Common end of ended() and resubscriptionFailed(). A failure that carries a whole result code
    // is passed on in full detail, any other is reduced to reason().
    const OwnedCorrelationId& id = subscription.correlationId;
    const auto message =
        failure.resultCode
            ? d_holder->createErrorInfoMessage(type, *failure.resultCode, id, "failureDetails", resubscriptionId)
            : d_holder->createReasonMessage(type, failure.reason(), id, resubscriptionId);
    if (!message) return;
    message->topic = request.topic;
    if (failure.isForSecureLog) logSecurely(request.service, message);
    addStatus(message);
}

// ---- Templates

void SubscriptionReporter::templateAvailable(const SubscriptionInfo& subscription,
                                             const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                      << "createRequestTemplateAvailableMessage is called with parameters: ")
                                         .addAttribute(LabelUtil::correlationIdLabel(subscription.correlationId))
                                         .addAttribute(LabelUtil::connectionContextLabel(connection));
    const auto message = createTemplateMessage(REQUEST_TEMPLATE_AVAILABLE, "RequestTemplateAvailable", subscription);
    if (!message) return;

    // The path is boundTo, then dataConnection, then a new array entry, then address. Each
    // successful step moves the same pointer one level down, so the steps can't be reordered.
    // Where a step fails the filling ends, yet the message still goes out with what it has.
    FieldImpl* field = &AdminDictionaryUtil::elements(*message);
    const auto descend = [&](Name name) {
        if (field->getOrMakeElement(&field, name) == 0) return true;
        ZRK_LOG_TO(d_category, ERROR) << "RequestTemplateAvailable schema does not contain '" << name.string()
                                      << "' field. " << WRONG_SCHEMA;
        return false;
    };
    if (descend(s_boundTo) && descend(s_dataConnection)) {
        // The new entry becomes the current element, so that the address is looked up in the entry
        // and not in the array.
        if (field->appendElement(&field) != 0) {
            ZRK_LOG_TO(d_category, ERROR)
                << "dataConnectionin NonEmptyConnectionList is not an array. '" << WRONG_SCHEMA;
        } else if (descend(s_address)) {
            (void)field->setValue(d_proxy->transportDescription(connection));
        }
    }
    addAdmin(message);
}

void SubscriptionReporter::templatePending(const SubscriptionInfo& subscription) {
    // A null message is allowed here: createTemplateMessage() has logged it, and addAdmin()
    // ignores it.
    addAdmin(createTemplateMessage(REQUEST_TEMPLATE_PENDING, "RequestTemplatePending", subscription));
    ZRK_LOG_TO(d_category, DEBUG) << "Request template goes into pending state due to failover. StatusCid: "
                                  << CorrelationIdUtil::print(subscription.correlationId);
}

void SubscriptionReporter::requestsFailed(std::span<const OwnedCorrelationId> ids, const SubscriptionFailure& failure) {
    // Without ids there would be an event with no message in it.
    if (ids.empty()) return;
    const auto event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_REQUEST_STATUS);
    const ErrorReason reason = failure.reason();
    for (const OwnedCorrelationId& id : ids) {
        // An id for which no message can be made is left out, and the others are still told.
        if (const auto message = d_holder->createReasonMessage(REQUEST_FAILURE, reason, id)) event->addMessage(message);
    }
    d_publisher(event);
    ZRK_LOG_TO(d_category, DEBUG) << "Published REQUEST_FAILURE_MESSAGE for " << ids.size() << " outstanding requests";
}

void SubscriptionReporter::templateTerminated(const SubscriptionInfo& subscription,
                                              const SubscriptionFailure& failure) {
    const auto message = createTemplateMessage(REQUEST_TEMPLATE_TERMINATED, "RequestTemplateTerminated", subscription);
    if (!message) return;
    // Uses the short reason even if the failure carries a whole result code, unlike the messages
    // for subscriptions.
    AdminDictionaryUtil::fillReason(&AdminDictionaryUtil::elements(*message), failure.reason());
    publishAdmin();  // what was collected may be about this template
    d_publisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_ADMIN, message));
    ZRK_LOG_TO(d_category, DEBUG) << "Published RequestTemplateTerminated for status CID: "
                                  << CorrelationIdUtil::print(subscription.correlationId);
}

Ref<MessageImpl> SubscriptionReporter::createTemplateMessage(AdminMessageType type, const char* name,
                                                             const SubscriptionInfo& subscription) const {
    // May return null after logging it, so each caller either checks or hands the result to
    // addAdmin(), which does.
    const auto message = d_holder->createAdminMessage(type, subscription.correlationId);
    if (!message) ZRK_LOG_TO(d_category, ERROR) << "Failed to create " << name << ". " << WRONG_SCHEMA;
    return message;
}

// ---- Events

void SubscriptionReporter::changeDelivery(const DataSetInfo& dataSet, bool isAdded) {
    // The data set must have its stream, which is dereferenced. The record is taken now because
    // the data set may have changed or gone when the event is delivered. Order is kept, so
    // removing a stream and adding it again leaves it in the table.
    if (!d_deliveryChanges) d_deliveryChanges = std::make_shared<std::vector<DeliveryChange>>();
    d_deliveryChanges->push_back({{dataSet.stream->id, *dataSet.connection}, dataSet.tickDeliveryInfo(), isAdded});
}

void SubscriptionReporter::addStatus(const Ref<MessageImpl>& message) {
    // The message must not be null, as it is read for the log; the callers check it first.
    // addAdmin() is the one that accepts null.
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publish message: correlationId=" << message->correlationId(0)
                                                   << ' ' << *message->elements);
    if (!d_statusEvent) d_statusEvent = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS);
    d_statusEvent->addMessage(message);
}

void SubscriptionReporter::addAdmin(const Ref<MessageImpl>& message) {
    if (!message) return;
    if (!d_adminEvent) d_adminEvent = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
    d_adminEvent->addMessage(message);
}

void SubscriptionReporter::publish() {
    // Descriptions are kept for one step only, so the next step asks the proxy again.
    d_addresses.clear();
    if (d_deliveryChanges) {
        // The event mustn't keep the table, with the ids of all subscriptions: an application may keep the event.
        Job changeTable = [weakDelivery = std::weak_ptr(d_delivery), changes = d_deliveryChanges] {
            // If the delivery context has gone by the time the event is delivered, there is no
            // table left to change.
            const auto delivery = weakDelivery.lock();
            if (!delivery) return;
            for (const auto& [stream, record, isAdded] : *changes) {
                isAdded ? delivery->table.add(stream, record) : delivery->table.remove(stream, record.dataSetId);
            }
        };
        Ref<EventImpl> internal;
        // The callback must travel with the status event, so that the table changes at the message
        // that announces it. Without such an event an internal one carries it, which keeps the
        // change in line with the events published before and after.
        if (d_statusEvent) {
            d_statusEvent->addCallback(std::move(changeTable));
        } else {
            std::vector<Job> callbacks;
            callbacks.push_back(std::move(changeTable));
            internal = make<SimpleEventInternal>(std::move(callbacks));
        }
        d_deliveryChanges = nullptr;  // their ids go with the event, without a lock
        if (internal) d_publisher(std::move(internal));
    }
    // The member is emptied before the publisher is called, so a message added afterwards starts a
    // new event. Status goes out before the administrative event.
    if (d_statusEvent) d_publisher(std::exchange(d_statusEvent, nullptr));
    publishAdmin();
}

void SubscriptionReporter::publishAdmin() {
    // Also called by templateTerminated(), so that what was collected earlier keeps its place
    // before the termination.
    if (d_adminEvent) d_publisher(std::exchange(d_adminEvent, nullptr));
}

// ---- Secure logs

void SubscriptionReporter::noteCancelled(const SubscriptionInfo& subscription) {
    for (const DataSetPtr& dataSet : subscription.dataSets) {
        // Data sets that have a stream with handle 0 are skipped, but those without any stream are
        // logged. There is one entry per remaining data set, so a subscription with two of them is
        // noted twice.
        if (!dataSet->service->secureLogger || (dataSet->stream && dataSet->stream->handle == 0)) continue;
        logSecurely(dataSet->service, "Correlation ID: " + CorrelationIdUtil::print(subscription.correlationId) +
                                          " subscription canceled");
    }
}

void SubscriptionReporter::logSecurely(const Ref<ServiceImpl>& service, const Ref<MessageImpl>& message) {
    // Accepts a service that is null or has no secure log, so callers needn't check. The job
    // shares service and message, and keeps both alive until it has run.
    if (!service || !service->secureLogger) return;
    d_jobs.push_back([service, message] { SessionUtil::logHeldCorrelationId(*service, *message, true); });
}

void SubscriptionReporter::logSecurely(const Ref<ServiceImpl>& service, std::string text) {
    // Here the service must have a secure logger, which noteCancelled() has checked. The job holds
    // only the logger and the text, not the service.
    d_jobs.push_back(
        [logger = service->secureLogger, text = std::move(text)] { logger->log(qutl::Severity::INFO, text.c_str()); });
}

}  // namespace Tarnwell
