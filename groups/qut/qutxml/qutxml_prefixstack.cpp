/*
 * Keeps the declarations of prefixes in the order of their making and finds the innermost without
 * a search through them. d_innermost holds the index of a prefix's last declaration, and a
 * declaration the index that it hides, so a push and a pop must change both. URIs stay registered
 * after a pop.
 */
#include "qutxml_prefixstack.h"

#include <ostream>
#include <utility>

namespace Tarnwell::qutxml {

int PrefixStack::pushPrefix(std::string_view prefix, std::string_view uri) {
    // With p, xsi, p pushed, the second p gets index 2 and hides 0; popping it puts 0 back.
    int& innermost = d_innermost.try_emplace(std::string(prefix), NONE).first->second;
    d_declarations.push_back({std::string(prefix), d_registry->lookupOrRegister(uri), innermost});
    innermost = static_cast<int>(d_declarations.size()) - 1;
    return d_declarations.back().namespaceId;
}

void PrefixStack::popPrefixes(int count) {
    for (; count > 0 && !d_declarations.empty(); --count) {
        d_innermost[d_declarations.back().prefix] = d_declarations.back().hidden;
        d_declarations.pop_back();
    }
}

void PrefixStack::reset() {
    d_declarations.clear();
    d_innermost.clear();
}

std::pair<std::string_view, int> PrefixStack::lookup(std::string_view prefix) const {
    // Declarations go before the presets, so a document can give xsi another URI. The text
    // returned is the map's key, which outlives a pop.
    if (const auto innermost = d_innermost.find(prefix); innermost != d_innermost.end() && innermost->second != NONE) {
        return {innermost->first, d_declarations[innermost->second].namespaceId};
    }
    static constexpr std::pair<std::string_view, int> PRESETS[] = {{"xml", NamespaceRegistry::e_XML},
                                                                   {"xmlns", NamespaceRegistry::e_XMLNS},
                                                                   {"xsi", NamespaceRegistry::e_XML_SCHEMA_INSTANCE}};
    for (const auto& preset : PRESETS) {
        if (preset.first == prefix) return preset;
    }
    return {{}, NamespaceRegistry::e_NO_NAMESPACE};
}

std::string_view PrefixStack::namespaceUriAt(int index) const {
    // The index must lie from -size to size - 1: of three, -1 becomes 2.
    return lookupNamespaceUri(d_declarations[index < 0 ? index + std::ssize(d_declarations) : index].namespaceId);
}

void PrefixStack::print(std::ostream& stream, bool withUris) const {
    for (const Declaration& declaration : d_declarations) {
        stream << declaration.prefix << " => " << std::to_string(declaration.namespaceId);
        if (withUris) stream << " (" << lookupNamespaceUri(declaration.namespaceId) << ')';
        stream << '\n';
    }
}

}  // namespace Tarnwell::qutxml
