// The named values to which a schema restricts an INT or STRING field, or the items of an array of them.
#pragma once

#include <climits>
#include <map>
#include <ostream>
#include <string>
#include <utility>

#include "qoxm_definition.h"

namespace Tarnwell::qoxm {

class EnumerationDef : public Definition {
public:
    using Enumerator = std::pair<const char*, int>;  // (null, NO_ID) for none

    using Definition::Definition;

    // Returns the id; NO_ID, and no change, where the name or the id is missing or taken.
    int addEnumerator(const char* name, int id);

    // Numbers the enumerators anew, in the order of their names.
    void alphabetize(int firstId = 0);

    int numEnumerators() const { return int(d_ids.size()); }
    int maxId() const { return d_maxId; }

    // Null or NO_ID where there is no such enumerator.
    const char* lookupName(int id) const;
    const char* lookupName(const char* name) const { return lookupName(lookupId(name)); }
    int lookupId(const char* name) const;

    // Null and NO_ID lead to the first.
    Enumerator nextLargerName(const char* name) const;
    Enumerator nextLargerId(int id) const;

    // Of the enumerators alone.
    bool operator==(const EnumerationDef& other) const { return d_ids == other.d_ids; }
    bool isSuperset(const EnumerationDef& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    std::map<std::string, int, std::less<>> d_ids;
    std::map<int, const char*> d_names;  // which are the keys of d_ids
    int d_maxId = NO_ID;
};

}  // namespace Tarnwell::qoxm
