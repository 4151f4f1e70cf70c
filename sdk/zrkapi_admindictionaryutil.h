// Fills the elements of messages that the library makes itself. What a message has no element for is left out.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "apimsg_resolution.h"
#include "apimsg_resultcode.h"
#include "zrkapi_detailedresult.h"
#include "zrkapi_name.h"

namespace Tarnwell {

class FieldImpl;
class MessageImpl;

// Why something failed, as the application reads it in an element such as `reason`. What isn't given isn't there.
struct ErrorReason {
    ErrorReason(std::string source, std::string category, int64_t errorCode,
                std::optional<std::string> description = {}, std::optional<std::string> subcategory = {});
    ErrorReason(const DetailedResult& result);
    explicit ErrorReason(const apimsg::ResultCode& result);
    explicit ErrorReason(const apimsg::ErrorInfo& info);
    explicit ErrorReason(const apimsg::Error& error);

    std::optional<std::string> source;
    std::optional<std::string> category;
    int64_t errorCode = 0;
    std::optional<std::string> description;
    std::optional<std::string> subcategory;
};

struct AdminDictionaryUtil {
    // The tree of a message that an AdminServiceHolder has made.
    static FieldImpl& elements(MessageImpl& message);

    // The sequence, choice or array of these within another element; null where its type has none of that name.
    static FieldImpl* findOrMakeComplex(FieldImpl* parent, Name name);

    static void fillErrorInfo(FieldImpl* errorInfo, const ErrorReason& reason);

    // Append to an array of subscription exceptions.
    static void fillFieldExceptions(FieldImpl* array, const std::vector<apimsg::SubscriptionException>& exceptions);
    static void appendResolutionNotes(FieldImpl* array, const std::vector<apimsg::ResolutionNote>& notes);
};

}  // namespace Tarnwell
