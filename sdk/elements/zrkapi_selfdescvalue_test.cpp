#include "zrkapi_selfdescvalue.h"

#include <gtest/gtest.h>

#include "qutl_severity.h"

using namespace Tarnwell;
using namespace std::string_literals;
using Wire = apimsg::SelfDescDataType;
using qutl::Severity;

TEST(SelfDescValue, reportsWhatIsWrongWithAField) {
    const struct {
        int wireType;
        std::string data;
        bool hasValue;
        int severity;
        const char* text;
    } cases[] = {
        {Wire::e_SHORT, "\xFF\xFE\0\0"s, true, Severity::INFO, "Too much data for field (type 2); received 4 bytes"},
        {Wire::e_LONG, "\0\1"s, false, Severity::WARN, "Not enough data for field (type 4); received 2 bytes"},
        {Wire::e_CHAR, "", false, 0, ""},
        {Wire::e_BOOLEAN, "", false, Severity::WARN, "No data provided for BOOLEAN."},
        {Wire::e_ULONG64, std::string(8, '\xFF'), false, Severity::WARN,
         "Integer beyond representable range: 18446744073709551615"},
        {Wire::e_DATE, "\1\x21\xEB\xB5"s, false, Severity::WARN, "Invalid date wire value: 19000245"},
        {Wire::e_TIME, "\0\1\x51\x80"s, false, Severity::WARN, "Invalid time wire value: 86400"},
        {Wire::e_DATETIME, "\0\1\x51\x80"s, false, Severity::WARN, "Invalid dateortime wire value: 86400"},
        {Wire::e_DATETIME_TZ, "\0\0\0\0\0\0\0"s, false, Severity::WARN, "Invalid data length for DATETIME_TZ: 7"},
        {Wire::e_DATETIME_TZ, "\0\0\0\0\0\0\5\xA0"s, true, 0, ""},
        {Wire::e_DATETIME_TZ, "\0\0\0\0\0\0\5\xA1"s, false, Severity::WARN, "Invalid time offset wire value: 1441"},
        {Wire::e_DATETIME_TZ, "\0\0\0\0\3\xE8\0\0"s, false, Severity::WARN, "Invalid millisecond wire value: 1000"},
        {Wire::e_HP_TIME, "\5\x26\x5C\0"s, false, Severity::WARN,
         "Invalid hp time wire value: 86400000000000000 (24:0:0.0)"},
        {Wire::e_HP_TIME, "\0\0\0\0\0\1"s, false, Severity::WARN, "Invalid data length for HP_TIME: 6"},
        {Wire::e_COMPLEXTTYPE, "", false, Severity::INFO, "Complex field value ignored."},
        {Wire::e_RAW, "", false, Severity::DEBUG, "Invalid datatype: 17"},
        {31, "", false, Severity::DEBUG, "Invalid datatype: 31"},
    };
    for (const auto& row : cases) {
        std::string octets(4, '\0');
        qors::storeBigEndian<uint16_t>(octets.data(),
                                       static_cast<uint16_t>(row.wireType << 11 | (row.data.size() + 4)));
        octets += row.data;
        const apimsg::SelfDescField field(octets.data());
        SelfDescFaults faults;
        EXPECT_EQ(SelfDescValue::decode(field, &faults).has_value(), row.hasValue) << row.text;
        ASSERT_EQ(faults.end() - faults.begin(), row.severity ? 1 : 0) << row.text;
        for (const SelfDescFault& fault : faults) {
            EXPECT_EQ(fault.severity(), row.severity);
            EXPECT_EQ(fault.text(field), row.text);
        }
    }
}
