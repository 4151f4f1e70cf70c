// The header of the legacy message form, which some peers still speak and every connection begins with. It has a short
// and a long form; fields that the short one lacks read as 0 there and can't be set.
#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>
#include <string_view>

#include "qenbb_blob.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

struct V0MessageType {
    static const char* toString(unsigned type);  // "UNKNOWN" for types that have no legacy form
};

class V0MsgHeader {
public:
    static constexpr int SHORT_LENGTH = 24;
    static constexpr int LONG_LENGTH = 88;
    static constexpr int SERVICE_KEY_LENGTH = 32;
    static constexpr int ADDRESS_PAIR_LENGTH = 16;
    static constexpr int TOTAL_LENGTH_OFFSET = 4;

    explicit V0MsgHeader(bool isShort = true);  // of an empty message

    bool isShort() const { return d_bytes[14] & 1; }
    int headerLength() const { return isShort() ? SHORT_LENGTH : LONG_LENGTH; }
    std::string_view bytes() const { return {d_bytes.data(), static_cast<size_t>(headerLength())}; }

    uint32_t type() const { return field(0); }
    uint32_t totalLength() const { return field(TOTAL_LENGTH_OFFSET); }
    uint32_t msgLength() const { return totalLength() - headerLength(); }  // without the header
    uint32_t id() const { return field(8); }
    uint32_t timeOut() const { return static_cast<unsigned char>(d_bytes[13]) * 4; }  // 0 for none
    int32_t serviceCode() const { return static_cast<int32_t>(field(isShort() ? 20 : 52)); }

    // Requests say here where their tail begins, counted from the header's first byte; not positive for none.
    int32_t misc() const { return static_cast<int32_t>(field(isShort() ? 16 : 36)); }

    // Only in the long form.
    uint32_t cpuUserId() const { return isShort() ? 0 : field(40); }
    std::string_view serviceKey() const { return {&d_bytes[56], SERVICE_KEY_LENGTH}; }
    std::array<char, ADDRESS_PAIR_LENGTH> addressPair() const;  // as in the option of a MessageProlog

    void setType(uint32_t type) { setField(0, type); }
    void setTotalLength(uint32_t length) { setField(TOTAL_LENGTH_OFFSET, length); }
    void setId(uint32_t id) { setField(8, id); }
    void setTimeOut(uint32_t timeOut);  // in steps of 4, up to 1020
    void setServiceCode(int32_t code) { setField(isShort() ? 20 : 52, static_cast<uint32_t>(code)); }
    void setMisc(int32_t misc) { setField(isShort() ? 16 : 36, static_cast<uint32_t>(misc)); }
    void setCpuUserId(uint32_t id);
    void setServiceKey(std::string_view key);
    void setAddressPair(std::string_view pair);  // of ADDRESS_PAIR_LENGTH bytes

    std::ostream& print(std::ostream& stream) const;

private:
    friend int parseMsgHeader(V0MsgHeader* header, const qenbb::Blob& data, int offset);

    uint32_t field(int offset) const { return qors::loadBigEndian<uint32_t>(&d_bytes[offset]); }
    void setField(int offset, uint32_t value) { qors::storeBigEndian<uint32_t>(&d_bytes[offset], value); }

    std::array<char, LONG_LENGTH> d_bytes{};
};

inline std::ostream& operator<<(std::ostream& stream, const V0MsgHeader& header) { return header.print(stream); }

// Reads the header that begins at the offset. 0, the number of bytes that are still missing, or -1 for a length that
// can't be right. Without an output it only checks.
[[nodiscard]] int parseMsgHeader(V0MsgHeader* header, const qenbb::Blob& data, int offset);

struct V0Message {
    // A dump of the message that begins at the offset, as far as it has arrived; nothing for a damaged header. A secret
    // body shows its length only.
    static std::ostream& hexDump(std::ostream& stream, const qenbb::Blob& data, int offset);
};

}  // namespace Tarnwell::apimsg
