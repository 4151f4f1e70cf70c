#include "zrkapi_schemadefimpl.h"

#include <algorithm>

#include "zrkapi_export.h"
#include "zrkapi_print.h"
#include "zrkapi_schemaprinter.h"

namespace Tarnwell {

SchemaFieldDefImpl::SchemaFieldDefImpl(SchemaFieldProperties properties)
    : SchemaFieldProperties(std::move(properties)) {
    if (!isArray()) return;
    SchemaFieldProperties single = *this;
    single.minValues = single.maxValues = 1;
    d_item = std::make_unique<SchemaFieldDefImpl>(std::move(single));
}

SchemaTypeDefImpl::SchemaTypeDefImpl(int datatype, Name name, std::string description, int constantDatatype)
    : datatype(datatype), name(name), description(std::move(description)) {
    if (isEnumeration()) d_enumeration = std::make_unique<ConstantListImpl>(name, "", constantDatatype);
}

void SchemaTypeDefImpl::reserve(size_t numElements) {
    d_elements.reserve(numElements);
    d_positionsByName.reserve(numElements);
    d_positionsById.reserve(numElements);
}

int SchemaTypeDefImpl::addElement(std::shared_ptr<SchemaFieldDefImpl> element, std::string* error) {
    const auto refuse = [&](int code, const char* text) {
        *error = text;
        return code;
    };
    const auto isTaken = [&](auto nameOrId) { return findPosition(nameOrId) >= 0; };
    if (!isComplex()) return refuse(-1, "Not a complex type");
    if (isTaken(element->name)) return refuse(-2, "Name collision");
    if (std::ranges::any_of(element->alternateNames, isTaken)) return refuse(-3, "Alternate name collision");
    if (std::ranges::any_of(element->alternateIds, isTaken)) return refuse(-4, "Alternate ID collision");
    if (isTaken(element->id)) return refuse(-5, "ID collision");

    const int position = int(d_elements.size());
    d_positionsByName.insert(PositionIndex::keyOf(element->name), position);
    for (const Name alternate : element->alternateNames)
        d_positionsByName.insert(PositionIndex::keyOf(alternate), position);
    d_positionsById.insert(element->id, position);
    for (const int alternate : element->alternateIds) d_positionsById.insert(alternate, position);
    d_isFlat = d_isFlat && !element->isArray() && !element->type->isComplex();
    d_elements.push_back(std::move(element));
    return 0;
}

namespace {

SchemaFieldDefImpl* field(zrkapi_SchemaElementDefinition* definition) {
    return static_cast<SchemaFieldDefImpl*>(definition);
}

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Name* zrkapi_SchemaElementDefinition_name(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::name);
}

const char* zrkapi_SchemaElementDefinition_description(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::description);
}

int zrkapi_SchemaElementDefinition_status(zrkapi_SchemaElementDefinition*) { return 0; }

zrkapi_SchemaTypeDefinition* zrkapi_SchemaElementDefinition_type(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::type);
}

size_t zrkapi_SchemaElementDefinition_numAlternateNames(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::numAlternateNames);
}

zrkapi_Name* zrkapi_SchemaElementDefinition_getAlternateName(zrkapi_SchemaElementDefinition* definition, size_t index) {
    if (!definition) return nullptr;
    const std::vector<Name>& names = field(definition)->alternateNames;
    return index < names.size() ? names[index] : Name();
}

size_t zrkapi_SchemaElementDefinition_minValues(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::minValues);
}

size_t zrkapi_SchemaElementDefinition_maxValues(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::maxValues);
}

void zrkapi_SchemaElementDefinition_setUserData(zrkapi_SchemaElementDefinition* definition, void* userData) {
    set(definition, &SchemaFieldDefImpl::userData, userData);
}

void* zrkapi_SchemaElementDefinition_userData(zrkapi_SchemaElementDefinition* definition) {
    return get(field(definition), &SchemaFieldDefImpl::userData);
}

int zrkapi_SchemaElementDefinition_print(zrkapi_SchemaElementDefinition* definition, zrkapi_StreamWriter writer,
                                         void* stream, int level, int spacesPerLevel) {
    if (int rc = nonNull({{definition, "Null SchemaElementDefinition"}})) return rc;
    return printTo(writer, stream, [&](std::ostream& text) {
        SchemaPrinter(text, spacesPerLevel).printElement(*field(definition), level);
    });
}

zrkapi_Name* zrkapi_SchemaTypeDefinition_name(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::name);
}

const char* zrkapi_SchemaTypeDefinition_description(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::description);
}

int zrkapi_SchemaTypeDefinition_status(zrkapi_SchemaTypeDefinition*) { return 0; }

int zrkapi_SchemaTypeDefinition_datatype(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::datatype);
}

int zrkapi_SchemaTypeDefinition_isComplexType(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::isComplex);
}

int zrkapi_SchemaTypeDefinition_isSimpleType(zrkapi_SchemaTypeDefinition* type) {
    return type && !static_cast<SchemaTypeDefImpl*>(type)->isComplex();
}

int zrkapi_SchemaTypeDefinition_isEnumerationType(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::isEnumeration);
}

size_t zrkapi_SchemaTypeDefinition_numElementDefinitions(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::numElements);
}

zrkapi_SchemaElementDefinition* zrkapi_SchemaTypeDefinition_getElementDefinition(zrkapi_SchemaTypeDefinition* type,
                                                                                 const char* nameString,
                                                                                 zrkapi_Name* name) {
    if (!type) return nullptr;
    return exported([&]() -> zrkapi_SchemaElementDefinition* {
        const SchemaTypeDefImpl& definition = *static_cast<SchemaTypeDefImpl*>(type);
        const int position = definition.findPosition(Name::findName(nameString, name));
        return position < 0 ? nullptr : definition.elements()[position].get();
    });
}

zrkapi_SchemaElementDefinition* zrkapi_SchemaTypeDefinition_getElementDefinitionAt(zrkapi_SchemaTypeDefinition* type,
                                                                                   size_t index) {
    if (!type) return nullptr;
    const auto& elements = static_cast<SchemaTypeDefImpl*>(type)->elements();
    return index < elements.size() ? elements[index].get() : nullptr;
}

void zrkapi_SchemaTypeDefinition_setUserData(zrkapi_SchemaTypeDefinition* type, void* userData) {
    set(type, &SchemaTypeDefImpl::userData, userData);
}

void* zrkapi_SchemaTypeDefinition_userData(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::userData);
}

zrkapi_ConstantList* zrkapi_SchemaTypeDefinition_enumeration(zrkapi_SchemaTypeDefinition* type) {
    return get(type, &SchemaTypeDefImpl::enumeration);
}

int zrkapi_SchemaTypeDefinition_print(zrkapi_SchemaTypeDefinition* type, zrkapi_StreamWriter writer, void* stream,
                                      int level, int spacesPerLevel) {
    if (int rc = nonNull({{type, "Null SchemaTypeDefinition"}})) return rc;
    return printTo(writer, stream, [&](std::ostream& text) {
        SchemaPrinter(text, spacesPerLevel).printType(*static_cast<SchemaTypeDefImpl*>(type), level);
    });
}
