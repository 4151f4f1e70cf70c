// ISO 8601 text of points in time, beside Howard Hinnant's date library and the C library.
#include <benchmark/benchmark.h>
#include <date/date.h>
#include <time.h>

#include <array>
#include <cstdio>
#include <sstream>
#include <string>

#include "qent_iso8601util.h"

using namespace Tarnwell::qent;

namespace {

using Microseconds = std::chrono::sys_time<std::chrono::microseconds>;

// Fractions of one, three and six digits, the letter Z, offsets to either side and of zero, and a
// leap day.
const std::array<std::string, 4> s_texts{"2021-03-05T13:04:05.123456+01:00", "2026-12-26T08:20:16.5Z",
                                         "1999-12-31T23:59:59.999-05:30", "2020-02-29T00:00:00.000001+00:00"};

template <class Parse>
void parseAll(benchmark::State& state, Parse parse) {
    size_t i = 0;
    // Takes the four texts in turn, so that successive passes don't parse the same one.
    for (auto _ : state) benchmark::DoNotOptimize(parse(s_texts[i++ % s_texts.size()]));
}

// Parses the texts ahead of the loop, so that only writing is timed. A text that can't be parsed
// stops the program, as the figures would then be for other values.
template <class Write>
void writeAll(benchmark::State& state, Write write) {
    std::array<Datetime, s_texts.size()> datetimes;
    for (size_t i = 0; i < s_texts.size(); ++i) {
        if (Iso8601Util::parse(&datetimes[i], s_texts[i])) std::abort();
    }
    char text[64];
    size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(write(text, datetimes[i++ % datetimes.size()]));
        benchmark::ClobberMemory();
    }
}

void parseOurs(benchmark::State& state) {
    parseAll(state, [](const std::string& text) {
        Datetime datetime;
        // A nonzero result means failure, and then an empty Datetime is returned, so that the
        // lambda has one return type.
        return Iso8601Util::parse(&datetime, text) ? Datetime() : datetime;
    });
}
BENCHMARK(parseOurs)->Name("parse datetime/ours");

void parseDate(benchmark::State& state) {
    parseAll(state, [](const std::string& text) {
        Microseconds time;
        std::istringstream stream(text);
        // %Ez reads an offset such as +01:00 but not the letter Z, so the last character picks the
        // format. %T takes the fraction too, because the target counts microseconds. The offset is
        // applied: 23:59:59.999-05:30 on 1999-12-31 becomes 05:29:59.999 on 2000-01-01.
        stream >> date::parse(text.back() == 'Z' ? "%FT%TZ" : "%FT%T%Ez", time);
        return time;
    });
}
BENCHMARK(parseDate)->Name("parse datetime/date");

void parseStrptime(benchmark::State& state) {  // without the fraction, which strptime doesn't know
    parseAll(state, [](const std::string& text) {
        // Zeroed first, because strptime sets only the fields that its format names.
        tm fields{};
        // Reading stops after the seconds, so the offset isn't applied either: 13:04:05+01:00
        // comes out as 13:04:05.
        strptime(text.c_str(), "%Y-%m-%dT%H:%M:%S", &fields);
        // timegm takes the fields as UTC, where mktime would bring in the machine's time zone.
        return timegm(&fields);
    });
}
BENCHMARK(parseStrptime)->Name("parse datetime/strptime");

void writeOurs(benchmark::State& state) {
    Iso8601UtilConfiguration configuration;
    // Six digits, to match the microseconds that the date library writes for its type.
    configuration.setFractionalSecondPrecision(6);
    writeAll(state, [&](char* text, const Datetime& datetime) {
        // A Datetime carries no offset, so zero is given here; the peers write +00:00 as well.
        return Iso8601Util::generateRaw(text, DatetimeTz(datetime, 0), configuration);
    });
}
BENCHMARK(writeOurs)->Name("write datetime/ours");

void writeDate(benchmark::State& state) {
    // The epoch is made once, in the capture. The difference from it is the count that sys_time
    // holds. The text buffer goes unused because date::format returns a string of its own.
    writeAll(state, [epoch = Datetime(1970, 1, 1)](char*, const Datetime& datetime) {
        const std::chrono::microseconds time(datetime.totalMicroseconds() - epoch.totalMicroseconds());
        return date::format("%FT%T%Ez", Microseconds(time));
    });
}
BENCHMARK(writeDate)->Name("write datetime/date");

void writeStrftime(benchmark::State& state) {
    writeAll(state, [epoch = Datetime(1970, 1, 1)](char* text, const Datetime& datetime) {
        // The division drops the fraction. It rounds toward zero, which is right for times from
        // 1970 on, as those in s_texts are; 1.5 seconds before 1970 would give -1 and not -2.
        const time_t time = (datetime.totalMicroseconds() - epoch.totalMicroseconds()) / 1'000'000;
        tm fields{};
        gmtime_r(&time, &fields);
        // gmtime_r has filled the fields in UTC, so the offset can be fixed text. The 64 is the
        // size of the buffer in writeAll and must change with it.
        return strftime(text, 64, "%Y-%m-%dT%H:%M:%S+00:00", &fields);
    });
}
BENCHMARK(writeStrftime)->Name("write datetime/strftime");

}  // namespace
