/*
 * Runs the header parser over streams in memory and over single texts, mostly as tables of a text
 * and what it must give. The stream tests check the running count as well as the results. Some
 * value tests use one target for several calls, which shows what a later call leaves alone.
 */
#include "qirnet_httpheaderparser.h"

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

#include "qenat_print.h"

using namespace Tarnwell;
using Parser = Tarnwell::qirnet::HttpHeaderParser;

TEST(HttpHeaderParser, readsLineAfterLine) {
    // Has blanks before a colon, a value that goes on behind a tab, a CR without LF inside it, and
    // a body that must stay unread.
    const std::string text = "A:1\r\nName  : a b \r\n\tc\rd\r\n\r\nrest";
    std::stringbuf input(text);
    std::string name, value;
    int numConsumed = 0;
    std::vector<std::string> fields;
    int result;
    while ((result = Parser::parseFieldName(&name, &input, &numConsumed, 8192)) == 0) {
        ASSERT_EQ(Parser::parseFieldValue(&value, &input, &numConsumed, 8192), 0);
        fields.push_back(name + '=' + value);
    }
    EXPECT_EQ(result, Parser::e_END_OF_HEADER);
    EXPECT_EQ(fields, (std::vector<std::string>{"A=1", "Name= a b \r\n\tc\rd"}));
    // Nothing behind the empty line may be consumed.
    EXPECT_EQ(numConsumed, int(text.find("rest")));
}

TEST(HttpHeaderParser, tellsWhatIsWrong) {
    const struct {
        const char* text;
        int nameResult;
        // Not looked at where the name fails, so those cases just hold 0.
        int valueResult;
    } cases[] = {
        {"", Parser::e_END_OF_INPUT, 0},
        {"\rx", Parser::e_INVALID_LINE_END, 0},
        {"Name", Parser::e_END_OF_INPUT, 0},
        {"Na me:1\r\n", Parser::e_MALFORMED, 0},
        {"a/b;c:1\r\n", 0, 0},
        {":1\r\n", Parser::e_MALFORMED, 0},
        {"A:1", Parser::e_SUCCESS, Parser::e_END_OF_INPUT},
        {"A:1\r", Parser::e_SUCCESS, Parser::e_END_OF_INPUT},
        {"A:234567890\r\n", Parser::e_SUCCESS, Parser::e_LIMIT_PASSED},
        {"A23456789012:\r\n", Parser::e_LIMIT_PASSED, 0},
    };
    for (const auto& c : cases) {
        std::stringbuf input(c.text);
        std::string text;
        int numConsumed = 0;
        // The limit of 10 spans name and value: "A:" leaves room for 8 bytes, so the ninth digit
        // of 234567890 passes it.
        const int nameResult = Parser::parseFieldName(&text, &input, &numConsumed, 10);
        EXPECT_EQ(nameResult, c.nameResult) << c.text;
        if (nameResult != 0) continue;
        EXPECT_EQ(Parser::parseFieldValue(&text, &input, &numConsumed, 10), c.valueResult) << c.text;
    }
}

TEST(HttpHeaderParser, readsWholeLines) {
    std::stringbuf input("one\r\ntwo\rtwo\r\nthree");
    std::string line;
    int numConsumed = 0;
    for (const char* expected : {"one", "two\rtwo"}) {
        EXPECT_EQ(Parser::readLine(&line, &input, &numConsumed, 100), 0);
        EXPECT_EQ(line, expected);
    }
    // 3 + 2 for "one" and its line end, and 7 + 2 for the second line, whose CR without LF is
    // data.
    EXPECT_EQ(numConsumed, 14);
    EXPECT_EQ(Parser::readLine(&line, &input, &numConsumed, 100), Parser::e_END_OF_INPUT);
}

TEST(HttpHeaderParser, readsTheSizesOfChunks) {
    const struct {
        const char* text;
        // 1 where the input ran out, -1 where a byte is wrong. 17 digits are too many even if the
        // first is 0.
        int result;
        uint64_t size;
    } cases[] = {
        {"1a\r\n", 0, 26},
        {"\r\n1A;ext=1\r\n", 0, 26},
        {"ffffffffffffffff\r\n", 0, UINT64_MAX},
        {"0ffffffffffffffff\r\n", -1, 0},
        {"\r\n\r\n", -1, 0},
        {"x\r\n", -1, 0},
        {"1\rx", -1, 0},
        {"\r", 1, 0},
        {"1a", 1, 0},
        {"1a;ext", 1, 0},
        {"1a\r", 1, 0},
    };
    for (const auto& c : cases) {
        std::stringbuf input(c.text);
        uint64_t size = 0;
        int numConsumed = 0;
        EXPECT_EQ(Parser::parseChunkHeader(&size, &input, &numConsumed), c.result) << c.text;
        // Stays at the 0 set above where the header is refused.
        EXPECT_EQ(size, c.size) << c.text;
        // Trying to read behind the end must not count as a byte.
        EXPECT_LE(numConsumed, int(std::string(c.text).size())) << c.text;
    }
}

TEST(HttpHeaderParser, readsStartLines) {
    qirnet::RequestLineFields request;
    // Two spaces, a tab and blanks around the slash pass, and the protocol may be in small
    // letters; the method may not, as "get" below shows.
    ASSERT_EQ(Parser::parseRequestLine(&request, "GET  /index\thttp / 1.1"), 0);
    EXPECT_EQ(request.method, qirnet::HttpRequestMethod::GET);
    EXPECT_EQ(request.requestUri, "/index");
    EXPECT_EQ(request.majorVersion * 10 + request.minorVersion, 11);
    EXPECT_EQ(Parser::parseRequestLine(&request, "PATCH / HTTP/1.0"), 0);
    EXPECT_EQ(qenat::toString(request.method), "PATCH");
    EXPECT_EQ(Parser::parseRequestLine(&request, "GET"), -1);
    EXPECT_EQ(Parser::parseRequestLine(&request, "GET / HTTPS/1.1"), -1);
    EXPECT_EQ(Parser::parseRequestLine(&request, "get / HTTP/1.1"), -2);
    EXPECT_EQ(Parser::parseRequestLine(&request, "GET  "), -3);

    qirnet::StatusLineFields status;
    ASSERT_EQ(Parser::parseStatusLine(&status, "HTTP/1.0 404 Not Found"), 0);
    EXPECT_EQ(status.statusCode, 404);
    EXPECT_EQ(status.reasonPhrase, "Not Found");
    EXPECT_EQ(Parser::parseStatusLine(&status, "HTTP/1.1 200"), 0);
    EXPECT_EQ(status.reasonPhrase, "");
    // An empty line, a blank in front, no minor version, and a status that is no number.
    for (const char* line : {"", " HTTP/1.1 200", "HTTP/1 200", "HTTP/1.1 OK"}) {
        EXPECT_EQ(Parser::parseStatusLine(&status, line), -1) << line;
    }
}

TEST(HttpHeaderParser, readsNumbers) {
    int value = 0;
    EXPECT_EQ(Parser::parseIntValue(&value, "+2147483647 \t"), 0);
    EXPECT_EQ(value, 2147483647);
    // In turn: one above the largest int, something behind the number, a blank before it, two
    // signs, a sign alone, and nothing.
    for (const char* text : {"2147483648", "12 x", " 1", "+-1", "+", ""}) {
        EXPECT_EQ(Parser::parseIntValue(&value, text), -1) << text;
    }
    int64_t large = 0;
    EXPECT_EQ(Parser::parseInt64Value(&large, "-9223372036854775808"), 0);
    EXPECT_EQ(large, INT64_MIN);
    EXPECT_EQ(Parser::parseInt64Value(&large, "9223372036854775808"), -1);
}

TEST(HttpHeaderParser, readsDates) {
    // The first three are the layouts of RFC 1123, RFC 850 and asctime(). Then come a comment and
    // a value that goes on in a second line, where -0500 adds five hours; a year of two digits
    // below 50 with a zone 8 hours behind UTC; and 24:00:00, which is accepted as a time.
    const struct {
        const char* text;
        qent::Datetime utc;
    } cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", {1994, 11, 6, 8, 49, 37}},
        {"Sunday, 06-Nov-94 08:49:37 GMT", {1994, 11, 6, 8, 49, 37}},
        {"Sun Nov  6 08:49:37 1994", {1994, 11, 6, 8, 49, 37}},
        {"6 nov (late) 1994\r\n 08:49:37 -0500", {1994, 11, 6, 13, 49, 37}},
        {"06 Nov 49 08:49:37 pst", {2049, 11, 6, 16, 49, 37}},
        {"31 Dec 1999 24:00:00", {1999, 12, 31}},
    };
    qent::Datetime utc;
    for (const auto& c : cases) {
        EXPECT_EQ(Parser::parseDatetimeValue(&utc, c.text), 0) << c.text;
        EXPECT_EQ(utc, c.utc) << c.text;
    }
    qent::DatetimeTz local;
    EXPECT_EQ(Parser::parseDatetimeTzValue(&local, "06 Nov 1994 08:49:37 +0130"), 0);
    // The local time stays as written, and +0130 gives 60 + 30 = 90 minutes.
    EXPECT_EQ(local, qent::DatetimeTz(qent::Datetime(1994, 11, 6, 8, 49, 37), 90));

    // These fail in turn on an empty text, a day that November lacks, a time behind 24:00:00,
    // missing seconds, an unknown month, a year too large for an int, a UTC time before the first
    // valid one, and an offset of 24 hours.
    for (const char* text :
         {"", "31 Nov 1994 08:49:37", "06 Nov 1994 24:00:01", "06 Nov 1994 08:49", "06 Foo 1994 08:49:37",
          "06 Nov 99999999999999 08:49:37", "01 Jan 0001 00:00:00 +0100", "06 Nov 1994 08:49:37 +2400"}) {
        EXPECT_EQ(Parser::parseDatetimeValue(&utc, text), -1) << text;
    }
}

TEST(HttpHeaderParser, readsHosts) {
    const struct {
        const char* text;
        int result;
        const char* host;
    } cases[] = {
        {"example:8080", 0, "[ Name = example Port = 8080 ]"},
        {"example : 80", 0, "[ Name = example Port = 80 ]"},
        {"example ", 0, "[ Name = example Port = NULL ]"},
        {"example:", -1, nullptr},
        {"example 80", -1, nullptr},
    };
    for (const auto& c : cases) {
        qirnet::HttpHost host;
        EXPECT_EQ(Parser::parseHostValue(&host, c.text), c.result) << c.text;
        std::ostringstream printed;
        printed << qenat::printed(host);
        // After a failure the host may be filled in part, so it isn't compared.
        if (c.result == 0) {
            EXPECT_EQ(printed.str(), c.host);
        }
    }
    EXPECT_EQ(qirnet::HttpHost::lookupAttributeInfo("pORT"), &qirnet::HttpHost::MEMBERS[1]);
}

TEST(HttpHeaderParser, readsContentTypes) {
    qirnet::ContentTypeFields fields;
    // The comment is skipped, the quoted value loses its backslash and becomes "utf", and the
    // unknown x is dropped.
    ASSERT_EQ(Parser::parseContentTypeValue(&fields, "text/plain (any); Charset=\"u\\tf\"; x=y ;name=n"), 0);
    EXPECT_EQ(fields.type + '/' + fields.subtype, "text/plain");
    EXPECT_EQ(fields.charset, "utf");
    EXPECT_EQ(fields.name, "n");
    EXPECT_FALSE(fields.boundary);
    for (const char* text : {"", "text"}) EXPECT_EQ(Parser::parseContentTypeValue(&fields, text), -1) << text;
    // In turn: no slash, no parameter behind the semicolon, no equals sign, no closing quote, and
    // a backslash with nothing behind it.
    for (const char* text : {"text plain", "text/plain;", "text/plain;charset", "text/plain;id=\"1", "a/b;id=\"\\"}) {
        EXPECT_EQ(Parser::parseContentTypeValue(&fields, text), -2) << text;
    }
}

TEST(HttpHeaderParser, readsProxiesOnTheWay) {
    qirnet::ViaFields fields;
    ASSERT_EQ(Parser::parseViaValue(&fields, "HTTP/1.1 proxy:8080 (fast)"), 0);
    EXPECT_EQ(fields.protocolName, "HTTP");
    EXPECT_EQ(fields.protocolVersion, "1.1");
    EXPECT_EQ(fields.receivedBy.name, "proxy");
    EXPECT_EQ(fields.receivedBy.port, 8080);
    EXPECT_EQ(fields.comment, "(fast)");
    ASSERT_EQ(Parser::parseViaValue(&fields, "1.0 fred"), 0);
    // The text has no port, so the 8080 of the call before remains; clearing the fields first, as
    // below, removes it.
    EXPECT_EQ(fields.receivedBy.port, 8080);
    fields = {};
    ASSERT_EQ(Parser::parseViaValue(&fields, "1.0 fred"), 0);
    EXPECT_FALSE(fields.protocolName || fields.receivedBy.port || fields.comment);
    for (const char* text : {"", "1.0", "HTTP/", "HTTP/1.0"}) EXPECT_EQ(Parser::parseViaValue(&fields, text), -1);
    EXPECT_EQ(Parser::parseViaValue(&fields, "1.0 fred:x"), -2);
}
