// std::optional with the names and the printed form that message types use for values that may be null.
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

    // Null becomes the type's default value; a present one stays.
    T& makeValue() { return this->has_value() ? **this : this->emplace(); }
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
