// The one ISO 8601 form in which aggregates have their dates and times: 2024-01-15T10:30:00.123+01:00. A reader takes
// it with any fraction or none, which it rounds to milliseconds, and with a zone or without.
#pragma once

#include <atomic>

#include "qent_iso8601util.h"

namespace Tarnwell::qoxut {

// Value is qent's Date, Time or Datetime, with an offset or without.
class Iso8601Text {
public:
    static constexpr int MAX_LENGTH = qent::Iso8601Util::MAX_LENGTH;

    // Into a buffer of MAX_LENGTH, without a NUL. Returns the length of the text.
    template <class Value>
    static int generateRaw(char* buffer, const Value& value, bool useZ = useZForUtc()) {
        return qent::Iso8601Util::generateRaw(buffer, value, configuration(useZ));
    }

    // Writes what fits, and a NUL if that fits too.
    template <class Value>
    static int generate(char* buffer, int length, const Value& value, bool useZ = useZForUtc()) {
        return qent::Iso8601Util::generate(buffer, length, value, configuration(useZ));
    }

    // 0, or -1 and no change. A time without an offset type is turned into UTC.
    template <class Value>
    [[nodiscard]] static int parse(Value* result, std::string_view text) {
        return qent::Iso8601Util::parse(
            result, text, {.isStrict = true, .roundsToMilliseconds = true, .takesDatetimeAt24WithOffset = true});
    }

    // Whether the offset 0 is written as Z, in the whole process. At first it isn't.
    static bool useZForUtc() { return s_useZForUtc; }
    static void setUseZForUtc(bool value) { s_useZForUtc = value; }

private:
    static qent::Iso8601UtilConfiguration configuration(bool useZ) {
        qent::Iso8601UtilConfiguration result;
        result.setUseZAbbreviationForUtc(useZ);
        return result;
    }

    static inline std::atomic<bool> s_useZForUtc = false;
};

}  // namespace Tarnwell::qoxut
