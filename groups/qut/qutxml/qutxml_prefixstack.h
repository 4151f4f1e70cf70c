// The namespaces that prefixes stand for while a document is read. The innermost declaration holds.
#pragma once

#include <map>
#include <string_view>
#include <vector>

namespace Tarnwell::qutxml {

// Keeps no copies: the texts must outlive their declarations.
class PrefixStack {
public:
    // The empty prefix declares the default namespace; an empty URI undeclares the prefix.
    void pushPrefix(std::string_view prefix, std::string_view uri);
    void popPrefixes(int count);

    // Empty where nothing declares the prefix. "xml", "xmlns" and "xsi" need no declaration.
    std::string_view lookupNamespaceUri(std::string_view prefix) const;

private:
    struct Declaration {
        std::string_view prefix;
        std::string_view uri;
        int outer;  // the declaration of the same prefix that this one hides, or -1
    };

    std::vector<Declaration> d_declarations;
    std::map<std::string_view, int> d_innermost;  // declarations by prefix; -1 once they have ended
};

}  // namespace Tarnwell::qutxml
