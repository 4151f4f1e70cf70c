#include "zrkapi_schemaloader.h"

#include <algorithm>
#include <optional>

#include "qutl_log.h"
#include "zrkapi_textconversionutil.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.dictionaryutil");

// 0 for what can't be the type of a value here.
int toDatatype(apisvsch::DataType type) {
    static constexpr int datatypes[] = {ZRKAPI_DATATYPE_BOOL,     ZRKAPI_DATATYPE_CHAR,    ZRKAPI_DATATYPE_DATE,
                                        ZRKAPI_DATATYPE_DATETIME, ZRKAPI_DATATYPE_DECIMAL, ZRKAPI_DATATYPE_FLOAT32,
                                        ZRKAPI_DATATYPE_FLOAT64,  ZRKAPI_DATATYPE_INT32,   ZRKAPI_DATATYPE_INT64,
                                        ZRKAPI_DATATYPE_STRING,   ZRKAPI_DATATYPE_TIME,    0};
    return datatypes[size_t(type)];
}

std::unique_ptr<SchemaTypeDefImpl> makeSimpleType(const apisvsch::SimpleType& simpleType) {
    const int datatype = toDatatype(simpleType.type);
    if (datatype) return std::make_unique<SchemaTypeDefImpl>(datatype, Name(simpleType.name), simpleType.description);
    ZRK_LOG(ERROR) << "Unknown type dataType " << qenat::toString(simpleType.type);
    return nullptr;
}

// Dates and times give no constants: the value is then the empty one.
std::optional<Value> toValue(const apisvsch::ConstantValue& constant) {
    using Constant = apisvsch::ConstantValue;
    switch (constant.selectionId()) {
        case Constant::boolean:
            return constant.get<Constant::boolean>();
        case Constant::charValue:
            return constant.get<Constant::charValue>();
        case Constant::int32:
            return int32_t(constant.get<Constant::int32>());
        case Constant::int64:
            return constant.get<Constant::int64>();
        case Constant::float32:
            return float(constant.get<Constant::float32>());
        case Constant::float64:
            return constant.get<Constant::float64>();
        case Constant::string:
            return constant.get<Constant::string>();
        case qenat::SELECTION_ID_UNDEFINED:
            return std::nullopt;
        default:
            return Value();
    }
}

std::unique_ptr<SchemaTypeDefImpl> makeEnumerationType(const apisvsch::EnumerationType& enumeration) {
    const int datatype = toDatatype(enumeration.type);
    if (!datatype) {
        ZRK_LOG(ERROR) << "Unknown enum data type for " << enumeration.name;
        return nullptr;
    }
    auto type = std::make_unique<SchemaTypeDefImpl>(ZRKAPI_DATATYPE_ENUMERATION, Name(enumeration.name), "", datatype);
    for (const apisvsch::Constant& constant : enumeration.enumerator) {
        std::optional<Value> value = toValue(constant.value);
        if (value && value->index() == 0) continue;
        if (!value || type->enumeration()->add({Name(constant.name), constant.description, std::move(*value)}) != 0) {
            ZRK_LOG(ERROR) << "Load enumerator failed for " << enumeration.name;
            return nullptr;
        }
    }
    return type;
}

// The number of values that an element may have, or must have.
bool parseOccurs(size_t* result, const std::optional<std::string>& text, size_t absent, size_t unbounded,
                 const char* what, const std::string& elementName) {
    int32_t number = 0;
    if (!text) {
        *result = absent;
    } else if (*text == "unbounded") {
        *result = unbounded;
    } else if (TextConversionUtil::toInt32(&number, text->c_str()) == 0) {
        *result = uint32_t(number);
    } else {
        ZRK_LOG(ERROR) << "Fail to parse " << what << " of " << elementName << ": " << *text;
        return false;
    }
    return true;
}

}  // namespace

int SchemaLoader::load(const apisvsch::Schema& schema) {
    // A simple type that is refused only ends its list: the schema is sound where no element needs the missing ones.
    for (const auto& simpleType : schema.simpleType) {
        if (!add(makeSimpleType(simpleType))) break;
    }
    for (const auto& enumeration : schema.enumerationType) {
        if (!add(makeEnumerationType(enumeration))) break;
    }
    const bool isLoaded = addComplexTypes(schema.sequenceType, ZRKAPI_DATATYPE_SEQUENCE) &&
                          addComplexTypes(schema.choiceType, ZRKAPI_DATATYPE_CHOICE) &&
                          loadComplexTypes(schema.sequenceType) && loadComplexTypes(schema.choiceType) &&
                          registerTypes();
    return isLoaded ? 0 : -1;
}

bool SchemaLoader::add(std::unique_ptr<SchemaTypeDefImpl> type) {
    if (!type) return false;
    if (!d_typesByName.try_emplace(type->name.string(), type.get()).second) {
        ZRK_LOG(ERROR) << "Duplicate type name " << type->name.string();
        return false;
    }
    d_types.push_back(std::move(type));
    return true;
}

template <class Type>
bool SchemaLoader::addComplexTypes(const std::vector<Type>& types, int datatype) {
    return std::ranges::all_of(types, [&](const Type& type) {
        return add(std::make_unique<SchemaTypeDefImpl>(datatype, Name(type.name), type.description));
    });
}

template <class Type>
bool SchemaLoader::loadComplexTypes(const std::vector<Type>& types) {
    return std::ranges::all_of(
        types, [&](const Type& type) { return loadElements(d_typesByName.at(type.name), type.element); });
}

bool SchemaLoader::loadElements(SchemaTypeDefImpl* type, const std::vector<apisvsch::Element>& elements) {
    int64_t nextId = 0;
    type->reserve(elements.size());
    for (const apisvsch::Element& element : elements) {
        SchemaFieldProperties properties;
        properties.type = findType(element.type);
        properties.description = element.description;
        if (!properties.type) {
            ZRK_LOG(ERROR) << "Unknown type name: " << element.type;
            return false;
        }
        if (!parseOccurs(&properties.minValues, element.minOccurs, 0, 0, "minOccurs", element.name) ||
            !parseOccurs(&properties.maxValues, element.maxOccurs, 1, ZRKAPI_ELEMENTDEFINITION_UNBOUNDED, "maxOccurs",
                         element.name)) {
            return false;
        }
        setNames(&properties, element);
        properties.id = int(element.id.value_or(nextId));  // ids have 32 bits, whatever the definition holds
        nextId = int64_t{properties.id} + 1;
        properties.position = int(type->numElements());
        properties.isNillable = element.nillable.value_or(false);
        properties.alternateIds.assign(element.alternateId.begin(), element.alternateId.end());

        const auto field = std::make_shared<SchemaFieldDefImpl>(std::move(properties));
        std::string error;
        if (type->addElement(field, &error) != 0) {
            ZRK_LOG(ERROR) << "Failed to add field when process Complex Type Element: " << field->name.string() << ' '
                           << field->id << " (" << error << ") ";
            return false;
        }
    }
    return true;
}

SchemaTypeDefImpl* SchemaLoader::findType(std::string_view name) {
    if (const auto found = d_typesByName.find(name); found != d_typesByName.end()) return found->second;
    SchemaTypeDefImpl* const type = d_dictionary.findType(Name::findName(name));
    if (type) d_typesByName.emplace(type->name.string(), type);
    return type;
}

void SchemaLoader::setNames(SchemaFieldProperties* properties, const apisvsch::Element& element) const {
    if (d_fieldsetTag.empty()) {
        for (const std::string& alternate : element.alternateName) properties->alternateNames.emplace_back(alternate);
    }
    for (const apisvsch::ElementFieldset& fieldset : element.fieldset) {
        if (d_fieldsetTag.empty() || fieldset.tag != d_fieldsetTag || fieldset.name.empty()) continue;
        if (properties->name) {
            properties->alternateNames.emplace_back(fieldset.name);
        } else {
            properties->name = Name(fieldset.name);
        }
    }
    if (!properties->name) properties->name = Name(element.name);
}

bool SchemaLoader::registerTypes() {
    for (const auto& type : d_types) {
        if (!d_dictionary.findType(type->name)) continue;
        ZRK_LOG(ERROR) << "Failed to register type" << type->name.string() << "(most likely duplicate type)";
        return false;
    }
    for (auto& type : d_types) (void)d_dictionary.addType(std::move(type));
    return true;
}

}  // namespace Tarnwell
