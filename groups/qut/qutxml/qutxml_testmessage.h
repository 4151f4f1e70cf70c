// A message with members of every kind and form, for tests.
#pragma once

#include "qenat_type.h"

namespace Tarnwell::qutxml {

enum class Colour { RED, GREEN };
// The names follow the values, as a name's index is taken for the enumerator: "Green" is 1. The
// parameter only picks the overload.
constexpr std::array<std::string_view, 2> enumerators(Colour) { return {"Red", "Green"}; }

struct Content : qenat::Choice<int, std::string, std::vector<int>> {
    // In the order of the base's types: 0 for int, 1 for the string, 2 for the vector.
    enum { number, text, many };

    SELECTIONS(Content) = {SELECTION(number), SELECTION(text), SELECTION(many)};
};

// Two attributes and a simple content, so no member is a child element; colour may be absent.
struct Item {
    int id = 0;
    std::optional<Colour> colour;
    std::string content;

    ATTRIBUTES(Item) = {ATTRIBUTE(id, e_ATTRIBUTE), ATTRIBUTE(colour, e_ATTRIBUTE),
                        ATTRIBUTE(content, e_SIMPLE_CONTENT)};
};

struct Message {
    std::string name;
    std::vector<int> sizes;
    int count = 0;
    std::string label;
    std::optional<int64_t> optional;
    std::vector<int> numbers;
    std::vector<std::string> words;
    std::vector<Item> items;
    // The same type twice: only e_UNTAGGED in ATTRIBUTES tells the two apart.
    Content tagged;
    Content untagged;
    std::optional<int> nillable;
    Colour colour{};
    // TypesParserUtil reads the int first and then assigns it to this type, which can refuse it.
    qenat::Customized<int, qenat::isWithin<0, 2>> reason;
    // One type four times; what differs is the form given in ATTRIBUTES: none, e_BASE64, e_DECIMAL
    // and e_LIST.
    std::vector<char> hex;
    std::vector<char> base64;
    std::vector<char> byteNumbers;
    std::vector<char> byteList;
    bool flag = false;
    std::optional<double> real;
    std::optional<qent::DatetimeTz> time;

    // TypesParserUtil takes an array from one text only with e_LIST: sizes and words can be read
    // whole, numbers and items can't.
    ATTRIBUTES(Message) = {ATTRIBUTE(name, e_ATTRIBUTE),
                           ATTRIBUTE(sizes, e_ATTRIBUTE, e_LIST),
                           ATTRIBUTE(count),
                           ATTRIBUTE(label),
                           ATTRIBUTE(optional),
                           ATTRIBUTE(numbers),
                           ATTRIBUTE(words, e_LIST),
                           ATTRIBUTE(items),
                           ATTRIBUTE(tagged),
                           ATTRIBUTE(untagged, e_UNTAGGED),
                           ATTRIBUTE(nillable, e_NILLABLE),
                           ATTRIBUTE(colour),
                           ATTRIBUTE(reason),
                           ATTRIBUTE(hex),
                           ATTRIBUTE(base64, e_BASE64),
                           ATTRIBUTE(byteNumbers, e_DECIMAL),
                           ATTRIBUTE(byteList, e_LIST),
                           ATTRIBUTE(flag),
                           ATTRIBUTE(real),
                           ATTRIBUTE(time)};
};

}  // namespace Tarnwell::qutxml
