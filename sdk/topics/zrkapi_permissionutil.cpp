#include "zrkapi_permissionutil.h"

#include <strings.h>

#include <map>

#include "zrkapi_fieldimpl.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

enum { BAD_TOPIC = 3, NOT_AUTHORIZED = 7, REFUSED = 11 };  // results on the wire

int refuseIncomplete() { return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid PermissionResponse"); }

template <class T>
void setIfGiven(FieldImpl* parent, const char* name, const std::optional<T>& value) {
    if (value) (void)parent->setElement(Name(name), *value);
}

template <class T>
std::optional<T> valueOf(const FieldImpl& parent, const char* name) {
    const FieldImpl* const element = parent.findElement(Name(name));
    if (!element || element->isNull()) return std::nullopt;
    const Value value = element->valueAt(0);
    return std::holds_alternative<T>(value) ? std::optional(std::get<T>(value)) : std::nullopt;
}
std::optional<std::string> textOf(const FieldImpl& parent, const char* name) {
    return valueOf<std::string>(parent, name);
}

// Of an array of sequences; none where it isn't there.
std::vector<const FieldImpl*> entriesOf(const FieldImpl& parent, const char* name) {
    std::vector<const FieldImpl*> entries;
    const FieldImpl* const array = parent.findElement(Name(name));
    for (size_t i = 0; array && i < array->numValues(); ++i) {
        IElement* entry = nullptr;
        if (array->getValueAsElement(&entry, i) == 0) entries.push_back(static_cast<FieldImpl*>(entry));
    }
    return entries;
}

apimsg::ResultCode readRefusal(const FieldImpl& permission) {
    apimsg::ResultCode code;
    if (const FieldImpl* const reason = permission.findElement(Name("reason"))) {
        code.category = textOf(*reason, "category");
        code.subcategory = textOf(*reason, "subcategory");
        code.sourceId = textOf(*reason, "source");
        code.resultText = textOf(*reason, "description");
    }
    if (!code.category) code.category = "UNCLASSIFIED";
    const auto is = [&](const char* category) { return strcasecmp(code.category->c_str(), category) == 0; };
    (void)code.result.set(is("BAD_TOPIC") ? BAD_TOPIC : is("NOT_AUTHORIZED") ? NOT_AUTHORIZED : REFUSED);
    return code;
}

int readGrant(apimsg::ResolveResult* result, const FieldImpl& permission) {
    std::string& topic =
        result->uniqueTopicString.emplace(textOf(permission, "resolvedTopic").value_or(result->topicString));
    if (!TopicStringUtil::hasTopic(topic)) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid resolve topic specified %s", topic.c_str());
    }
    if (const std::optional<int> code = valueOf<int>(permission, "subServiceCode")) {
        if (*code < 0) {
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid subservice code %d specified for topic %s", *code,
                        result->topicString.c_str());
        }
        topic += (topic.find('?') == topic.npos ? "?API::SSC=" : "&API::SSC=") + std::to_string(*code);
    }
    for (const FieldImpl* exception : entriesOf(permission, "exceptions")) {
        const FieldImpl* const reason = exception->findElement(Name("reason"));
        if (!reason) return refuseIncomplete();
        result->responseCode.exceptions.push_back(
            {textOf(*exception, "fieldId"),
             {textOf(*reason, "source").value_or(""), valueOf<int>(*reason, "errorCode").value_or(0),
              textOf(*reason, "category").value_or(""), textOf(*reason, "description").value_or(""),
              textOf(*reason, "subcategory")}});
    }
    for (const FieldImpl* entitlement : entriesOf(permission, "permissions")) {
        const std::optional<std::string> service = textOf(*entitlement, "permissionService");
        if (!service) return refuseIncomplete();
        std::vector<int>& eids = result->permissions.emplace_back(apimsg::Entitlement{*service, {}}).eids;
        const FieldImpl* const array = entitlement->findElement(Name("eids"));
        for (size_t i = 0; array && i < array->numValues(); ++i) eids.push_back(std::get<int>(array->valueAt(i)));
    }
    return 0;
}

}  // namespace

void PermissionUtil::fillRequest(FieldImpl* elements, const PermissionRequest& request) {
    FieldImpl* topics = nullptr;
    if (elements->getOrMakeElement(&topics, Name("topics")) != 0) return;
    for (const std::string& topic : request.topics) (void)topics->setValue(topic, ZRKAPI_ELEMENT_INDEX_END);
    setIfGiven(elements, "uuid", request.uuid);
    setIfGiven(elements, "applicationId", request.applicationId);
    setIfGiven(elements, "seatType", request.seatType);
    setIfGiven(elements, "userName", request.userName);
    setIfGiven(elements, "appName", request.appName);
    setIfGiven(elements, "serviceName", request.serviceName);
    setIfGiven(elements, "deviceAddress", request.deviceAddress);
}

int PermissionUtil::readResponse(apimsg::ResolveResponse* response, const FieldImpl& elements,
                                 const Topics& unanswered) {
    if (!elements.findElement(Name("topicPermissions"))) return refuseIncomplete();
    std::map<std::string, size_t> numAnswers;
    for (const FieldImpl* permission : entriesOf(elements, "topicPermissions")) {
        const std::optional<std::string> topic = textOf(*permission, "topic");
        const std::optional<int> code = valueOf<int>(*permission, "result");
        if (!topic || !code) return refuseIncomplete();
        if (++numAnswers[*topic] > unanswered.count(*topic)) {
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid original topic specified %s", topic->c_str());
        }
        apimsg::ResolveResult result;
        result.topicString = *topic;
        if (*code != 0) {
            result.responseCode = readRefusal(*permission);
        } else if (const int rc = readGrant(&result, *permission)) {
            return rc;
        }
        response->resolveResult.push_back(std::move(result));
    }
    return 0;
}

}  // namespace Tarnwell
