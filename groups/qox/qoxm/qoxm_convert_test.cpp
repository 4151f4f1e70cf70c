/*
 * Tests the conversions by type pair, by value, by nullness and by text. One test tries every
 * combination of element types against a rule for which may succeed, and the others follow single
 * values whose results can be worked out by hand. Refused conversions are also checked for leaving
 * the target as it was.
 */
#include "qoxm_convert.h"

#include <gtest/gtest.h>

#include <climits>
#include <clocale>
#include <cmath>
#include <set>

#include "qoxm_choice.h"

namespace Tarnwell::qoxm {
namespace {

template <class Target, class Source>
Target converted(const Source& source) {
    Target target{};
    EXPECT_EQ(Convert::convert(&target, source), 0);
    return target;
}

TEST(Convert, takesExactlyThesePairs) {
    // Only pairs that the rule in the loop doesn't cover: equal types, anything to STRING and
    // STRING to a scalar are left to it.
    std::set<std::pair<int, int>> pairs = {{QOXM_DATE, QOXM_DATETIME},
                                           {QOXM_DATE, QOXM_DATETZ},
                                           {QOXM_TIME, QOXM_TIMETZ},
                                           {QOXM_DATETIME, QOXM_DATETIMETZ},
                                           {QOXM_LIST, QOXM_ROW},
                                           {QOXM_ROW, QOXM_LIST},
                                           {QOXM_CHOICE, QOXM_CHOICE_ARRAY_ITEM},
                                           {QOXM_CHOICE_ARRAY_ITEM, QOXM_CHOICE}};
    const Type numbers[] = {QOXM_CHAR, QOXM_SHORT, QOXM_INT, QOXM_INT64, QOXM_FLOAT, QOXM_DOUBLE, QOXM_BOOL};
    for (const Type from : numbers) {
        for (const Type to : numbers) pairs.emplace(from, to);
    }
    const auto holderOf = [](int type) {
        // The value is held with its stored type, a LIST for a ROW, while convert gets the type
        // under test. VOID has no value, so an INT lends its address.
        return List({type == QOXM_VOID ? QOXM_INT : ConstElemRef(nullptr, Type(type)).storedType()});
    };
    for (int from = QOXM_CHOICE_ARRAY_ITEM; from <= QOXM_DECIMAL64_ARRAY; ++from) {
        for (int to = QOXM_CHOICE_ARRAY_ITEM; to <= QOXM_DECIMAL64_ARRAY; ++to) {
            const bool converts = from == to || (to == QOXM_STRING && from != QOXM_VOID) ||
                                  (from == QOXM_STRING && ElemType::isScalarType(to)) || pairs.contains({from, to});
            List source = holderOf(from), target = holderOf(to);
            EXPECT_EQ(Convert::convert(target[0].data(), Type(to), source[0].data(), Type(from)), converts ? 0 : -1)
                << from << ' ' << to;
            EXPECT_TRUE(converts || target == holderOf(to));
        }
    }
}

TEST(Convert, narrowsNumbersAndKeepsThemUnset) {
    EXPECT_EQ(converted<double>(INT_MIN), unset<double>());
    EXPECT_EQ(converted<short>(unset<float>()), -32768);
    // INT64_MIN is unset and becomes the BOOL's unset value, false; a mere cast would give true.
    EXPECT_FALSE(converted<bool>(INT64_MIN));
    EXPECT_EQ(converted<int>('\0'), 0);
    EXPECT_EQ(converted<int>('\xff'), -1);
    EXPECT_EQ(converted<short>(70000), 4464);
    EXPECT_EQ(converted<int>(-3.9), -3);
    EXPECT_EQ(converted<int>(1e10), INT_MIN);
    EXPECT_EQ(converted<int64_t>(NAN), INT64_MIN);
    // NaN equals nothing, so it isn't taken for unset, and as it isn't zero it casts to true.
    EXPECT_TRUE(converted<bool>(NAN));
    EXPECT_EQ(converted<qent::Datetime>(qent::Date()), qent::Datetime());
    EXPECT_EQ(converted<qent::Datetime>(qent::Date(2020, 5, 17)), qent::Datetime(2020, 5, 17));
}

TEST(Convert, carriesNullnessAndKeepsTheTypesOfRowsAndItems) {
    List list({QOXM_INT, QOXM_STRING});
    EXPECT_EQ(Convert::toElemRef(list[0], "x"), -1);
    EXPECT_TRUE(list[0].isNull());
    EXPECT_EQ(Convert::toElemRef(list[1], 5), 0);
    EXPECT_FALSE(list[1].isNull());
    EXPECT_EQ(Convert::convert(list[1], list[0]), 0);
    EXPECT_TRUE(list[1].isNull());

    EXPECT_EQ(Convert::toElemRef({&list, QOXM_ROW}, List({QOXM_INT, QOXM_INT})), -1);
    Choice item({QOXM_INT, QOXM_STRING}), other({QOXM_INT, QOXM_INT, QOXM_INT});
    // Selector 0 is an INT on both sides; 1 is an INT against a STRING, and 2 lies beyond the
    // item's two types.
    for (const int selector : {0, 1, 2}) {
        other.makeSelection(selector, refTo(5));
        EXPECT_EQ(Convert::toElemRef({&item, QOXM_CHOICE_ARRAY_ITEM}, other), selector == 0 ? 0 : -1);
    }
    // The refused rounds came last, so the 5 of the first one must have survived them.
    EXPECT_TRUE(item.numSelections() == 2 && item.selection() == refTo(5));
}

TEST(Convert, readsAndWritesTextsInAnyLocale) {
    struct Commas : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
    };
    // Streams follow the C++ locale and strtod the C one. A locale with a facet of its own has no
    // name, so making it global leaves the C locale alone, which is set separately below.
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Commas));
    std::setlocale(LC_ALL, "de_DE.UTF-8");  // where it is installed

    // 0001-01-01 is the unset DATE and is written as the empty text; with the offset +01:00 it is
    // an ordinary value.
    const struct {
        Type type;
        const char* text;
        const char* result;  // null: refused
    } cases[] = {
        {QOXM_CHAR, "xyz", "x"},
        {QOXM_INT, "  42", "42"},
        {QOXM_INT, "12abc", "12"},
        {QOXM_INT, "x42", nullptr},
        {QOXM_INT, "4294967297", "1"},
        {QOXM_SHORT, "70000", "4464"},
        {QOXM_INT64, "/* a */ -5x", "-5"},
        {QOXM_INT64, "9223372036854775808", nullptr},
        {QOXM_FLOAT, "1e40", "inf"},
        {QOXM_DOUBLE, "1.5", "1.5"},
        {QOXM_DOUBLE, "abc", nullptr},
        {QOXM_BOOL, " True maybe", "1"},
        {QOXM_BOOL, "yes", nullptr},
        {QOXM_DATE, "0001-01-01", ""},
        {QOXM_DATE, "2020-01-31 and more", "2020-01-31"},
        {QOXM_DATETZ, "0001-01-01+01:00", "0001-01-01+01:00"},
        {QOXM_DECIMAL64, "1.5x", nullptr},
        {QOXM_INT_ARRAY, "1", nullptr},
    };
    for (const auto& [type, text, result] : cases) {
        List list({type});
        std::string back;
        EXPECT_EQ(Convert::toElemRef(list[0], text), result ? 0 : -1) << text;
        EXPECT_EQ(Convert::toText(&back, list[0].data(), type), 0);
        EXPECT_TRUE(result ? back == result : list == List({type})) << text << ": " << back;
    }
    EXPECT_EQ(converted<std::string>(std::vector{1.5}), "[ 1.5 ]");

    int number = 5;
    EXPECT_TRUE(Convert::convert(&number, "") == 0 && number == 5);
    EXPECT_EQ(converted<int>(std::string()), INT_MIN);
    // If the earlier locale has a name, as the classic one does, this resets the C locale too.
    std::locale::global(before);
}

}  // namespace
}  // namespace Tarnwell::qoxm
