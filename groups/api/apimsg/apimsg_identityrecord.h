// Who a user or an application is to the network: the content of PROTOCOL_OPTION_AUTH_USER_INFO, which logs call a
// scoped zuvid. It travels as 8 bytes that hold the numbers, or as a text such as "U=12345,P=0,NU=ann".
#pragma once

#include <climits>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

namespace Tarnwell::apimsg {

struct IdentityFields {
    static constexpr int NO_SEAT_TYPE = -1;
    static constexpr int NO_TYPE_CODE = INT_MAX;

    bool isValid() const { return userNumber != 0 || applicationNumber != 0; }

    // Whether the fields are valid then. A text that can't be read leaves them as new ones.
    [[nodiscard]] bool parse(std::string_view text);

    std::string toString() const;     // "Invalid" unless they are valid
    std::string numbersText() const;  // its beginning, "U=12345,A=7"; empty unless they are valid

    bool operator==(const IdentityFields&) const = default;

    int userNumber = 0;
    int applicationNumber = 0;
    int seatType = NO_SEAT_TYPE;  // or 0 or 1
    std::optional<std::string> userName{};
    std::optional<std::string> applicationName{};
    std::optional<std::string> serviceName{};
    std::optional<std::string> deviceAddress{};
    int typeCode = NO_TYPE_CODE;  // or 10, 20, 30, 40 or 50
};

struct IdentityRecord {
    enum Kind { BUILT, SHORT_FORM, TEXT_FORM };  // how it came; all but SHORT_FORM are stored as text

    bool isValid() const { return fields.isValid(); }

    // From the data of the option. Whether the record is valid then.
    [[nodiscard]] bool load(std::string_view data);

    // The data of the option, without padding. None for an invalid record, a text that is too long for its readers, or
    // a short form without a seat type.
    std::optional<std::string> store() const;

    Kind kind = BUILT;
    IdentityFields fields{};
    std::string sessionId{};  // empty: none
};

std::ostream& operator<<(std::ostream& stream, const IdentityFields& fields);
std::ostream& operator<<(std::ostream& stream, const IdentityRecord& record);

}  // namespace Tarnwell::apimsg
