// The value of a field of a self-describing event, as its wire type gives it.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "apimsg_selfdescfield.h"
#include "zrkapi_value.h"

namespace Tarnwell {

// Something odd about a field, for the log. A feed may have it in every tick: its text is composed only on demand.
struct SelfDescFault {
    enum Kind {
        NOT_ENOUGH_DATA,
        TOO_MUCH_DATA,
        INVALID_DATATYPE,
        COMPLEX_VALUE,
        EMPTY_BOOLEAN,
        INTEGER_TOO_LARGE,
        INVALID_DATE,
        INVALID_TIME,
        INVALID_DATE_OR_TIME,
        DATETIME_TZ_LENGTH,
        INVALID_OFFSET,
        INVALID_MILLISECOND,
        HP_TIME_LENGTH,
        INVALID_HP_TIME,
        NUM_KINDS
    };

    int severity() const;
    bool isOfLength() const { return kind == NOT_ENOUGH_DATA || kind == TOO_MUCH_DATA; }
    std::string text(const apimsg::SelfDescField& field, bool isTimeZeroFilled = false) const;

    Kind kind;
    int64_t number;  // what was wrong
};

// Those of one field: of its length, and of its value.
class SelfDescFaults {
public:
    void add(const SelfDescFault& fault) { d_faults[d_size++] = fault; }
    auto begin() const { return d_faults.begin(); }
    auto end() const { return d_faults.begin() + d_size; }

private:
    std::array<SelfDescFault, 2> d_faults;
    size_t d_size = 0;
};

struct SelfDescValue {
    // Nothing for a field without a valid value; the null flag is up to the caller. Dates and times are valid and have
    // the parts that their wire type has. The faults are empty before.
    static std::optional<Value> decode(const apimsg::SelfDescField& field, SelfDescFaults* faults);
};

}  // namespace Tarnwell
