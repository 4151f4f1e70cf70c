// What a thread is doing, told in names with values: rules ask for them.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <list>
#include <set>
#include <string>
#include <variant>

#include "qenb_variant.h"

namespace Tarnwell::qutl {

struct Attribute {
    std::string name;
    qenb::Variant<std::monostate, int, int64_t, std::string> value;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    auto operator<=>(const Attribute&) const = default;
};

class AttributeContainer {
public:
    virtual ~AttributeContainer() = default;
    virtual bool hasValue(const Attribute& attribute) const = 0;
    virtual std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const = 0;
};

struct DefaultAttributeContainer : AttributeContainer {
    bool hasValue(const Attribute& attribute) const override { return attributes.contains(attribute); }
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const override;
    bool operator==(const DefaultAttributeContainer& other) const { return attributes == other.attributes; }

    std::set<Attribute> attributes;
};

using AttributeContainerList = std::list<const AttributeContainer*>;

}  // namespace Tarnwell::qutl
