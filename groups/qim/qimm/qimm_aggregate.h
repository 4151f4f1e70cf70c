// A view that keeps its data and its schema alive. Copies, and the aggregates reached from one, share the data.
//
// A step that fails gives an error aggregate, and every further step gives that again: look at the end of a chain.
//
//     const Aggregate order(schema, "Order");
//     const Aggregate price = order.field("lines").resize(1).field(0, "price").setValue(1.5);
//     if (price.isError()) std::cerr << price.errorMessage();
#pragma once

#include <memory>

#include "qimm_aggregateraw.h"

namespace Tarnwell::qimm {

class Aggregate : public AggregateRaw {
public:
    Aggregate() = default;  // empty

    // A new LIST, TABLE, CHOICE or CHOICE_ARRAY of the record; for VOID a list or a choice, as the record has it.
    explicit Aggregate(std::shared_ptr<const qoxm::RecordDef> record, qoxm::Type type = qoxm::QOXM_VOID);
    Aggregate(const std::shared_ptr<const qoxm::Schema>& schema, const char* recordName,
              qoxm::Type type = qoxm::QOXM_VOID);

    Aggregate(const AggregateRaw& view, std::shared_ptr<const void> schemaHolder, std::shared_ptr<void> dataHolder)
        : AggregateRaw(view), d_schemaHolder(std::move(schemaHolder)), d_dataHolder(std::move(dataHolder)) {}

    void reset() { *this = {}; }
    void swap(Aggregate& other) noexcept { std::swap(*this, other); }

    std::shared_ptr<const qoxm::Schema> schema() const { return {d_schemaHolder, AggregateRaw::schema()}; }
    std::shared_ptr<const qoxm::RecordDef> recordDefPtr() const { return {d_schemaHolder, recordDef()}; }
    std::shared_ptr<void> dataPtr() const { return {d_dataHolder, data()}; }

    // A copy of the value as a new top level; cloneAll copies the schema too.
    Aggregate clone() const;
    Aggregate cloneAll() const;

    // This aggregate itself if the code is 0, or if it is an error already. A text is cut at 511 characters.
    Aggregate makeErrorOrCopy(Error error) const;
    Aggregate makeError(int code, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    // By names of fields and indices of items.
    Aggregate field(const auto&... path) const { return getField(false, {FieldSelector(path)...}); }
    Aggregate fieldById(int id) const;
    Aggregate fieldByIndex(int index) const;
    Aggregate anonymousField(int index) const;
    Aggregate anonymousField() const;

    // VOID, or unbound, where the step fails. What fieldRef passes is not null afterwards, also if it is nillable.
    qoxm::Type fieldType(const auto&... path) const { return field(path...).dataType(); }
    qoxm::Type fieldTypeById(int id) const { return fieldById(id).dataType(); }
    qoxm::Type fieldTypeByIndex(int index) const { return fieldByIndex(index).dataType(); }
    qoxm::ElemRef fieldRef(const auto&... path) const { return getField(true, {FieldSelector(path)...}).asElemRef(); }
    qoxm::ElemRef fieldRefById(int id) const { return fieldById(id).asElemRef(); }
    qoxm::ElemRef fieldRefByIndex(int index) const { return fieldByIndex(index).asElemRef(); }

    // These give the selection; an empty aggregate where there is none.
    Aggregate selection() const;
    Aggregate makeSelection(const char* name) const;
    Aggregate makeSelectionById(int id) const;
    Aggregate makeSelectionByIndex(int index) const;

    // These give this aggregate.
    Aggregate resize(int newLength) const;
    Aggregate insertItems(int index, int count) const;
    Aggregate insertNullItems(int index, int count) const;
    Aggregate removeItems(int index, int count) const;
    template <class T>
    Aggregate setValue(const T& value) const {
        return change([&](Error* error) { return AggregateRaw::setValue(error, value); });
    }

    bool asBool() const { return convertScalar<bool>(); }
    char asChar() const { return convertScalar<char>(); }
    short asShort() const { return convertScalar<short>(); }
    int64_t asInt64() const { return convertScalar<int64_t>(); }
    float asFloat() const { return convertScalar<float>(); }
    double asDouble() const { return convertScalar<double>(); }
    qoxm::Decimal64 asDecimal64() const { return convertScalar<qoxm::Decimal64>(); }
    qent::Date asDate() const { return convertScalar<qent::Date>(); }
    qent::Time asTime() const { return convertScalar<qent::Time>(); }
    qent::Datetime asDatetime() const { return convertScalar<qent::Datetime>(); }
    qent::DateTz asDateTz() const { return convertScalar<qent::DateTz>(); }
    qent::TimeTz asTimeTz() const { return convertScalar<qent::TimeTz>(); }
    qent::DatetimeTz asDatetimeTz() const { return convertScalar<qent::DatetimeTz>(); }

    // The types that a record gives to a table or choice don't count as a value.
    bool isUnset() const;

private:
    // Runs operation(&result, &error).
    template <class Operation>
    Aggregate step(Operation operation) const {
        AggregateRaw result = *this;
        Error error;
        return operation(&result, &error) ? makeErrorOrCopy(std::move(error))
                                          : Aggregate(result, d_schemaHolder, d_dataHolder);
    }
    template <class Operation>
    Aggregate change(Operation operation) const {
        return step([&](AggregateRaw*, Error* error) { return operation(error); });
    }

    Aggregate getField(bool makeNonNull, std::initializer_list<FieldSelector> path) const;

    std::shared_ptr<const void> d_schemaHolder;
    std::shared_ptr<void> d_dataHolder;  // of the top level with its nullness, or of an error's record
};

}  // namespace Tarnwell::qimm
