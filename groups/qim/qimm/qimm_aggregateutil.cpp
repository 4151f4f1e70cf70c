/*
 * Copies values between members described by qenat types and aggregates described by a schema, in
 * both directions, by recursion on the kind of the type. The free functions handle a value whose
 * view is at hand. The AggregateUtil pair finds a field by id, checks its element type and hands
 * over to them; sequences and choices come back through that pair for their members, while array
 * items go straight to the free functions. A member's position in its type is its field id. When
 * writing, e_BAD_FIELD_ID lets a sequence go on to its next member.
 */
#include "qimm_aggregateutil.h"

#include <algorithm>
#include <utility>

namespace Tarnwell::qimm {
namespace {

using enum qenat::Kind;
using enum qoxm::Type;
using enum ErrorCode::Value;
using qoxm::ElemType;

// As what a member is read: an unsigned one as the signed type of its size.
template <class T>
using Stored = typename std::conditional_t<qoxm::Unsigned<T>, std::make_signed<T>, std::type_identity<T>>::type;

bool isOptional(const qenat::Member& member) { return member.type->kind == NULLABLE || member.marks & qenat::MAY_LACK; }

// Whether a field of this element type can be read into a member of the type, and written from one.
bool accepts(const qenat::Type& type, qoxm::Type field) {
    const qoxm::Type natural = AggregateUtil::elemTypeFor(type);
    // A nullable member passes whatever the field is, because null has to be handled first;
    // acceptsOptional then judges what it holds.
    if (type.kind == NULLABLE || type.kind == ENUMERATION || field == natural) return true;
    if (ElemType::isScalarArrayType(natural))
        return field == QOXM_SHORT_ARRAY || field == QOXM_INT_ARRAY || field == QOXM_INT64_ARRAY;
    // Scalars convert, so an int member can use a string field. A customized member gets here only
    // with a field that isn't its base type, and is refused.
    return type.kind != CUSTOMIZED && ElemType::isScalarType(natural) && ElemType::isScalarType(field);
}

// What an optional member holds is taken more narrowly.
bool acceptsOptional(const qenat::Type& type, qoxm::Type field) {
    if (type.kind == ENUMERATION) return ElemType::isScalarType(field);
    return type.kind == BYTES ? field == QOXM_CHAR_ARRAY : accepts(type, field);
}

// The view is taken by value, so the descent moves a copy and the caller's array can serve for the
// next index. Null items stay null, and a failed descent gives an empty view.
AggregateRaw itemOf(AggregateRaw array, int index) {
    ErrorAttributes error;
    return array.descendIntoArrayItem(&error, index, false) ? AggregateRaw() : array;
}

// Makes one of two passes over the members. A failure keeps its own code in the required pass, but
// becomes -1 in the optional one.
int readAttributes(const qenat::Type& type, void* value, const AggregateRaw& record, bool areOptional) {
    for (int id = 0; id < std::ssize(type.members); ++id) {
        const qenat::Member& member = type.members[id];
        if (isOptional(member) != areOptional) continue;
        if (areOptional && record.recordDef() && record.recordDef()->fieldIndex(id) < 0) continue;
        if (const int status = AggregateUtil::fromAggregate(*member.type, member.get(value), record, id))
            return areOptional ? -1 : status;
    }
    return 0;
}

// The items that are there stay, and are overwritten as far as the array's have fields.
int readItems(const qenat::Type& type, void* value, const AggregateRaw& array) {
    // Needed because a list or row has a length too, and would otherwise be read as if its fields
    // were items.
    if (!ElemType::isArrayType(array.dataType())) return -1;
    type.shorten(value, array.length());
    while (type.state(value) < array.length()) type.make(value, 0);
    for (int i = 0; i < array.length(); ++i) {
        if (const int status = fromAggregate(*type.item, type.get(value, i), itemOf(array, i))) return status;
    }
    return 0;
}

template <class T>
int readScalar(T& member, const AggregateRaw& field) {
    if constexpr (qoxm::Scalar<Stored<T>>) {
        // Null gives the unset value, and so does content that doesn't convert, still with status
        // 0. An unsigned member goes through the signed type: a stored short of -1 arrives in an
        // unsigned short as 65535.
        member = static_cast<T>(field.isNull() ? qoxm::unset<Stored<T>>() : field.convertScalar<Stored<T>>());
        return 0;
    }
    return -1;
}

int writeScalar(const AggregateRaw& field, qenat::Kind kind, const void* member) {
    return qenat::visitSimpleValue(kind, member, [&]<class T>(const T& value) {
        if constexpr (qoxm::Scalar<Stored<T>>) return AggregateUtil::setAggregateValue(field, value);
        return -1;
    });
}

int writeItems(const AggregateRaw& array, const qenat::Type& type, const void* value) {
    // An array of the member's own type takes it as a whole, whatever enumeration its field has.
    const bool isWhole = type.item->kind < ENUMERATION && array.dataType() == AggregateUtil::elemTypeFor(type);
    // Done before the resize, so that a member without items also leaves an array that isn't null.
    if (isWhole) array.makeValue();
    if (ErrorAttributes error; array.resize(&error, type.state(value))) return -1;
    for (int i = 0; i < type.state(value); ++i) {
        const AggregateRaw item = itemOf(array, i);
        // Rebuilding the view from the bare element drops its field definition, and with it the
        // enumeration, so setValue stores the number itself rather than looking it up as an
        // enumerator id.
        const int status = toAggregate(isWhole ? AggregateRaw(item.asElemRef()) : item, *type.item, type.get(value, i));
        // An unselected choice gives e_BAD_FIELD_ID, which an enclosing sequence would pass over,
        // taking a partly written array for success.
        if (status) return status == e_BAD_FIELD_ID ? -1 : status;  // an item can't be skipped
    }
    return 0;
}

}  // namespace

int fromAggregate(const qenat::Type& type, void* value, const AggregateRaw& aggregate) {
    switch (type.kind) {
        case SEQUENCE: {
            const int status = readAttributes(type, value, aggregate, false);
            return status ? status : readAttributes(type, value, aggregate, true);
        }
        case CHOICE: {
            const int id = aggregate.selectorId();
            // Guards the index into the members, and also rejects a negative id.
            if (id < 0 || id >= std::ssize(type.members)) return e_BAD_CONVERSION;
            return AggregateUtil::fromAggregate(*type.members[id].type, type.make(value, id), aggregate, id);
        }
        case ARRAY:
        case BYTES:
            return readItems(type, value, aggregate);
        case NULLABLE: {
            // Dropping the old value first means that optional attributes missing from the record
            // can't keep what an earlier value held.
            type.clear(value);
            if (aggregate.isNull()) return 0;
            void* const held = type.make(value, 0);
            return acceptsOptional(*type.item, aggregate.dataType()) ? fromAggregate(*type.item, held, aggregate) : -1;
        }
        case ENUMERATION: {
            // An unknown name gives the number of enumerators, such as 3 where the valid positions
            // are 0 to 2, and relies on make to return null for it.
            const auto found = std::ranges::find(type.enumerators, aggregate.asString());
            return type.make(value, int(found - type.enumerators.begin())) ? 0 : -1;
        }
        case CUSTOMIZED:
            // Reads into a copy of the base value, so the member changes only through assign,
            // whose status is the result.
            return qenat::visitSimpleValue(type.item->kind, type.get(std::as_const(value)), [&](auto base) {
                return readScalar(base, aggregate) ? -1 : type.assign(value, &base);
            });
        default:
            return qenat::visitSimpleValue(type.kind, value,
                                           [&](auto& member) { return readScalar(member, aggregate); });
    }
}

int toAggregate(const AggregateRaw& aggregate, const qenat::Type& type, const void* value) {
    switch (type.kind) {
        case SEQUENCE:
            for (int id = 0; id < std::ssize(type.members); ++id) {
                const int status =
                    AggregateUtil::toAggregate(aggregate, id, *type.members[id].type, type.members[id].get(value));
                // Covers both a field that the record lacks and a choice member with nothing
                // selected.
                if (status && status != e_BAD_FIELD_ID) return status;
            }
            return 0;
        case CHOICE: {
            const int id = type.state(value);
            if (id == qenat::SELECTION_ID_UNDEFINED) return e_BAD_FIELD_ID;
            AggregateRaw selection;
            // The selection has to exist before its field can be reached by id. The write then
            // goes by id rather than through this view, so that the field's type is checked.
            if (ErrorAttributes error; aggregate.makeSelectionById(&selection, &error, id)) return error.code;
            return AggregateUtil::toAggregate(aggregate, id, *type.members[id].type, type.get(value));
        }
        case ARRAY:
        case BYTES:
            return writeItems(aggregate, type, value);
        case NULLABLE:
            if (!type.state(value)) {
                aggregate.makeNull();
                return 0;
            }
            // Comes before the content, so a held sequence that writes no field at all still
            // leaves a value that isn't null.
            aggregate.makeValue();
            return acceptsOptional(*type.item, aggregate.dataType())
                       ? toAggregate(aggregate, *type.item, type.get(value))
                       : -1;
        case ENUMERATION: {
            // The cast turns a negative state into a huge number, so one comparison rejects both
            // ends of the range.
            const auto id = size_t(type.state(value));
            if (id >= type.enumerators.size()) return -1;
            // Goes by name, as the position here needn't be the schema's enumerator id. The
            // temporary string supplies the terminator and lives until the call returns.
            return AggregateUtil::setAggregateValue(aggregate, std::string(type.enumerators[id]).c_str());
        }
        case CUSTOMIZED:
            return writeScalar(aggregate, type.item->kind, type.get(value)) ? 1 : 0;
        default:
            return writeScalar(aggregate, type.kind, value);
    }
}

int AggregateUtil::fromAggregate(const qenat::Type& type, void* member, const AggregateRaw& record, int id) {
    AggregateRaw field;
    ErrorAttributes error;
    // The descent can make the record non-null, so even reading may change the aggregate's
    // nullness.
    if (record.fieldById(&field, &error, id)) return error.code;
    // Qualified because the static members of the same name hide the free functions here.
    return accepts(type, field.dataType()) ? qimm::fromAggregate(type, member, field) : -1;
}

int AggregateUtil::toAggregate(const AggregateRaw& record, int id, const qenat::Type& type, const void* member) {
    AggregateRaw field;
    ErrorAttributes error;
    if (record.fieldById(&field, &error, id)) return error.code;
    return accepts(type, field.dataType()) ? qimm::toAggregate(field, type, member) : -1;
}

// Wrappers are looked through at each level: an array of nullable sequences is a LIST made into
// its array type, TABLE.
qoxm::Type AggregateUtil::elemTypeFor(const qenat::Type& type) {
    switch (type.kind) {
        case SEQUENCE:
            return QOXM_LIST;
        case CHOICE:
            return QOXM_CHOICE;
        case ARRAY:
            return ElemType::toArrayType(elemTypeFor(*type.item));
        case NULLABLE:
        case CUSTOMIZED:
            return elemTypeFor(*type.item);
        case ENUMERATION:
            return QOXM_STRING;
        default: {
            // Indexed by the kind's number, so the entries must follow the order of the kinds
            // before ENUMERATION. The assertion catches a missing entry, but not two that are
            // swapped.
            static constexpr qoxm::Type OF_SIMPLE_KINDS[] = {QOXM_BOOL,   QOXM_CHAR,   QOXM_SHORT,     QOXM_SHORT,
                                                             QOXM_INT,    QOXM_INT,    QOXM_INT64,     QOXM_INT64,
                                                             QOXM_FLOAT,  QOXM_DOUBLE, QOXM_STRING,    QOXM_CHAR_ARRAY,
                                                             QOXM_DATETZ, QOXM_TIMETZ, QOXM_DATETIMETZ};
            static_assert(std::size(OF_SIMPLE_KINDS) == size_t(ENUMERATION));
            return OF_SIMPLE_KINDS[size_t(type.kind)];
        }
    }
}

}  // namespace Tarnwell::qimm
