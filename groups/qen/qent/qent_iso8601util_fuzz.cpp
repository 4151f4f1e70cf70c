/*
 * Feeds the fuzzer's bytes to the ISO 8601 parser once for each of seven value types. For the six
 * calendar types, a value that was read must survive writing and rereading, or the process aborts.
 */
#include <cstdlib>

#include "qent_iso8601util.h"

using namespace Tarnwell;
using namespace Tarnwell::qent;

namespace {

// What was read can be written, and reads as the same again.
template <class Value>
void expectStable(std::string_view text) {
    Value value, again;
    if (Iso8601Util::parse(&value, text)) return;
    Iso8601UtilConfiguration configuration;
    // All microseconds must be written; the default of three digits would lose some and fail the
    // comparison.
    configuration.setFractionalSecondPrecision(6);
    if (Iso8601Util::parse(&again, Iso8601Util::toString(value, configuration)) || again != value) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    expectStable<Date>(text);
    expectStable<Time>(text);
    expectStable<Datetime>(text);
    expectStable<DateTz>(text);
    expectStable<TimeTz>(text);
    expectStable<DatetimeTz>(text);
    qors::TimeInterval duration;
    if (Iso8601Util::parse(&duration, text) == 0) Iso8601Util::toString(duration);
    return 0;
}
