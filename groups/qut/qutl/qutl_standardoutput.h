// Prints without waiting long for whoever reads the program's output: he may have stopped, or gone.
#pragma once

#include <string_view>

namespace Tarnwell::qutl {

struct StandardOutput {
    // Behind what the program has printed; on a terminal, behind its finished lines. What the output doesn't take in
    // time is lost.
    static void print(std::string_view text);
};

}  // namespace Tarnwell::qutl
