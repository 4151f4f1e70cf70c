// Dates and times as ISO 8601 writes them in its extended form: 2021-03-05T13:04:05.123+01:00.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "qenb_stringutil.h"
#include "qent_datetimetz.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qent {

// How to write.
class Iso8601UtilConfiguration {
public:
    constexpr int fractionalSecondPrecision() const { return d_fractionalSecondPrecision; }
    constexpr bool omitColonInZoneDesignator() const { return d_omitColonInZoneDesignator; }
    constexpr bool useCommaForDecimalSign() const { return d_useCommaForDecimalSign; }
    constexpr bool useZAbbreviationForUtc() const { return d_useZAbbreviationForUtc; }

    // 0 to 6 digits; the nearest of them for other values.
    constexpr void setFractionalSecondPrecision(int digits) { d_fractionalSecondPrecision = std::clamp(digits, 0, 6); }
    constexpr void setOmitColonInZoneDesignator(bool value) { d_omitColonInZoneDesignator = value; }
    constexpr void setUseCommaForDecimalSign(bool value) { d_useCommaForDecimalSign = value; }
    constexpr void setUseZAbbreviationForUtc(bool value) { d_useZAbbreviationForUtc = value; }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    int d_fractionalSecondPrecision = 3;
    bool d_omitColonInZoneDesignator = false;
    bool d_useCommaForDecimalSign = false;
    bool d_useZAbbreviationForUtc = false;
};

// The four values alone.
std::ostream& operator<<(std::ostream& stream, const Iso8601UtilConfiguration& configuration);

// How to read.
struct Iso8601ReadOptions {
    bool isStrict = false;  // refuses a decimal comma, a small 't' and a zone without colon
    bool roundsToMilliseconds = false;
    bool takesDatetimeAt24WithOffset = false;
};

struct Iso8601Util {
    using Configuration = Iso8601UtilConfiguration;
    using ReadOptions = Iso8601ReadOptions;

    static constexpr int MAX_LENGTH = 38;

    // Writes at most MAX_LENGTH characters, no NUL, and returns their number.
    static int generateRaw(char* buffer, const Date& date, const Configuration& configuration = {});
    static int generateRaw(char* buffer, const Time& time, const Configuration& configuration = {});
    static int generateRaw(char* buffer, const Datetime& datetime, const Configuration& configuration = {});
    // A duration, not negative: P1DT2H0.500S.
    static int generateRaw(char* buffer, const qors::TimeInterval& duration, const Configuration& configuration = {});
    template <class Local>
    static int generateRaw(char* buffer, const WithOffset<Local>& value, const Configuration& configuration = {}) {
        const int length = generateRaw(buffer, value.local(), configuration);
        return length + generateZone(buffer + length, value.offset(), configuration);
    }

    // Writes what fits, and a NUL if that fits too. Returns the length of the whole text.
    template <class Value>
    static int generate(char* buffer, int bufferLength, const Value& value, const Configuration& configuration = {}) {
        char text[MAX_LENGTH];
        return qenb::StringUtil::copyWhatFits(buffer, bufferLength,
                                              {text, size_t(generateRaw(text, value, configuration))});
    }

    template <class Value>
    static std::string toString(const Value& value, const Configuration& configuration = {}) {
        char text[MAX_LENGTH];
        return {text, size_t(generateRaw(text, value, configuration))};
    }

    // The text must be of the one form from its first to its last character; else -1, and the result stays as it is. A
    // time without an offset type is turned into UTC by the zone of its text; a date isn't.
    [[nodiscard]] static int parse(Date* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(Time* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(Datetime* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(DateTz* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(TimeTz* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(DatetimeTz* result, std::string_view text, ReadOptions options = {});
    [[nodiscard]] static int parse(qors::TimeInterval* duration, std::string_view text);

private:
    static int generateZone(char* buffer, int offset, const Configuration& configuration);
};

}  // namespace Tarnwell::qent
