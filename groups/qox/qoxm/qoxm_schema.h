// The shape of data: records, which may contain each other and themselves, and enumerations. One thread builds a
// schema; then any number may read it. Definitions keep their addresses until the schema is cleared.
#pragma once

#include <deque>
#include <map>
#include <span>

#include "qoxm_recorddef.h"

namespace Tarnwell::qoxm {

class Schema {
public:
    Schema() = default;
    Schema(const Schema& other) { copyDefinitions(other); }
    Schema& operator=(const Schema& other);

    // Null where a record or an enumeration has the name. Any number may have none.
    RecordDef* createRecord(const char* name = nullptr, RecordDef::RecordType type = RecordDef::SEQUENCE);
    EnumerationDef* createEnumeration(const char* name = nullptr);

    // Gives each field the record or enumeration, as its type has it, of the index at the same place; -1 for none.
    // Stops with -1 at an index that is no constraint for its field.
    [[nodiscard]] int bindConstraints(std::span<FieldDef* const> fields, std::span<const int> indices) const;

    void removeAll();

    int numRecords() const { return int(d_records.size()); }
    const RecordDef& record(int index) const;
    const RecordDef* lookupRecord(std::string_view name) const;

    int numEnumerations() const { return int(d_enumerations.size()); }
    const EnumerationDef& enumeration(int index) const;
    const EnumerationDef* lookupEnumeration(std::string_view name) const;

    // 3 with a default that is an unset value; else 2 with an enumeration; else 1 with anything beyond plain nullable
    // fields and lists of earlier records; else 0.
    int featureLevel() const;

    // The same definitions in the same order.
    bool operator==(const Schema& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    bool isTaken(const char* name) const { return name && (lookupRecord(name) || lookupEnumeration(name)); }
    void copyDefinitions(const Schema& source);

    std::deque<RecordDef> d_records;
    std::deque<EnumerationDef> d_enumerations;
    // The definitions hold the names.
    std::map<std::string_view, const RecordDef*> d_recordOfName;
    std::map<std::string_view, const EnumerationDef*> d_enumerationOfName;
};

}  // namespace Tarnwell::qoxm
