/*
 * Writes error details and subscription exceptions into message elements, checking each name
 * against the type of its parent first. Errors of several kinds are brought into one form,
 * ErrorReason, which fillErrorInfo() writes out. The two functions for exceptions both end in
 * appendException(), which adds one array entry and fills its reason in the same way. Failures to
 * set or add something are passed over, so the caller gets no sign of them.
 */
#include "zrkapi_admindictionaryutil.h"

#include "qenat_print.h"
#include "qutl_log.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell {
namespace {

// The position of the element within the parent, or -1.
int findPosition(const FieldImpl& parent, Name name) {
    // An array is never searched by name, whatever its type holds; an entry has to be appended
    // first and then searched.
    return parent.isArray() ? -1 : parent.definition().type->findPosition(name);
}

template <class T>
void setWhereKnown(FieldImpl* parent, Name name, const std::optional<T>& value) {
    // A value that is present but empty is still offered to the element; only an absent one is
    // skipped.
    if (value && findPosition(*parent, name) >= 0) (void)parent->setElement(name, *value, true);
}

void appendException(FieldImpl* array, const std::optional<std::string>& fieldId, const ErrorReason& reason) {
    FieldImpl* exception = nullptr;
    if (array->appendElement(&exception) != 0) return;
    setWhereKnown(exception, Name("fieldId"), fieldId);
    if (FieldImpl* const errorInfo = AdminDictionaryUtil::findOrMakeComplex(exception, Name("reason"))) {
        AdminDictionaryUtil::fillErrorInfo(errorInfo, reason);
    }
}

}  // namespace

ErrorReason::ErrorReason(std::string source, std::string category, int64_t errorCode,
                         std::optional<std::string> description, std::optional<std::string> subcategory)
    : source(std::move(source)),
      category(std::move(category)),
      errorCode(errorCode),
      description(std::move(description)),
      subcategory(std::move(subcategory)) {}

ErrorReason::ErrorReason(const DetailedResult& result)
    : ErrorReason(result.source, result.category, result.code, result.description) {
    // An empty subcategory counts as absent, so no element is set for it.
    if (!result.subcategory.empty()) subcategory = result.subcategory;
}

ErrorReason::ErrorReason(const apimsg::ResultCode& result)
    : source(result.sourceId),
      category(result.category),
      errorCode(result.result.value()),
      description(result.resultText),
      subcategory(result.subcategory) {}

ErrorReason::ErrorReason(const apimsg::ErrorInfo& info)
    : ErrorReason(info.source, info.category, info.code, info.errorMessage, info.subcategory) {}

ErrorReason::ErrorReason(const apimsg::Error& error)
    : source(error.sourceId),
      category(error.category),
      errorCode(error.code),
      description(error.message),
      subcategory(error.subcategory) {}

// The cast isn't checked: elements must be set and be a FieldImpl.
FieldImpl& AdminDictionaryUtil::elements(MessageImpl& message) { return static_cast<FieldImpl&>(*message.elements); }

FieldImpl* AdminDictionaryUtil::findOrMakeComplex(FieldImpl* parent, Name name) {
    const int position = findPosition(*parent, name);
    // The position is tested first, as -1 can't be an index. Simple elements are refused: in
    // SubscriptionStarted reason is a String and gives null, while in SubscriptionFailure it is an
    // ErrorInfo and can be filled.
    if (position < 0 || !parent->definition().type->elements()[position]->type->isComplex()) return nullptr;
    FieldImpl* element = nullptr;
    return parent->getOrMakeElement(&element, name) == 0 ? element : nullptr;
}

void AdminDictionaryUtil::fillErrorInfo(FieldImpl* errorInfo, const ErrorReason& reason) {
    setWhereKnown(errorInfo, Name("source"), reason.source);
    // The code is never absent in an ErrorReason, so 0 is written like any other.
    setWhereKnown(errorInfo, Name("errorCode"), std::optional(reason.errorCode));
    setWhereKnown(errorInfo, Name("category"), reason.category);
    setWhereKnown(errorInfo, Name("description"), reason.description);
    setWhereKnown(errorInfo, Name("subcategory"), reason.subcategory);
}

void AdminDictionaryUtil::fillFieldExceptions(FieldImpl* array,
                                              const std::vector<apimsg::SubscriptionException>& exceptions) {
    for (const auto& exception : exceptions) {
        appendException(array, exception.field, ErrorReason(exception.errorInfo));
    }
}

void AdminDictionaryUtil::appendResolutionNotes(FieldImpl* array, const std::vector<apimsg::ResolutionNote>& notes) {
    for (const apimsg::ResolutionNote& note : notes) {
        // Another kind is skipped before get() asks for the field exception, and the notes after
        // it are still handled.
        if (note.selectionId() != apimsg::ResolutionNote::fieldException) {
            ZRK_LOG_CATEGORY("admindictionaryutil");
            ZRK_LOG(DEBUG) << "Unknown resolution note format " << qenat::printed(note) << "; ignoring";
            continue;
        }
        const apimsg::ResolutionFieldException& exception = note.get<apimsg::ResolutionNote::fieldException>();
        // One entry for each field, all with the same error: a note on two fields adds two
        // entries, and one with an empty list adds none.
        for (const std::string& field : exception.fieldList) {
            appendException(array, field, ErrorReason(exception.error));
        }
    }
}

}  // namespace Tarnwell
