// Runs a fuzz target as an ordinary test: on the seeds in the folder given, on every truncation of each, and with every
// single bit of it changed. A decoder may refuse what it reads; it may not crash, hang or grow without measure.
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

// A target that needs milliseconds for an input defines this too, and gets one in so many of the changed ones.
[[gnu::weak]] size_t replayStride() { return 1; }

namespace {

// An exact copy on the heap, so that the address sanitizer sees a read beyond the end.
void run(const std::vector<uint8_t>& bytes, size_t size) {
    const std::vector<uint8_t> input(bytes.begin(), bytes.begin() + size);
    LLVMFuzzerTestOneInput(input.data(), input.size());
}

void runChanged(std::vector<uint8_t> bytes) {
    const size_t stride = replayStride();
    run(bytes, bytes.size());
    for (size_t size = stride - 1; size < bytes.size(); size += stride) run(bytes, size);
    for (size_t bit = stride - 1; bit < bytes.size() * 8; bit += stride) {
        const auto mask = static_cast<uint8_t>(1u << (bit % 8));
        bytes[bit / 8] ^= mask;
        run(bytes, bytes.size());
        bytes[bit / 8] ^= mask;
    }
}

}  // namespace

int main(int argc, char** argv) {
    int seeds = 0;
    for (int i = 1; i < argc; ++i) {
        for (const auto& entry : std::filesystem::directory_iterator(argv[i])) {
            std::ifstream file(entry.path(), std::ios::binary);
            runChanged({std::istreambuf_iterator<char>(file), {}});
            ++seeds;
        }
    }
    std::printf("%d seeds\n", seeds);
    return seeds > 0 ? 0 : 1;
}
