/*
 * Holds the types of a schema by name and makes elements that keep those types alive. A new
 * dictionary already has the simple types; a schema's own types are added behind them and may
 * refer to them. Types are held through pointers of their own, so an address got from findType()
 * stays good while others are added.
 */
#include "zrkapi_datadictionaryimpl.h"

#include "zrkapi_fieldimpl.h"

namespace Tarnwell {

DataDictionaryImpl::DataDictionaryImpl() {
    // Two names may stand for one datatype: Character and Char, Datetime and Timestamp. The names
    // themselves must differ, since emplace() would silently drop a second type of the same name.
    static constexpr struct {
        int datatype;
        const char* name;
        const char* description;
    } types[] = {{ZRKAPI_DATATYPE_BOOL, "Boolean", "Boolean"},
                 {ZRKAPI_DATATYPE_CHAR, "Character", "Character"},
                 {ZRKAPI_DATATYPE_CHAR, "Char", "Character"},
                 {ZRKAPI_DATATYPE_BYTE, "Byte", "Byte"},
                 {ZRKAPI_DATATYPE_INT32, "Int32", "Int32"},
                 {ZRKAPI_DATATYPE_INT64, "Int64", "Int64"},
                 {ZRKAPI_DATATYPE_FLOAT32, "Float32", "Float32"},
                 {ZRKAPI_DATATYPE_FLOAT64, "Float64", "Float64"},
                 {ZRKAPI_DATATYPE_STRING, "String", "String"},
                 {ZRKAPI_DATATYPE_BYTEARRAY, "Bytearray", "Byte array"},
                 {ZRKAPI_DATATYPE_DATE, "Date", "Date"},
                 {ZRKAPI_DATATYPE_TIME, "Time", "Time"},
                 {ZRKAPI_DATATYPE_DECIMAL, "Decimal", "Decimal"},
                 {ZRKAPI_DATATYPE_DATETIME, "Datetime", "Date/Time"},
                 {ZRKAPI_DATATYPE_DATETIME, "Timestamp", "Time stamp"}};
    for (const auto& [datatype, text, description] : types) {
        const Name name(text);
        d_types.emplace(name, std::make_unique<SchemaTypeDefImpl>(datatype, name, description));
    }
}

SchemaTypeDefImpl* DataDictionaryImpl::findType(Name name) const {
    const auto found = d_types.find(name);
    return found == d_types.end() ? nullptr : found->second.get();
}

int DataDictionaryImpl::addType(std::unique_ptr<SchemaTypeDefImpl> type) {
    const Name name = type->name;
    // When the name is taken, try_emplace() leaves the new type in the parameter, which destroys
    // it on return. The old type stays, and so do pointers to it.
    return d_types.try_emplace(name, std::move(type)).second ? 0 : 1;
}

std::shared_ptr<FieldImpl> makeElement(std::shared_ptr<const DataDictionaryImpl> dictionary,
                                       SchemaFieldDefImpl& definition, bool isReadOnly) {
    struct Kept {
        Kept(std::shared_ptr<const DataDictionaryImpl> dictionary, SchemaFieldDefImpl& definition, bool isReadOnly)
            : dictionary(std::move(dictionary)), element(definition, isReadOnly) {}

        std::shared_ptr<const DataDictionaryImpl> dictionary;
        FieldImpl element;  // destroyed before what it points to
    };
    const auto kept = std::make_shared<Kept>(std::move(dictionary), definition, isReadOnly);
    // The result points to the element but shares ownership of the whole Kept, so the last copy of
    // it releases element and dictionary together.
    return {kept, &kept->element};
}

}  // namespace Tarnwell
