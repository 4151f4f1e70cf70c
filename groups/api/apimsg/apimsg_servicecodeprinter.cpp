/*
 * Writes service codes to a stream in upper-case hexadecimal. The operators pass their output as a
 * callback to one helper, which switches the base before it and back to decimal after it.
 */
#include "apimsg_servicecodeprinter.h"

#include <algorithm>
#include <ostream>

#include "apimsg_vocabulary.h"

namespace Tarnwell::apimsg {
namespace {

// The stream is in decimal afterwards, whatever it was before.
template <class Print>
std::ostream& printHexadecimal(std::ostream& stream, Print&& print) {
    stream << std::hex << std::uppercase;
    print();
    return stream << std::dec << std::nouppercase;
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const ServiceCodePrinter& printer) {
    stream << ServiceCode::toString(printer.serviceCode) << "(0X";
    // The helper has restored decimal by the time the code is written again, so 90 gives 5A and
    // then 90.
    return printHexadecimal(stream, [&] { stream << printer.serviceCode; }) << ' ' << printer.serviceCode << ')';
}

std::ostream& operator<<(std::ostream& stream, const CodeListPrinter& printer) {
    return printHexadecimal(stream, [&] {
        // Negative codes show as their unsigned bit pattern: -1 is 0XFFFFFFFF.
        for (const int code : printer.codes) stream << "0X" << code << ' ';
    });
}

std::ostream& operator<<(std::ostream& stream, const CodeRangeListPrinter& printer) {
    constexpr size_t MAX_RANGES = 1000;
    const size_t size = printer.ranges.size();
    printHexadecimal(stream, [&] {
        for (size_t i = 0; i < std::min(size, MAX_RANGES); ++i) {
            const auto& [first, last] = printer.ranges[i];
            stream << "0X" << first;
            // A range of one code is written as that code alone.
            if (last != first) stream << "-0X" << last;
            stream << ' ';
        }
    });
    // Stands outside the callback so that the count is in decimal: 1001 ranges give 1.
    if (size > MAX_RANGES) stream << " WARNING: skipped " << size - MAX_RANGES << " ranges because of brivity.";
    return stream;
}

}  // namespace Tarnwell::apimsg
