// The layout in which all containers print: between brackets, a line for each part; or, with negative spaces per level,
// all on one line with a blank before each part.
#pragma once

#include <cstdlib>
#include <string_view>

#include "qoxm_elemref.h"

namespace Tarnwell::qoxm {

class Block {
public:
    // Indents, unless the level is negative.
    Block(std::ostream& stream, int level, int spacesPerLevel);

    // With which the parts print.
    int innerLevel() const { return d_spacesPerLevel < 0 ? 1 : d_level + 1; }
    int spacesPerLevel() const { return d_spacesPerLevel; }

    std::ostream& startLine() const;

    // Each of these ends its line.
    std::ostream& write(std::string_view text) const;
    void writeValue(ConstElemRef value) const;
    void writeTypes(std::string_view title, const RowLayout& types) const;
    std::ostream& close(std::string_view bracket) const;

private:
    std::ostream& d_stream;
    int d_level;
    int d_spacesPerLevel;
};

}  // namespace Tarnwell::qoxm
