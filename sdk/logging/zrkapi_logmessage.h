// The text of a log line, with what it is about:
//
//     ZRK_LOG(WARN) << (LogMessage() << "Lost " << count << " messages").addAttribute("PlatformId", id);
//
// prints: Lost 3 messages { PlatformId=0 }
#pragma once

#include <concepts>
#include <iosfwd>
#include <string>
#include <string_view>

#include "qutl_text.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_handles.h"
#include "zrkapi_ielement.h"

namespace Tarnwell {

// A name and a value, for those who fix the name in one place.
template <class T>
struct LogAttribute {
    std::string_view name;  // a literal
    T value;
};

class LogMessage {
public:
    // What log statements take, and correlation ids, elements and messages.
    template <class T>
    LogMessage& operator<<(const T& value) {
        append(&d_text, value);
        return *this;
    }

    // Attributes keep their order, but the integers come before all others.
    template <class T>
    LogMessage& addAttribute(std::string_view name, const T& value) {
        std::string& attributes = std::signed_integral<T> ? d_integerAttributes : d_textAttributes;
        attributes.append(name).push_back('=');
        append(&attributes, value);
        attributes.push_back(' ');
        return *this;
    }
    template <class T>
    LogMessage& addAttribute(const LogAttribute<T>& attribute) {
        return addAttribute(attribute.name, attribute.value);
    }

    void appendTo(std::string* text) const;

private:
    template <class T>
    static void append(std::string* text, const T& value) {
        if constexpr (std::convertible_to<const T&, const zrkapi_CorrelationId&>) {
            text->append(CorrelationIdUtil::print(value));
        } else if constexpr (std::derived_from<T, IElement>) {  // one line for each element
            qutl::appendPrinted(text, [&](std::ostream& stream) { value.print(stream, 0, 4); });
        } else if constexpr (std::derived_from<T, zrkapi_Message>) {
            qutl::appendPrinted(text, [&](std::ostream& stream) { value.print(stream << ' ', -2, -1); });
        } else {
            qutl::appendText(text, value);
        }
    }

    std::string d_text, d_integerAttributes, d_textAttributes;
};

std::ostream& operator<<(std::ostream& stream, const LogMessage& message);

}  // namespace Tarnwell
