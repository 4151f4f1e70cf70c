/*
 * Prints a value by walking its Type table, with no code generated for each message type.
 * printValue() chooses by kind; sequences and choices go through printBlock() and printMember(),
 * arrays through printItems(), and these call printValue() again for what they hold. Simple values
 * end in a printSimpleValue() overload. Level, style and marks travel down as arguments, so the
 * printer itself keeps only the stream and the indentation width.
 */
#include "qenat_print.h"

#include <cstdlib>

#include "qenb_print.h"
#include "qenb_stringutil.h"
#include "qorim_printer.h"

namespace Tarnwell::qenat {
namespace {

// Values that stand bare, as optional values do, show strings without quotes and bools as numbers.
enum class Style { PLAIN, BARE };

class ValuePrinter {
public:
    ValuePrinter(std::ostream& stream, int spacesPerLevel) : d_stream(stream), d_spacesPerLevel(spacesPerLevel) {}

    void printBlock(const Type& type, const void* value, int level) const {
        // A sequence without members prints nothing, not even brackets.
        if (type.kind == Kind::SEQUENCE && type.members.empty()) return;
        const qorim::Printer printer(&d_stream, level, d_spacesPerLevel);
        printer.start();
        if (type.kind == Kind::SEQUENCE) {
            // The selection id serves as the index into the table, so a choice must list its
            // selections in the order of its value types.
            for (const Member& member : type.members) printMember(printer, type, member, member.get(value));
        } else if (const int id = type.state(value); id != SELECTION_ID_UNDEFINED) {
            printMember(printer, type, type.members[id], type.get(value));
        } else if (type.printLayout == PrintLayout::CAPITALIZED) {
            printer.printIndentation();
            d_stream << "SELECTION UNDEFINED";
            endLine();
        } else {
            // Unlike the capitalized form, this has no indentation before it, and its newline
            // comes even in the one-line form. The tests pin this text.
            d_stream << "SELECTION UNDEFINED\n";
        }
        printer.end();
    }

    // Marks pass through nullable, array and customized types down to the simple values. A
    // sequence or choice goes by the marks of its own members instead.
    void printValue(const Type& type, const void* value, int level, Style style, int marks = 0) const {
        switch (type.kind) {
            case Kind::NULLABLE:
                if (type.state(value)) return printValue(*type.item, type.get(value), level, Style::BARE, marks);
                d_stream << "NULL";
                return endLine();
            case Kind::ARRAY:
                return printItems(type, value, level, style, marks);
            case Kind::SEQUENCE:
            case Kind::CHOICE:
                return printBlock(type, value, level);
            case Kind::CUSTOMIZED:
                return printValue(*type.item, type.get(value), level, Style::BARE, marks);
            case Kind::ENUMERATION:
                // As size_t, a negative enumerator becomes a huge index, so one comparison catches
                // both ends; a value without a name prints as nothing.
                if (const auto id = static_cast<size_t>(type.state(value)); id < type.enumerators.size()) {
                    d_stream << type.enumerators[id];
                }
                return endLine();
            default:
                break;
        }
        // Comes before the value is visited, and wins where PRINTS_LENGTH is set too.
        if (marks & SECRET) {
            d_stream << "***";
            return endLine();
        }
        if (marks & PRINTS_LENGTH) {
            // The cast relies on the mark being given only to strings, or to containers of them;
            // the kind isn't checked here.
            d_stream << std::to_string(static_cast<const std::string*>(value)->size());
            return endLine();
        }
        visitSimpleValue(type.kind, value, [&](const auto& simple) { printSimpleValue(simple, level, style); });
    }

private:
    void printMember(const qorim::Printer& printer, const Type& type, const Member& member, const void* value) const {
        const bool capitalized = type.printLayout == PrintLayout::CAPITALIZED;
        printer.printIndentation();
        // The name must not be empty, as front() needs a character.
        const char first = member.printName.front();
        d_stream << (capitalized ? qenb::StringUtil::toUpper(first) : first) << member.printName.substr(1) << " = ";
        // A negative level means that the value continues the current line: a nested block doesn't
        // indent its opening bracket, but uses the magnitude for the lines below. At level 1 the
        // value gets -2. The style starts afresh from the layout of the type that holds the
        // member.
        printValue(*member.type, value, -(printer.level() + 1), capitalized ? Style::BARE : Style::PLAIN, member.marks);
    }

    void printItems(const Type& type, const void* array, int level, Style style, int marks) const {
        const qorim::Printer printer(&d_stream, level, d_spacesPerLevel);
        printer.start();
        for (int i = 0; i < type.state(array); ++i) {
            printer.printIndentation();
            printValue(*type.item, type.get(array, i), -(printer.level() + 1), style, marks);
        }
        printer.end();
    }

    void printSimpleValue(const std::string& value, int, Style style) const {
        if (style == Style::BARE) {
            d_stream << value;
        } else {
            d_stream << '"' << value.c_str() << '"';  // up to the first NUL
        }
        endLine();
    }

    void printSimpleValue(const std::vector<char>& value, int level, Style style) const {
        if (style == Style::PLAIN) {
            const qorim::Printer printer(&d_stream, level, d_spacesPerLevel);
            printer.start();
            // The empty name leaves out the "name = " part, so that each byte stands as an item.
            for (const char byte : value) printer.printAttribute("", byte);
            // end() finishes the line itself, so endLine() isn't called.
            return printer.end();
        }
        // The opening quote is written while the argument is evaluated, thus before the bytes; the
        // closing one goes to the stream returned.
        qenb::Print::printString(d_stream << '"', {value.data(), value.size()}) << '"';
        endLine();
    }

    // Strings and byte vectors match this equally well, but the overloads above win, being no
    // templates.
    template <class T>
    void printSimpleValue(const T& value, int, Style style) const {
        // Must come before the integral case, which bool would also satisfy.
        if constexpr (std::is_same_v<T, bool>) {
            d_stream << (style == Style::BARE ? (value ? "1" : "0") : (value ? "true" : "false"));
        } else if constexpr (std::is_integral_v<T>) {
            d_stream << std::to_string(value);  // a char as its number
        } else {
            // Floating-point numbers follow the stream's precision, by default six digits:
            // 0.1234567 gives 0.123457.
            d_stream << value;
        }
        endLine();
    }

    void endLine() const {
        // On one line, the blank between values comes from the next printIndentation() or end().
        if (d_spacesPerLevel >= 0) d_stream << '\n';
    }

    std::ostream& d_stream;
    int d_spacesPerLevel;
};

}  // namespace

std::ostream& print(std::ostream& stream, const Type& type, const void* value, int level, int spacesPerLevel) {
    const ValuePrinter printer(stream, spacesPerLevel);
    if (type.kind != Kind::SEQUENCE && type.kind != Kind::CHOICE && level > 0) {
        // The one-line form has negative spaces per level but still indents its start: level 2
        // with -3 gives 6 blanks. The product is taken in 64 bits, as it may exceed an int.
        qorim::writeBlanks(stream, int64_t{level} * std::abs(spacesPerLevel));
    }
    printer.printValue(type, value, level, Style::PLAIN);
    return stream;
}

}  // namespace Tarnwell::qenat
