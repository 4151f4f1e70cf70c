// What service schemas say of messages: types, and the elements inside them. They don't change once a schema is loaded,
// so any thread may read them; the service's dictionary keeps the types.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zrkapi_constantimpl.h"
#include "zrkapi_positionindex.h"

struct zrkapi_SchemaElementDefinition {};
struct zrkapi_SchemaTypeDefinition {};

namespace Tarnwell {

class SchemaTypeDefImpl;

// What the schema says of an element.
struct SchemaFieldProperties {
    Name name;
    int id = 0;
    int position = 0;  // among the elements of the schema type that it was loaded from
    SchemaTypeDefImpl* type = nullptr;
    std::string description{};
    size_t minValues = 0;
    size_t maxValues = 1;     // ZRKAPI_ELEMENTDEFINITION_UNBOUNDED for any number
    bool isNillable = false;  // how a value is encoded
    std::vector<int> alternateIds{};
    std::vector<Name> alternateNames{};
};

class SchemaFieldDefImpl : public zrkapi_SchemaElementDefinition, public SchemaFieldProperties {
public:
    explicit SchemaFieldDefImpl(SchemaFieldProperties properties);

    bool isArray() const { return maxValues > 1; }

    // Of an array: the same element with exactly one value.
    SchemaFieldDefImpl* item() const { return d_item.get(); }

    size_t numAlternateNames() const { return alternateNames.size(); }

    void* userData = nullptr;  // the application's

private:
    std::unique_ptr<SchemaFieldDefImpl> d_item;
};

class SchemaTypeDefImpl : public zrkapi_SchemaTypeDefinition {
public:
    // The last argument is the type of an enumeration's constants.
    SchemaTypeDefImpl(int datatype, Name name, std::string description, int constantDatatype = ZRKAPI_DATATYPE_INT32);

    void reserve(size_t numElements);

    // Adds an element to a sequence or choice. Returns a negative code with its text, and changes nothing, when one of
    // the element's names or ids is taken.
    [[nodiscard]] int addElement(std::shared_ptr<SchemaFieldDefImpl> element, std::string* error);

    bool isComplex() const { return DataTypeUtil::isComplex(datatype); }
    bool isEnumeration() const { return datatype == ZRKAPI_DATATYPE_ENUMERATION; }

    // Whether its elements are single simple values.
    bool isFlat() const { return d_isFlat; }

    // Null for other types.
    ConstantListImpl* enumeration() const { return d_enumeration.get(); }

    const std::vector<std::shared_ptr<SchemaFieldDefImpl>>& elements() const { return d_elements; }
    size_t numElements() const { return d_elements.size(); }

    // The positions of elements by their own and their alternate names and ids; -1 for none.
    int findPosition(Name name) const { return d_positionsByName.find(PositionIndex::keyOf(name)); }
    int findPosition(int id) const { return d_positionsById.find(id); }

    const int datatype;
    const Name name;
    const std::string description;
    void* userData = nullptr;  // the application's

private:
    std::vector<std::shared_ptr<SchemaFieldDefImpl>> d_elements;
    PositionIndex d_positionsByName;
    PositionIndex d_positionsById;
    std::unique_ptr<ConstantListImpl> d_enumeration;
    bool d_isFlat = true;
};

}  // namespace Tarnwell
