// std::optional with the names and the printed form that message types use for values that may be null.
// Not used by sessions, whose messages have std::optional itself.
#pragma once

#include <optional>
#include <utility>

#include "qenb_print.h"

namespace Tarnwell::qenb {

template <class T>
class NullableValue : public std::optional<T> {
public:
    using std::optional<T>::optional;

    bool isNull() const { return !this->has_value(); }

    T& makeValue() { return this->emplace(); }  // the type's default value, also in place of another
    T& makeValue(T value) {
        *this = std::move(value);
        return **this;
    }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const {
        return this->has_value() ? PrintMethods::print(stream, **this, level, spacesPerLevel)
                                 : PrintMethods::print(stream, "NULL", level, spacesPerLevel);
    }
};

template <class T>
std::ostream& operator<<(std::ostream& stream, const NullableValue<T>& value) {
    return value.print(stream, 0, -1);
}

}  // namespace Tarnwell::qenb
