#include "zrkapi_subscriptionlistimpl.h"

#include <iterator>

#include "qutl_log.h"
#include "zrkapi_export.h"
#include "zrkapi_subscriptionstringutil.h"

using namespace Tarnwell;

namespace {

ZRK_LOG_CATEGORY("zrkapi::SubscriptionListImpl");

int refuse(const char* subscription) {
    ZRK_LOG(WARN) << "Invalid subscription string: " << subscription;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid subscription string: %s", subscription);
}

int checkList(const zrkapi_SubscriptionList* list) { return nonNull({{list, "Null SubscriptionList"}}); }

// The entry that an exported function asks for, or null.
const SubscriptionListImpl::Entry* findEntry(const zrkapi_SubscriptionList* list, size_t index) {
    if (index < list->entries.size()) return &list->entries[index];
    fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Invalid SubscriptionList index");
    return nullptr;
}

// Appends the texts that aren't empty.
void join(std::string* result, const char** texts, size_t count, const char* first, const char* later) {
    for (size_t i = 0; i < count; ++i) {
        if (!texts[i] || !*texts[i]) continue;
        result->append(first).append(texts[i]);
        first = later;
    }
}

}  // namespace

int zrkapi_SubscriptionList::add(const char* subscription, const zrkapi_CorrelationId& id, bool isResolved) {
    if (!subscription || !*subscription) {
        entries.push_back({id, ""});
        return 0;
    }
    if (!SubscriptionStringUtil::isValidSubscriptionString(subscription)) return refuse(subscription);
    const bool isUnset = id.valueType == ZRKAPI_CORRELATION_UNSET;
    entries.push_back({.id = isUnset ? CorrelationIdUtil::generate(sizeof id) : id,
                       .subscription = subscription,
                       .isResolved = isResolved,
                       .isIdMadeByCaller = id.valueType == ZRKAPI_CORRELATION_AUTOGEN});
    return 0;
}

void zrkapi_SubscriptionList::append(const zrkapi_SubscriptionList& source) {
    auto copies = source.entries;
    for (Entry& entry : copies) entry.id = static_cast<zrkapi_CorrelationId>(entry.id);
    entries.insert(entries.end(), std::move_iterator(copies.begin()), std::move_iterator(copies.end()));
}

zrkapi_SubscriptionList* zrkapi_SubscriptionList_create() {
    return exported([] { return new SubscriptionListImpl; });
}

void zrkapi_SubscriptionList_destroy(zrkapi_SubscriptionList* list) { delete list; }

int zrkapi_SubscriptionList_clear(zrkapi_SubscriptionList* list) {
    if (int rc = checkList(list)) return rc;
    list->entries.clear();
    return 0;
}

int zrkapi_SubscriptionList_size(zrkapi_SubscriptionList* list) {
    return checkList(list) ? 0 : static_cast<int>(list->entries.size());
}

int zrkapi_SubscriptionList_add(zrkapi_SubscriptionList* list, const char* subscription, const zrkapi_CorrelationId* id,
                                const char** fields, const char** options, size_t numFields, size_t numOptions) {
    if (int rc = checkList(list)) return rc;
    if (int rc = nonNull({{id, "Null CorrelationId"}})) return rc;
    if (numFields == 0 && numOptions == 0) return exported([&] { return list->add(subscription, *id); });

    if (!subscription) return refuse("");
    if (numFields && !fields) return nonNull({{fields, "Null fields"}});
    if (numOptions && !options) return nonNull({{options, "Null options"}});
    return exported([&] {
        std::string whole = subscription;
        join(&whole, fields, numFields, "?fields=", ",");
        join(&whole, options, numOptions, whole == subscription ? "?" : "&", "&");
        return list->add(whole.c_str(), *id);
    });
}

int zrkapi_SubscriptionList_addResolved(zrkapi_SubscriptionList* list, const char* subscription,
                                        const zrkapi_CorrelationId* id) {
    if (int rc = checkList(list)) return rc;
    if (int rc = nonNull({{id, "Null CorrelationId"}})) return rc;
    return exported([&] { return list->add(subscription, *id, true); });
}

int zrkapi_SubscriptionList_append(zrkapi_SubscriptionList* list, const zrkapi_SubscriptionList* source) {
    if (int rc = checkList(list)) return rc;
    if (int rc = checkList(source)) return rc;
    return exported([&] { return list->append(*source), 0; });
}

int zrkapi_SubscriptionList_correlationIdAt(zrkapi_SubscriptionList* list, zrkapi_CorrelationId* id, size_t index) {
    if (int rc = checkList(list)) return rc;
    if (int rc = nonNull({{id, "Null CorrelationId"}})) return rc;
    const auto* entry = findEntry(list, index);
    if (!entry) return ZRKAPI_ERROR_INDEX_OUT_OF_RANGE;
    *id = entry->id;
    return 0;
}

int zrkapi_SubscriptionList_topicStringAt(zrkapi_SubscriptionList* list, const char** subscription, size_t index) {
    if (int rc = checkList(list)) return rc;
    if (int rc = nonNull({{subscription, "Null subscription string"}})) return rc;
    const auto* entry = findEntry(list, index);
    if (!entry) return ZRKAPI_ERROR_INDEX_OUT_OF_RANGE;
    *subscription = entry->subscription.empty() ? nullptr : entry->subscription.c_str();
    return 0;
}

int zrkapi_SubscriptionList_isResolvedAt(zrkapi_SubscriptionList* list, int* resolved, size_t index) {
    if (int rc = checkList(list)) return rc;
    if (int rc = nonNull({{resolved, "Null resolved flag"}})) return rc;
    const auto* entry = findEntry(list, index);
    if (!entry) return ZRKAPI_ERROR_INDEX_OUT_OF_RANGE;
    *resolved = entry->isResolved;
    return 0;
}
