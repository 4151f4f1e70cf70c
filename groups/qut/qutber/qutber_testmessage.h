// A message with members of every kind, for tests.
#pragma once

#include "qenat_type.h"

namespace Tarnwell::qutber {

enum class Colour { RED, GREEN };
// The names stand in the order of the enumerators, which count from 0. A new colour needs its name
// at the same position and a larger array.
constexpr std::array<std::string_view, 2> enumerators(Colour) { return {"Red", "Green"}; }

struct Content : qenat::Choice<int, std::string> {
    // The constants are the indices of the alternatives, so number is 0 for the int and text is 1
    // for the string. Both this list and the selections have to keep that order.
    enum { number, text };

    SELECTIONS(Content) = {SELECTION(number), SELECTION(text)};
};

struct Item {
    int id = 0;

    ATTRIBUTES(Item) = {ATTRIBUTE(id)};
};

// The numbers beside the members are their positions in the attribute list below.
struct Message {
    int number = 0;                                        // 0
    std::string text;                                      // 1
    std::optional<int> optional;                           // 2
    std::vector<int64_t> numbers;                          // 3
    std::vector<Item> items;                               // 4
    Content tagged;                                        // 5
    // It has the same type as tagged and differs only in being listed as e_UNTAGGED.
    Content untagged;                                      // 6
    std::optional<Item> nillable;                          // 7
    Colour colour{};                                       // 8
    qenat::Customized<int, qenat::isWithin<0, 2>> reason;  // 9
    std::vector<char> bytes;                               // 10
    // Its type is that of bytes; e_DECIMAL in the list is what sets the two apart.
    std::vector<char> byteNumbers;                         // 11
    bool flag = false;                                     // 12
    std::optional<double> real;                            // 13
    std::optional<qent::DatetimeTz> time;                  // 14
    std::optional<uint64_t> big;                           // 15

    // Inserting an attribute anywhere but at the end shifts the positions of those behind it, and
    // the numbers noted above with them.
    ATTRIBUTES(Message) = {ATTRIBUTE(number),
                           ATTRIBUTE(text),
                           ATTRIBUTE(optional),
                           ATTRIBUTE(numbers),
                           ATTRIBUTE(items),
                           ATTRIBUTE(tagged),
                           ATTRIBUTE(untagged, e_UNTAGGED),
                           ATTRIBUTE(nillable, e_NILLABLE),
                           ATTRIBUTE(colour),
                           ATTRIBUTE(reason),
                           ATTRIBUTE(bytes),
                           ATTRIBUTE(byteNumbers, e_DECIMAL),
                           ATTRIBUTE(flag),
                           ATTRIBUTE(real),
                           ATTRIBUTE(time),
                           ATTRIBUTE(big)};
};

}  // namespace Tarnwell::qutber
