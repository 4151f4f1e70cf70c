/*
 * Checks that a handle reaches its object until the object is removed, and not afterwards. The
 * expected numbers show how handles are built: the low 23 bits hold an index, and an index that is
 * used again comes with different upper bits. The calls that take a handle give 0 on success and 1
 * for an unknown one, whereas add() gives 0 when there is no room.
 */
#include "qencc_objectcatalog.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>

using Tarnwell::qencc::ObjectCatalog;
using testing::ElementsAre;

TEST(ObjectCatalog, keepsObjectsUnderTheirHandles) {
    ObjectCatalog<std::string> catalog;
    const int first = catalog.add("first"), second = catalog.add("second"), third = catalog.add("third");
    EXPECT_EQ(first, 0x800000);
    EXPECT_EQ(second, 0x800001);
    std::string object;
    EXPECT_EQ(catalog.find(second, &object), 0);
    EXPECT_EQ(object, "second");
    EXPECT_EQ(catalog.replace(third, "other"), 0);
    EXPECT_EQ(catalog.remove(second, &object), 0);
    EXPECT_EQ(catalog.length(), 2);

    // A removed handle, index 0 without its upper bit, an index not given out, and two numbers
    // that are no handles.
    for (int stranger : {second, first & ~0x800000, first + 9, 0, -1}) {
        EXPECT_EQ(catalog.find(stranger, &object), 1) << stranger;
        EXPECT_EQ(catalog.replace(stranger, "no"), 1) << stranger;
        EXPECT_EQ(catalog.remove(stranger), 1) << stranger;
    }
    const auto entries = catalog.entries();
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].object, "first");
    EXPECT_EQ(entries[1].object, "other");
    EXPECT_EQ(entries[1].handle, third);
    // Index 1 is used again, but 0x1000000 higher than before, so the old 0x800001 stays unknown.
    EXPECT_EQ(catalog.add("again"), 0x1800001);
}

TEST(ObjectCatalog, doesNotTakeAHandleForALaterObjects) {
    ObjectCatalog<std::string> catalog;
    const int old = catalog.add("a");
    (void)catalog.add("b");
    std::vector<std::string> objects;
    catalog.removeAll(&objects);
    EXPECT_THAT(objects, ElementsAre("a", "b"));
    EXPECT_EQ(catalog.length(), 0);
    const int next = catalog.add("c");
    EXPECT_EQ(next & 0x7fffff, 0);
    EXPECT_NE(next, old);
    EXPECT_EQ(catalog.remove(old), 1);
    catalog.removeAll();
    // If one index serves all 300 rounds, a count in the eight bits above 0x800000 must wrap
    // round, as it has only 256 values.
    for (int i = 0; i < 300; ++i) ASSERT_EQ(catalog.remove(catalog.add("")), 0);
}

TEST(ObjectCatalog, canUseTheOldestIndexFirst) {
    ObjectCatalog<char> catalog(3, ObjectCatalog<char>::OLDEST_FIRST);
    for (char object : {'a', 'b', 'c'}) (void)catalog.add(object);
    // Index 1 is freed before index 0, so it is also given out before it.
    EXPECT_EQ(catalog.remove(0x800001), 0);
    EXPECT_EQ(catalog.remove(0x800000), 0);
    EXPECT_EQ(catalog.add('d'), 0x1800001);
    EXPECT_EQ(catalog.add('e'), 0x1800000);
    catalog.removeAll();
    EXPECT_EQ(catalog.add('f') & 0x7fffff, 0);
}

TEST(ObjectCatalog, refusesWhatDoesNotFit) {
    ObjectCatalog<char> catalog(2);
    EXPECT_NE(catalog.add('x'), 0);
    EXPECT_NE(catalog.add('x'), 0);
    EXPECT_EQ(catalog.add('x'), 0);
    EXPECT_EQ(catalog.remove(0x800000), 0);
    EXPECT_NE(catalog.add('x'), 0);
}

TEST(ObjectCatalog, destroysObjectsWithNoLockHeld) {
    struct Nosy {
        ObjectCatalog<std::shared_ptr<Nosy>>* catalog;
        // Calls back into the catalog, so an object destroyed under a lock that length() needs
        // would hang the test.
        ~Nosy() { catalog->length(); }
    };
    ObjectCatalog<std::shared_ptr<Nosy>> catalog;
    const auto make = [&] { return std::shared_ptr<Nosy>(new Nosy{&catalog}); };
    const int handle = catalog.add(make());
    EXPECT_EQ(catalog.replace(handle, make()), 0);
    EXPECT_EQ(catalog.remove(handle), 0);
    (void)catalog.add(make());
    catalog.removeAll();
    EXPECT_EQ(catalog.length(), 0);
}
