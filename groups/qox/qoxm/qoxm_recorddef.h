// A record of a schema: fields in order. A SEQUENCE record describes lists and the rows of tables, a CHOICE record
// choices and the items of choice arrays.
#pragma once

#include <deque>
#include <map>
#include <string_view>

#include "qoxm_enumerationdef.h"
#include "qoxm_fielddef.h"

namespace Tarnwell::qoxm {

// The records that a walk has entered on its way down, each link on the stack. Records may contain each other: a walk
// ends because it enters none twice.
struct RecordPath {
    const RecordDef* record;
    const RecordPath* outer;

    bool contains(const RecordDef* other) const { return record == other || (outer && outer->contains(other)); }
};

class RecordDef : public Definition {
public:
    enum RecordType { SEQUENCE, CHOICE };

    // For the schema.
    RecordDef(const Schema* schema, int index, const char* name, RecordType type)
        : Definition(schema, index, name), d_type(type) {}

    // Null, and no change, where the name or the id is taken, or the constraint is of another schema or not for the
    // field's type. A LIST of the record itself is always nullable.
    FieldDef* appendField(const FieldSpec& spec, const char* name = nullptr, int id = NO_ID);
    FieldDef* appendField(const FieldAttributes& attributes, const RecordDef* constraint, const char* name = nullptr,
                          int id = NO_ID);
    FieldDef* appendField(const FieldAttributes& attributes, const EnumerationDef* constraint,
                          const char* name = nullptr, int id = NO_ID);

    RecordType recordType() const { return d_type; }
    const char* recordName() const { return name(); }
    int recordIndex() const { return index(); }
    bool isConstraintFor(Type type) const;

    int numFields() const { return int(d_fields.size()); }
    int numAnonymousFields() const { return int(d_fields.size() - d_indexOfName.size()); }
    const FieldDef& field(int index) const;
    RowLayout elemTypes() const;

    // While no field has an id, the indices are the ids.
    bool hasFieldIds() const { return !d_indexOfId.empty(); }
    int fieldId(int index) const { return hasFieldIds() ? field(index).fieldId() : index; }

    // -1 where there is no such field.
    int fieldIndex(std::string_view name) const;
    int fieldIndex(int id) const;
    // A name inside an anonymous field, however deep, leads to that field.
    int fieldIndexExtended(std::string_view name, const RecordPath* outer = nullptr) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    FieldDef* append(const FieldSpec& spec, const char* name, int id);

    RecordType d_type;
    std::deque<FieldDef> d_fields;
    std::map<std::string_view, int> d_indexOfName;  // the fields hold the names
    std::map<int, int> d_indexOfId;
};

}  // namespace Tarnwell::qoxm
