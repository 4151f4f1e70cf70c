#include "zrkapi_deferredelement.h"

#include <barrier>
#include <thread>

#include "zrkapi_fieldimpl.h"
#include "zrkapi_testschema.h"

using namespace Tarnwell;

TEST(DeferredElement, isBuiltByItsFirstReadersWhoAllSeeOneTree) {
    TestSchema schema;
    const Name size("size");
    SchemaTypeDefImpl* const type = schema.sequence({{.name = size, .type = schema.type(ZRKAPI_DATATYPE_INT32)}});
    SchemaFieldDefImpl definition({.name = Name("Order"), .type = type});
    std::atomic<int> numFills = 0;
    std::barrier bothAreFilling(2);
    const DeferredElement root(nullptr, definition, [&](FieldImpl* tree) {
        if (++numFills <= 2) bothAreFilling.arrive_and_wait();
        EXPECT_EQ(tree->setElement(size, 7), 0);
    });
    EXPECT_EQ(root.name(), Name("Order"));
    EXPECT_EQ(numFills, 0);

    IElement* seenByOther = nullptr;
    std::thread other([&] { seenByOther = root.findElement(size); });
    IElement* const seen = root.findElement(size);
    other.join();
    EXPECT_EQ(seen, seenByOther);
    int value = 0;
    EXPECT_EQ(zrkapi_Element_getValueAsInt32(seen, &value, 0), 0);
    EXPECT_EQ(value, 7);
    EXPECT_TRUE(seen->isReadOnly());
    EXPECT_EQ(root.numElements(), 1u);
    EXPECT_EQ(numFills, 2);
}
