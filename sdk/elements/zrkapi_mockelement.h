// Elements for tests of what stands above them: sequences with a name.
#pragma once

#include <gmock/gmock.h>

#include "zrkapi_ielement.h"

namespace Tarnwell {

class ElementMock : public IElement {
public:
    explicit ElementMock(const char* name) : field({.name = Name(name), .type = &type}) {
        ON_CALL(*this, definition).WillByDefault(testing::ReturnRef(field));
    }

    SchemaTypeDefImpl type{ZRKAPI_DATATYPE_SEQUENCE, Name("Sequence"), ""};
    SchemaFieldDefImpl field;

    MOCK_METHOD(SchemaFieldDefImpl&, definition, (), (const, override));
    MOCK_METHOD(bool, isArray, (), (const, override));
    MOCK_METHOD(bool, isReadOnly, (), (const, override));
    MOCK_METHOD(bool, isNull, (), (const, override));
    MOCK_METHOD(size_t, numValues, (), (const, override));
    MOCK_METHOD(size_t, numElements, (), (const, override));
    MOCK_METHOD(IElement*, findElement, (Name), (const, override));
    MOCK_METHOD(int, getElement, (IElement**, Name), (const, override));
    MOCK_METHOD(int, getElement, (IElement**, const char*), (const, override));
    MOCK_METHOD(int, getElementAt, (IElement**, size_t), (const, override));
    MOCK_METHOD(int, getChoice, (IElement**), (const, override));
    MOCK_METHOD(int, getValue, (Value*, int, size_t), (const, override));
    MOCK_METHOD(int, getValueAsString, (const char**, size_t), (const, override));
    MOCK_METHOD(int, getValueAsElement, (IElement**, size_t), (const, override));
    MOCK_METHOD(void, print, (std::ostream&, int, int), (const, override));
};

using MockElement = testing::NiceMock<ElementMock>;

}  // namespace Tarnwell
