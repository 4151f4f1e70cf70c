/*
 * Owns records and enumerations in two deques and finds them by name through two maps that point
 * into these. A definition's index is its position in its deque; constraints are bound by it, and
 * a copy uses it to find its own counterpart of a definition in the source. The feature level is
 * worked out anew from the definitions at each call, and comparison is left to the compare
 * utility.
 */
#include "qoxm_schema.h"

#include <algorithm>
#include <cstdlib>

#include "qenb_print.h"
#include "qoxm_recordcompareutil.h"

namespace Tarnwell::qoxm {
namespace {

template <class Definition>
const Definition* lookUp(const std::map<std::string_view, const Definition*>& definitions, std::string_view name) {
    const auto found = definitions.find(name);
    return found == definitions.end() ? nullptr : found->second;
}

int featureLevelOf(const FieldDef& field, const RecordDef& record) {
    const ConstElemRef value = field.defaultValue();
    if (field.hasDefault()) return value.descriptor().isUnset(value.data()) ? 3 : 1;
    const Type type = field.elemType();
    const RecordDef* const constraint = field.recordConstraint();
    // Level 0 expects a list not to be nullable, unless it is a list of its own record, and any
    // other type to be nullable. So a nullable DECIMAL64 gives 0, and a nullable list without a
    // record gives 1.
    const bool isNullableAtLevel0 = type != QOXM_LIST || (field.isNullable() && constraint == &record);
    // The comparison yields a bool, returned as 0 or 1. The range depends on the order of the
    // types' enumerators. A record with a higher index than the field's own is a forward
    // reference.
    return (type >= QOXM_BOOL && type <= QOXM_CHOICE_ARRAY) || (constraint && constraint->index() > record.index()) ||
           field.isNullable() != isNullableAtLevel0 || field.formattingMode() != 0;
}

}  // namespace

Schema& Schema::operator=(const Schema& other) {
    // Without this, assigning a schema to itself would clear the source before it is read.
    if (this == &other) return *this;
    removeAll();
    try {
        copyDefinitions(other);
    } catch (...) {
        // A copy that fails halfway leaves the schema empty; what it held before is lost.
        removeAll();
        throw;
    }
    return *this;
}

void Schema::copyDefinitions(const Schema& source) {
    // The schema must be empty here, so that the indices come out as in the source. All
    // definitions are created before the first field, because a field may refer to a later record.
    for (const RecordDef& record : source.d_records) createRecord(record.name(), record.recordType());
    for (const EnumerationDef& enumeration : source.d_enumerations) {
        EnumerationDef* const copy = createEnumeration(enumeration.name());
        for (auto next = enumeration.nextLargerId(NO_ID); next.first; next = enumeration.nextLargerId(next.second)) {
            copy->addEnumerator(next.first, next.second);
        }
    }
    for (const RecordDef& record : source.d_records) {
        for (int i = 0; i < record.numFields(); ++i) {
            const FieldDef& field = record.field(i);
            // Appended without its constraint, which belongs to the source schema and would be
            // refused. The next lines set the counterpart with the same index directly.
            FieldDef* const copy = d_records[record.index()].appendField({field}, field.fieldName(), field.fieldId());
            if (field.d_record_p) copy->d_record_p = &d_records[field.d_record_p->index()];
            if (field.d_enumeration_p) copy->d_enumeration_p = &d_enumerations[field.d_enumeration_p->index()];
        }
    }
}

RecordDef* Schema::createRecord(const char* name, RecordDef::RecordType type) {
    if (isTaken(name)) return nullptr;
    RecordDef* const record = &d_records.emplace_back(this, numRecords(), name, type);
    // The key views the name held by the record, which outlives the caller's string.
    if (name) d_recordOfName.emplace(record->name(), record);
    return record;
}

EnumerationDef* Schema::createEnumeration(const char* name) {
    if (isTaken(name)) return nullptr;
    EnumerationDef* const enumeration = &d_enumerations.emplace_back(this, numEnumerations(), name);
    if (name) d_enumerationOfName.emplace(enumeration->name(), enumeration);
    return enumeration;
}

int Schema::bindConstraints(std::span<FieldDef* const> fields, std::span<const int> indices) const {
    QORS_ASSERT(fields.size() == indices.size());
    // Fields before a failing one stay bound. For a TABLE and a CHOICE with indices 1 and 0, where
    // both records are sequences, the table gets record 1 and the choice ends the call with -1.
    // Indices below -1 become huge as size_t and fail in the same way.
    for (size_t i = 0; i < fields.size(); ++i) {
        FieldDef& field = *fields[i];
        const int index = indices[i];
        if (index == -1) {
            field.d_record_p = nullptr;
            field.d_enumeration_p = nullptr;
        } else if (size_t(index) < d_enumerations.size() && ElemType::isEnumerableType(field.elemType())) {
            field.d_enumeration_p = &d_enumerations[index];
        } else if (size_t(index) < d_records.size() && d_records[index].isConstraintFor(field.elemType())) {
            field.d_record_p = &d_records[index];
        } else {
            return -1;
        }
    }
    return 0;
}

void Schema::removeAll() {
    // The maps go first, since their keys and pointers lead into the deques. Pointers to
    // definitions or fields that callers still hold are invalid after this.
    d_recordOfName.clear();
    d_enumerationOfName.clear();
    d_records.clear();
    d_enumerations.clear();
}

const RecordDef& Schema::record(int index) const {
    QORS_ASSERT(index >= 0 && index < numRecords());
    return d_records[index];
}

const EnumerationDef& Schema::enumeration(int index) const {
    QORS_ASSERT(index >= 0 && index < numEnumerations());
    return d_enumerations[index];
}

const RecordDef* Schema::lookupRecord(std::string_view name) const { return lookUp(d_recordOfName, name); }
const EnumerationDef* Schema::lookupEnumeration(std::string_view name) const {
    return lookUp(d_enumerationOfName, name);
}

int Schema::featureLevel() const {
    // Enumerations count even if no field uses them. Fields can then raise the level only by an
    // unset default, which gives 3.
    int level = d_enumerations.empty() ? 0 : 2;
    for (const RecordDef& record : d_records) {
        if (record.recordType() == RecordDef::CHOICE || record.hasFieldIds()) level = std::max(level, 1);
        for (int i = 0; i < record.numFields(); ++i) level = std::max(level, featureLevelOf(record.field(i), record));
    }
    return level;
}

bool Schema::operator==(const Schema& other) const { return RecordCompareUtil::sameSchema(*this, other); }

std::ostream& Schema::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const char* const separator = spacesPerLevel < 0 ? " " : "";
    qenb::Print::indent(stream, level, spacesPerLevel) << (spacesPerLevel < 0 ? "{" : "{\n");
    // A negative level matters only for the opening line; the definitions are indented by its
    // size.
    level = std::abs(level);
    for (const RecordDef& record : d_records) record.print(stream, level + 1, spacesPerLevel) << separator;
    for (const EnumerationDef& enumeration : d_enumerations)
        enumeration.print(stream, level + 1, spacesPerLevel) << separator;
    return qenb::Print::indent(stream, level, spacesPerLevel) << (spacesPerLevel < 0 ? "}" : "}\n");
}

}  // namespace Tarnwell::qoxm
