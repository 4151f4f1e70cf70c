// A compiled regular expression in Perl's syntax, where std::regex would follow the host program's locale and could use
// up the stack. Every match is limited: no pattern and text can keep it busy for long.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct pcre2_real_code_8;

namespace Tarnwell::a_pcre2 {

class RegEx {
public:
    // Flags are the options of PCRE2's compiler. This one lets "$" match at the very end only, and not also before a
    // last line feed.
    static const uint32_t dollarEndOnly;

    using Range = std::pair<size_t, size_t>;  // offset and length; a group that took no part has offset npos

    // 0, or -1 for a pattern that is no regular expression: then the outputs that are given say why, and where in the
    // pattern. What was prepared before is gone in either case.
    [[nodiscard]] int prepare(std::string* errorMessage, size_t* errorOffset, std::string_view pattern,
                              uint32_t flags = 0);
    void clear() { d_code.reset(); }
    bool isPrepared() const { return d_code != nullptr; }

    // For prepared expressions only, from any number of threads. 0 if the subject matches at or after the start offset,
    // -1 if it doesn't, 1 if the limit was reached before that was known. The result is the whole match, or the whole
    // match followed by every capture group.
    [[nodiscard]] int match(std::string_view subject, size_t startOffset = 0) const;
    [[nodiscard]] int match(Range* result, std::string_view subject, size_t startOffset = 0) const;
    [[nodiscard]] int match(std::vector<Range>* result, std::string_view subject, size_t startOffset = 0) const;

    int numSubpatterns() const;
    int subpatternIndex(const char* name) const;  // -1 if no capture group has that name

private:
    struct FreeCode {
        void operator()(pcre2_real_code_8* code) const;
    };

    int match(Range* results, size_t numResults, std::string_view subject, size_t startOffset) const;

    std::unique_ptr<pcre2_real_code_8, FreeCode> d_code;
};

}  // namespace Tarnwell::a_pcre2
