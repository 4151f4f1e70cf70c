// A field of a record: its type and what goes with that, and in its record a name, an id and a constraint.
#pragma once

#include "qoxm_definition.h"
#include "qoxm_list.h"

namespace Tarnwell::qoxm {

class EnumerationDef;
class RecordDef;

class FieldAttributes {
public:
    FieldAttributes(Type type = QOXM_VOID, bool isNullable = false, int formattingMode = 0);
    void reset(Type type, bool isNullable = false, int formattingMode = 0) {
        *this = {type, isNullable, formattingMode};
    }
    void swap(FieldAttributes& other) noexcept { std::swap(*this, other); }

    Type elemType() const { return d_type; }
    bool isNullable() const { return d_isNullable; }
    int formattingMode() const { return d_formattingMode; }

    // Of a scalar, or of each item of an array of scalars; unbound for other types. Null while there is no default.
    ElemRef defaultValue() { return d_default.length() ? d_default[0] : ElemRef(); }
    ConstElemRef defaultValue() const { return const_cast<FieldAttributes*>(this)->defaultValue(); }
    bool hasDefault() const { return d_default.isAnyNonNull(); }

    bool operator==(const FieldAttributes& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    friend RecordDef;

    Type d_type;
    bool d_isNullable;
    int d_formattingMode;
    List d_default;  // of one element, or none
};

// A field to be. Of its constraints only one that its type can have counts.
struct FieldSpec {
    FieldAttributes attributes;
    const RecordDef* recordConstraint = nullptr;
    const EnumerationDef* enumerationConstraint = nullptr;
};

class FieldDef : public FieldAttributes {
public:
    // For the record.
    FieldDef(const FieldSpec& spec, const char* name, int id)
        : FieldAttributes(spec.attributes),
          d_name(name),
          d_id(id),
          d_record_p(spec.recordConstraint),
          d_enumeration_p(spec.enumerationConstraint) {}

    const char* fieldName() const { return d_name.get(); }  // null for an anonymous field
    bool hasNameOf(const FieldDef& other) const { return d_name == other.d_name; }
    int fieldId() const { return d_id; }

    // Null where there is none.
    const RecordDef* recordConstraint() const { return d_record_p; }
    const EnumerationDef* enumerationConstraint() const { return d_enumeration_p; }

private:
    friend Schema;

    OptionalName d_name;
    int d_id;
    const RecordDef* d_record_p;
    const EnumerationDef* d_enumeration_p;
};

}  // namespace Tarnwell::qoxm
