// What the records and the enumerations of a schema both have: their place in it, and perhaps a name.
#pragma once

#include <climits>
#include <optional>
#include <ostream>
#include <string>

namespace Tarnwell::qoxm {

class Schema;

// Of a field or enumerator.
inline constexpr int NO_ID = INT_MIN;

// A name that may be missing, which a null pointer stands for.
class OptionalName {
public:
    OptionalName(const char* name) {
        if (name) d_name = name;
    }
    const char* get() const { return d_name ? d_name->c_str() : nullptr; }
    bool operator==(const OptionalName&) const = default;

private:
    std::optional<std::string> d_name;
};

class Definition {
public:
    // For the schema.
    Definition(const Schema* schema, int index, const char* name) : d_schema_p(schema), d_index(index), d_name(name) {}
    Definition(const Definition&) = delete;
    Definition& operator=(const Definition&) = delete;

    const Schema& schema() const { return *d_schema_p; }
    int index() const { return d_index; }
    const char* name() const { return d_name.get(); }
    bool hasNameOf(const Definition& other) const { return d_name == other.d_name; }

    // For messages, also of no definition.
    static const char* displayName(const Definition* definition);

protected:
    void printHead(std::ostream& stream) const;
    static std::ostream& printEnd(std::ostream& stream, int level, int spacesPerLevel);

private:
    const Schema* d_schema_p;
    int d_index;
    OptionalName d_name;
};

}  // namespace Tarnwell::qoxm
