// What reading and writing XML both ask of described types.
#pragma once

#include "qenat_type.h"

namespace Tarnwell::qutxml {

// Whether an array is one list of words. Sequences and choices have an element each, whatever the mode says.
inline bool isList(const qenat::Type& array, int formattingMode) {
    if (!(formattingMode & qenat::FormattingMode::e_LIST)) return false;
    return array.kind == qenat::Kind::BYTES ||
           (array.item->kind != qenat::Kind::SEQUENCE && array.item->kind != qenat::Kind::CHOICE);
}

// The member of a sequence that is its element's text, or null.
inline const qenat::Member* simpleContentOf(const qenat::Type& sequence) {
    const qenat::Member* content = nullptr;
    for (const qenat::Member& member : sequence.members) {
        if (member.formattingMode & qenat::FormattingMode::e_SIMPLE_CONTENT) content = &member;
    }
    return content;
}

}  // namespace Tarnwell::qutxml
