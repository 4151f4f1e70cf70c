// The text of a record, as a format describes it:
//
//     %d %D       05JAN2024_13:07:02.123, with three or six digits of the second's fraction
//     %i %I %O    ISO 8601 with none, three or six of them
//     %p %t %T    process, thread, thread in hexadecimal digits
//     %s %c       severity, category
//     %f %F %l    source file, the same without its directories, line
//     %m %x %X    message, with \x escapes, in hexadecimal digits
//     %u          user fields
//     %% \n \t \\ the characters themselves
//
// Others stand for themselves.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "qutl_record.h"

namespace Tarnwell::qutl {

class RecordStringFormatter {
public:
    static constexpr const char* DEFAULT_FORMAT = "\n%d %p:%t %s %f:%l %c %m %u\n";

    // The offset is what times are later than UTC; with none, they are local times.
    using Offset = std::optional<qent::DatetimeInterval>;

    explicit RecordStringFormatter(std::string format = DEFAULT_FORMAT, Offset offset = qent::DatetimeInterval())
        : d_format(std::move(format)), d_offset(offset) {}

    const std::string& format() const { return d_format; }
    void setFormat(std::string format) { d_format = std::move(format); }
    const Offset& timestampOffset() const { return d_offset; }
    void setTimestampOffset(Offset offset) { d_offset = offset; }
    void useLocalTime(bool isLocal) { d_offset = isLocal ? std::nullopt : Offset(qent::DatetimeInterval()); }

    std::string operator()(const Record& record) const;

    bool operator==(const RecordStringFormatter& other) const {
        return d_format == other.d_format && d_offset == other.d_offset;
    }

private:
    // Local time changes its offset at quarters of an hour only, and asking for it costs as much as the rest of a line.
    class LocalOffset {
    public:
        LocalOffset() = default;
        LocalOffset(const LocalOffset&) {}
        LocalOffset& operator=(const LocalOffset&) { return *this; }

        int secondsAt(const Record& record);

    private:
        std::atomic<int64_t> d_last{-1};  // the quarter above 32 bits of its offset
    };

    std::string d_format;
    Offset d_offset;
    mutable LocalOffset d_localOffset;
};

std::ostream& operator<<(std::ostream& stream, const RecordStringFormatter& formatter);

}  // namespace Tarnwell::qutl
