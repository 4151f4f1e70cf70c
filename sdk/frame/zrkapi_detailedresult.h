// How a step inside the library ended, with what an application is told of it.
#pragma once

#include <iosfwd>
#include <string>

#include "apimsg_resultcode.h"

namespace Tarnwell {

struct DetailedResult {
    DetailedResult() = default;  // success
    DetailedResult(int code, std::string description, std::string source, std::string category,
                   std::string subcategory = "");
    explicit DetailedResult(const apimsg::ResultCode& result);

    bool operator==(const DetailedResult&) const = default;

    int code = 0;  // 0 for success
    std::string description = "Success";
    std::string source = "local";
    std::string category = "UNCLASSIFIED";
    std::string subcategory;
};

// "OK", or the code with the description and the source.
std::ostream& operator<<(std::ostream& stream, const DetailedResult& result);

}  // namespace Tarnwell
