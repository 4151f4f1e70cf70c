// What tables and choice arrays both are: items that all have the same types, and each its nullness.
#pragma once

#include <iterator>
#include <vector>

#include "qoxm_elemref.h"

namespace Tarnwell::qoxm {

// Holds items in a vector, each with its own null flag, and one blank item from which new entries
// are copied, so that they start with the right types. Reading and changing go through startOf(),
// which asserts the range, and through an ElemRef that binds an item to its flags. What is
// inserted is copied in full before the vector changes, so a source may lie in the same array.
template <class Item, Type ITEM_TYPE>
class ItemArray {
public:
    ItemArray(const ItemArray&) = default;
    ItemArray(ItemArray&&) noexcept = default;
    // Takes its argument by value, so the copy is complete before anything here changes, and
    // assigning an array to itself does no harm.
    ItemArray& operator=(ItemArray other) noexcept {
        std::swap(d_blank, other.d_blank);
        d_entries.swap(other.d_entries);
        return *this;
    }

    int length() const { return int(d_entries.size()); }
    size_t capacity() const { return d_entries.capacity(); }
    void reserveCapacity(size_t numItems) { d_entries.reserve(numItems); }

    ElemRef operator[](int index) { return startOf(index, 1)->ref(); }
    ConstElemRef operator[](int index) const { return const_cast<ItemArray&>(*this)[index]; }
    const Item& item(int index) const { return (*this)[index].template as<Item>(); }

    void insertNullItems(int index, int count) { d_entries.insert(startOf(index, 0), count, Entry{d_blank}); }

    // The new item is not null.
    Item& insertItem(int index, const Item& source) {
        return d_entries.insert(startOf(index, 0), copyOf(refTo(source)))->item;
    }

    // The items come with their nullness.
    void insertItems(int index, const ItemArray& source, int sourceIndex, int count) {
        // The source may be this array, and inserting may move its entries. So the copies are made
        // first and then moved in.
        std::vector<Entry> copies;
        for (int i = 0; i < count; ++i) copies.push_back(copyOf(source[sourceIndex + i]));
        d_entries.insert(startOf(index, 0), std::move_iterator(copies.begin()), std::move_iterator(copies.end()));
    }

    void makeNullItems(int index, int count) {
        for (int i = 0; i < count; ++i) (*this)[index + i].makeNull();
    }

    void removeItems(int index, int count) {
        const auto first = startOf(index, count);
        d_entries.erase(first, first + count);
    }

protected:
    explicit ItemArray(Item blank) : d_blank(std::move(blank)) {}

    // A null item, which has the types of all.
    const Item& blank() const { return d_blank; }

    // Null items are equal whatever they hold.
    bool isEqualTo(const ItemArray& other) const {
        // The blanks stand for the types: arrays whose blanks differ are unequal even when both
        // have no items.
        if (length() != other.length() || d_blank != other.d_blank) return false;
        for (int i = 0; i < length(); ++i) {
            if ((*this)[i] != other[i]) return false;
        }
        return true;
    }

private:
    struct Entry {
        ElemRef ref() { return {&item, ITEM_TYPE, &flags}; }

        Item item;
        int flags = 1;  // bit 0: null
    };

    Entry copyOf(ConstElemRef source) const {
        Entry entry{d_blank};
        entry.ref().replaceValue(source);
        return entry;
    }

    typename std::vector<Entry>::iterator startOf(int index, int count) {
        // A count of 0 allows an index equal to the length, which is how items are appended.
        // Subtracting the index, not adding it to the count, keeps the check from overflowing.
        QORS_ASSERT(index >= 0 && count >= 0 && count <= length() - index);
        return d_entries.begin() + index;
    }

    Item d_blank;
    std::vector<Entry> d_entries;
};

}  // namespace Tarnwell::qoxm
