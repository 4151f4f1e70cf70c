#include "qirnet_httpheaderparser.h"

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

using Parser = Tarnwell::qirnet::HttpHeaderParser;

TEST(HttpHeaderParser, readsLineAfterLine) {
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
    EXPECT_EQ(numConsumed, int(text.find("rest")));
}

TEST(HttpHeaderParser, tellsWhatIsWrong) {
    const struct {
        const char* text;
        int nameResult;
        int valueResult;
    } cases[] = {
        {"", Parser::e_END_OF_INPUT, 0},
        {"\rx", Parser::e_INVALID_LINE_END, 0},
        {"Name", Parser::e_END_OF_INPUT, 0},
        {"Na me:1\r\n", Parser::e_MALFORMED, 0},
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
        const int nameResult = Parser::parseFieldName(&text, &input, &numConsumed, 10);
        EXPECT_EQ(nameResult, c.nameResult) << c.text;
        if (nameResult != 0) continue;
        EXPECT_EQ(Parser::parseFieldValue(&text, &input, &numConsumed, 10), c.valueResult) << c.text;
    }
}
