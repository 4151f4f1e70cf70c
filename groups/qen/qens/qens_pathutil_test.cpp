/*
 * Runs a table of paths through the reading of the leaf, its removal and the appending of one more
 * component, and compares the text after each step, so that a call that fails is also seen to
 * change nothing. A second test takes a page of memory through its protection modes. Its steps
 * depend on their order: the page is written while it is writable, then locked, then opened again
 * before it is given back.
 */
#include "qens_pathutil.h"

#include <gtest/gtest.h>

#include "qens_memoryutil.h"

using namespace Tarnwell::qens;

TEST(PathUtil, takesPathsApartAndPutsThemTogether) {
    const struct {
        std::string path;
        const char *directory, *leaf;  // null: there is none
        const char* withMore;
    } cases[] = {
        {"a/b", "a", "b", "a/b/more"}, {"//a//b//", "//a", "b", "//a//b/more"}, {"/a", "/", "a", "/a/more"},
        {"a", "", "a", "a/more"},      {"//", nullptr, nullptr, "//more"},      {"", nullptr, nullptr, "more"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(PathUtil::isAbsolute(c.path), c.path.starts_with('/'));
        // The "?" must still be there after a getLeaf that finds nothing, as for "//".
        std::string leaf = "?", path = c.path;
        EXPECT_EQ(PathUtil::getLeaf(&leaf, c.path), c.leaf ? 0 : -1);
        EXPECT_EQ(leaf, c.leaf ? c.leaf : "?");
        EXPECT_EQ(PathUtil::popLeaf(&path), c.directory ? 0 : -1);
        EXPECT_EQ(path, c.directory ? c.directory : c.path);
        path = c.path;
        EXPECT_EQ(PathUtil::appendIfValid(&path, "/more"), -1);
        // An empty component adds no separator and leaves those at the end alone: "//a//b//" stays
        // as it is.
        PathUtil::append(&path, "");
        EXPECT_EQ(path, c.path);
        EXPECT_EQ(PathUtil::appendIfValid(&path, "more"), 0);
        EXPECT_EQ(path, c.withMore);
    }
    std::string path = "a/b";
    // The component is a view of the very string that grows, so append must cope with that memory
    // moving.
    PathUtil::append(&path, path);
    PathUtil::append(&path, "//c");
    EXPECT_EQ(path, "a/b/a/b/c");
}

TEST(MemoryUtil, protectsPages) {
    const auto size = size_t(MemoryUtil::pageSize());
    // Volatile, so that the compiler keeps each read and write of the page.
    auto* const page = static_cast<volatile char*>(MemoryUtil::allocate(size));
    ASSERT_NE(page, nullptr);
    const auto protect = [&](size_t offset, int accessMode) {
        return MemoryUtil::protect(const_cast<char*>(page) + offset, size, accessMode);
    };
    *page = 'x';
    EXPECT_EQ(protect(0, MemoryUtil::ACCESS_READ), 0);
    EXPECT_EQ(*page, 'x');
    // The write runs in a child process, so this one survives it and goes on.
    EXPECT_DEATH(*page = 'y', "");
    // One byte into the page: protection can start only at a page boundary.
    EXPECT_EQ(protect(1, MemoryUtil::ACCESS_READ), -1);
    EXPECT_EQ(protect(0, MemoryUtil::ACCESS_READ | MemoryUtil::ACCESS_WRITE), 0);
    EXPECT_EQ(MemoryUtil::deallocate(const_cast<char*>(page)), 0);
}
