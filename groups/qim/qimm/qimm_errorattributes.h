// Why a step on an aggregate has failed.
#pragma once

#include <string>
#include <string_view>

#include "qoxm_definition.h"
#include "qoxm_elemtype.h"

namespace Tarnwell::qimm {

struct ErrorCode {
    enum Value : int {
        e_NOT_A_RECORD = int(0x80000002),
        e_NOT_A_SEQUENCE,
        e_NOT_A_CHOICE,
        e_NOT_AN_ARRAY,
        e_BAD_FIELD_NAME,
        e_BAD_FIELD_ID,
        e_BAD_FIELD_INDEX,
        e_BAD_ARRAY_INDEX,
        e_NOT_SELECTED,
        e_BAD_CONVERSION,
        e_BAD_ENUMERATOR,
        e_NOT_CONFORMANT,
        e_AMBIGUOUS_ANONYMOUS_FIELD
    };
};

struct ErrorAttributes {
    std::string description;
    int code = 0;  // none

    // Returns -1. Types stand in the description by their names, and definitions by theirs in quotes.
    template <class... Pieces>
    int fail(ErrorCode::Value newCode, const Pieces&... pieces) {
        description.clear();
        (append(pieces), ...);
        code = newCode;
        return -1;
    }

private:
    void append(std::string_view text) { description += text; }
    void append(int number) { description += std::to_string(number); }
    void append(qoxm::Type type) { description += qoxm::ElemType::toAscii(type); }
    void append(const qoxm::Definition* definition) {
        description.append("\"").append(qoxm::Definition::displayName(definition)).append("\"");
    }
};

}  // namespace Tarnwell::qimm
