// The namespaces that prefixes stand for while a document is read. The innermost declaration holds.
#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "qutxml_namespaceregistry.h"

namespace Tarnwell::qutxml {

class PrefixStack {
public:
    explicit PrefixStack(NamespaceRegistry* registry) : d_registry(registry) {}

    // The empty prefix declares the default namespace; an empty URI undeclares the prefix. Returns the URI's id.
    int pushPrefix(std::string_view prefix, std::string_view uri);
    void popPrefixes(int count);  // or all that there are
    void reset();

    // -1 and empty texts where nothing declares the prefix. "xml", "xmlns" and "xsi" need no declaration.
    int lookupNamespaceId(std::string_view prefix) const { return lookup(prefix).second; }
    std::string_view lookupNamespacePrefix(std::string_view prefix) const { return lookup(prefix).first; }  // our copy
    std::string_view lookupNamespaceUri(std::string_view prefix) const {
        return lookupNamespaceUri(lookupNamespaceId(prefix));
    }
    std::string_view lookupNamespaceUri(int id) const { return d_registry->lookup(id); }

    // Of one of the declarations: 0 is the first, -1 the last.
    std::string_view namespaceUriAt(int index) const;

    // "prefix => id", a line for each declaration.
    void print(std::ostream& stream, bool withUris) const;

private:
    static constexpr int NONE = -1;

    struct Declaration {
        std::string prefix;
        int namespaceId;
        int hidden;  // the declaration of the same prefix before this one, or NONE
    };

    std::pair<std::string_view, int> lookup(std::string_view prefix) const;

    NamespaceRegistry* d_registry;
    std::vector<Declaration> d_declarations;
    std::map<std::string, int, std::less<>> d_innermost;  // declarations by prefix; NONE once they have ended
};

}  // namespace Tarnwell::qutxml
