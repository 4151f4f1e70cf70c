// The values that an enumeration of a service schema admits: named constants, in a list for each enumeration. The lists
// belong to the schema and don't change once it is loaded, so any thread may read them.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "zrkapi_value.h"

struct zrkapi_Constant {};
struct zrkapi_ConstantList {};

namespace Tarnwell {

class ConstantImpl : public zrkapi_Constant {
public:
    // The value is a bool, a character, a number, a text or a date-time.
    ConstantImpl(Name name, std::string description, Value value)
        : name(name), description(std::move(description)), value(std::move(value)) {}

    int datatype() const { return DataTypeUtil::of(value); }

    Name name;
    std::string description;
    Value value;
    int position = 0;          // in its list
    void* userData = nullptr;  // the application's
};

class ConstantListImpl : public zrkapi_ConstantList {
public:
    // The data type is that of the constants.
    ConstantListImpl(Name name, std::string description, int datatype)
        : name(name), description(std::move(description)), datatype(datatype) {}

    // -1, and nothing changes, when there is a constant of that name. The constants never move: elements point to them.
    [[nodiscard]] int add(ConstantImpl constant);

    int size() const { return int(d_constants.size()); }

    // All return null when there is no such constant.
    ConstantImpl* find(Name name) const;
    ConstantImpl* at(size_t position) const {
        return position < d_constants.size() ? d_constants[position].get() : nullptr;
    }
    // By a value of the constants' own type; the last one added of those that share it. Not for lists of texts.
    ConstantImpl* findByValue(const Value& value) const;

    const Name name;
    const std::string description;
    const int datatype;
    void* userData = nullptr;  // the application's

private:
    struct Hash {
        size_t operator()(const Value& value) const;
    };
    struct Equal {
        bool operator()(const Value& lhs, const Value& rhs) const;
    };

    std::vector<std::unique_ptr<ConstantImpl>> d_constants;
    std::unordered_map<zrkapi_Name*, ConstantImpl*> d_byName;
    std::unordered_map<Value, ConstantImpl*, Hash, Equal> d_byValue;
};

}  // namespace Tarnwell
