// At most one of several values. A described choice names its selections:
//
//     struct ReachableChoice : qenat::Choice<MulticastEndpointRange, std::string> {
//         enum { multicastEndpointRange, routerId };
//         SELECTIONS(ReachableChoice) = {SELECTION(multicastEndpointRange), SELECTION(routerId)};
//     };
//     choice.make<ReachableChoice::routerId>("r1");
#pragma once

#include <utility>
#include <variant>

#include "qenb_variant.h"

namespace Tarnwell::qenat {

inline constexpr int SELECTION_ID_UNDEFINED = -1;

template <class... Types>
class Choice {
public:
    template <int id>
    using Selection = std::variant_alternative_t<id + 1, std::variant<std::monostate, Types...>>;

    int selectionId() const { return static_cast<int>(d_value.index()) - 1; }
    void reset() { d_value = {}; }

    // The selection holds its default value, also if it was current before.
    template <int id>
    Selection<id>& make() {
        return d_value.template emplace<id + 1>();
    }
    // By value, as the value may be part of the selection that this replaces.
    template <int id>
    Selection<id>& make(Selection<id> value) {
        return d_value.template emplace<id + 1>(std::move(value));
    }

    template <int id>
    Selection<id>& get() {
        return std::get<id + 1>(d_value);
    }
    template <int id>
    const Selection<id>& get() const {
        return std::get<id + 1>(d_value);
    }

    // The selection made, with its default value; null, and no change, where no selection has the id.
    void* make(int id) { return makeOneOf(id, std::index_sequence_for<Types...>()); }
    void* selection() {
        return std::visit([](auto& value) -> void* { return &value; }, d_value);
    }

private:
    template <size_t... ids>
    void* makeOneOf(int id, std::index_sequence<ids...>) {
        void* made = nullptr;
        (void)((id == static_cast<int>(ids) && (made = &make<ids>(), true)) || ...);
        return made;
    }

    qenb::Variant<std::monostate, Types...> d_value;
};

}  // namespace Tarnwell::qenat
