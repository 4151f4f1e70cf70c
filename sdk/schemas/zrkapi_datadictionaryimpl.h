// The types of one service schema by their names. A dictionary is filled on one thread and doesn't change once it is
// shared. It owns the types; elements and messages point to them, so whoever holds such a thing holds the dictionary.
#pragma once

#include <memory>
#include <unordered_map>

#include "zrkapi_schemadefimpl.h"

namespace Tarnwell {

class FieldImpl;

class DataDictionaryImpl {
public:
    DataDictionaryImpl();  // with the simple types that every schema knows

    // Null when there is no such type.
    SchemaTypeDefImpl* findType(Name name) const;

    // 1, and the type is gone, when there is one of that name.
    [[nodiscard]] int addType(std::unique_ptr<SchemaTypeDefImpl> type);

    size_t numTypes() const { return d_types.size(); }

private:
    std::unordered_map<zrkapi_Name*, std::unique_ptr<SchemaTypeDefImpl>> d_types;
};

// An element that keeps the dictionary which its definition comes from.
std::shared_ptr<FieldImpl> makeElement(std::shared_ptr<const DataDictionaryImpl> dictionary,
                                       SchemaFieldDefImpl& definition, bool isReadOnly);

}  // namespace Tarnwell
