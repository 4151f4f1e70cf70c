#include "zrkapi_rowmemory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <vector>

namespace Tarnwell {
namespace {

TEST(RowMemory, keepsRowsApartAndBeyondTheEndOfTheOneThatGaveThemAway) {
    RowMemory all;
    std::vector<std::span<char>> rows;
    const auto add = [&](RowMemory* memory) {
        const size_t size = rows.size() % 50 == 7 ? RowMemory::BLOCK_SIZE + 1 : 1 + rows.size() * 37 % 1400;
        const std::span row(static_cast<char*>(memory->allocate(size)), size);
        std::ranges::fill(row, static_cast<char>(rows.size()));
        rows.push_back(row);
    };
    for (const int numRows : {0, 1, 5, 4000, 100}) {
        RowMemory part;
        for (int i = 0; i < numRows; ++i) add(&part);
        all.takeOver(&part);
        add(&all);
        for (int i = 0; i < numRows; ++i) std::fill_n(static_cast<char*>(part.allocate(800)), 800, 'x');
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        ASSERT_EQ(reinterpret_cast<uintptr_t>(rows[i].data()) % 8, 0u);
        ASSERT_EQ(std::ranges::count(rows[i], static_cast<char>(i)), std::ssize(rows[i])) << i;
    }
}

}  // namespace
}  // namespace Tarnwell
