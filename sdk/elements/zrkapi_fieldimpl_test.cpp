#include "zrkapi_fieldimpl.h"

#include <malloc.h>

#include <sstream>

#include "qutl_testobserver.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

// Numbers a, b and c, an array of numbers, an array of sequences, and a choice between a number and a text.
struct Tree {
    TestSchema schema;
    SchemaTypeDefImpl* number = schema.type(ZRKAPI_DATATYPE_INT32);
    SchemaTypeDefImpl* row =
        schema.sequence({{.name = Name("x"), .type = number}, {.name = Name("y"), .type = number}});
    SchemaTypeDefImpl* content =
        schema.choice({{.name = Name("number"), .type = number, .alternateNames = {Name("integer")}},
                       {.name = Name("text"), .type = schema.type(ZRKAPI_DATATYPE_STRING)}});
    SchemaFieldDefImpl definition{
        {.name = Name("tree"),
         .type = schema.sequence({{.name = Name("a"), .type = number},
                                  {.name = Name("b"), .type = number},
                                  {.name = Name("c"), .type = number},
                                  {.name = Name("numbers"), .type = number, .maxValues = unbounded},
                                  {.name = Name("rows"), .type = row, .maxValues = unbounded},
                                  {.name = Name("content"), .type = content}})}};
    FieldImpl root{definition};

    FieldImpl* get(const char* name) {
        FieldImpl* found = nullptr;
        EXPECT_EQ(root.getOrMakeElementByText(&found, name), 0);
        return found;
    }
};

std::string print(const FieldImpl& element, int level = 0, int spacesPerLevel = -1) {
    std::ostringstream stream;
    element.print(stream, level, spacesPerLevel);
    return stream.str();
}

}  // namespace

TEST(FieldImpl, keepsElementsInTheOrderInWhichTheyWereMade) {
    Tree tree;
    EXPECT_TRUE(tree.root.isNull());
    for (const char* name : {"c", "a", "b", "a"}) tree.get(name);
    EXPECT_FALSE(tree.root.isNull());
    EXPECT_EQ(tree.root.numElements(), 3u);
    IElement* element = nullptr;
    for (size_t i = 0; i < 3; ++i) {
        ASSERT_EQ(tree.root.getElementAt(&element, i), 0);
        EXPECT_EQ(element->name().string(), std::string(1, "cab"[i]));
    }
    EXPECT_TRUE(failsWith(tree.root.getElementAt(&element, 3), 0x5000B, "Index '3' out of bounds."));
    EXPECT_TRUE(failsWith(tree.get("rows")->getElementAt(&element, 0), 0x5000B, "Index '0' out of bounds."));
    EXPECT_TRUE(failsWith(tree.get("a")->getElementAt(&element, 0), 3,
                          "Attempt to access sub-element on non-complex element 'a'."));
    tree.root.setNull();
    EXPECT_TRUE(tree.root.isNull());
    for (const bool expected : {false, true}) {
        FieldImpl* made = nullptr;
        bool hasExisted = !expected;
        EXPECT_EQ(tree.root.getOrMakeElement(&made, Name("a"), &hasExisted), 0);
        EXPECT_EQ(hasExisted, expected);
    }
}

TEST(FieldImpl, keepsTheElementsOfTypesOfAnySize) {
    for (const int numKnown : {32, 33, 4000}) {
        TestSchema schema;
        SchemaTypeDefImpl *const text = schema.type(ZRKAPI_DATATYPE_STRING), *const type = schema.sequence({});
        const auto nameOf = [](int id) {
            return Name("a name that is long enough for the heap " + std::to_string(id));
        };
        for (int id = 0; id < numKnown; ++id) {
            const SchemaFieldProperties element{.name = nameOf(id), .id = id, .type = text};
            std::string error;
            ASSERT_EQ(type->addElement(std::make_shared<SchemaFieldDefImpl>(element), &error), 0);
        }
        SchemaFieldDefImpl definition({.name = Name("event"), .type = type});
        FieldImpl event(definition);
        std::vector<FieldImpl*> made(numKnown);
        for (int id = numKnown - 1; id >= 0; --id) {
            ASSERT_EQ(event.findElement(nameOf(id)), nullptr);
            ASSERT_EQ(event.setElement(nameOf(id), nameOf(id).string()), 0);
            made[id] = event.findElement(nameOf(id));
        }
        ASSERT_EQ(event.numElements(), size_t(numKnown));
        for (int id = 0; id < numKnown; ++id) {
            IElement* element = nullptr;
            ASSERT_EQ(event.getElementAt(&element, numKnown - 1 - id), 0);
            ASSERT_EQ(element, made[id]);
            ASSERT_EQ(element, event.findElement(nameOf(id)));
            EXPECT_EQ(std::get<std::string>(event.findElement(nameOf(id))->valueAt(0)), nameOf(id).string());
        }
    }
}

TEST(FieldImpl, takesMemoryForTheElementsThatAreMade) {
    const auto numBytesUsed = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };  // 0 under a sanitizer
    for (const int numKnown : {7, 32, 2000}) {
        for (const bool hasElement : {false, true}) {
            TestSchema schema;
            SchemaTypeDefImpl *const number = schema.type(ZRKAPI_DATATYPE_INT32), *const row = schema.sequence({});
            for (int id = 0; id < numKnown; ++id) {
                std::string error;
                const SchemaFieldProperties element{.name = Name("n" + std::to_string(id)), .id = id, .type = number};
                ASSERT_EQ(row->addElement(std::make_shared<SchemaFieldDefImpl>(element), &error), 0);
            }
            SchemaFieldDefImpl definition({.name = Name("rows"), .type = row, .maxValues = unbounded});
            const size_t before = numBytesUsed();
            FieldImpl rows(definition), *made = nullptr;
            for (int i = 0; i < 100'000; ++i) {
                int rc = rows.appendElement(&made);
                if (hasElement) rc |= made->getOrMakeElementAt(&made, i % numKnown);
                ASSERT_EQ(rc, 0);
            }
            EXPECT_LT(numBytesUsed() - before, hasElement ? 40'000'000 : 6'000'000) << numKnown;
        }
    }
}

TEST(FieldImpl, saysWhichElementIsMissing) {
    Tree tree;
    IElement* found = nullptr;
    FieldImpl* made = nullptr;
    const Name price("price");
    EXPECT_TRUE(
        failsWith(tree.root.getElement(&found, price), 0x6000D, "Name 'price' not a sub-element of element 'tree'."));
    EXPECT_TRUE(failsWith(tree.root.getElement(&found, Name("a")), 0x6000D,
                          "Attempt to access unavailable sub-element 'a'of element 'tree'."));
    EXPECT_TRUE(failsWith(tree.root.getElement(&found, "unheard"), 0x6000D, "Sub-element 'unheard' does not exist."));
    EXPECT_TRUE(
        failsWith(tree.get("rows")->getElement(&found, "x"), 3, "Attempt access name 'x' on array element 'rows'"));
    EXPECT_TRUE(
        failsWith(tree.get("a")->getElement(&found, "x"), 3, "Attempt access name 'x' on non-complex element 'a'"));
    EXPECT_TRUE(failsWith(tree.get("content")->getElement(&found, "text"), 0x20002,
                          "Choice sub-element not found for name 'text'."));
    EXPECT_TRUE(failsWith(tree.root.getOrMakeElement(&made, price), 0x6000D,
                          "Attempt to access unknown sub-element 'price' on element 'tree'"));
    EXPECT_TRUE(failsWith(tree.get("rows")->getOrMakeElementByText(&made, "x"), 3,
                          "Attempt to access sub-element('x') on array element 'rows'"));
    EXPECT_TRUE(
        failsWith(tree.root.getOrMakeElementById(&made, 99), 0x6000D, "Schema definition not found for id '99'"));
    EXPECT_EQ(tree.root.getOrMakeElementById(&made, 1), 0);
    EXPECT_EQ(made, tree.root.findElement(Name("b")));
    EXPECT_TRUE(failsWith(tree.root.getOrMakeElementAt(&made, 6), 0x6000D, "Schema definition not found at index '6'"));
    EXPECT_EQ(tree.root.getOrMakeElementAt(&made, 2), 0);
    EXPECT_EQ(made, tree.root.findElement(Name("c")));
    EXPECT_EQ(found, nullptr);
}

TEST(FieldImpl, selectsOneAlternativeOfAChoice) {
    Tree tree;
    FieldImpl *choice = tree.get("content"), *number = nullptr, *text = nullptr, *other = nullptr;
    IElement* selection = nullptr;
    EXPECT_TRUE(failsWith(choice->getChoice(&selection), 0x5000B, "Index '0' out of bounds."));
    ASSERT_EQ(choice->setChoice(&number, Name("number")), 0);
    ASSERT_EQ(number->setValue(5), 0);
    EXPECT_EQ(choice->setChoice(&other, Name("integer")), 0);
    EXPECT_EQ(print(*choice), "content = { number = 5 }");
    EXPECT_EQ(choice->getOrMakeElementByText(&other, "text"), 0);
    EXPECT_EQ(other, number);

    ASSERT_EQ(choice->setChoice(&text, Name("text")), 0);
    EXPECT_TRUE(failsWith(choice->setChoice(&other, Name("a")), 0x6000D, "Schema definition not found for 'a'"));
    EXPECT_EQ(choice->getChoice(&selection), 0);
    EXPECT_EQ(selection, text);
    EXPECT_EQ(number->name(), Name("text"));  // the former handle doesn't dangle
    EXPECT_EQ(choice->numElements(), 1u);

    EXPECT_TRUE(failsWith(choice->setElement(Name("number"), 7), 0x6000D,
                          "Subfield named number already set in current element content"));
    EXPECT_EQ(print(*choice), "content = { text =  }");
    EXPECT_EQ(choice->setElement(Name("number"), 7, true), 0);
    EXPECT_EQ(print(*choice), "content = { number = 7 }");
    EXPECT_TRUE(failsWith(tree.root.setChoice(&other, Name("a")), 3,
                          "Attempt to setChoice('a') on non-choice element 'tree'."));
    EXPECT_TRUE(failsWith(tree.root.getChoice(&selection), 3, "Attempt to getChoice on non-choice element 'tree'"));
}

TEST(FieldImpl, keepsTextsOfAnyLengthInPlaceOfEachOther) {
    Tree tree;
    FieldImpl* element = nullptr;
    ASSERT_EQ(tree.get("content")->setChoice(&element, Name("text")), 0);
    for (const size_t length : {14, 0, 15, 3, 1000, 16, 13}) {
        const std::string text(length, static_cast<char>('a' + length % 26));
        ASSERT_EQ(element->setValue(text), 0);
        const char* read = nullptr;
        ASSERT_EQ(element->getValueAsString(&read, 0), 0);
        EXPECT_EQ(read, text);
        EXPECT_EQ(std::get<std::string>(element->valueAt(0)), text);
    }
}

TEST(FieldImpl, checksTheIndexesOfValues) {
    Tree tree;
    FieldImpl *numbers = tree.get("numbers"), *single = tree.get("a");
    EXPECT_FALSE(numbers->isNull());
    for (int i = 1; i <= 3; ++i) ASSERT_EQ(numbers->setValue(i, ZRKAPI_ELEMENT_INDEX_END), 0);
    EXPECT_EQ(numbers->setValue(7, 1), 0);
    Value value;
    EXPECT_EQ(numbers->getValue(&value, ZRKAPI_DATATYPE_INT64, 1), 0);
    EXPECT_EQ(std::get<int64_t>(value), 7);
    EXPECT_TRUE(failsWith(numbers->setValue(7, 3), 0x5000B,
                          "Attempt to set out of range index '3' on array element 'numbers' that has 3 value(s)."));
    EXPECT_TRUE(failsWith(numbers->getValue(&value, ZRKAPI_DATATYPE_INT32, 3), 0x5000B,
                          "Attempt to access out of range index '3' on array element 'numbers' which has 3 value(s)."));

    const char* text = nullptr;
    EXPECT_TRUE(failsWith(single->getValue(&value, ZRKAPI_DATATYPE_INT32, 0), 0x5000B,
                          "Attempt to access an empty scalar element 'a'"));
    EXPECT_TRUE(failsWith(single->getValueAsString(&text, 1), 0x20002,
                          "Attempt to access non-zero index '1' on scalar element 'a'"));
    EXPECT_TRUE(failsWith(single->setValue(5, 1), 0x20002, "Attempt to set non-zero index '1' on scalar element 'a'"));
    EXPECT_TRUE(failsWith(single->setValue(5, ZRKAPI_ELEMENT_INDEX_END), 0x20002,
                          "Attempt to set non-zero index '-1' on scalar element 'a'"));
    if constexpr (sizeof(size_t) > 4) {
        EXPECT_TRUE(failsWith(
            numbers->setValue(5, size_t(0x1'0000'0001)), 0x5000B,
            "Attempt to set out of range index '4294967297' on array element 'numbers' that has 3 value(s)."));
    }
    EXPECT_TRUE(single->isNull());
    EXPECT_EQ(std::get<int64_t>(value), 7);
}

TEST(FieldImpl, refusesToReadATypeBeforeItLooksAtTheIndex) {
    Tree tree;
    Value value;
    IElement* element = nullptr;
    const char* text = nullptr;
    const auto refusal = [](const char* name, const char* word) {
        return std::string("Attempt to access value of element '") + name + "'(type: 'Type') as '" + word + "' type.";
    };
    EXPECT_TRUE(failsWith(tree.get("a")->getValue(&value, ZRKAPI_DATATYPE_BOOL, 5), 0x4000C, refusal("a", "bool")));
    EXPECT_TRUE(
        failsWith(tree.get("a")->getValue(&value, ZRKAPI_DATATYPE_ENUMERATION, 5), 0x4000C, refusal("a", "Name")));
    EXPECT_TRUE(failsWith(tree.get("a")->getValueAsElement(&element, 5), 0x4000C, refusal("a", "Element")));
    EXPECT_TRUE(failsWith(tree.root.getValueAsElement(&element, 5), 0x4000C, refusal("tree", "Array")));
    EXPECT_TRUE(failsWith(tree.root.getValueAsString(&text, 0), 0x4000C, refusal("tree", "String")));
}

using FieldImplWithLog = qutl::LoggerManagerTest;

TEST_F(FieldImplWithLog, setsElementsWithinIt) {
    manager.categories().setAllThresholdLevels({.pass = qutl::Severity::WARN});
    Tree tree;
    EXPECT_EQ(tree.root.setElement(Name("a"), std::string("0x1F")), 0);
    EXPECT_TRUE(
        failsWith(tree.root.setElement(Name("a"), 5), 0x6000D, "Subfield named a already set in current element tree"));
    EXPECT_TRUE(failsWith(tree.root.setElement(Name("b"), true), 0x4000C, "Cannot convert to Int32 type."));
    EXPECT_TRUE(failsWith(tree.root.setElement(Name("numbers"), 5), 0x5000B,
                          "Attempt to set out of range index '0' on array element 'numbers' that has 0 value(s)."));
    EXPECT_TRUE(failsWith(tree.root.setElement(Name("rows"), 5), 0x4000C,
                          "Attempt to set value of element 'rows'(type: 'Type')."));
    EXPECT_EQ(print(tree.root), "tree = { a = 31 }");
    EXPECT_EQ(observer->takeLines(),
              std::vector<std::string>{
                  "ERROR zrkapi.FieldImpl.makeAndSetValueImpl Subfield named a already set in current element tree"});
}

TEST(FieldImpl, movesTheValuesOfArrays) {
    Tree tree, source;
    FieldImpl *rows = tree.get("rows"), *made = nullptr, *emptied = nullptr;
    auto others = std::make_unique<FieldImpl>(*tree.definition.type->elements()[4]);
    ASSERT_EQ(rows->appendElement(&made), 0);
    ASSERT_EQ(others->appendElement(&emptied), 0);
    ASSERT_EQ(others->appendElement(&made), 0);
    ASSERT_EQ(emptied->setElement(Name("x"), 5), 0);
    emptied->setNull();
    ASSERT_EQ(emptied->setElement(Name("y"), 6), 0);
    EXPECT_EQ(rows->moveValuesFrom(others.get()), 0);
    EXPECT_EQ(rows->moveValuesFrom(rows), 0);
    EXPECT_EQ(others->numValues(), 0u);
    others.reset();
    ASSERT_EQ(made->setElement(Name("x"), 7), 0);
    EXPECT_EQ(print(*rows), "rows[] = { rows = { } rows = { y = 6 } rows = { x = 7 } }");
    IElement* last = nullptr;
    EXPECT_EQ(rows->getValueAsElement(&last, 2), 0);
    EXPECT_EQ(last, made);

    EXPECT_TRUE(failsWith(rows->moveValuesFrom(source.get("rows")), 3, ""));
    EXPECT_TRUE(failsWith(rows->moveValuesFrom(tree.get("numbers")), 3, ""));
    EXPECT_TRUE(failsWith(tree.get("numbers")->appendElement(&made), 3,
                          "Attempt to append sub-element on non-complex element array 'numbers'."));
    EXPECT_TRUE(failsWith(tree.root.appendElement(&made), 3, "Attempt to append element on non-array element 'tree'."));
}

TEST(FieldImpl, copiesATreeThatThenChangesOnItsOwn) {
    Tree tree;
    FieldImpl* row = nullptr;
    ASSERT_EQ(tree.get("content")->setElement(Name("text"), std::string("a text")), 0);
    ASSERT_EQ(tree.get("numbers")->setValue(1, ZRKAPI_ELEMENT_INDEX_END), 0);
    ASSERT_EQ(tree.get("rows")->appendElement(&row), 0);
    ASSERT_EQ(row->setElement(Name("y"), 2), 0);
    tree.get("b");
    const std::string before = print(tree.root);

    FieldImpl copy(tree.definition);
    ASSERT_EQ(copy.setElement(Name("a"), 3), 0);
    copy.copyFrom(tree.root);
    copy.copyFrom(copy);
    tree.root.setNull();
    EXPECT_EQ(print(copy), before);
}

TEST(FieldImpl, printsItselfIndented) {
    Tree tree;
    FieldImpl *row = nullptr, *x = nullptr;
    for (int i = 1; i <= 3; ++i) ASSERT_EQ(tree.get("numbers")->setValue(i, ZRKAPI_ELEMENT_INDEX_END), 0);
    ASSERT_EQ(tree.get("rows")->appendElement(&row), 0);
    ASSERT_EQ(row->getOrMakeElementByText(&x, "x"), 0);
    ASSERT_EQ(tree.get("content")->setElement(Name("text"), std::string("say \"a\"")), 0);
    EXPECT_EQ(print(tree.root, 0, 2),
              "tree = {\n"
              "  numbers[] = {\n"
              "    1, 2, 3\n"
              "  }\n"
              "  rows[] = {\n"
              "    rows = {\n"
              "      x = \n"
              "    }\n"
              "  }\n"
              "  content = {\n"
              "    text = \"say \"a\"\"\n"
              "  }\n"
              "}\n");
    EXPECT_EQ(print(tree.root),
              "tree = { numbers[] = { 1 2 3 } rows[] = { rows = { x =  } } content = { text = \"say \"a\"\" } }");
    EXPECT_EQ(print(*row, -2, 2), "rows = {\n      x = \n    }\n");
    EXPECT_EQ(print(*row, 2, -2), "    rows = { x =  }");
}
