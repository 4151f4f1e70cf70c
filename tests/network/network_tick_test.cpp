#include "network_tick.h"

#include "network_testclient.h"

namespace Tarnwell::network {
namespace {

// From the byte of the format on.
std::string bytesOf(const Tick& tick) {
    std::string bytes;
    tick.appendTo(&bytes, 0);
    return bytes.substr(12);
}

TEST(Tick, hasTheBytesOfItsFormat) {
    const Payload ten("0123456789");
    const std::pair<Tick, const char*> cases[] = {
        {Tick(70000), "01051170 00000001"},
        {Tick(1).add(7, 1), "00060001 20080007 00000001"},
        {Tick(1).add(7, WireType::e_LONG, bigEndian(1, 4), true), "00070001 220C0007 00800000 00000001"},
        {Tick(1).add(2, "abcde"), "00070001 580C0002 61626364 65000000"},
        {Tick(1).add(2, 1.0), "00070001 380C0002 3FF00000 00000000"},
        {Tick(1).recap(Tick::SOLICITED, Tick::END), "04050001 00000F01"},
        {Tick::classic(2, 1.5f, 3, 0), "10060002 3FC00000 00000003"},
        {Tick::classic(2, 1.5f, 3, 0).add(7, 1), "20080002 3FC00000 00000003 20080007 00000001"},
        {Tick::schemaBased(3, ten), "30070003 02303132 33343536 37383900"},
        {Tick::schemaBased(3, ten, true), "30080003 82000010 30313233 34353637 38390000"}};
    for (const auto& [tick, hex] : cases) EXPECT_EQ(bytesOf(tick), fromHex(hex)) << hex;
}

TEST(Tick, takesLongHeadersWhereItNeedsThem) {
    EXPECT_EQ(bytesOf(Tick(1).add(7, WireType::e_LONG, std::string(504, 'x'))).substr(4, 4), fromHex("21FC0007"));
    EXPECT_EQ(bytesOf(Tick(1).add(7, WireType::e_LONG, std::string(508, 'x'))).substr(4, 8),
              fromHex("22040007 00000001"));
    EXPECT_EQ(bytesOf(Tick(1, Tick::RAW, std::string(1004, 'x'))).substr(0, 4), fromHex("40FF0001"));
    EXPECT_EQ(bytesOf(Tick(1, Tick::RAW, std::string(1180, 'x'))).substr(0, 8), fromHex("412C0001 00010000"));
}

TEST(Ticks, countTheirEvents) {
    EXPECT_EQ(Ticks().add(0x1'0000'0002, Tick::classic(2, 0, 0, 9)).payload().bytes,
              fromHex("00000000 00000001  00000001 00000002 00000009 10060002 00000000 00000000"));
}

}  // namespace
}  // namespace Tarnwell::network
