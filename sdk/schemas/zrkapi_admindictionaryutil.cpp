/*
 * Turns errors and resolution results into elements of admin messages. The ErrorReason
 * constructors bring the different error structures into one form, five pairs of name and value,
 * and the fill functions write these pairs into a message tree. Writing goes through
 * setWhereKnown, which checks the schema first, so one reason can be offered to message types with
 * different elements. The array functions append one entry per exception and reuse fillReason for
 * it.
 */
#include "zrkapi_admindictionaryutil.h"

#include "qenat_print.h"
#include "qutl_log.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("admindictionaryutil");

const Name s_category("category"), s_description("description"), s_errorCode("errorCode"), s_fieldId("fieldId"),
    s_reason("reason"), s_source("source"), s_subcategory("subcategory");

// The position of the element within the parent, or -1.
int findPosition(const FieldImpl& parent, Name name) {
    // An array is asked for no names at all, so setWhereKnown and findOrMakeComplex do nothing on
    // one.
    return parent.isArray() ? -1 : parent.definition().type->findPosition(name);
}

void setWhereKnown(FieldImpl* parent, Name name, const Value& value) {
    // Index 0 is the empty value that ifGiven returns for missing text. Both it and a name that
    // the type lacks are passed over silently.
    if (value.index() != 0 && findPosition(*parent, name) >= 0) (void)parent->setElement(name, value, true);
}

// Text that is given but empty is still a value and gets set; only nullopt leaves the element out.
Value ifGiven(const std::optional<std::string>& text) { return text ? Value(*text) : Value(); }

void appendException(FieldImpl* array, const Value& fieldId, const ErrorReason& reason) {
    FieldImpl* exception = nullptr;
    // When the array takes no further entry, this exception is dropped and the caller isn't told.
    if (array->appendElement(&exception) != 0) return;
    setWhereKnown(exception, s_fieldId, fieldId);
    AdminDictionaryUtil::fillReason(exception, reason);
}

}  // namespace

// The order of the pairs is the order in which fillErrorInfo sets them, so rearranging them
// changes what the application sees. The other constructors have orders of their own for that
// reason.
ErrorReason::ErrorReason(std::string source, std::string category, int64_t errorCode,
                         const std::optional<std::string>& description, const std::optional<std::string>& subcategory)
    : d_elements{{{s_source, std::move(source)},
                  {s_category, std::move(category)},
                  {s_errorCode, errorCode},
                  {s_description, ifGiven(description)},
                  {s_subcategory, ifGiven(subcategory)}}} {}

// An empty subcategory becomes nullopt here, since otherwise ifGiven would keep it and the message
// would show an empty element.
ErrorReason::ErrorReason(const DetailedResult& result)
    : ErrorReason(result.source, result.category, result.code, result.description,
                  result.subcategory.empty() ? std::nullopt : std::optional(result.subcategory)) {}

ErrorReason::ErrorReason(const apimsg::ResultCode& result)
    : d_elements{{{s_errorCode, int64_t{result.result.value()}},
                  {s_description, ifGiven(result.resultText)},
                  {s_category, ifGiven(result.category)},
                  {s_source, ifGiven(result.sourceId)},
                  {s_subcategory, ifGiven(result.subcategory)}}} {}

// Source, category and message are set even when they are empty; the subcategory alone can be
// absent.
ErrorReason::ErrorReason(const apimsg::ErrorInfo& info)
    : d_elements{{{s_source, info.source},
                  {s_errorCode, int64_t{info.code}},
                  {s_category, info.category},
                  {s_subcategory, ifGiven(info.subcategory)},
                  {s_description, info.errorMessage}}} {}

ErrorReason::ErrorReason(const apimsg::Error& error)
    : d_elements{{{s_errorCode, int64_t{error.code}},
                  {s_source, ifGiven(error.sourceId)},
                  {s_category, ifGiven(error.category)},
                  {s_subcategory, ifGiven(error.subcategory)},
                  {s_description, ifGiven(error.message)}}} {}

// The cast is unchecked. The tree has to be a FieldImpl, as createAdminMessage makes it; the
// DeferredElement of createDeferredMessage is not one.
FieldImpl& AdminDictionaryUtil::elements(MessageImpl& message) { return static_cast<FieldImpl&>(*message.elements); }

void AdminDictionaryUtil::setResubscriptionId(FieldImpl* root, std::optional<int> id) {
    if (!id) return;
    const Name name("resubscriptionId");
    // Unlike the elements of a reason, a missing resubscriptionId is logged, because the caller
    // asked for it explicitly with an id.
    if (root->definition().type->findPosition(name) < 0) {
        ZRK_LOG(WARN) << "The admin schema does not contain " << name.string();
    } else {
        (void)root->setElement(name, *id);
    }
}

FieldImpl* AdminDictionaryUtil::findOrMakeComplex(FieldImpl* parent, Name name) {
    const int position = findPosition(*parent, name);
    // The type is checked before anything is made, so a simple element of this name yields null
    // and the parent stays as it was.
    if (position < 0 || !parent->definition().type->elements()[position]->type->isComplex()) return nullptr;
    FieldImpl* element = nullptr;
    return parent->getOrMakeElement(&element, name) == 0 ? element : nullptr;
}

void AdminDictionaryUtil::fillErrorInfo(FieldImpl* errorInfo, const ErrorReason& reason) {
    for (const auto& [name, value] : reason.elements()) setWhereKnown(errorInfo, name, value);
}

void AdminDictionaryUtil::fillReason(FieldImpl* parent, const ErrorReason& reason) {
    // A parent without a complex `reason` is left unchanged.
    if (FieldImpl* const errorInfo = findOrMakeComplex(parent, s_reason)) fillErrorInfo(errorInfo, reason);
}

void AdminDictionaryUtil::fillFieldExceptions(FieldImpl* array,
                                              const std::vector<apimsg::SubscriptionException>& exceptions) {
    for (const auto& exception : exceptions) {
        // The field is optional: without it the entry has a reason but no fieldId.
        appendException(array, ifGiven(exception.field), ErrorReason(exception.errorInfo));
    }
}

void AdminDictionaryUtil::appendResolutionNotes(FieldImpl* array, const std::vector<apimsg::ResolutionNote>& notes) {
    for (const apimsg::ResolutionNote& note : notes) {
        if (note.selectionId() != apimsg::ResolutionNote::fieldException) {
            ZRK_LOG(DEBUG) << "Unknown resolution note format " << qenat::printed(note) << "; ignoring";
            continue;
        }
        const apimsg::ResolutionFieldException& exception = note.get<apimsg::ResolutionNote::fieldException>();
        // One note can cover several fields, and each gets an entry with the same reason: a
        // fieldList of "a" and "b" appends two. An empty list appends nothing.
        for (const std::string& field : exception.fieldList) {
            appendException(array, field, ErrorReason(exception.error));
        }
    }
}

}  // namespace Tarnwell
