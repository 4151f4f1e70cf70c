// Schemas for tests of elements.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <memory>
#include <vector>

#include "zrkapi_schemadefimpl.h"

namespace Tarnwell {

constexpr size_t unbounded = ZRKAPI_ELEMENTDEFINITION_UNBOUNDED;

// Owns the types that it makes.
class TestSchema {
public:
    SchemaTypeDefImpl* type(int datatype, int constantDatatype = ZRKAPI_DATATYPE_STRING) {
        return d_types.emplace_back(std::make_unique<SchemaTypeDefImpl>(datatype, Name("Type"), "", constantDatatype))
            .get();
    }

    // With the constants BUY, SELL and SHORT: texts, or the numbers 10, 11 and 12.
    SchemaTypeDefImpl* enumeration(int constantDatatype = ZRKAPI_DATATYPE_STRING) {
        SchemaTypeDefImpl* const made = type(ZRKAPI_DATATYPE_ENUMERATION, constantDatatype);
        int number = 10;
        for (const char* name : {"BUY", "SELL", "SHORT"}) {
            Value value = number++;
            if (constantDatatype == ZRKAPI_DATATYPE_STRING) value = std::string(name);
            EXPECT_EQ(made->enumeration()->add({Name(name), "", value}), 0);
        }
        return made;
    }

    // A sequence or choice of these elements. Their ids count from 0 where they have none.
    SchemaTypeDefImpl* complex(int datatype, std::initializer_list<SchemaFieldProperties> elements) {
        SchemaTypeDefImpl* const made = type(datatype);
        for (SchemaFieldProperties element : elements) {
            std::string error;
            if (element.id == 0) element.id = static_cast<int>(made->numElements());
            EXPECT_EQ(made->addElement(std::make_shared<SchemaFieldDefImpl>(element), &error), 0) << error;
        }
        return made;
    }
    SchemaTypeDefImpl* sequence(std::initializer_list<SchemaFieldProperties> elements) {
        return complex(ZRKAPI_DATATYPE_SEQUENCE, elements);
    }
    SchemaTypeDefImpl* choice(std::initializer_list<SchemaFieldProperties> elements) {
        return complex(ZRKAPI_DATATYPE_CHOICE, elements);
    }

private:
    std::vector<std::unique_ptr<SchemaTypeDefImpl>> d_types;
};

}  // namespace Tarnwell
