// What an application says in a request label of the features that it uses. It travels as an option of the header.
#pragma once

#include <string>
#include <string_view>

namespace Tarnwell {

// The values of the label's lines "FeatureUsage//value", joined by '&'. One that holds a '&' is logged and left out.
std::string extractFeatureUsage(std::string_view label);

}  // namespace Tarnwell
