// What a codec asks of a value, answered for an aggregate as a described type's table answers it.
#pragma once

#include "qimm_aggregateraw.h"

namespace Tarnwell::qimm {

class CodecAdapter {
public:
    enum Category { e_ARRAY = 1, e_CHOICE = 2, e_ENUMERATION = 4, e_SEQUENCE = 6, e_SIMPLE = 7 };

    struct FieldInfo {
        const qoxm::RecordDef* record;
        int index;
        int id;
        int formattingMode;
        bool isNullable;
        bool hasDefault;
    };

    explicit CodecAdapter(const AggregateRaw& view) : d_view(view) {}

    Category category() const;
    const char* className() const;  // of the enumeration or record; may be null

    // Of a view with a record. An anonymous field is named FIELD_ and its index.
    FieldInfo fieldInfo(int index) const;
    std::string fieldName(int index) const;
    int lookupFieldIndex(std::string_view name) const;  // -1 where there is none

    // 0, or -1. The id -1 removes the selection.
    [[nodiscard]] int chooseSelection(std::string_view name) const;
    [[nodiscard]] int chooseSelection(int id) const;
    [[nodiscard]] int setEnumeratorFromInt(int id) const;
    [[nodiscard]] int setEnumeratorFromText(std::string_view name) const;

private:
    AggregateRaw d_view;
};

}  // namespace Tarnwell::qimm
