/*
 * Takes an HTTP header apart in two stages. First, lines, names and values are read byte by byte
 * from a stream buffer, with a running count that the caller keeps across calls. Then a scanner
 * walks over the text of one line or value and hands out views into it, which the parse functions
 * turn into numbers, dates, hosts and parameters. A name must be read before its value, as both go
 * on where the stream stands.
 */
#include "qirnet_httpheaderparser.h"

#include <algorithm>
#include <charconv>

#include "qenb_stringutil.h"

namespace Tarnwell::qirnet {

namespace {

using qenb::StringUtil;

constexpr int END = std::streambuf::traits_type::eof();
constexpr std::string_view BLANKS = " \t";
constexpr std::string_view NAME_ENDS = "\t\n\r (:";
constexpr std::string_view TOKEN_ENDS = "\t\n\r \"(),/:;<=>@[]";

bool isBlank(int byte) { return byte == ' ' || byte == '\t'; }

// Setting bit 0x20 turns 'A' (0x41) into 'a' (0x61), so both give 10. The end of input stays
// negative and gives -1, which ends a loop over digits.
int hexDigitValue(int byte) {
    if (byte >= '0' && byte <= '9') return byte - '0';
    const int letter = byte | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Adds to the line without clearing it, so that a value can grow over several lines. A CR without
// LF is kept as data. At the end of input the part read so far stays in the line.
int appendLine(std::string* line, std::streambuf* input, int* numConsumed, int limit) {
    for (;;) {
        const int byte = input->sbumpc();
        if (byte == END) return HttpHeaderParser::e_END_OF_INPUT;
        if (++*numConsumed > limit) return HttpHeaderParser::e_LIMIT_PASSED;
        if (byte == '\r' && input->sgetc() == '\n') {
            input->sbumpc();
            return ++*numConsumed > limit ? HttpHeaderParser::e_LIMIT_PASSED : HttpHeaderParser::e_SUCCESS;
        }
        line->push_back(static_cast<char>(byte));
    }
}

// Takes a text apart from its start.
class Scanner {
public:
    // The text must outlive the scanner and the views taken from it, as nothing is copied.
    explicit Scanner(std::string_view text) : d_rest(text) {}

    std::string_view rest() const { return d_rest; }
    bool isAtEnd() const { return d_rest.empty(); }
    char next() const { return d_rest.empty() ? '\0' : d_rest.front(); }

    void skipBlanks() {
        takeUntil([](char byte) { return !isBlank(byte); });
    }

    // Also comments in parentheses, and line ends: but for one that ends the value, as no blank follows.
    void skipBlanksAndComments() {
        // Counts open parentheses, as comments may be nested: "(a (b) c)" goes through 1, 2, 1 and
        // 0. One left open swallows the rest of the text.
        int depth = 0;
        for (; !d_rest.empty(); d_rest.remove_prefix(1)) {
            if (next() == '(') {
                ++depth;
            } else if (depth > 0) {
                if (next() == ')') --depth;
                // Drops the backslash here and the character behind it in the step of the loop, so
                // "\)" closes nothing. A backslash at the very end is left to that step, which
                // needs a character to remove.
                if (next() == '\\' && d_rest.size() > 1) d_rest.remove_prefix(1);
            } else if (std::string_view(" \t\r\n").find(next()) == d_rest.npos || isAtLastLineEnd()) {
                return;
            }
        }
    }

    // Takes this character if it is the next one.
    bool accept(char character) {
        if (d_rest.empty() || next() != character) return false;
        d_rest.remove_prefix(1);
        return true;
    }

    template <class IsEnd>
    std::string_view takeUntil(IsEnd isEnd) {
        const auto end = std::find_if(d_rest.begin(), d_rest.end(), isEnd);
        const auto taken = d_rest.substr(0, static_cast<size_t>(end - d_rest.begin()));
        d_rest.remove_prefix(taken.size());
        return taken;
    }
    std::string_view takeUntilAny(std::string_view ends) {
        return takeUntil([ends](char byte) { return ends.find(byte) != std::string_view::npos; });
    }
    std::string_view takeToken() { return takeUntilAny(TOKEN_ENDS); }

    // An optional sign and digits. False, and nothing is taken, where there are none or the number is too large.
    template <class Integer>
    bool takeInteger(Integer* value) {
        // from_chars() takes a minus but no plus, so a plus is stepped over here. Before a minus
        // it is left in place and makes the conversion fail, or "+-1" would pass as -1.
        const bool hasPlus = next() == '+' && d_rest.substr(1, 1) != "-";
        const char* const begin = d_rest.data() + hasPlus;
        const auto [end, error] = std::from_chars(begin, d_rest.data() + d_rest.size(), *value);
        if (error != std::errc()) return false;
        d_rest.remove_prefix(static_cast<size_t>(end - d_rest.data()));
        return true;
    }

    // What stands between double quotes; a backslash takes the character behind it as it is.
    bool takeQuoted(std::string* text) {
        if (!accept('"')) return false;
        while (!accept('"')) {
            // Behind a backslash the next character is stored as it is, even a quote. The check
            // below then catches a text that ends without its closing quote.
            accept('\\');
            if (d_rest.empty()) return false;
            text->push_back(next());
            d_rest.remove_prefix(1);
        }
        return true;
    }

private:
    bool isAtLastLineEnd() const { return d_rest.starts_with("\r\n") && (d_rest.size() < 3 || !isBlank(d_rest[2])); }

    std::string_view d_rest;
};

// Behind blanks.
bool takeNumber(Scanner* scanner, int* value) {
    scanner->skipBlanks();
    return scanner->takeInteger(value);
}
bool acceptMark(Scanner* scanner, char mark) {
    scanner->skipBlanks();
    return scanner->accept(mark);
}

// HTTP/1.1
bool takeVersion(Scanner* scanner, int* majorVersion, int* minorVersion) {
    return StringUtil::areEqualCaseless(scanner->takeToken(), "HTTP") && acceptMark(scanner, '/') &&
           takeNumber(scanner, majorVersion) && acceptMark(scanner, '.') && takeNumber(scanner, minorVersion);
}

// False where a colon is followed by no port.
bool takeHost(Scanner* scanner, HttpHost* host) {
    host->name = scanner->takeUntilAny(" \t:");
    // emplace() sets the port to 0 before its digits are read, so after a failure it holds 0.
    // Without a colon the port keeps what it held.
    return !acceptMark(scanner, ':') || takeNumber(scanner, &host->port.emplace());
}

// The type of the value sets the range, so 2147483648 is refused for an int of 32 bits. Blanks may
// follow the number but not come before it.
template <class Integer>
int parseInteger(Integer* value, std::string_view text) {
    Scanner scanner(text);
    if (!scanner.takeInteger(value)) return -1;
    scanner.skipBlanks();
    return scanner.isAtEnd() ? 0 : -1;
}

bool isWeekday(std::string_view token) {
    constexpr std::string_view weekdays[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                             "Friday", "Saturday", "Sunday"};
    return std::any_of(std::begin(weekdays), std::end(weekdays), [token](std::string_view weekday) {
        return StringUtil::areEqualCaseless(token, weekday) ||
               StringUtil::areEqualCaseless(token, weekday.substr(0, 3));
    });
}

// 1 to 12, or 0 for what is no month.
int monthOf(std::string_view token) {
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    // Months begin at places divisible by 3: "anF" is found at 1 and refused, "Nov" is found at 30
    // and gives 30 / 3 + 1 = 11.
    const size_t place = token.size() == 3 ? StringUtil::findSubstringCaseless(months, token) : std::string_view::npos;
    return place != std::string_view::npos && place % 3 == 0 ? static_cast<int>(place / 3) + 1 : 0;
}

bool takeYear(Scanner* scanner, int* year) {
    scanner->skipBlanksAndComments();
    const auto digits = scanner->takeUntil([](char byte) { return byte < '0' || byte > '9'; });
    *year = 0;
    if (!digits.empty() && parseInteger(year, digits) != 0) return false;
    // The number of digits decides, not the value alone: 49 becomes 2049 and 94 becomes 1994, but
    // 0094 stays 94. One or three digits count from 1900, and a year left out gives 1900.
    if (digits.size() < 4) *year += digits.size() == 2 && *year < 50 ? 2000 : 1900;
    return true;
}

// In minutes.
int takeZone(Scanner* scanner) {
    constexpr struct {
        std::string_view name;
        int minutes;
    } zones[] = {{"EDT", -240}, {"EST", -300}, {"CDT", -300}, {"CST", -360},
                 {"MDT", -360}, {"MST", -420}, {"PDT", -420}, {"PST", -480}};
    scanner->skipBlanksAndComments();
    int hoursAndMinutes = 0;
    // Division and remainder both keep the sign: -0130 is read as -130 and gives -1 * 60 - 30 =
    // -90. Names that aren't in the table, such as GMT, and a missing zone give 0.
    if (scanner->takeInteger(&hoursAndMinutes)) return hoursAndMinutes / 100 * 60 + hoursAndMinutes % 100;
    const auto token = scanner->takeToken();
    for (const auto& zone : zones) {
        if (StringUtil::areEqualCaseless(token, zone.name)) return zone.minutes;
    }
    return 0;
}

int parseDatetime(qent::DatetimeTz* local, qent::Datetime* utc, std::string_view text) {
    Scanner scanner(text);
    const auto takePart = [&scanner](int* value) {
        scanner.skipBlanksAndComments();
        return scanner.takeInteger(value);
    };
    const auto skipMark = [&scanner](char mark) {
        scanner.skipBlanksAndComments();
        scanner.accept(mark);
    };

    scanner.skipBlanksAndComments();
    // Looks at the token through a second scanner, so that a text without a weekday loses nothing.
    if (isWeekday(Scanner(scanner.rest()).takeToken())) {
        scanner.takeToken();
        skipMark(',');
    }

    int year = 0, day = 0, hour = 0, minute = 0, second = 0;
    // A month here makes takePart() fail without taking it, which is how the two orders are told
    // apart.
    const bool isDayFirst = takePart(&day);  // only asctime() puts the month first, and the year last
    skipMark('-');
    scanner.skipBlanksAndComments();
    // A '-' ends the month here though it ends no token, else "Nov-94" would be taken whole.
    const int month =
        monthOf(scanner.takeUntil([](char byte) { return byte == '-' || TOKEN_ENDS.find(byte) != TOKEN_ENDS.npos; }));
    skipMark('-');
    if (!(isDayFirst ? takeYear(&scanner, &year) : takePart(&day)) || !takePart(&hour)) return -1;
    skipMark(':');
    if (!takePart(&minute)) return -1;
    skipMark(':');
    if (!takePart(&second)) return -1;
    if (!isDayFirst && !takeYear(&scanner, &year)) return -1;
    const int offset = takeZone(&scanner);

    // An unknown month, which is 0, is refused here, before the dates are built.
    if (!qent::SerialDateUtil::isValidYearMonthDay(year, month, day) || !qent::Time::isValid(hour, minute, second) ||
        !qent::DatetimeTz::isValidOffset(offset)) {
        return -1;
    }
    *utc = qent::Datetime(year, month, day, hour, minute, second);
    *local = qent::DatetimeTz(*utc, offset);
    // UTC is local time less the offset: 08:49:37 at -300 minutes gives 13:49:37. A result out of
    // range, as from 01 Jan 0001 00:00:00 at +0100, makes the whole parse fail, also for a caller
    // that wants the local time.
    return utc->addMicrosecondsIfValid(-offset * qent::MICROSECONDS_PER_MINUTE);
}

}  // namespace

int HttpHeaderParser::readLine(std::string* line, std::streambuf* input, int* numConsumed, int limit) {
    line->clear();
    return appendLine(line, input, numConsumed, limit);
}

int HttpHeaderParser::parseFieldName(std::string* name, std::streambuf* input, int* numConsumed, int limit) {
    name->clear();
    int byte = input->sgetc();
    if (byte == END) return e_END_OF_INPUT;
    // A name can't begin with CR, so this must be the empty line. The byte behind it is looked at
    // before it is taken: in "\rx" the x stays in the stream.
    if (byte == '\r') {
        ++*numConsumed;
        byte = input->snextc();
        if (byte == END) return e_END_OF_INPUT;
        if (byte != '\n') return e_INVALID_LINE_END;
        ++*numConsumed;
        input->sbumpc();
        return e_END_OF_HEADER;
    }
    while (byte != END && NAME_ENDS.find(static_cast<char>(byte)) == NAME_ENDS.npos) {
        if (++*numConsumed > limit) return e_LIMIT_PASSED;
        name->push_back(static_cast<char>(byte));
        byte = input->snextc();
    }
    if (name->empty()) return e_MALFORMED;
    // Blanks may stand before the colon, as in "Name  :", but not inside the name: "Na me:" stops
    // at the m.
    for (; isBlank(byte); byte = input->snextc()) ++*numConsumed;
    if (byte == END) return e_END_OF_INPUT;
    if (byte != ':') return e_MALFORMED;
    ++*numConsumed;
    input->sbumpc();
    return e_SUCCESS;
}

int HttpHeaderParser::parseFieldValue(std::string* value, std::streambuf* input, int* numConsumed, int limit) {
    value->clear();
    if (input->sgetc() == END) return e_END_OF_INPUT;
    int result = appendLine(value, input, numConsumed, limit);
    // Looks at the first byte of the next line, which stays in the stream. The line end is put
    // back between the parts, with the blank that follows it; skipBlanksAndComments() passes over
    // both later.
    while (result == e_SUCCESS && isBlank(input->sgetc())) {
        value->append("\r\n");
        result = appendLine(value, input, numConsumed, limit);
    }
    return result;
}

int HttpHeaderParser::parseChunkHeader(uint64_t* size, std::streambuf* input, int* numConsumed) {
    // 16 hex digits fill 64 bits. Leading zeros count, so a 17th digit is refused even if the
    // value would fit.
    constexpr int maxDigits = 16;
    const auto take = [input, numConsumed] {
        const int byte = input->sbumpc();
        *numConsumed += byte != END;
        return byte;
    };
    const auto refuse = [](int byte) { return byte == END ? e_END_OF_INPUT : e_INVALID_LINE_END; };

    int byte = take();
    // The line end of the chunk before, at most one: in "\r\n\r\n" the second CR is no digit and
    // is refused.
    if (byte == '\r') {
        if (const int lineFeed = take(); lineFeed != '\n') return refuse(lineFeed);
        byte = take();
    }
    if (hexDigitValue(byte) < 0) return refuse(byte);
    uint64_t value = 0;
    for (int numDigits = 0; hexDigitValue(byte) >= 0; byte = take()) {
        if (++numDigits > maxDigits) return refuse(byte);
        // "1a" gives 1, then 1 * 16 + 10 = 26.
        value = value << 4 | static_cast<uint64_t>(hexDigitValue(byte));
    }
    while (byte != '\r' && byte != END) byte = take();  // extensions
    if (byte == END) return e_END_OF_INPUT;
    // The size is set behind this last check, so a failure leaves the caller's value alone.
    if (const int lineFeed = take(); lineFeed != '\n') return refuse(lineFeed);
    *size = value;
    return e_SUCCESS;
}

int HttpHeaderParser::parseRequestLine(RequestLineFields* fields, std::string_view line) {
    constexpr auto methods = enumerators(HttpRequestMethod());
    Scanner scanner(line);
    // Letter case counts for the method, so "get" is unknown. A line that ends with the method is
    // refused before the name is looked up.
    const auto name = scanner.takeUntilAny(" ");
    if (scanner.isAtEnd()) return -1;
    const auto method = std::find(methods.begin(), methods.end(), name);
    if (method == methods.end()) return -2;
    fields->method = static_cast<HttpRequestMethod>(method - methods.begin());

    scanner.skipBlanks();
    if (scanner.isAtEnd()) return -3;
    fields->requestUri = scanner.takeUntilAny(BLANKS);
    scanner.skipBlanks();
    return takeVersion(&scanner, &fields->majorVersion, &fields->minorVersion) ? 0 : -1;
}

int HttpHeaderParser::parseStatusLine(StatusLineFields* fields, std::string_view line) {
    Scanner scanner(line);
    if (!takeVersion(&scanner, &fields->majorVersion, &fields->minorVersion) ||
        !takeNumber(&scanner, &fields->statusCode)) {
        return -1;
    }
    scanner.skipBlanks();
    fields->reasonPhrase = scanner.rest();
    return 0;
}

int HttpHeaderParser::parseIntValue(int* value, std::string_view text) { return parseInteger(value, text); }

int HttpHeaderParser::parseInt64Value(int64_t* value, std::string_view text) { return parseInteger(value, text); }

int HttpHeaderParser::parseStringValue(std::string* value, std::string_view text) {
    *value = text;
    return 0;
}

int HttpHeaderParser::parseDatetimeValue(qent::Datetime* value, std::string_view text) {
    qent::DatetimeTz local;
    return parseDatetime(&local, value, text);
}

int HttpHeaderParser::parseDatetimeTzValue(qent::DatetimeTz* value, std::string_view text) {
    qent::Datetime utc;
    return parseDatetime(value, &utc, text);
}

int HttpHeaderParser::parseHostValue(HttpHost* host, std::string_view text) {
    Scanner scanner(text);
    *host = {};
    return takeHost(&scanner, host) && (host->port || scanner.isAtEnd()) ? 0 : -1;
}

int HttpHeaderParser::parseContentTypeValue(ContentTypeFields* fields, std::string_view text) {
    Scanner scanner(text);
    const auto accept = [&scanner](char mark) {
        scanner.skipBlanksAndComments();
        const bool isNext = scanner.accept(mark);
        scanner.skipBlanksAndComments();
        return isNext;
    };

    scanner.skipBlanksAndComments();
    const auto type = scanner.takeToken();
    scanner.skipBlanksAndComments();
    if (scanner.isAtEnd()) return -1;
    if (!accept('/')) return -2;
    fields->type = type;
    fields->subtype = scanner.takeToken();

    const struct {
        std::string_view name;
        std::optional<std::string>* value;
    } parameters[] = {
        {"CHARSET", &fields->charset}, {"BOUNDARY", &fields->boundary}, {"ID", &fields->id}, {"NAME", &fields->name}};
    while (accept(';')) {
        const auto name = scanner.takeToken();
        if (!accept('=')) return -2;
        std::string value;
        if (scanner.next() != '"') {
            value = scanner.takeToken();
        } else if (!scanner.takeQuoted(&value)) {
            return -2;
        }
        // Names that aren't in the table have been read and are dropped. Of a name given twice the
        // later value stays.
        for (const auto& parameter : parameters) {
            if (StringUtil::areEqualCaseless(name, parameter.name)) *parameter.value = value;
        }
    }
    return 0;
}

int HttpHeaderParser::parseViaValue(ViaFields* fields, std::string_view text) {
    Scanner scanner(text);
    const auto takeToken = [&scanner] {
        scanner.skipBlanksAndComments();
        const auto token = scanner.takeToken();
        scanner.skipBlanksAndComments();
        return token;
    };

    // Whether the first token is the version or the protocol shows at the slash behind it: "1.0
    // fred" has none, while in "HTTP/1.1 proxy" the token moves over to the name.
    fields->protocolVersion = takeToken();
    if (scanner.accept('/')) {
        fields->protocolName = std::exchange(fields->protocolVersion, {});
        fields->protocolVersion = takeToken();
    }
    if (scanner.isAtEnd()) return -1;
    if (!takeHost(&scanner, &fields->receivedBy)) return -2;
    scanner.skipBlanks();
    if (!scanner.isAtEnd()) fields->comment = scanner.rest();
    return 0;
}

}  // namespace Tarnwell::qirnet
