#include "a_pcre2_regex.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <new>

namespace Tarnwell::a_pcre2 {
namespace {

constexpr uint32_t matchLimit = 10'000'000;

template <class T, auto free>
struct Free {
    void operator()(T* object) const { free(object); }
};
template <class T, auto free>
using Owned = std::unique_ptr<T, Free<T, free>>;

pcre2_match_context* matchContext() {
    static pcre2_match_context* const context = [] {
        pcre2_match_context* const created = pcre2_match_context_create(nullptr);
        if (!created) throw std::bad_alloc();
        pcre2_set_match_limit(created, matchLimit);
        return created;
    }();
    return context;
}

}  // namespace

const uint32_t RegEx::dollarEndOnly = PCRE2_DOLLAR_ENDONLY;

void RegEx::FreeCode::operator()(pcre2_real_code_8* code) const { pcre2_code_free(code); }

int RegEx::prepare(std::string* errorMessage, size_t* errorOffset, std::string_view pattern, uint32_t flags) {
    int error = 0;
    size_t offset = 0;
    const auto text = reinterpret_cast<PCRE2_SPTR>(pattern.empty() ? "" : pattern.data());
    d_code.reset(pcre2_compile(text, pattern.size(), flags, &error, &offset, nullptr));
    if (d_code) return 0;
    if (errorMessage) {
        char message[256] = "";
        pcre2_get_error_message(error, reinterpret_cast<PCRE2_UCHAR*>(message), sizeof message);
        *errorMessage = message;
    }
    if (errorOffset) *errorOffset = offset;
    return -1;
}

int RegEx::match(Range* results, size_t numResults, std::string_view subject, size_t startOffset) const {
    const Owned<pcre2_match_data, pcre2_match_data_free> data(pcre2_match_data_create(numResults, nullptr));
    if (!data) throw std::bad_alloc();
    const auto text = reinterpret_cast<PCRE2_SPTR>(subject.empty() ? "" : subject.data());
    const int rc = pcre2_match(d_code.get(), text, subject.size(), startOffset, 0, data.get(), matchContext());
    if (rc == PCRE2_ERROR_MATCHLIMIT || rc == PCRE2_ERROR_HEAPLIMIT) return 1;
    if (rc < 0) return -1;
    const size_t* const offsets = pcre2_get_ovector_pointer(data.get());
    for (size_t i = 0; i < numResults; ++i) results[i] = {offsets[2 * i], offsets[2 * i + 1] - offsets[2 * i]};
    return 0;
}

int RegEx::match(std::string_view subject, size_t startOffset) const {
    Range ignored;
    return match(&ignored, 1, subject, startOffset);
}

int RegEx::match(Range* result, std::string_view subject, size_t startOffset) const {
    return match(result, 1, subject, startOffset);
}

int RegEx::match(std::vector<Range>* result, std::string_view subject, size_t startOffset) const {
    std::vector<Range> ranges(size_t(numSubpatterns()) + 1);
    const int rc = match(ranges.data(), ranges.size(), subject, startOffset);
    if (rc == 0) *result = std::move(ranges);
    return rc;
}

int RegEx::numSubpatterns() const {
    uint32_t count = 0;
    pcre2_pattern_info(d_code.get(), PCRE2_INFO_CAPTURECOUNT, &count);
    return int(count);
}

int RegEx::subpatternIndex(const char* name) const {
    const int index = pcre2_substring_number_from_name(d_code.get(), reinterpret_cast<PCRE2_SPTR>(name));
    return index > 0 ? index : -1;
}

}  // namespace Tarnwell::a_pcre2
