// The identification that older senders attach, in TAIL_OPTION_API_IDENT: a record of 13 words.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

class MessageOptionApiIdentWireFormat {
public:
    static constexpr int LENGTH = 52;

    // The other words have no meaning here.
    enum Word {
        e_PRODUCT_TYPE = 1,
        e_ID = 2,  // of a desktop or a server, as the product type says
        e_METERING_USER_TYPE = 3,
        e_SERIAL_NUMBER = 4,
        e_CUSTOMER_NUMBER = 5,
        e_FIRM_NUMBER = 6,
        e_UUID = 7,
        e_APPLICATION_ID = 12
    };

    // Nothing for data that are too short.
    static std::optional<MessageOptionApiIdentWireFormat> load(std::string_view data) {
        MessageOptionApiIdentWireFormat record;
        if (data.copy(record.d_bytes.data(), LENGTH) != LENGTH) return {};
        return record;
    }

    int get(Word word) const { return qors::loadBigEndian<int32_t>(&d_bytes[4 * word]); }
    void set(Word word, int value) { qors::storeBigEndian<int32_t>(&d_bytes[4 * word], value); }

    std::string_view bytes() const { return {d_bytes.data(), d_bytes.size()}; }

private:
    std::array<char, LENGTH> d_bytes{};
};

}  // namespace Tarnwell::apimsg
