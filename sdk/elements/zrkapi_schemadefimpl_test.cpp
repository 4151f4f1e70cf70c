#include "zrkapi_schemadefimpl.h"

#include <gtest/gtest.h>

#include <climits>

#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

SchemaTypeDefImpl s_int32(ZRKAPI_DATATYPE_INT32, Name("Int32"), "");

std::shared_ptr<SchemaFieldDefImpl> makeField(SchemaFieldProperties properties) {
    return std::make_shared<SchemaFieldDefImpl>(std::move(properties));
}

// Adds an element; the answer with its text.
std::pair<int, std::string> add(SchemaTypeDefImpl* type, SchemaFieldProperties properties) {
    std::string error;
    const int rc = type->addElement(makeField(std::move(properties)), &error);
    return {rc, error};
}

// A quote: a price, a side and any number of older quotes.
struct QuoteTypes {
    SchemaTypeDefImpl side{ZRKAPI_DATATYPE_ENUMERATION, Name("Side"), "which side"};
    SchemaTypeDefImpl quote{ZRKAPI_DATATYPE_SEQUENCE, Name("Quote"), "one quote"};

    QuoteTypes() {
        EXPECT_EQ(side.enumeration()->add({Name("BUY"), "", 1}), 0);
        EXPECT_EQ(side.enumeration()->add({Name("SELL"), "", 2}), 0);
        EXPECT_EQ(
            add(&quote, {.name = Name("price"), .type = &s_int32, .description = "in cents", .minValues = 1}).first, 0);
        EXPECT_EQ(add(&quote, {.name = Name("side"), .id = 1, .type = &side}).first, 0);
        EXPECT_EQ(add(&quote, {.name = Name("older"),
                               .id = 2,
                               .type = &quote,
                               .maxValues = ZRKAPI_ELEMENTDEFINITION_UNBOUNDED,
                               .alternateNames = {Name("previous")}})
                      .first,
                  0);
    }
};

}  // namespace

TEST(SchemaTypeDefinition, refusesNamesAndIdsThatAreTaken) {
    using Result = std::pair<int, std::string>;
    SchemaTypeDefImpl type(ZRKAPI_DATATYPE_CHOICE, Name("Choice"), "");
    EXPECT_EQ(
        add(&type,
            {.name = Name("a"), .id = 1, .type = &s_int32, .alternateIds = {11, 12}, .alternateNames = {Name("b")}}),
        Result(0, ""));
    EXPECT_EQ(add(&type, {.name = Name("b"), .id = 2}), Result(-2, "Name collision"));
    EXPECT_EQ(add(&type, {.name = Name("c"), .id = 2, .alternateNames = {Name("d"), Name("a")}}),
              Result(-3, "Alternate name collision"));
    EXPECT_EQ(add(&type, {.name = Name("c"), .id = 2, .alternateIds = {3, 1}}), Result(-4, "Alternate ID collision"));
    EXPECT_EQ(add(&type, {.name = Name("c"), .id = 12}), Result(-5, "ID collision"));
    EXPECT_EQ(type.numElements(), 1u);
    EXPECT_EQ(type.findPosition(12), 0);
    EXPECT_EQ(type.findPosition(2), -1);

    SchemaTypeDefImpl side(ZRKAPI_DATATYPE_ENUMERATION, Name("Side"), "");
    EXPECT_EQ(add(&side, {.name = Name("a")}), Result(-1, "Not a complex type"));
}

TEST(SchemaTypeDefinition, findsElementsByNameAndPosition) {
    QuoteTypes types;
    zrkapi_SchemaTypeDefinition* const quote = &types.quote;
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_name(quote), Name("Quote"));
    EXPECT_STREQ(zrkapi_SchemaTypeDefinition_description(quote), "one quote");
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_datatype(quote), ZRKAPI_DATATYPE_SEQUENCE);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_isComplexType(quote), 1);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_isSimpleType(quote), 0);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_enumeration(quote), nullptr);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_numElementDefinitions(quote), 3u);
    zrkapi_SchemaElementDefinition* const older = zrkapi_SchemaTypeDefinition_getElementDefinitionAt(quote, 2);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinitionAt(quote, 3), nullptr);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinitionAt(quote, SIZE_MAX), nullptr);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinition(quote, "previous", nullptr), older);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinition(quote, "price", Name("older")), older);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinition(quote, "a word nobody used", nullptr), nullptr);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_getElementDefinition(quote, nullptr, nullptr), nullptr);

    zrkapi_SchemaElementDefinition* const price = zrkapi_SchemaTypeDefinition_getElementDefinitionAt(quote, 0);
    EXPECT_STREQ(zrkapi_SchemaElementDefinition_description(price), "in cents");
    EXPECT_EQ(zrkapi_SchemaElementDefinition_minValues(price), 1u);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_minValues(older), 0u);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_type(older), quote);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_maxValues(older), 4294967295u);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_numAlternateNames(older), 1u);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_getAlternateName(older, 0), Name("previous"));
    EXPECT_EQ(zrkapi_SchemaElementDefinition_getAlternateName(older, 1), nullptr);

    zrkapi_SchemaTypeDefinition* const side = &types.side;
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_isSimpleType(side), 1);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_isEnumerationType(side), 1);
    EXPECT_EQ(zrkapi_ConstantList_numConstants(zrkapi_SchemaTypeDefinition_enumeration(side)), 2);
}

TEST(SchemaTypeDefinition, keepsTheApplicationsData) {
    QuoteTypes types;
    zrkapi_SchemaElementDefinition* const price = zrkapi_SchemaTypeDefinition_getElementDefinitionAt(&types.quote, 0);
    int data[2];
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_userData(&types.quote), nullptr);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_userData(price), nullptr);
    zrkapi_SchemaTypeDefinition_setUserData(&types.quote, &data[0]);
    zrkapi_SchemaElementDefinition_setUserData(price, &data[1]);
    EXPECT_EQ(zrkapi_SchemaTypeDefinition_userData(&types.quote), &data[0]);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_userData(price), &data[1]);
}

TEST(SchemaElementDefinition, ofAnArrayHasOneOfItsItems) {
    const SchemaFieldDefImpl array({.name = Name("prices"), .id = 7, .type = &s_int32, .maxValues = 5});
    ASSERT_NE(array.item(), nullptr);
    EXPECT_EQ(array.item()->name, array.name);
    EXPECT_EQ(array.item()->minValues, 1u);
    EXPECT_EQ(array.item()->maxValues, 1u);
    EXPECT_EQ(array.item()->item(), nullptr);
}

TEST(SchemaTypeDefinition, isFlatWithSingleSimpleValuesOnly) {
    SchemaTypeDefImpl simple(ZRKAPI_DATATYPE_SEQUENCE, Name("Simple"), ""),
        deep(ZRKAPI_DATATYPE_SEQUENCE, Name("Deep"), ""), wide(ZRKAPI_DATATYPE_SEQUENCE, Name("Wide"), "");
    EXPECT_EQ(add(&simple, {.name = Name("a"), .type = &s_int32}).first, 0);
    EXPECT_EQ(add(&deep, {.name = Name("a"), .type = &simple}).first, 0);
    EXPECT_EQ(add(&wide, {.name = Name("a"), .type = &s_int32, .maxValues = 2}).first, 0);
    EXPECT_TRUE(s_int32.isFlat());
    EXPECT_TRUE(simple.isFlat());
    EXPECT_FALSE(deep.isFlat());
    EXPECT_FALSE(wide.isFlat());
}

TEST(SchemaTypeDefinition, printsEverythingInside) {
    QuoteTypes types;
    EXPECT_EQ(printed(zrkapi_SchemaTypeDefinition_print, &types.quote, 0, 4),
              R"(DESCRIPTION one quote
ELEMENT price {
    DESCRIPTION in cents
    MIN VALUES 1
    MAX VALUES 1
    TYPE INT32
}
ELEMENT side {
    DESCRIPTION 
    MIN VALUES 0
    MAX VALUES 1
    TYPE Side(ENUMERATION) {
        DESCRIPTION which side
        Side(INT32) {
            BUY
            SELL
        }
    }
}
ELEMENT older {
    DESCRIPTION 
    MIN VALUES 0
    MAX VALUES unbounded
    TYPE Quote (SEQUENCE)  [] {
    }
}
)");
}

TEST(SchemaElementDefinition, printsItselfOnOneLineOrMany) {
    SchemaFieldDefImpl field({.name = Name("prices"), .type = &s_int32, .description = "all", .maxValues = 5});
    const auto printField = [&](int level, int spacesPerLevel) {
        return printed(zrkapi_SchemaElementDefinition_print, &field, level, spacesPerLevel);
    };
    EXPECT_EQ(printField(3, 0), "ELEMENT prices { DESCRIPTION all MIN VALUES 0 MAX VALUES 5 TYPE INT32 []  } ");
    EXPECT_EQ(
        printField(1, 2),
        "  ELEMENT prices {\n    DESCRIPTION all\n    MIN VALUES 0\n    MAX VALUES 5\n    TYPE INT32 [] \n  } \n");
    EXPECT_EQ(printField(INT_MAX, INT_MAX).find("ELEMENT"), 1000u);
    EXPECT_TRUE(failsWith(zrkapi_SchemaElementDefinition_print(nullptr, nullptr, nullptr, 0, 0), 0x20002,
                          "Null SchemaElementDefinition"));
}

TEST(SchemaTypeDefinition, printsConstantsAtTheMarginOfLevelZero) {
    SchemaTypeDefImpl side(ZRKAPI_DATATYPE_ENUMERATION, Name("Side"), "", ZRKAPI_DATATYPE_DECIMAL);
    EXPECT_EQ(side.enumeration()->add({Name("BUY"), "", 1}), 0);
    EXPECT_EQ(printed(zrkapi_SchemaTypeDefinition_print, &side, 0, 4), "DESCRIPTION \nSide {\nBUY\n}\n");
}
