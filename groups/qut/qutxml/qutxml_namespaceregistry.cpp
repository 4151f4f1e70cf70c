/*
 * Numbers URIs and finds them again by number. Registered ones count up from 0 in d_uris, whose
 * views point into the keys of d_ids, so the two are filled and emptied together. A well-known URI
 * is not stored: its number is e_XML plus its place in PRESETS.
 */
#include "qutxml_namespaceregistry.h"

#include <algorithm>
#include <ostream>

namespace Tarnwell::qutxml {
namespace {

// From e_XML on.
constexpr std::string_view PRESETS[] = {
    "http://www.w3.org/XML/1998/namespace", "http://www.w3.org/2000/xmlns/",
    "http://www.w3.org/2001/XMLSchema",     NamespaceRegistry::XML_SCHEMA_INSTANCE_URI,
    "http://schemas.xmlsoap.org/wsdl/",     "http://schemas.xmlsoap.org/wsdl/soap/",
    "urn:tarnwell:schema-described-data"};

}  // namespace

int NamespaceRegistry::lookupOrRegister(std::string_view uri) {
    if (const int id = lookup(uri); id != e_NO_NAMESPACE || uri.empty()) return id;
    const int id = static_cast<int>(d_uris.size());
    // A map's nodes don't move as it grows, so the view of the key stays good.
    d_uris.push_back(d_ids.emplace(uri, id).first->first);
    return id;
}

int NamespaceRegistry::lookup(std::string_view uri) const {
    if (const auto registered = d_ids.find(uri); registered != d_ids.end()) return registered->second;
    const std::string_view* preset = std::ranges::find(PRESETS, uri);
    // PRESETS has to keep the order of Id: index 3 gives 0x40000003, e_XML_SCHEMA_INSTANCE.
    return preset == std::end(PRESETS) ? e_NO_NAMESPACE : e_XML + static_cast<int>(preset - PRESETS);
}

std::string_view NamespaceRegistry::lookup(int id) const {
    if (id >= 0 && id < std::ssize(d_uris)) return d_uris[id];
    return id >= e_XML && id <= e_SCHEMA_DESCRIBED_DATA ? PRESETS[id - e_XML] : std::string_view();
}

void NamespaceRegistry::reset() {
    d_uris.clear();
    d_ids.clear();
}

void NamespaceRegistry::print(std::ostream& stream) const {
    for (size_t id = 0; id < d_uris.size(); ++id) stream << std::to_string(id) << " => " << d_uris[id] << '\n';
}

}  // namespace Tarnwell::qutxml
