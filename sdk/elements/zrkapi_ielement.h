// An element of a message, request or event: a value, an array of values, or elements within elements, in the shape
// that its schema definition gives it. Elements belong to the tree that they are in, and the tree to whoever made it.
// Any number of threads may read a tree that nobody changes.
#pragma once

#include <ostream>

#include "zrkapi_schemadefimpl.h"

struct zrkapi_Element {};

namespace Tarnwell {

// Functions that return a code write their output only when it is 0; else the last error says why.
class IElement : public zrkapi_Element {
public:
    virtual ~IElement() = default;

    virtual SchemaFieldDefImpl& definition() const = 0;
    Name name() const { return definition().name; }
    int datatype() const { return definition().type->datatype; }
    bool isComplex() const { return !isArray() && DataTypeUtil::isComplex(datatype()); }

    virtual bool isArray() const = 0;
    virtual bool isReadOnly() const = 0;
    virtual bool isNull() const = 0;  // never true for an array

    virtual size_t numValues() const = 0;
    virtual size_t numElements() const = 0;  // 0 for arrays

    // The element within this one that has the name, or null; leaves the last error alone.
    virtual IElement* findElement(Name name) const = 0;

    [[nodiscard]] virtual int getElement(IElement** result, Name name) const = 0;
    [[nodiscard]] virtual int getElement(IElement** result, const char* name) const = 0;
    [[nodiscard]] virtual int getElementAt(IElement** result, size_t position) const = 0;
    [[nodiscard]] virtual int getChoice(IElement** result) const = 0;  // the selected alternative

    // A value converted to a simple data type: BOOL gives a bool, DATETIME any date or time, ENUMERATION a constant.
    [[nodiscard]] virtual int getValue(Value* result, int datatype, size_t index) const = 0;
    // The same for numbers. An element that has one at hand needn't make a Value of it.
    [[nodiscard]] virtual int getNumber(int* result, size_t index) const;
    [[nodiscard]] virtual int getNumber(long long* result, size_t index) const;
    [[nodiscard]] virtual int getNumber(float* result, size_t index) const;
    [[nodiscard]] virtual int getNumber(double* result, size_t index) const;
    // The text belongs to the element, or to the calling thread until it asks for the next one.
    [[nodiscard]] virtual int getValueAsString(const char** result, size_t index) const = 0;
    // Of an array of sequences or choices.
    [[nodiscard]] virtual int getValueAsElement(IElement** result, size_t index) const = 0;

    virtual void print(std::ostream& stream, int level, int spacesPerLevel) const = 0;

protected:
    // An index as error texts show it, with %td: ZRKAPI_ELEMENT_INDEX_END is -1.
    static ptrdiff_t shown(size_t index) {
        return index == static_cast<uint32_t>(index) ? static_cast<int32_t>(index) : static_cast<ptrdiff_t>(index);
    }

    // The errors of elements that have none within, and of those with a single value.
    int refuseName(const char* name) const;
    int refusePosition() const;
    int refuseChoice() const;
    int refuseIndex(size_t index) const;
    int refuseEmpty() const;
};

}  // namespace Tarnwell
