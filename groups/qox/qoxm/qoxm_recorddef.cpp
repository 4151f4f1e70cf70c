/*
 * Appends fields to a record and finds them again by name, id or position. The overloads that
 * append settle whether the constraint may stand, then hand over to one private step that refuses
 * taken names and ids and enters the field in two maps beside the deque. The maps hold positions,
 * which stay right because fields are added at the end and not removed here. Lookups answer -1
 * where nothing matches.
 */
#include "qoxm_recorddef.h"

#include <cstdlib>

#include "qenb_print.h"

namespace Tarnwell::qoxm {
namespace {

template <class Map, class Key>
int lookUp(const Map& indices, const Key& key) {
    const auto found = indices.find(key);
    return found == indices.end() ? -1 : found->second;
}

void printConstraint(std::ostream& stream, const Definition& constraint) {
    if (constraint.name()) {
        stream << "<\"" << constraint.name() << "\">";
    } else {
        stream << '[' << constraint.index() << ']';
    }
}

void printField(std::ostream& stream, const FieldDef& field) {
    ElemType::print(stream, field.elemType());
    if (field.recordConstraint()) printConstraint(stream, *field.recordConstraint());
    if (field.enumerationConstraint()) printConstraint(stream << " ENUM", *field.enumerationConstraint());
    if (field.fieldName()) stream << " \"" << field.fieldName() << '"';
    if (field.fieldId() != NO_ID) stream << (field.fieldName() ? ", " : " ") << field.fieldId();
    stream << (field.isNullable() ? " { " : " { !") << "nullable 0x" << std::hex << field.formattingMode() << std::dec;
    if (field.hasDefault()) field.defaultValue().print(stream << ' ', 0, -1);
    stream << " }";
}

}  // namespace

FieldDef* RecordDef::appendField(const FieldSpec& spec, const char* name, int id) {
    // The type picks which of the two constraints counts. The other is dropped, not refused: a
    // DOUBLE given with an enumeration is appended without one.
    const Type type = spec.attributes.elemType();
    if (ElemType::isEnumerableType(type)) return appendField(spec.attributes, spec.enumerationConstraint, name, id);
    return appendField(spec.attributes, ElemType::isAggregateType(type) ? spec.recordConstraint : nullptr, name, id);
}

FieldDef* RecordDef::appendField(const FieldAttributes& attributes, const RecordDef* constraint, const char* name,
                                 int id) {
    if (constraint && (&constraint->schema() != &schema() || !constraint->isConstraintFor(attributes.elemType())))
        return nullptr;
    FieldSpec spec{attributes, constraint};
    // A value that had to hold a list of its own record could never end, so null must be possible.
    // A TABLE keeps its setting, since it can end by having no rows.
    if (constraint == this && attributes.elemType() == QOXM_LIST) spec.attributes.d_isNullable = true;
    return append(spec, name, id);
}

FieldDef* RecordDef::appendField(const FieldAttributes& attributes, const EnumerationDef* constraint, const char* name,
                                 int id) {
    if (constraint && (&constraint->schema() != &schema() || !ElemType::isEnumerableType(attributes.elemType())))
        return nullptr;
    return append({attributes, nullptr, constraint}, name, id);
}

FieldDef* RecordDef::append(const FieldSpec& spec, const char* name, int id) {
    // NO_ID is never entered below, so any number of fields can go without an id.
    if ((name && d_indexOfName.contains(name)) || d_indexOfId.contains(id)) return nullptr;
    const int index = numFields();
    FieldDef& field = d_fields.emplace_back(spec, name, id);
    // The key views the field's own name, not the caller's string. The deque doesn't move its
    // fields as it grows, so the key and the returned pointer stay good.
    if (name) d_indexOfName.emplace(field.fieldName(), index);
    if (id != NO_ID) d_indexOfId.emplace(id, index);
    return &field;
}

bool RecordDef::isConstraintFor(Type type) const {
    return d_type == CHOICE ? type == QOXM_CHOICE || type == QOXM_CHOICE_ARRAY
                            : type == QOXM_LIST || type == QOXM_TABLE;
}

const FieldDef& RecordDef::field(int index) const {
    QORS_ASSERT(index >= 0 && index < numFields());
    return d_fields[index];
}

RowLayout RecordDef::elemTypes() const {
    RowLayout types;
    for (const FieldDef& field : d_fields) types.push_back(field.elemType());
    return types;
}

int RecordDef::fieldIndex(std::string_view name) const { return lookUp(d_indexOfName, name); }

int RecordDef::fieldIndex(int id) const {
    // The first id given changes what a number means: with id 3 at position 0 and no id at
    // position 1, 3 leads to 0 and 1 leads to -1.
    if (hasFieldIds()) return lookUp(d_indexOfId, id);
    return id >= 0 && id < numFields() ? id : -1;
}

// The result is a position in this record, even when the name lies deeper: if the only field of B
// is an anonymous list of A, and A has "side", B answers 0. A direct match wins over a deeper one.
// Records already on the path are passed over, which ends the walk where A and B hold each other.
int RecordDef::fieldIndexExtended(std::string_view name, const RecordPath* outer) const {
    if (const int index = fieldIndex(name); index >= 0 || numAnonymousFields() == 0) return index;
    const RecordPath path{this, outer};
    for (int i = 0; i < numFields(); ++i) {
        const RecordDef* const inner = field(i).fieldName() ? nullptr : field(i).recordConstraint();
        if (inner && !path.contains(inner) && inner->fieldIndexExtended(name, &path) >= 0) return i;
    }
    return -1;
}

std::ostream& RecordDef::print(std::ostream& stream, int level, int spacesPerLevel) const {
    printHead(qenb::Print::indent(stream, level, spacesPerLevel)
              << (d_type == CHOICE ? "CHOICE" : "SEQUENCE") << " RECORD ");
    for (const FieldDef& field : d_fields) {
        printField(qenb::PrintUtil::newlineAndIndent(stream, std::abs(level) + 1, spacesPerLevel), field);
    }
    return printEnd(stream, level, spacesPerLevel);
}

}  // namespace Tarnwell::qoxm
