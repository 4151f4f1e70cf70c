// The content of the address options: who a packet has come from, and who it goes to.
#pragma once

#include <compare>
#include <iosfwd>
#include <string>
#include <string_view>

namespace Tarnwell::apimsg {

// A stack of addresses in the form in which it travels, the newest first.
class AddressStack {
public:
    struct Item {
        int role = 0;
        std::string_view data;

        auto operator<=>(const Item&) const = default;
    };

    AddressStack() = default;
    explicit AddressStack(std::string_view optionData) : d_bytes(optionData) {}

    // What goes into the option.
    std::string_view bytes() const { return std::string_view(d_bytes).substr(d_start); }

    // -1, and no change, for more data than an item can hold.
    [[nodiscard]] int push(const Item& item);

    // 0 and the newest item, its data filled up with zeros to whole words and valid until the next push; -1 where there
    // is none, or a damaged one.
    [[nodiscard]] int pop(Item* item);

    void print(std::ostream& stream) const;

    std::strong_ordering operator<=>(const AddressStack& other) const { return bytes() <=> other.bytes(); }
    bool operator==(const AddressStack& other) const { return bytes() == other.bytes(); }

private:
    std::string d_bytes;
    size_t d_start = 0;  // what stands before has been popped
};

}  // namespace Tarnwell::apimsg
