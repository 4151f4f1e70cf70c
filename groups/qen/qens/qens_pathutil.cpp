/*
 * Splits and joins paths as plain text without asking the file system, treating a run of slashes
 * as one separator and leading slashes as a root that isn't stripped away.
 */
#include "qens_pathutil.h"

#include <algorithm>

namespace Tarnwell::qens {

namespace {

// A path of nothing but slashes stays whole, so a root survives.
std::string_view withoutLastSeparators(std::string_view path) {
    const size_t end = path.find_last_not_of('/');
    return path.substr(0, end == path.npos ? path.size() : end + 1);
}

}  // namespace

size_t PathUtil::rootLength(std::string_view path) { return std::min(path.find_first_not_of('/'), path.size()); }

bool PathUtil::hasLeaf(std::string_view path) { return rootLength(path) < path.size(); }

int PathUtil::getLeaf(std::string* leaf, std::string_view path) {
    if (!hasLeaf(path)) return -1;
    path = withoutLastSeparators(path);
    *leaf = std::string(path.substr(path.rfind('/') + 1));
    return 0;
}

int PathUtil::getDirectory(std::string* directory, std::string_view path) {
    if (!hasLeaf(path)) return -1;
    path = withoutLastSeparators(path);
    // Cutting behind the slash keeps a root: "/a/b/" gives "/a", "/a" gives "/", and "a" gives an
    // empty directory.
    path = withoutLastSeparators(path.substr(0, path.rfind('/') + 1));
    *directory = std::string(path);
    return 0;
}

int PathUtil::popLeaf(std::string* path) { return getDirectory(path, *path); }

void PathUtil::append(std::string* path, std::string_view component) {
    // Behind an existing path the component's leading slashes are dropped: "a//" and "/b" give
    // "a/b". An empty path takes them over.
    if (!path->empty()) component.remove_prefix(rootLength(component));
    if (component.empty()) return;
    std::string whole(hasLeaf(*path) ? withoutLastSeparators(*path) : *path);
    if (hasLeaf(whole)) whole += '/';
    *path = whole.append(component);
}

int PathUtil::appendIfValid(std::string* path, std::string_view relativePath) {
    if (isAbsolute(relativePath)) return -1;
    append(path, relativePath);
    return 0;
}

}  // namespace Tarnwell::qens
