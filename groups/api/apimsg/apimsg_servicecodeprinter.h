// Service codes in log lines.
#pragma once

#include <iosfwd>
#include <utility>
#include <vector>

namespace Tarnwell::apimsg {

struct ServiceCodePrinter {  // RESOLUTION(0X5A 90)
    int serviceCode;
};
std::ostream& operator<<(std::ostream& stream, const ServiceCodePrinter& printer);

struct CodeListPrinter {  // 0X1 0X2F, each with a blank behind it
    const std::vector<int>& codes;
};
std::ostream& operator<<(std::ostream& stream, const CodeListPrinter& printer);

struct CodeRangeListPrinter {  // 0X1-0X2F 0X3B, of very many ranges the first
    const std::vector<std::pair<int, int>>& ranges;
};
std::ostream& operator<<(std::ostream& stream, const CodeRangeListPrinter& printer);

}  // namespace Tarnwell::apimsg
