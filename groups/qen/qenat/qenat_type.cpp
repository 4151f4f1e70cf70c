/*
 * Searches a type's member table from the front, by name or by id; a name that isn't there gives
 * null.
 */
#include "qenat_type.h"

#include "qenb_stringutil.h"

namespace Tarnwell::qenat {

const Member* lookupMemberInAnyCase(const Type& type, std::string_view name) {
    for (const Member& member : type.members) {
        if (qenb::StringUtil::areEqualCaseless(member.name, name)) return &member;
    }
    return nullptr;
}

const Member* lookupMember(const Type& type, std::string_view name) {
    if (type.kind == Kind::SEQUENCE) {
        // Untagged choices come first, so the name of a selection wins over an equal attribute
        // name.
        for (const Member& member : type.members) {
            const bool isUntagged = member.formattingMode & FormattingMode::e_UNTAGGED;
            if (isUntagged && lookupMemberInAnyCase(*member.type, name)) return &member;
        }
    }
    // Here the letter case must match.
    const auto found = std::ranges::find(type.members, name, &Member::name);
    return found == type.members.end() ? nullptr : &*found;
}

const Member* lookupMember(const Type& type, int id) {
    // Also gives null for SELECTION_ID_UNDEFINED, on which selectionName() relies.
    return id >= 0 && id < std::ssize(type.members) ? &type.members[id] : nullptr;
}

}  // namespace Tarnwell::qenat
