// The layout in which every value prints itself: a bracketed block with one line "name = value" for each attribute,
// indented by the level, or all on one line when the spaces per level are negative. A negative level means: the first
// line is already indented.
#pragma once

#include <cctype>
#include <concepts>
#include <optional>
#include <ostream>
#include <ranges>
#include <string>
#include <string_view>

namespace Tarnwell::qorim {

template <class T>
concept Printable = requires(const T& value, std::ostream& stream) {
    value.print(stream, 0, 0);
};

class Printer {
public:
    Printer(std::ostream* stream, int level, int spacesPerLevel);

    void start(bool suppressBracket = false) const;
    void end(bool suppressBracket = false) const;

    void printIndentation() const;
    void printClosingIndentation() const;

    int level() const { return d_level; }
    int spacesPerLevel() const { return d_spacesPerLevel; }
    bool suppressInitialIndentation() const { return d_suppressInitialIndentation; }

    // Strings, bools, characters, numbers, addresses, ranges, and whatever has a print(stream, level, spacesPerLevel);
    // an optional value prints as its value or NULL.
    template <class T>
    void printAttribute(std::string_view name, const T& value) const;
    template <class T>
    void printValue(const T& value) const;

private:
    void printText(std::string_view text) const;  // quoted
    void printCharacter(char value) const;
    void printAddress(const void* address) const;
    void endLine() const;

    std::ostream* d_stream;
    int d_level;
    int d_spacesPerLevel;
    bool d_suppressInitialIndentation;
};

// At most maxBlanks: whatever level an application asks for, its text doesn't fill the memory.
constexpr int maxBlanks = 1000;
void writeBlanks(std::ostream& stream, int64_t count);

template <class T>
void Printer::printAttribute(std::string_view name, const T& value) const {
    printIndentation();
    if (!name.empty()) *d_stream << name << " = ";
    printValue(value);
}

template <class T>
void Printer::printValue(const T& value) const {
    if constexpr (requires {
                      value.has_value();
                      *value;
                  }) {
        if (value.has_value()) return printValue(*value);
        *d_stream << "NULL";
        endLine();
    } else if constexpr (Printable<T>) {
        value.print(*d_stream, -(d_level + 1), d_spacesPerLevel);
    } else if constexpr (std::same_as<T, bool>) {
        *d_stream << (value ? "true" : "false");
        endLine();
    } else if constexpr (std::same_as<T, char>) {
        printCharacter(value);
    } else if constexpr (std::convertible_to<T, const char*>) {
        const char* text = value;
        if (text) return printText(text);
        *d_stream << "NULL";
        endLine();
    } else if constexpr (std::convertible_to<T, std::string_view>) {
        printText(value);
    } else if constexpr (std::ranges::range<T>) {
        const Printer list(d_stream, -(d_level + 1), d_spacesPerLevel);
        list.start();
        for (const auto& element : value) list.printAttribute("", element);
        list.end();
    } else if constexpr (std::convertible_to<T, const void*>) {
        printAddress(value);
    } else if constexpr (std::integral<T>) {
        *d_stream << std::to_string(value);
        endLine();
    } else {
        *d_stream << value;
        endLine();
    }
}

}  // namespace Tarnwell::qorim
