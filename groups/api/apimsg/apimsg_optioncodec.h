// Options that hold a described value: its BER encoding, filled up with zeros to whole words.
#pragma once

#include <string_view>
#include <vector>

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qensb_fixedmemstreambuf.h"
#include "qensb_memoutstreambuf.h"

namespace Tarnwell::apimsg {

// 0, or -1 and no change of the output.
template <class Option>
[[nodiscard]] int encodeOption(std::vector<char>* data, const Option& option) {
    qensb::MemOutStreamBuf stream(16);
    if (const int result = PayloadUtil::encodePayload(&stream, Encoding::e_BER, option)) return result;
    const std::string_view encoded = stream.view();
    data->assign(encoded.begin(), encoded.end());
    data->resize((encoded.size() + 3) / 4 * 4);
    return 0;
}
template <class Option>
[[nodiscard]] int decodeOption(Option* option, std::string_view data) {
    qensb::FixedMemInStreamBuf stream(data.data(), static_cast<std::streamsize>(data.size()));
    return PayloadUtil::decodePayload(option, Encoding::e_BER, &stream);
}

}  // namespace Tarnwell::apimsg
