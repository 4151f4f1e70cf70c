/*
 * Keeps the enumerators in two maps, name to id and id to name, so that either can be looked up
 * and walked in order. The second map points at the keys of the first, which stay where they are
 * while their entries live, so whatever changes one map must change the other.
 */
#include "qoxm_enumerationdef.h"

#include <algorithm>
#include <cstdlib>

#include "qenb_print.h"

namespace Tarnwell::qoxm {

int EnumerationDef::addEnumerator(const char* name, int id) {
    // The id is checked before anything is stored, so that a refusal leaves both maps as they
    // were. A name already taken shows in the emplace that follows.
    if (!name || id == NO_ID || d_names.contains(id)) return NO_ID;
    const auto [entry, isNew] = d_ids.emplace(name, id);
    if (!isNew) return NO_ID;
    d_names.emplace(id, entry->first.c_str());
    d_maxId = std::max(d_maxId, id);
    return id;
}

// Order is that of std::string. With B = 7, A = 9 and a firstId of 5, A becomes 5, B becomes 6,
// and 6 is the greatest id.
void EnumerationDef::alphabetize(int firstId) {
    d_names.clear();
    d_maxId = firstId - 1;
    for (auto& [name, id] : d_ids) {
        id = ++d_maxId;
        d_names.emplace(id, name.c_str());
    }
}

const char* EnumerationDef::lookupName(int id) const {
    const auto found = d_names.find(id);
    return found == d_names.end() ? nullptr : found->second;
}

int EnumerationDef::lookupId(const char* name) const {
    const auto found = name ? d_ids.find(name) : d_ids.end();
    return found == d_ids.end() ? NO_ID : found->second;
}

EnumerationDef::Enumerator EnumerationDef::nextLargerName(const char* name) const {
    const auto next = name ? d_ids.upper_bound(name) : d_ids.begin();
    return next == d_ids.end() ? Enumerator(nullptr, NO_ID) : Enumerator(next->first.c_str(), next->second);
}

EnumerationDef::Enumerator EnumerationDef::nextLargerId(int id) const {
    const auto next = d_names.upper_bound(id);
    return next == d_names.end() ? Enumerator(nullptr, NO_ID) : Enumerator(next->second, next->first);
}

// Compares pairs of name and id: A = 0, B = 1 includes B = 1 but not B = 2. Both maps are sorted
// by name, as std::ranges::includes needs.
bool EnumerationDef::isSuperset(const EnumerationDef& other) const { return std::ranges::includes(d_ids, other.d_ids); }

std::ostream& EnumerationDef::print(std::ostream& stream, int level, int spacesPerLevel) const {
    printHead(qenb::Print::indent(stream, level, spacesPerLevel) << "ENUMERATION ");
    for (const auto& [id, name] : d_names) {
        qenb::PrintUtil::newlineAndIndent(stream, std::abs(level) + 1, spacesPerLevel) << '"' << name << "\" = " << id;
    }
    return printEnd(stream, level, spacesPerLevel);
}

}  // namespace Tarnwell::qoxm
