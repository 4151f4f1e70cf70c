// An attribute of the element at which a reader stands. It owns none of its texts, and its namespace is looked up when
// somebody asks: before the reader goes on.
#pragma once

#include <string_view>

#include "qutxml_prefixstack.h"

namespace Tarnwell::qutxml {

// The two parts of "prefix:localName".
inline std::string_view localNameOf(std::string_view name) { return name.substr(name.find(':') + 1); }
inline std::string_view prefixOf(std::string_view name) {
    const size_t colon = name.find(':');
    return name.substr(0, colon == name.npos ? 0 : colon);
}

class ElementAttribute {
public:
    enum Flags { e_NONE = 0, e_IS_NAMESPACE_DECLARATION = 2, e_IS_XSI = 4 };

    ElementAttribute() = default;
    ElementAttribute(const PrefixStack* prefixes, std::string_view qualifiedName, std::string_view value)
        : d_prefixes(prefixes), d_qualifiedName(qualifiedName), d_value(value) {}

    void reset() { *this = {}; }

    std::string_view qualifiedName() const { return d_qualifiedName; }
    std::string_view value() const { return d_value; }

    // "xmlns" alone is a prefix, and declares the empty one.
    std::string_view prefix() const { return d_qualifiedName == XMLNS ? XMLNS : prefixOf(d_qualifiedName); }
    std::string_view localName() const { return d_qualifiedName == XMLNS ? "" : localNameOf(d_qualifiedName); }

    // The default namespace is not that of attributes.
    int namespaceId() const {
        return d_prefixes && !prefix().empty() ? d_prefixes->lookupNamespaceId(prefix())
                                               : NamespaceRegistry::e_NO_NAMESPACE;
    }
    std::string_view namespaceUri() const { return d_prefixes ? d_prefixes->lookupNamespaceUri(namespaceId()) : ""; }

    Flags flags() const {
        if (d_qualifiedName == XMLNS || d_qualifiedName.starts_with("xmlns:")) return e_IS_NAMESPACE_DECLARATION;
        return d_qualifiedName.starts_with("xsi:") ? e_IS_XSI : e_NONE;
    }

private:
    static constexpr std::string_view XMLNS = "xmlns";

    const PrefixStack* d_prefixes{};
    std::string_view d_qualifiedName;
    std::string_view d_value;
};

}  // namespace Tarnwell::qutxml
