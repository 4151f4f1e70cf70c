// A std::variant that can also be copied where memory runs out. That of libstdc++ 12, if it holds plain types and
// strings or vectors, then destroys a value that its copy constructor hasn't made. Its copy assignment is sound.
#pragma once

#include <variant>

namespace Tarnwell::qenb {

template <class... Types>
class Variant : public std::variant<Types...> {
public:
    using Base = std::variant<Types...>;
    using Base::Base;

    Variant() = default;
    Variant(const Variant& other) : Base() { *this = other; }
    Variant(Variant&&) = default;
    Variant& operator=(const Variant&) = default;
    Variant& operator=(Variant&&) = default;
};

}  // namespace Tarnwell::qenb
