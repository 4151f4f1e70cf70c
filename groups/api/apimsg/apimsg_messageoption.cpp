#include "apimsg_messageoption.h"

#include <ostream>

#include "qenb_print.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

int AddressStack::push(const Item& item) {
    const size_t numWords = 1 + (item.data.size() + 3) / 4;
    if (numWords > UINT16_MAX) return -1;

    std::string bytes(4 * numWords, '\0');
    qors::storeBigEndian<uint16_t>(&bytes[0], static_cast<uint16_t>(numWords));
    qors::storeBigEndian<uint16_t>(&bytes[2], static_cast<uint16_t>(item.role));
    item.data.copy(&bytes[4], item.data.size());
    d_bytes = bytes.append(this->bytes());
    d_start = 0;
    return 0;
}

int AddressStack::pop(Item* item) {
    const std::string_view held = bytes();
    if (held.size() < 4) return -1;
    const size_t length = 4 * size_t{qors::loadBigEndian<uint16_t>(held.data())};
    if (length == 0 || length > held.size()) return -1;
    *item = {qors::loadBigEndian<uint16_t>(held.data() + 2), held.substr(4, length - 4)};
    d_start += length;
    return 0;
}

void AddressStack::print(std::ostream& stream) const {
    AddressStack rest = *this;
    for (Item item; rest.pop(&item) == 0;) {
        qenb::Print::singleLineHexDump(stream << "ROLE:" << item.role << " DATA:", item.data) << ' ';
    }
}

}  // namespace Tarnwell::apimsg
