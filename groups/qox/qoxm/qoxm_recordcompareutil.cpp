/*
 * Compares two records or two schemas under a set of rules, given as bits. Each public function
 * picks its rules and runs one Comparison, which goes through the fields and follows their
 * constraints into further records. Pairs of records already met are marked, so that schemas whose
 * records refer to each other in a circle come to an end. The first difference ends the whole
 * comparison.
 */
#include "qoxm_recordcompareutil.h"

#include "qoxut_bitarray.h"

namespace Tarnwell::qoxm {
namespace {

using enum RecordCompareUtil::Option;

// Beside the options.
enum Rule { COVERING = 8, COMPARE_NAMES = 16, PAIR_BY_NAME = 32, CONSTRAINTS_BY_INDEX = 64 };

// Also the mask for what callers pass, so that their options can't switch on a Rule.
constexpr int ALL_OPTIONS = int{COMPARE_DEFAULTS} | COMPARE_FORMATTING | COMPARE_ENUMERATIONS;
constexpr int DEFINITIONS = ALL_OPTIONS | COMPARE_NAMES;

class Comparison {
public:
    Comparison(const Schema& a, const Schema& b, int rules)
        : d_rules(rules), d_isVisited(a.numRecords() * b.numRecords()) {}

    bool match(const Schema& a, const Schema& b) {
        // Besides comparing, this makes sure that each index below b's count exists in a.
        if (!matchCounts(a.numRecords(), b.numRecords()) || !matchCounts(a.numEnumerations(), b.numEnumerations()))
            return false;
        for (int i = 0; i < b.numEnumerations(); ++i) {
            if (!a.enumeration(i).hasNameOf(b.enumeration(i)) || !match(a.enumeration(i), b.enumeration(i)))
                return false;
        }
        for (int i = 0; i < b.numRecords(); ++i) {
            if (!a.record(i).hasNameOf(b.record(i)) || !match(a.record(i), b.record(i))) return false;
        }
        return true;
    }

    bool match(const RecordDef& a, const RecordDef& b) {
        // A pair that is being compared further out, or has been, decides there.
        const int pair = a.index() * b.schema().numRecords() + b.index();
        // Every pair has a bit of its own: with 4 records in b, record 2 of a and record 3 of b
        // have bit 2 * 4 + 3 = 11. True for a marked pair hides no difference, because a false is
        // passed straight out to the caller.
        if (&a == &b || d_isVisited[pair]) return true;
        // Marked before the fields are compared, or two records that contain each other would be
        // followed without end.
        d_isVisited.assign1(pair);

        if (a.recordType() != b.recordType() || !matchCounts(a.numFields(), b.numFields())) return false;
        for (int i = 0; i < b.numFields(); ++i) {
            const FieldDef& field = b.field(i);
            // With neither name nor id there is nothing to find a partner by, so such a field of b
            // demands nothing of a.
            if (has(PAIR_BY_NAME) && !field.fieldName() && field.fieldId() == NO_ID) continue;
            const int partner = has(PAIR_BY_NAME) ? partnerByName(a, field) : i;
            if (partner < 0 || !match(a, a.field(partner), b, field)) return false;
            // Compares by position, which is sound because no caller combines COMPARE_NAMES with
            // PAIR_BY_NAME.
            if (has(COMPARE_NAMES) && (a.fieldId(i) != b.fieldId(i) || !a.field(i).hasNameOf(field))) return false;
        }
        return true;
    }

private:
    bool has(int rule) const { return d_rules & rule; }

    bool matchCounts(int a, int b) const { return has(COVERING) ? a >= b : a == b; }

    bool match(const EnumerationDef& a, const EnumerationDef& b) const {
        return has(COVERING) ? a.isSuperset(b) : a == b;
    }

    // Searches by name, or by id for an anonymous field, and then wants both to agree: x with id 5
    // is no partner for x with id 6. Returns -1 for none.
    static int partnerByName(const RecordDef& record, const FieldDef& field) {
        const int index = field.fieldName() ? record.fieldIndex(field.fieldName()) : record.fieldIndex(field.fieldId());
        if (index < 0) return -1;
        return record.field(index).hasNameOf(field) && record.field(index).fieldId() == field.fieldId() ? index : -1;
    }

    bool match(const RecordDef& recordOfA, const FieldDef& a, const RecordDef& recordOfB, const FieldDef& b) {
        // A record that contains itself is taken at its word.
        const bool isRecursive = a.recordConstraint() == &recordOfA || b.recordConstraint() == &recordOfB;
        return a.elemType() == b.elemType() && a.isNullable() == b.isNullable() &&
               (!has(COMPARE_FORMATTING) || a.formattingMode() == b.formattingMode()) &&
               (!has(COMPARE_DEFAULTS) || a.defaultValue() == b.defaultValue()) &&
               (!has(COMPARE_ENUMERATIONS) ||
                matchConstraints(a.enumerationConstraint(), b.enumerationConstraint(), true)) &&
               matchConstraints(a.recordConstraint(), b.recordConstraint(), !isRecursive);
    }

    template <class Constraint>
    bool matchConstraints(const Constraint* a, const Constraint* b, bool isFollowed) {
        // For whole schemas, whose records and enumerations are each compared in their own turn,
        // so the same position is enough. -1 stands for no constraint.
        if (has(CONSTRAINTS_BY_INDEX)) return (a ? a->index() : -1) == (b ? b->index() : -1);
        // Where b has no constraint, a may have one if it need only cover b. Where b has one, a
        // must have one too.
        if (!b) return !a || has(COVERING);
        return a && (!isFollowed || match(*a, *b));
    }

    int d_rules;
    qoxut::BitArray d_isVisited;
};

bool match(const RecordDef& a, const RecordDef& b, int rules) {
    return Comparison(a.schema(), b.schema(), rules).match(a, b);
}

}  // namespace

bool RecordCompareUtil::sameShape(const RecordDef& a, const RecordDef& b, int options) {
    return match(a, b, options & ALL_OPTIONS);
}

bool RecordCompareUtil::coversShape(const RecordDef& a, const RecordDef& b, int options) {
    return match(a, b, (options & ALL_OPTIONS) | COVERING);
}

bool RecordCompareUtil::sameDefinition(const RecordDef& a, const RecordDef& b) { return match(a, b, DEFINITIONS); }

bool RecordCompareUtil::coversByPosition(const RecordDef& a, const RecordDef& b) {
    return match(a, b, DEFINITIONS | COVERING);
}

bool RecordCompareUtil::coversByName(const RecordDef& a, const RecordDef& b, int options) {
    return match(a, b, (options & ALL_OPTIONS) | COVERING | PAIR_BY_NAME);
}

bool RecordCompareUtil::sameSchema(const Schema& a, const Schema& b) {
    return Comparison(a, b, DEFINITIONS | CONSTRAINTS_BY_INDEX).match(a, b);
}

bool RecordCompareUtil::schemaCovers(const Schema& a, const Schema& b) {
    // Leaves out which enumeration a field refers to. The enumerations themselves are still
    // compared in match(), where a's must include b's.
    return Comparison(a, b, (DEFINITIONS & ~COMPARE_ENUMERATIONS) | CONSTRAINTS_BY_INDEX | COVERING).match(a, b);
}

}  // namespace Tarnwell::qoxm
