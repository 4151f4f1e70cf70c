/*
 * Checks the conversions between C++ members and the fields of an aggregate whose schema is built
 * on the spot. recordOf() makes the schema, and written() and read() run one conversion on a
 * record with a single field and turn its outcome into a value to compare. The first two tests are
 * therefore tables of cases, one for each direction. The last one works on whole records and
 * choices, where fields are lacking, and looks at what a failed read leaves in its target.
 */
#include "qimm_aggregateutil.h"

#include <gtest/gtest.h>

namespace Tarnwell::qimm {
namespace {

using namespace qoxm;
using enum ErrorCode::Value;

enum class Status { ACTIVE, INACTIVE };
// The texts stand in the order of the enumerators: INACTIVE has the value 1 and is written as
// "Inactive".
constexpr std::array<std::string_view, 2> enumerators(Status) { return {"Active", "Inactive"}; }

struct Property {
    std::optional<int> rank;
    std::string name;

    ATTRIBUTES(Property) = {ATTRIBUTE(rank), ATTRIBUTE(name)};
};

struct Target : qenat::Choice<int> {
    enum { port };

    SELECTIONS(Target) = {SELECTION(port)};
};

struct Holder {
    std::vector<Property> properties;
    Target target;

    ATTRIBUTES(Holder) = {ATTRIBUTE(properties, MAY_LACK), ATTRIBUTE(target, MAY_LACK)};
};

// A list of fields of these types; those that are containers have a record of the inner types.
Aggregate recordOf(const RowLayout& types, const RowLayout& innerTypes = {}) {
    const auto schema = std::make_shared<Schema>();
    RecordDef* outer = schema->createRecord("Outer");
    for (const Type type : types) {
        // Each field gets an inner record, also a scalar one. It must be a choice where the
        // field's type is one.
        RecordDef* inner =
            schema->createRecord(nullptr, ElemType::isChoiceType(type) ? RecordDef::CHOICE : RecordDef::SEQUENCE);
        for (const Type innerType : innerTypes) inner->appendField({innerType}, ElemType::toAscii(innerType));
        outer->appendField({type, inner});
    }
    return {schema, "Outer"};
}

// "result: the field's text"
template <class T>
std::string written(Type type, const T& member) {
    const Aggregate record = recordOf({type}, {QOXM_INT});
    const int status = AggregateUtil::toAggregate(record, 0, member);
    // The codes of ErrorCode start at int(0x80000002), far below -1, and are cut to their low
    // byte: e_BAD_CONVERSION is 0x8000000B and shows as 11. The results 0 and -1 stay as they are.
    return std::to_string(status < -1 ? status & 0xff : status) + ": " + record.fieldById(0).asString();
}

// What a member is that is read from a field with this text; none after a failure.
template <class T>
std::optional<T> read(Type type, const char* text) {
    const Aggregate record = recordOf({type}), field = record.fieldById(0);
    // An array gets one element, which takes the text. Without a text the field stays as it was
    // created.
    if (text) (ElemType::isArrayType(type) ? field.resize(1).field(0) : field).setValue(text);
    T member{};
    // With T = std::optional<int>, an empty outer optional means a failed read, and an empty inner
    // one a null field.
    return AggregateUtil::fromAggregate(&member, record, 0) ? std::nullopt : std::optional<T>(std::in_place, member);
}

TEST(AggregateUtil, writesAMemberIntoAnyFieldThatCanTakeIt) {
    using Small = qenat::Customized<int>;
    // A number too wide for its field is cut: 70000 - 65536 = 4464. INT64_MIN is an exception, as
    // it leaves a field without text instead of 0. The last case fails on a choice without a
    // selection, when the list already has its item.
    const std::pair<std::string, const char*> cases[] = {
        {written(QOXM_STRING, true), "0: 1"},
        {written(QOXM_SHORT, int64_t{70000}), "0: 4464"},
        {written(QOXM_INT, INT64_MIN), "0: "},
        {written(QOXM_INT, uint16_t{32768}), "0: 32768"},
        {written(QOXM_STRING, UINT64_MAX), "0: 18446744073709551615"},
        {written(QOXM_DATETIME, qent::DatetimeTz()), "11: "},
        {written(QOXM_STRING, Status::INACTIVE), "0: Inactive"},
        {written(QOXM_INT, Small()), "0: 0"},
        {written(QOXM_STRING, Small()), "-1: "},
        {written(QOXM_INT_ARRAY, 1), "-1: [ ]"},
        {written(QOXM_INT_ARRAY, std::vector<int64_t>{1, 2}), "0: [ 1 2 ]"},
        {written(QOXM_INT_ARRAY, std::vector<char>{'A'}), "0: [ 65 ]"},
        {written(QOXM_INT_ARRAY, std::optional(std::vector<char>{'A'})), "-1: [ ]"},
        {written(QOXM_CHOICE_ARRAY, std::vector<Target>(1)), "-1: { Selection Types: [ INT ] Item 0: { VOID NULL } }"},
    };
    for (const auto& [result, expected] : cases) EXPECT_EQ(result, expected);
}

TEST(AggregateUtil, readsAMemberFromAnyFieldThatConverts) {
    using Small = qenat::Customized<int, qenat::isWithin<0, 14>>;
    // A null field is no failure for a plain number: the int becomes INT_MIN, and the unsigned has
    // the same bits.
    EXPECT_EQ(read<int>(QOXM_CHAR, nullptr), INT_MIN);
    EXPECT_EQ(read<unsigned>(QOXM_INT, nullptr), 0x80000000);
    EXPECT_EQ(read<int>(QOXM_DOUBLE, "-2.9"), -2);
    // Text that is not a number does not fail either, but gives this value.
    EXPECT_EQ(read<double>(QOXM_STRING, "x"), -2.4245362661989844e-14);
    EXPECT_EQ(read<qent::DateTz>(QOXM_DATE, "2020-01-31"), qent::DateTz({2020, 1, 31}, 0));
    EXPECT_FALSE(read<std::optional<int>>(QOXM_INT, nullptr).value());
    EXPECT_EQ(read<std::vector<std::string>>(QOXM_INT_ARRAY, "5"), std::vector<std::string>{"5"});
    EXPECT_EQ(read<Status>(QOXM_STRING, "Inactive"), Status::INACTIVE);
    EXPECT_EQ(read<Small>(QOXM_INT, "14").value().value(), 14);

    // These must fail, although close relatives succeed above: the enumerator's text differs in
    // case, 15 is just past the inclusive bound of 14, and a customized int does not take its
    // number from a string.
    EXPECT_FALSE(read<int>(QOXM_LIST, nullptr));
    EXPECT_FALSE(read<std::vector<std::string>>(QOXM_DOUBLE_ARRAY, "5"));
    EXPECT_FALSE(read<Status>(QOXM_STRING, "inactive"));
    EXPECT_FALSE(read<Small>(QOXM_INT, "15"));
    EXPECT_FALSE(read<Small>(QOXM_STRING, "14"));
}

TEST(AggregateUtil, skipsOnlyWhatMayBeMissing) {
    Property property{5, "a"};
    const Aggregate rankOnly = recordOf({QOXM_INT});
    EXPECT_EQ(toAggregate(rankOnly, property), 0);
    // The record still holds 5, so a 6 afterwards proves that the failed read has not reached the
    // rank.
    property.rank = 6;
    EXPECT_EQ(fromAggregate(&property, rankOnly), e_BAD_FIELD_ID);
    EXPECT_EQ(property.rank, 6);  // the required ones come first

    Holder holder{{property, property}, {}};
    // Both members may be missing, so an empty record is a success and the two properties stay.
    EXPECT_EQ(fromAggregate(&holder, recordOf({})), 0);
    EXPECT_EQ(holder.properties.size(), 2u);

    // Rows that lack a required field, in a list that may be missing.
    const Aggregate record = recordOf({QOXM_TABLE, QOXM_CHOICE}, {QOXM_INT});
    EXPECT_EQ(toAggregate(record, holder), 0);
    // One row is left of the two written, so the vector's size tells whether the read got as far
    // as resizing it.
    record.fieldById(0).resize(1);
    // That the list may be missing does not excuse its rows: they have no name field, and the read
    // fails. The remaining element keeps its old name.
    EXPECT_EQ(fromAggregate(&holder, record), -1);
    ASSERT_EQ(holder.properties.size(), 1u);
    EXPECT_EQ(holder.properties[0].name, "a");

    // Taken by itself the choice without a selection is an error in both directions, though
    // writing the whole holder succeeded.
    EXPECT_EQ(toAggregate(record.fieldById(1), holder.target), e_BAD_FIELD_ID);
    EXPECT_EQ(fromAggregate(&holder.target, record.fieldById(1)), e_BAD_CONVERSION);
}

}  // namespace
}  // namespace Tarnwell::qimm
