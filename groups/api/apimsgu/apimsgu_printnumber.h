// How the dumps show a number that stands in a packet.
#pragma once

#include <bit>
#include <ostream>
#include <string_view>

#include "qors_bigendian.h"

namespace Tarnwell::apimsgu {

// Of big-endian bits. Nothing for data that are shorter than their type.
template <class Number, class Bits = Number>
void printNumber(std::ostream& stream, std::string_view data, const char* label = " data: ") {
    if (data.size() >= sizeof(Bits)) stream << label << std::bit_cast<Number>(qors::loadBigEndian<Bits>(data.data()));
}

}  // namespace Tarnwell::apimsgu
