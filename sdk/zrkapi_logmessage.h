// The text of a log line, with what it is about:
//
//     ZRK_LOG(WARN) << (LogMessage() << "Lost " << count << " messages").addAttribute("PlatformId", id);
//
// prints: Lost 3 messages { PlatformId=0 }
#pragma once

#include <concepts>
#include <cstdint>
#include <iosfwd>
#include <locale>
#include <sstream>
#include <string>
#include <string_view>

#include "qorim_printer.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_handles.h"
#include "zrkapi_ielement.h"

namespace Tarnwell {

class LogMessage {
public:
    // Texts, numbers, and whatever has a print(stream, level, spacesPerLevel) or a stream operator. Numbers are written
    // without the host program's locale.
    template <class T>
    LogMessage& operator<<(const T& value) {
        append(d_text, value);
        return *this;
    }

    // Attributes keep their order, but the integers come before all others.
    template <class T>
    LogMessage& addAttribute(std::string_view name, const T& value) {
        std::string& attributes = std::signed_integral<T> ? d_integerAttributes : d_textAttributes;
        attributes.append(name).push_back('=');
        append(attributes, value);
        attributes.push_back(' ');
        return *this;
    }

    friend std::ostream& operator<<(std::ostream& stream, const LogMessage& message);

private:
    template <class T>
    static void append(std::string& text, const T& value) {
        if constexpr (std::same_as<T, bool>) {
            text.push_back(value ? '1' : '0');
        } else if constexpr (std::same_as<T, char>) {
            text.push_back(value);
        } else if constexpr (std::integral<T>) {
            text.append(std::to_string(value));
        } else if constexpr (std::convertible_to<T, const char*>) {
            if (const char* characters = value) text.append(characters);
        } else if constexpr (std::convertible_to<T, std::string_view>) {
            text.append(std::string_view(value));
        } else if constexpr (std::convertible_to<const T&, const zrkapi_CorrelationId&>) {
            text.append(CorrelationIdUtil::print(value));
        } else {
            std::ostringstream stream;
            stream.imbue(std::locale::classic());
            if constexpr (std::derived_from<T, IElement>) {
                value.print(stream, 0, 4);  // one line for each element
            } else if constexpr (std::derived_from<T, zrkapi_Message>) {
                value.print(stream << ' ', -2, -1);
            } else if constexpr (qorim::Printable<T>) {
                value.print(stream, 0, -1);
            } else {
                stream << value;
            }
            text.append(stream.view());
        }
    }

    std::string d_text, d_integerAttributes, d_textAttributes;
};

}  // namespace Tarnwell
