// Writes values into the texts of log lines: without the host program's locale, and fast for what is logged most.
#pragma once

#include <charconv>
#include <concepts>
#include <iterator>
#include <locale>
#include <ostream>
#include <streambuf>
#include <string>
#include <string_view>

#include "qorim_printer.h"

namespace Tarnwell::qutl {

// Appends what is written to a text.
class TextStreamBuf : public std::streambuf {
public:
    explicit TextStreamBuf(std::string* text) : d_text(text) {}

protected:
    int_type overflow(int_type character) override {
        if (character != traits_type::eof()) d_text->push_back(static_cast<char>(character));
        return traits_type::not_eof(character);
    }
    std::streamsize xsputn(const char* text, std::streamsize length) override {
        d_text->append(text, static_cast<size_t>(length));
        return length;
    }

private:
    std::string* d_text;
};

// print(std::ostream&) writes the text.
template <class Print>
void appendPrinted(std::string* text, Print&& print) {
    TextStreamBuf buffer(text);
    std::ostream stream(&buffer);
    stream.imbue(std::locale::classic());
    print(stream);
}

// Texts, numbers, and whatever has an appendTo(std::string*), a print(stream, level, spacesPerLevel) or a stream
// operator.
template <class T>
void appendText(std::string* text, const T& value) {
    if constexpr (std::same_as<T, bool>) {
        text->push_back(value ? '1' : '0');
    } else if constexpr (std::same_as<T, char>) {
        text->push_back(value);
    } else if constexpr (std::integral<T>) {
        char digits[20];
        text->append(digits, size_t(std::to_chars(digits, std::end(digits), value).ptr - digits));
    } else if constexpr (std::convertible_to<const T&, const char*>) {
        if (const char* characters = value) text->append(characters);
    } else if constexpr (std::convertible_to<const T&, std::string_view>) {
        text->append(std::string_view(value));
    } else if constexpr (requires { value.appendTo(text); }) {
        value.appendTo(text);
    } else if constexpr (qorim::Printable<T>) {
        appendPrinted(text, [&](std::ostream& stream) { value.print(stream, 0, -1); });
    } else {
        appendPrinted(text, [&](std::ostream& stream) { stream << value; });
    }
}

}  // namespace Tarnwell::qutl
