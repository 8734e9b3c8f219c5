/*
 * Reads numbers from text and writes them back, whatever the user's locale. ScanNumber does the
 * groundwork: it skips white space, takes the sign, and leaves the digits to ScanInteger or
 * ScanFloat. On it rest the lenient readers, which take the number at the beginning and ignore
 * what follows, and the strict ones, which use IsWholeNumber to demand that nothing else is there.
 * StringToNumber is strict, falls back on a default and reports trouble to a listener if there is
 * one.
 */
#include "morv0/parse.h"

#include "morv0/neutral_locale.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <utility>

// --- Reports ---

static void Report(IErrorListener& listener, ErrorSeverity severity, const char* format, va_list arguments) {
    // Takes a va_list because the arguments of one variadic function can't be passed on to
    // another.
    ErrorRecord_t error;
    error.m_Message.Set(FormatText(format, arguments));
    error.m_nSeverity = severity;
    listener.ReportError(error);
}

void IErrorListener::ReportFormattedError(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Report(*this, SEVERITY_ERROR, format, arguments);
    va_end(arguments);
}

void K_StringParseError(IErrorListener* listener, const char* format, ...) {
    if (!listener) return;
    va_list arguments;
    va_start(arguments, format);
    Report(*listener, SEVERITY_WARNING, format, arguments);
    va_end(arguments);
}

// --- Texts that begin with a number ---

static bool IsWordCharacter(char c) {
    return (LowerChar(c) >= 'a' && LowerChar(c) <= 'z') || (c >= '0' && c <= '9') || c == '_';
}

// `fits` tells whether T holds the number unchanged.
template <class T>
static const char* ScanInteger(const char* begin, const char* end, bool negative, T& value, bool& fits) {
    // The sign is already taken, and from_chars accepts none for an unsigned type, so "--5" is no
    // number. The whole range is read as 64 bits and cut to T at the end.
    uint64_t magnitude = 0;
    std::from_chars_result result{begin, std::errc::invalid_argument};
    if (end - begin > 2 && begin[0] == '0' && LowerChar(begin[1]) == 'x')
        result = std::from_chars(begin + 2, end, magnitude, 16);
    // "0x" without a hexadecimal digit after it is read as a decimal 0 that ends before the x. A
    // hexadecimal number that is too long doesn't come here, as its error is a different one.
    if (result.ec == std::errc::invalid_argument) result = std::from_chars(begin, end, magnitude);
    if (result.ec == std::errc::invalid_argument) return nullptr;

    constexpr uint64_t kSmallest = uint64_t(1) << 63;
    const bool tooLong = result.ec != std::errc() || (negative && magnitude > kSmallest);
    // On overflow from_chars leaves the magnitude alone, so it is set to the limit. The result
    // pointer is still behind the last digit.
    if (tooLong) magnitude = negative ? kSmallest : UINT64_MAX;
    // Wraps instead of clamping: "300" as int8_t gives 44 and "-1" as uint8_t gives 255, both with
    // `fits` false.
    value = T(negative ? 0 - magnitude : magnitude);
    fits = !tooLong && (negative ? std::in_range<T>(int64_t(0 - magnitude)) : std::in_range<T>(magnitude));
    return result.ptr;
}

template <class T> static const char* ScanFloat(const char* begin, const char* end, bool negative, T& value) {
    T magnitude = 0;
    const auto [last, error] = std::from_chars(begin, end, magnitude);
    // For floating point from_chars takes a minus itself, so a second sign as in "+-5" has to be
    // refused here.
    if (error == std::errc::invalid_argument || *begin == '-') return nullptr;
    // "info" is a word and no infinity.
    if (LowerChar(*begin) >= 'a' && last != end && IsWordCharacter(*last)) return nullptr;
    // from_chars gives no value in this case, but strtod does: 1e400 becomes infinity. It needs a
    // terminated text, hence the copy, and a fixed locale, or the decimal point might not be
    // understood.
    if (error == std::errc::result_out_of_range) // infinity, 0 or next to it
        magnitude = T(strtod_l(std::string(begin, last).c_str(), nullptr, NeutralLocale::Get()));
    value = negative ? -magnitude : magnitude;
    return last;
}

// Returns how many characters were used, with leading white space and sign, or 0 if there is no
// number; then `value` is untouched. `fits` is only set for integers, so whoever reads it for
// other types must set it first.
template <class T> static size_t ScanNumber(std::string_view text, T& value, bool& fits) {
    const char* begin = std::find_if_not(text.data(), text.data() + text.size(), IsWhitespaceChar);
    const char* const end = text.data() + text.size();
    const bool negative = begin != end && *begin == '-';
    if (begin != end && (*begin == '-' || *begin == '+')) ++begin;
    if (begin == end) return 0;
    const char* last;
    if constexpr (std::is_floating_point_v<T>) {
        last = ScanFloat(begin, end, negative, value);
    } else {
        last = ScanInteger(begin, end, negative, value, fits);
    }
    return last ? last - text.data() : 0;
}

template <class T> size_t ScanNumber(std::string_view text, T& value) {
    bool fits;
    return ScanNumber(text, value, fits);
}

// Stops at the first text that is no number and returns how many were read; the remaining values
// keep what they had. Only white space may separate them: "1 2 x" gives 2 numbers, "1,2" gives 1.
// A sign also begins a new one, so "1-2" is 1 and -2.
template <class T> static int ScanNumbers(std::string_view text, std::span<T> values) {
    int count = 0;
    for (T& value : values) {
        const size_t length = ScanNumber(text, value);
        if (length == 0) break;
        text.remove_prefix(length);
        ++count;
    }
    return count;
}

int ScanFloats(TextView text, std::span<float> values) { return ScanNumbers(text, values); }
int ScanInts(TextView text, std::span<int32_t> values) { return ScanNumbers(text, values); }

template <class T> static T NumberAtBeginning(std::string_view text) {
    // Stays 0 when there is no number: "12abc" gives 12, "abc" gives 0.
    T value = 0;
    ScanNumber(text, value);
    return value;
}

int32_t K_atoi(TextView text) { return NumberAtBeginning<int32_t>(text); }
double K_atof(TextView text) { return NumberAtBeginning<double>(text); }
float K_atofloat32(TextView text) { return NumberAtBeginning<float>(text); }

int K_sscanf(const char* text, const char* format, ...) {
    // vsscanf follows the thread's locale, so this has to live until the scan is done.
    const NeutralLocale locale;
    va_list arguments;
    va_start(arguments, format);
    const int count = vsscanf(text, format, arguments);
    va_end(arguments);
    return count;
}

// --- Whole texts ---

// Whether the text is one number and nothing else but white space.
template <class T> static bool IsWholeNumber(std::string_view text, T& value, bool& fits) {
    const size_t length = ScanNumber(text, value, fits);
    return length > 0 && std::all_of(text.begin() + length, text.end(), IsWhitespaceChar);
}

bool K_AppearsToBeANumber(TextView text) {
    double number;
    int64_t integer; // with 0x
    bool fits;
    // The double reads only the 0 of "0x1F", so the integer is tried as well. "inf", "nan" and
    // "1e400" are numbers to the scanner but not finite, and so are refused.
    return (IsWholeNumber(text, number, fits) && std::isfinite(number)) || IsWholeNumber(text, integer, fits);
}

template <class T>
T StringToNumber<T>::operator()(TextView text, T defaultValue, bool* ok, uint32_t options,
                                IErrorListener* listener) const {
    if (ok) *ok = true;
    const std::string word = TrimText(text);
    // Must begin as true, since the scan of a floating-point T doesn't set it and the test below
    // reads it.
    bool fits = true;
    double number;
    if constexpr (std::same_as<T, bool>) {
        if (K_stricmp_fast(word, "true") == 0) return true;
        if (K_stricmp_fast(word, "false") == 0) return false;
        if (IsWholeNumber(word, number, fits)) return number != 0;
    } else {
        T value;
        bool found = IsWholeNumber(word, value, fits);
        if constexpr (std::integral<T>) {
            // An integer may be written like a float. "1e3" stops the integer scan at the e, so it
            // is read again as the double 1000. "1.5" equals no integer, so its value is returned
            // with a warning.
            if (!found && IsWholeNumber(word, number, fits)) {
                found = true;
                value = TruncateTo<T>(number);
                fits = double(value) == number;
            }
        }
        // A loss is only reported: `ok` stays true and the changed value is returned, not the
        // default.
        if (found && !fits)
            K_StringParseError(listener,
                               "Cast of %s loses value information (returning %s)\n",
                               word.c_str(),
                               NumberToString(value).c_str());
        if (found) return value;
    }
    if (ok) *ok = false;
    // `options` changes nothing but the wording. Empty text ends here too.
    K_StringParseError(listener,
                       options == PARSE_ENUMERATOR ? "'%s' is neither a known name nor a number (returning %s)\n"
                                                   : "'%s' is not a number (returning %s)\n",
                       word.c_str(),
                       NumberToString(defaultValue).c_str());
    return defaultValue;
}

// --- Numbers to text ---

template <std::floating_point T> static std::string ShortestText(T value) {
    // The shortest text that reads back as the same value, at most 24 characters for a double.
    // to_chars writes no terminating zero, so its end pointer gives the length.
    char buffer[32];
    return std::string(buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr);
}

// Not passed on to the double version, which would write 0.1f as 0.10000000149011612.
std::string NumberToString(float value) { return ShortestText(value); }
std::string NumberToString(double value) { return ShortestText(value); }

// --- The types that the templates serve ---

template struct StringToNumber<bool>;
// The templates are defined in this file, so a number type that is used elsewhere needs a line
// below, or the program doesn't link. bool stands apart because it gets no ScanNumber.
#define NUMBER(T)                                                                                                      \
    template struct StringToNumber<T>;                                                                                 \
    template size_t ScanNumber(std::string_view, T&);
NUMBER(int8_t)
NUMBER(int16_t)
NUMBER(int32_t)
NUMBER(int64_t)
NUMBER(uint8_t)
NUMBER(uint16_t)
NUMBER(uint32_t)
NUMBER(uint64_t)
NUMBER(float)
NUMBER(double)
