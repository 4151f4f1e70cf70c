// Writes schema definitions as text, with everything that they consist of. Types may contain themselves: inside itself
// a type is written as an empty pair of braces. So is every type once the text has become very long, since a short
// definition can stand for a text without measure.
#pragma once

#include <cstdint>
#include <ostream>
#include <vector>

#include "zrkapi_schemadefimpl.h"

namespace Tarnwell {

class SchemaPrinter {
public:
    // All on one line when the spaces per level are 0 or less.
    SchemaPrinter(std::ostream& stream, int spacesPerLevel) : d_stream(stream), d_spacesPerLevel(spacesPerLevel) {}

    void printElement(const SchemaFieldDefImpl& element, int64_t level);
    void printType(const SchemaTypeDefImpl& type, int64_t level);

private:
    std::ostream& startLine(int64_t level);
    void endLine() { d_stream << (d_spacesPerLevel > 0 ? '\n' : ' '); }

    void printElementBody(const SchemaFieldDefImpl& element, int64_t level);
    void printConstants(const ConstantListImpl& constants, int64_t level);

    std::ostream& d_stream;
    const int d_spacesPerLevel;
    std::vector<const SchemaTypeDefImpl*> d_openTypes;
};

}  // namespace Tarnwell
