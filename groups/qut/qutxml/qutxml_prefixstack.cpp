#include "qutxml_prefixstack.h"

#include <utility>

namespace Tarnwell::qutxml {

void PrefixStack::pushPrefix(std::string_view prefix, std::string_view uri) {
    const auto [innermost, isNew] = d_innermost.try_emplace(prefix, -1);
    d_declarations.push_back({prefix, uri, innermost->second});
    innermost->second = static_cast<int>(d_declarations.size()) - 1;
}

void PrefixStack::popPrefixes(int count) {
    for (; count > 0; --count) {
        const Declaration& last = d_declarations.back();
        d_innermost[last.prefix] = last.outer;
        d_declarations.pop_back();
    }
}

std::string_view PrefixStack::lookupNamespaceUri(std::string_view prefix) const {
    if (!d_declarations.empty()) {
        const auto innermost = d_innermost.find(prefix);
        if (innermost != d_innermost.end() && innermost->second >= 0) return d_declarations[innermost->second].uri;
    }
    static constexpr std::pair<std::string_view, std::string_view> PRESETS[] = {
        {"xml", "http://www.w3.org/XML/1998/namespace"},
        {"xmlns", "http://www.w3.org/2000/xmlns/"},
        {"xsi", "http://www.w3.org/2001/XMLSchema-instance"}};
    for (const auto& [preset, uri] : PRESETS) {
        if (preset == prefix) return uri;
    }
    return {};
}

}  // namespace Tarnwell::qutxml
