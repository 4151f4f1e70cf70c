#include "qutl_severity.h"

#include <iterator>

#include "qenb_stringutil.h"

namespace Tarnwell::qutl {

namespace {

constexpr int STEP = Severity::FATAL;
constexpr const char* s_names[] = {"OFF", "FATAL", "ERROR", "WARN", "INFO", "DEBUG", "TRACE", "NONE"};
static_assert(std::size(s_names) == Severity::NONE / STEP + 1);

}  // namespace

const char* Severity::toAscii(int severity) {
    return severity >= OFF && severity <= NONE && severity % STEP == 0 ? s_names[severity / STEP] : "(* UNKNOWN *)";
}

int Severity::fromAscii(Level* result, std::string_view name) {
    for (int level = OFF; level <= NONE; level += STEP) {
        if (!qenb::StringUtil::areEqualCaseless(name, toAscii(level))) continue;
        *result = Level(level);
        return 0;
    }
    return -1;
}

}  // namespace Tarnwell::qutl
