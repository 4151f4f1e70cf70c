// Path names as text. '/' is the only separator, and the separators that a path begins with are its root. Those at its
// end don't count.
#pragma once

#include <string>
#include <string_view>

namespace Tarnwell::qens {

struct PathUtil {
    static size_t rootLength(std::string_view path);
    static bool isAbsolute(std::string_view path) { return rootLength(path) > 0; }
    static bool isRelative(std::string_view path) { return rootLength(path) == 0; }

    // The leaf is the last component after the root. These are -1, and change nothing, where there is none.
    static bool hasLeaf(std::string_view path);
    [[nodiscard]] static int getLeaf(std::string* leaf, std::string_view path);
    [[nodiscard]] static int getDirectory(std::string* directory, std::string_view path);
    static int popLeaf(std::string* path);

    // With one separator between.
    static void append(std::string* path, std::string_view component);
    // -1, and no change, for an absolute path.
    [[nodiscard]] static int appendIfValid(std::string* path, std::string_view relativePath);
};

}  // namespace Tarnwell::qens
