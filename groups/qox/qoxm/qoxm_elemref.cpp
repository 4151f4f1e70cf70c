/*
 * Compares, prints and overwrites values through their descriptors, with the binding and the
 * nullness bit looked at before the value.
 */
#include "qoxm_elemref.h"

namespace Tarnwell::qoxm {

bool ConstElemRef::operator==(const ConstElemRef& other) const {
    if (d_type != other.d_type) return false;
    // The types are equal, so the other is unbound too, and two unbound references are equal.
    if (!isBound()) return true;
    return isNull() == other.isNull() && (isNull() || descriptor().areEqual(d_data_p, other.d_data_p));
}

std::ostream& ConstElemRef::print(std::ostream& stream, int level, int spacesPerLevel) const {
    if (!isBound()) return stream << "unbound";
    if (isNull()) return stream << "NULL";
    return descriptor().print(d_data_p, stream, level, spacesPerLevel);
}

void ElemRef::makeNull() const {
    setNullnessBit(true);
    descriptor().makeUnset(d_data_p);
}

void ElemRef::replaceValue(ConstElemRef source) const {
    QORS_ASSERT(storedType() == source.storedType());
    setNullnessBit(source.isNull());  // first: a source inside the value ends with the assignment
    descriptor().assign(d_data_p, source.data());
}

}  // namespace Tarnwell::qoxm
