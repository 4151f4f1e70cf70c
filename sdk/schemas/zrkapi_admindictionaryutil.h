// Fills the elements of messages that the library makes itself. What a message has no element for is left out.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "apimsg_resolution.h"
#include "apimsg_resultcode.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_value.h"

namespace Tarnwell {

class FieldImpl;
class MessageImpl;

// Why something failed, as the application reads it in an element such as `reason`. What isn't given isn't there.
class ErrorReason {
public:
    ErrorReason(std::string source, std::string category, int64_t errorCode,
                const std::optional<std::string>& description = {}, const std::optional<std::string>& subcategory = {});
    ErrorReason(const DetailedResult& result);
    explicit ErrorReason(const apimsg::ResultCode& result);
    explicit ErrorReason(const apimsg::ErrorInfo& info);
    explicit ErrorReason(const apimsg::Error& error);

    // In the order in which the application finds them, which depends on where the reason comes from. Those that
    // weren't given have the empty value.
    using Elements = std::array<std::pair<Name, Value>, 5>;
    const Elements& elements() const { return d_elements; }

private:
    Elements d_elements;
};

struct AdminDictionaryUtil {
    // The tree of a message that an AdminServiceHolder has made, other than a deferred one.
    static FieldImpl& elements(MessageImpl& message);

    static void setResubscriptionId(FieldImpl* root, std::optional<int> id);  // nothing for none

    // The sequence, choice or array of these within another element; null where its type has none of that name.
    static FieldImpl* findOrMakeComplex(FieldImpl* parent, Name name);

    // The element itself, or the one named `reason` within it.
    static void fillErrorInfo(FieldImpl* errorInfo, const ErrorReason& reason);
    static void fillReason(FieldImpl* parent, const ErrorReason& reason);

    // Append to an array of subscription exceptions.
    static void fillFieldExceptions(FieldImpl* array, const std::vector<apimsg::SubscriptionException>& exceptions);
    static void appendResolutionNotes(FieldImpl* array, const std::vector<apimsg::ResolutionNote>& notes);
};

}  // namespace Tarnwell
