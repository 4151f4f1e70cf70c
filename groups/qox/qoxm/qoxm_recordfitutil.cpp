/*
 * Holds containers against a record, and shapes them after one. A check goes down from the
 * container to its items, their values and the containers nested in these; one degree of
 * strictness is set at the top and rules every level. Checks end where the data ends, while
 * shaping creates data as it goes and so needs the path of records entered to stop.
 */
#include "qoxm_recordfitutil.h"

#include <algorithm>

#include "qoxm_choice.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

// Unset values belong to every enumeration.
bool isOf(const EnumerationDef& enumeration, ConstElemRef value) {
    const auto isId = [&](int id) { return id == NO_ID || enumeration.lookupName(id); };
    const auto isName = [&](const std::string& name) { return name.empty() || enumeration.lookupName(name.c_str()); };
    switch (value.type()) {
        case QOXM_INT:
            return isId(value.as<int>());
        case QOXM_STRING:
            return isName(value.as<std::string>());
        case QOXM_INT_ARRAY:
            return std::ranges::all_of(value.as<std::vector<int>>(), isId);
        // What is left is read as an array of strings, so a further enumerable type would need a
        // case of its own.
        default:
            return std::ranges::all_of(value.as<std::vector<std::string>>(), isName);
    }
}

struct Fit {
    enum { PREFIX, EXACT, STRICT } family;

    bool ofContainer(ConstElemRef container, const RecordDef& record) const {
        // After this only four types can reach the switch, which is why its default may take the
        // container for a choice array.
        if (!record.isConstraintFor(container.storedType())) return false;
        switch (container.storedType()) {
            case QOXM_LIST:
                // The types go first: they prove that the row is long enough and that each value
                // can be read as its field's type.
                return ofTypes(container.as<List>().elemTypes(), record) && ofValues(container.as<List>(), record);
            case QOXM_TABLE:
                return ofTypes(container.as<Table>().columnTypes(), record) && ofItems(container.as<Table>(), record);
            case QOXM_CHOICE:
                return ofTypes(container.as<Choice>().selectionTypes(), record) &&
                       ofValues(container.as<Choice>(), record);
            default:
                return ofTypes(container.as<ChoiceArray>().selectionTypes(), record) &&
                       ofItems(container.as<ChoiceArray>(), record);
        }
    }

    bool ofTypes(const RowLayout& types, const RecordDef& record) const {
        // Signed, so that a container with too few types gives a negative number. Three types
        // against two fields give 1, which passes for PREFIX alone.
        const int numMore = int(types.size()) - record.numFields();
        if (family == PREFIX ? numMore < 0 : numMore != 0) return false;
        for (int i = 0; i < record.numFields(); ++i) {
            if (types[i] != record.field(i).elemType()) return false;
        }
        return true;
    }

    template <class Array>
    bool ofItems(const Array& array, const RecordDef& record) const {
        for (int i = 0; i < array.length(); ++i) {
            if (!ofValues(array.item(i), record)) return false;
        }
        return true;
    }

    bool ofValues(const List& row, const RecordDef& record) const {
        for (int i = 0; i < record.numFields(); ++i) {
            if (!ofValue(row[i], record.field(i))) return false;
        }
        return true;
    }

    bool ofValues(const Choice& choice, const RecordDef& record) const {
        // A choice with more selections than the record has fields can still fit as a prefix, but
        // not while one of the surplus selections is chosen. Without a selection there is no value
        // to check.
        const int selector = choice.selector();
        return selector == Choice::NO_SELECTION ||
               (selector < record.numFields() && ofValue(choice.selection(), record.field(selector)));
    }

    bool ofValue(ConstElemRef value, const FieldDef& field) const {
        // Even STRICT lets a null scalar pass in a field that isn't nullable; only fields with a
        // record are held to it.
        if (value.isNull()) return family != STRICT || !field.recordConstraint() || field.isNullable();
        if (field.recordConstraint()) return ofContainer(value, *field.recordConstraint());
        return !field.enumerationConstraint() || isOf(*field.enumerationConstraint(), value);
    }
};

void initialize(ElemRef container, const RecordDef& record, const RecordPath* outer) {
    switch (container.type()) {
        case QOXM_TABLE:
            return container.as<Table>().reset(record.elemTypes());
        case QOXM_CHOICE:
            return container.as<Choice>().reset(record.elemTypes());
        case QOXM_CHOICE_ARRAY:
            return container.as<ChoiceArray>().reset(record.elemTypes());
        case QOXM_LIST:
            container.as<List>().resetElements(record.elemTypes());
            break;
        case QOXM_ROW:
            break;
        default:
            return;
    }
    RowData& row = container.as<RowData>();
    // This makes every field without a scalar default null, so it has to come before the loop, or
    // it would wipe out the nested containers.
    RecordFitUtil::setDefaults(&row, record);
    const RecordPath path{&record, outer};
    for (int i = 0; i < record.numFields(); ++i) {
        const FieldDef& field = record.field(i);
        const RecordDef* const inner = field.recordConstraint();
        // Only lists need the path, as tables and choices are merely reset and lead no deeper.
        // Where A holds a list of B and B a list of A, none nullable, A gets a list of B, whose
        // own list of A stays null. Such a result fits exactly but not strictly.
        if (!inner || field.isNullable() || (field.elemType() == QOXM_LIST && path.contains(inner))) continue;
        // The defaults left the field null, and a container that still counted as null would not
        // be looked into by the checks.
        row[i].clearNullnessBit();
        initialize(row[i], *inner, &path);
    }
}

}  // namespace

bool RecordFitUtil::fitsPrefix(ConstElemRef container, const RecordDef& record) {
    return Fit{Fit::PREFIX}.ofContainer(container, record);
}

bool RecordFitUtil::fitsExactly(ConstElemRef container, const RecordDef& record) {
    return Fit{Fit::EXACT}.ofContainer(container, record);
}

bool RecordFitUtil::fitsStrictly(ConstElemRef container, const RecordDef& record) {
    return Fit{Fit::STRICT}.ofContainer(container, record);
}

void RecordFitUtil::initializeFromRecord(ElemRef container, const RecordDef& record) {
    initialize(container, record, nullptr);
}

void RecordFitUtil::setDefaults(RowData* row, const RecordDef& record) {
    // A row longer than the record keeps its further values; a shorter one must not be passed.
    for (int i = 0; i < record.numFields(); ++i) {
        const FieldDef& field = record.field(i);
        if (ElemType::isScalarType(field.elemType()) && field.hasDefault()) {
            row->setValue(i, field.defaultValue());
        } else {
            row->makeNull(i);
        }
    }
}

}  // namespace Tarnwell::qoxm
