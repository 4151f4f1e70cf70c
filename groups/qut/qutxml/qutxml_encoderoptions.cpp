/*
 * Finds an encoding style by name, ignoring case; an unknown name leaves the style unchanged.
 */
#include "qutxml_encoderoptions.h"

#include "qenb_stringutil.h"

namespace Tarnwell::qutxml {

int fromString(EncodingStyle* style, std::string_view name) {
    constexpr std::string_view PREFIX = "QIRXML_";
    // The prefix is optional: "qirxml_Pretty" loses seven characters and then matches PRETTY.
    if (qenb::StringUtil::areEqualCaseless(name.substr(0, PREFIX.size()), PREFIX)) name.remove_prefix(PREFIX.size());
    for (const EncodingStyle candidate : {EncodingStyle::COMPACT, EncodingStyle::PRETTY}) {
        if (!qenb::StringUtil::areEqualCaseless(name, qenat::toString(candidate))) continue;
        *style = candidate;
        return 0;
    }
    return -1;
}

}  // namespace Tarnwell::qutxml
