/*
 * Checks Iso8601Text by parsing a text into a chosen type and writing the value out again, which
 * shows in one string what was refused, rounded or moved to UTC.
 */
#include "qoxut_iso8601text.h"

#include <gtest/gtest.h>

namespace Tarnwell::qoxut {
namespace {

using namespace qent;

template <class Value>
std::string readBack(std::string_view text) {
    Value value;
    char buffer[Iso8601Text::MAX_LENGTH];
    // parse returns 0 for success, and generateRaw writes no NUL, so the string is built from its
    // length.
    return Iso8601Text::parse(&value, text) ? "refused" : std::string(buffer, Iso8601Text::generateRaw(buffer, value));
}

TEST(Iso8601Text, readsOneFormAndRoundsToMilliseconds) {
    // Second 60 carries into the minute: 10:30:60 is 10:31:00, and less the offset of an hour
    // 09:31:00 in UTC.
    const std::pair<std::string, const char*> cases[] = {
        {readBack<Date>("2024-01-15+01:00"), "2024-01-15"},
        {readBack<Date>("2024-01-15+0100"), "refused"},
        {readBack<Time>("10:30:00.1234"), "10:30:00.123"},
        {readBack<Time>("23:59:59.9996"), "00:00:00.000"},
        {readBack<Time>("10:30:60+01:00"), "09:31:00.000"},
        {readBack<Time>("10:30:00,5"), "refused"},
        {readBack<TimeTz>("24:00:00+01:00"), "refused"},
        {readBack<DatetimeTz>("2024-01-15t10:30:00"), "refused"},
        {readBack<DatetimeTz>("2024-12-31T23:59:60"), "2025-01-01T00:00:00.000+00:00"},
        {readBack<DatetimeTz>("2024-01-15T24:00:00-01:30"), "2024-01-15T24:00:00.000-01:30"},
        {readBack<Datetime>("2024-01-15T24:00:00+01:00"), "2024-01-14T23:00:00.000"},
        {readBack<Datetime>("0001-01-01T00:00:00+00:01"), "refused"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);

    Iso8601Text::setUseZForUtc(true);
    EXPECT_EQ(readBack<DateTz>("2024-01-15"), "2024-01-15Z");
    // The setting holds for the whole process, so later tests would see it.
    Iso8601Text::setUseZForUtc(false);
}

}  // namespace
}  // namespace Tarnwell::qoxut
