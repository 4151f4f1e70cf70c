/*
 * Writes indentation, escaped text, hexadecimal dumps and addresses to a stream. Digits are put
 * together in small buffers on the stack and go out through unformatted writes, so the stream's
 * number base, width and fill don't alter them.
 */
#include "qenb_print.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

namespace Tarnwell::qenb {

namespace {

constexpr size_t BYTES_PER_LINE = 16;

constexpr bool isPrintable(char byte) { return byte >= ' ' && byte <= '~'; }

// Needs room for two characters and returns the place after them, so calls can be chained. The
// cast keeps the index from being negative for bytes from 0x80 on: 0xAB gives 10 and 11, thus
// "AB".
char* writeHex(char* text, char byte) {
    static constexpr char digits[] = "0123456789ABCDEF";
    *text++ = digits[uint8_t(byte) >> 4];
    *text++ = digits[byte & 15];
    return text;
}

// "    16:   00010203 04050607 08090A0B 0C0D0E0F     |................|"
void writeDumpLine(std::ostream& stream, uint64_t offset, std::string_view bytes) {
    // The longest line has 20 digits of offset, then 4, 36, 5, 16 and 2 characters: 83 in all.
    char text[96];
    char* next = std::to_chars(text, text + 20, offset).ptr;
    qorim::writeBlanks(stream, 6 - (next - text));
    next = std::copy_n(":   ", 4, next);
    for (size_t i = 0; i < BYTES_PER_LINE; ++i) {
        next = i < bytes.size() ? writeHex(next, bytes[i]) : std::fill_n(next, 2, ' ');
        if (i % 4 == 3) *next++ = ' ';
    }
    next = std::copy_n("    |", 5, next);
    for (size_t i = 0; i < BYTES_PER_LINE; ++i) {
        *next++ = i >= bytes.size() ? ' ' : isPrintable(bytes[i]) ? bytes[i] : '.';
    }
    next = std::copy_n("|\n", 2, next);
    stream.write(text, next - text);
}

}  // namespace

std::ostream& Print::indent(std::ostream& stream, int level, int spacesPerLevel) {
    // Multiplied in 64 bits, so large arguments don't overflow. 2 levels of -4 give 8 blanks.
    qorim::writeBlanks(stream, level * std::abs(int64_t{spacesPerLevel}));
    return stream;
}

std::ostream& Print::printString(std::ostream& stream, std::string_view bytes, bool escapeBackslash) {
    // Each round writes the run up to the next special byte, then its escape, and drops both. The
    // round that finds none ends the loop, also for empty input.
    while (true) {
        const auto special = std::find_if(bytes.begin(), bytes.end(), [escapeBackslash](char byte) {
            return !isPrintable(byte) || (escapeBackslash && byte == '\\');
        });
        stream.write(bytes.data(), special - bytes.begin());
        if (special == bytes.end()) return stream;
        char escape[4] = {'\\', *special == '\\' ? '\\' : 'x'};
        stream.write(escape, (*special == '\\' ? escape + 2 : writeHex(escape + 2, *special)) - escape);
        bytes.remove_prefix(special - bytes.begin() + 1);
    }
}

std::ostream& Print::hexDump(std::ostream& stream, std::span<const std::string_view> segments) {
    char line[BYTES_PER_LINE];
    uint64_t offset = 0;
    size_t count = 0;
    // A partial line is carried over to the next segment, so borders between segments don't show:
    // 10 and 7 bytes give a line of 16 and one of 1.
    for (std::string_view segment : segments) {
        while (!segment.empty()) {
            const size_t taken = segment.copy(line + count, BYTES_PER_LINE - count);
            segment.remove_prefix(taken);
            count += taken;
            if (count < BYTES_PER_LINE) break;
            writeDumpLine(stream, offset, {line, count});
            offset += count;
            count = 0;
        }
    }
    if (count) writeDumpLine(stream, offset, {line, count});
    return stream;
}

std::ostream& Print::singleLineHexDump(std::ostream& stream, std::string_view bytes) {
    // Room for the digits of 256 bytes; 300 bytes go out as 256 and 44.
    char text[512];
    while (!bytes.empty()) {
        char* next = text;
        const size_t count = std::min(bytes.size(), sizeof text / 2);
        for (const char byte : bytes.substr(0, count)) next = writeHex(next, byte);
        stream.write(text, next - text);
        bytes.remove_prefix(count);
    }
    return stream;
}

std::ostream& Print::printPtr(std::ostream& stream, const void* address) {
    char text[2 * sizeof address];
    return stream.write(text,
                        std::to_chars(text, text + sizeof text, reinterpret_cast<uintptr_t>(address), 16).ptr - text);
}

std::ostream& PrintUtil::newlineAndIndent(std::ostream& stream, int level, int spacesPerLevel) {
    if (spacesPerLevel < 0) return stream << ' ';
    // A negative level counts by its magnitude here, which Print::indent alone doesn't do.
    return Print::indent(stream << '\n', std::abs(level), spacesPerLevel);
}

}  // namespace Tarnwell::qenb
