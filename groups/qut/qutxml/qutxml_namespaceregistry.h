// Numbers for the URIs of namespaces: 0, 1, 2 ... as they are registered, and fixed ones for well-known namespaces.
#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Tarnwell::qutxml {

class NamespaceRegistry {
public:
    enum Id : int {
        e_NO_NAMESPACE = -1,  // that of the empty URI
        e_XML = 0x40000000,
        e_XMLNS,
        e_XML_SCHEMA,
        e_XML_SCHEMA_INSTANCE,
        e_WSDL,
        e_WSDL_SOAP,
        e_SCHEMA_DESCRIBED_DATA
    };

    static constexpr std::string_view XML_SCHEMA_INSTANCE_URI = "http://www.w3.org/2001/XMLSchema-instance";

    NamespaceRegistry() = default;
    NamespaceRegistry(const NamespaceRegistry&) = delete;
    NamespaceRegistry& operator=(const NamespaceRegistry&) = delete;

    int lookupOrRegister(std::string_view uri);
    int lookup(std::string_view uri) const;  // e_NO_NAMESPACE where it has no number
    std::string_view lookup(int id) const;   // empty where no URI has the number; valid until reset()
    void reset();

    // "0 => URI", a line for each that was registered.
    void print(std::ostream& stream) const;

private:
    std::map<std::string, int, std::less<>> d_ids;  // a tree: a document could choose URIs whose hashes collide
    std::vector<std::string_view> d_uris;           // the keys of d_ids
};

}  // namespace Tarnwell::qutxml
