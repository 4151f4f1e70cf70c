// Integers that hold their bytes in network order, so that they can be laid over a packet.
#pragma once

#include <cstdint>
#include <ostream>

#include "qenb_print.h"
#include "qors_bigendian.h"

namespace Tarnwell::qenb {

template <class Integer>
class BigEndian {
public:
    BigEndian(Integer value = 0) { qors::storeBigEndian<Integer>(d_bytes, value); }
    operator Integer() const { return qors::loadBigEndian<Integer>(d_bytes); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const {
        return PrintMethods::print(stream, static_cast<Integer>(*this), level, spacesPerLevel);
    }

private:
    unsigned char d_bytes[sizeof(Integer)];
};

using BigEndianInt16 = BigEndian<int16_t>;
using BigEndianUint16 = BigEndian<uint16_t>;
using BigEndianInt32 = BigEndian<int32_t>;
using BigEndianUint32 = BigEndian<uint32_t>;
using BigEndianInt64 = BigEndian<int64_t>;
using BigEndianUint64 = BigEndian<uint64_t>;

}  // namespace Tarnwell::qenb
