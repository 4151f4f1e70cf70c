// A value of which only some are valid: Customized<int, isWithin<0, 2>>. Printed, its base value stands
// bare: a Customized<std::string> is a string without quotes.
#pragma once

#include <utility>

namespace Tarnwell::qenat {

template <int first, int last>
constexpr bool isWithin(const int& value) {
    return first <= value && value <= last;
}

template <class Base>
constexpr bool isAny(const Base&) {
    return true;
}

template <class BaseType, bool (*isValid)(const BaseType&) = isAny<BaseType>>
class Customized {
public:
    using Base = BaseType;

    static int validate(const Base& value) { return isValid(value) ? 0 : -1; }

    const Base& value() const { return d_value; }

    // An invalid value is refused with -1, and the present one stays.
    [[nodiscard]] int set(Base value) {
        if (validate(value) != 0) return -1;
        d_value = std::move(value);
        return 0;
    }

private:
    Base d_value{};
};

}  // namespace Tarnwell::qenat
