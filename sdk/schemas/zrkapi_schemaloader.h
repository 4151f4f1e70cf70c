// Turns the types of a schema, as a definition describes them, into those of a dictionary.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "apisvsch_svcdefinition.h"
#include "zrkapi_datadictionaryimpl.h"

namespace Tarnwell {

// For one schema. Types may name each other in any order, and themselves: all exist before the first element does.
class SchemaLoader {
public:
    SchemaLoader(DataDictionaryImpl* dictionary, const std::string& fieldsetTag)
        : d_dictionary(*dictionary), d_fieldsetTag(fieldsetTag) {}

    // 0 and all types are in the dictionary, or -1 and none is.
    [[nodiscard]] int load(const apisvsch::Schema& schema);

private:
    bool add(std::unique_ptr<SchemaTypeDefImpl> type);
    template <class Type>
    bool addComplexTypes(const std::vector<Type>& types, int datatype);
    template <class Type>
    bool loadComplexTypes(const std::vector<Type>& types);
    bool loadElements(SchemaTypeDefImpl* type, const std::vector<apisvsch::Element>& elements);
    bool registerTypes();

    SchemaTypeDefImpl* findType(std::string_view name);
    void setNames(SchemaFieldProperties* properties, const apisvsch::Element& element) const;

    DataDictionaryImpl& d_dictionary;
    const std::string& d_fieldsetTag;
    std::vector<std::unique_ptr<SchemaTypeDefImpl>> d_types;
    std::unordered_map<std::string_view, SchemaTypeDefImpl*> d_typesByName;  // with those used of the dictionary
};

}  // namespace Tarnwell
