#include "qenat_type.h"

#include <algorithm>

namespace Tarnwell::qenat {
namespace {

bool equalsIgnoringCase(std::string_view left, std::string_view right) {
    const auto lower = [](char character) {
        return 'A' <= character && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
    };
    return std::ranges::equal(left, right, {}, lower, lower);
}

}  // namespace

const Member* lookupMember(const Type& type, std::string_view name) {
    if (type.kind == Kind::SEQUENCE) {
        for (const Member& member : type.members) {
            if (!(member.formattingMode & FormattingMode::e_UNTAGGED)) continue;
            for (const Member& selection : member.type->members) {
                if (equalsIgnoringCase(selection.name, name)) return &member;
            }
        }
    }
    const auto found = std::ranges::find(type.members, name, &Member::name);
    return found == type.members.end() ? nullptr : &*found;
}

}  // namespace Tarnwell::qenat
