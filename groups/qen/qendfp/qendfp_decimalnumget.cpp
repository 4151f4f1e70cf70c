/*
 * Reads a decimal in two steps. Scanner moves the characters of a number from the input into a
 * narrow, lower-case string without thousands separators, and fromText turns that string into an
 * encoded word. The do_get overloads share getValue and differ just in the width. The input may be
 * single-pass, so a character once taken cannot be given back: the scan decides on one character
 * at a time, and a failed read still consumes what it took.
 */
#include "qendfp_decimalnumget.h"

#include <cerrno>
#include <string>
#include <string_view>

#include "qendfp_text.h"

namespace Tarnwell::qendfp {
namespace {

// The longest text accepted, counted after separators and spaces are dropped.
constexpr size_t MAX_LENGTH = 510;

// Takes the characters of a number from the input. What follows it stays there.
template <class Character, class Iterator>
class Scanner {
public:
    // Keeps a reference to the caller's iterator, which therefore advances with the scan, and one
    // to a facet of the locale, which must outlive the scanner.
    Scanner(Iterator* in, Iterator end, const std::locale& locale)
        : d_in(*in),
          d_end(end),
          d_characters(std::use_facet<std::ctype<Character>>(locale)),
          d_separator(std::use_facet<std::numpunct<Character>>(locale).thousands_sep()) {}

    const std::string& text() const { return d_text; }

    bool scan() {
        // Spaces may follow the sign, as in "+ 1". Those in front of it are left to the sentry of
        // operator>>.
        if (next() == '+' || next() == '-') take();
        while (isNext(std::ctype_base::space)) ++d_in;
        const bool hasInteger = takeDigits(true);
        const bool hasPoint = next() == '.';
        if (hasPoint) take();
        const bool hasFraction = hasPoint && takeDigits(false);
        // Without digits only a word can follow, and not after a point: "." fails, while "-inf"
        // passes.
        if (!hasInteger && !hasFraction) return !hasPoint && takeWord(next() == 'i' ? "infinity" : "nan");
        if (next() == 'e') {
            take();
            if (next() == '+' || next() == '-') take();
            // An exponent needs a digit. "1e" fails instead of giving 1, because the e is already
            // gone from the input.
            if (!takeDigits(false)) return false;
        }
        return d_text.size() <= MAX_LENGTH;
    }

private:
    // In lower case; NUL at the end.
    char next() const { return d_in == d_end ? '\0' : d_characters.narrow(d_characters.tolower(*d_in), ' '); }
    bool isNext(std::ctype_base::mask kind) const { return d_in != d_end && d_characters.is(kind, *d_in); }

    void take() {
        // Stores up to 511 characters, one past the limit, so that scan() can tell a text that is
        // too long. The rest is still consumed, but takes no memory.
        if (d_text.size() <= MAX_LENGTH) d_text += next();
        ++d_in;
    }

    // Whether there were any. Separators may stand between them, and anywhere else, and are left out.
    bool takeDigits(bool skipsSeparators) {
        bool isAny = false;
        while (d_in != d_end) {
            if (isNext(std::ctype_base::digit)) {
                take();
                isAny = true;
            } else if (skipsSeparators && *d_in == d_separator) {
                ++d_in;
            } else {
                break;
            }
        }
        return isAny;
    }

    // The word, or its first three letters, and no letter behind it.
    bool takeWord(std::string_view word) {
        size_t length = 0;
        while (length < word.size() && next() == word[length]) take(), ++length;
        // "inf" and "infinity" pass, "infi" does not. A digit may follow, so "inf5" leaves the 5,
        // whereas "infnan" fails at the second word.
        return (length == word.size() || length == 3) && !isNext(std::ctype_base::alpha);
    }

    Iterator& d_in;
    const Iterator d_end;
    const std::ctype<Character>& d_characters;
    const Character d_separator;
    std::string d_text;
};

template <class Character, class Iterator, int WIDTH>
Iterator getValue(Iterator in, Iterator end, std::ios_base& stream, std::ios_base::iostate& error,
                  Decimal<WIDTH>& value) {
    // This copy keeps the facet alive that the scanner refers to.
    const std::locale locale = stream.getloc();
    Scanner<Character, Iterator> scanner(&in, end, locale);
    if (!scanner.scan()) {
        error = std::ios_base::failbit;
        return in;
    }
    uint32_t flags = 0;
    value.d_word = fromText<WIDTH>(scanner.text().c_str(), &flags);
    // The value is stored even so: "1e999" gives infinity. Mere rounding goes unreported.
    if (flags & (StatusFlags::e_OVERFLOW | StatusFlags::e_UNDERFLOW)) errno = ERANGE;
    return in;
}

}  // namespace

// A locale finds a facet by this id, one for each instantiation.
template <class Character, class InputIterator>
std::locale::id DecimalNumGet<Character, InputIterator>::id;

template <class Character, class InputIterator>
InputIterator DecimalNumGet<Character, InputIterator>::do_get(InputIterator in, InputIterator end,
                                                              std::ios_base& stream, std::ios_base::iostate& error,
                                                              Decimal_Type32& value) const {
    return getValue<Character>(in, end, stream, error, value);
}
template <class Character, class InputIterator>
InputIterator DecimalNumGet<Character, InputIterator>::do_get(InputIterator in, InputIterator end,
                                                              std::ios_base& stream, std::ios_base::iostate& error,
                                                              Decimal_Type64& value) const {
    return getValue<Character>(in, end, stream, error, value);
}
template <class Character, class InputIterator>
InputIterator DecimalNumGet<Character, InputIterator>::do_get(InputIterator in, InputIterator end,
                                                              std::ios_base& stream, std::ios_base::iostate& error,
                                                              Decimal_Type128& value) const {
    return getValue<Character>(in, end, stream, error, value);
}

// Match the extern declarations in the header.
template class DecimalNumGet<char>;
template class DecimalNumGet<wchar_t>;

}  // namespace Tarnwell::qendfp
