#include "qutl_recordstringformatter.h"

#include <charconv>
#include <ostream>

#include "qenb_stringutil.h"
#include "qent_iso8601util.h"
#include "qent_timesource.h"
#include "qutl_severity.h"

namespace Tarnwell::qutl {

namespace {

template <class Number>
void appendNumber(std::string* text, Number number, int base = 10) {
    char digits[20];
    text->append(digits, std::to_chars(digits, std::end(digits), number, base).ptr);
}

void appendHex(std::string* text, char byte) {
    static constexpr char digits[] = "0123456789ABCDEF";
    text->push_back(digits[uint8_t(byte) >> 4]);
    text->push_back(digits[byte & 15]);
}

void appendTime(std::string* text, const qent::Datetime& time, int precision) {
    char buffer[32];
    text->append(buffer, size_t(time.printToBuffer(buffer, sizeof buffer, precision)));
}

void appendIso8601(std::string* text, const qent::DatetimeTz& time, int precision) {
    qent::Iso8601UtilConfiguration configuration;
    configuration.setFractionalSecondPrecision(precision);
    configuration.setUseZAbbreviationForUtc(true);
    char buffer[qent::Iso8601Util::MAX_LENGTH];
    text->append(buffer, size_t(qent::Iso8601Util::generateRaw(buffer, time, configuration)));
}

void appendField(std::string* text, char specifier, const Record& record, const qent::DatetimeTz& time) {
    switch (specifier) {
        case 'd':
            return appendTime(text, time.local(), 3);
        case 'D':
            return appendTime(text, time.local(), 6);
        case 'i':
            return appendIso8601(text, time, 0);
        case 'I':
            return appendIso8601(text, time, 3);
        case 'O':
            return appendIso8601(text, time, 6);
        case 'p':
            return appendNumber(text, record.processId);
        case 't':
            return appendNumber(text, record.threadId);
        case 'T': {
            const size_t start = text->size();
            appendNumber(text, record.threadId, 16);
            qenb::StringUtil::toUpper(std::span(*text).subspan(start));
            return;
        }
        case 's':
            text->append(Severity::toAscii(record.severity));
            return;
        case 'f':
            text->append(record.fileName);
            return;
        case 'F':
            text->append(record.fileName, record.fileName.rfind('/') + 1);  // npos + 1 is 0
            return;
        case 'l':
            return appendNumber(text, record.lineNumber);
        case 'c':
            text->append(record.category);
            return;
        case 'm':
            text->append(record.message);
            return;
        case 'x':
            for (const char byte : record.message) {
                if (byte >= ' ' && byte <= '~') {
                    text->push_back(byte);
                } else {
                    appendHex(&text->append("\\x"), byte);
                }
            }
            return;
        case 'X':
            for (const char byte : record.message) appendHex(text, byte);
            return;
        case 'u':
            for (const UserFieldValue& field : record.userFields) {
                if (&field != record.userFields.data()) text->push_back(' ');
                text->append(toText(field));
            }
            return;
        case '%':
            text->push_back('%');
            return;
        default:
            text->append({'%', specifier});
    }
}

void appendEscaped(std::string* text, char character) {
    switch (character) {
        case 'n':
            return text->push_back('\n');
        case 't':
            return text->push_back('\t');
        case '\\':
            return text->push_back('\\');
        default:
            text->append({'\\', character});
    }
}

}  // namespace

std::string RecordStringFormatter::operator()(const Record& record) const {
    const qent::DatetimeInterval offset =
        d_offset ? *d_offset
                 : qent::DatetimeInterval(0, d_localOffset.secondsAt(record) * qent::MICROSECONDS_PER_SECOND);
    const qent::DatetimeTz time(record.datetime() + offset, int(offset.totalSeconds() / 60));

    std::string text;
    text.reserve(d_format.size() + record.message.size() + 256);
    for (size_t i = 0; i < d_format.size(); ++i) {
        const char character = d_format[i];
        if (character != '%' && character != '\\') {
            text.push_back(character);
        } else if (++i < d_format.size()) {
            character == '%' ? appendField(&text, d_format[i], record, time) : appendEscaped(&text, d_format[i]);
        }
    }
    return text;
}

int RecordStringFormatter::LocalOffset::secondsAt(const Record& record) {
    using Quarters = std::chrono::duration<int64_t, std::ratio<900>>;
    const int64_t quarter = std::chrono::floor<Quarters>(record.timestamp).time_since_epoch().count();
    int64_t last = d_last.load(std::memory_order_relaxed);
    if (last >> 32 != quarter) {
        last = quarter << 32 | uint32_t(qent::LocalTimeOffsetSource::offset(record.datetime()).seconds());
        d_last.store(last, std::memory_order_relaxed);
    }
    return int32_t(last);
}

std::ostream& operator<<(std::ostream& stream, const RecordStringFormatter& formatter) {
    return stream << '\'' << formatter.format() << "' " << (formatter.timestampOffset() ? "UTC" : "local-time");
}

}  // namespace Tarnwell::qutl
