#pragma once
// Numbers to and from text, the same under every locale, and the listeners that hear what went wrong.

#include "morv0/text.h"

#include <concepts>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <type_traits>

// --- Reports ---

enum ErrorSeverity : int32_t {
    SEVERITY_WARNING = 1, // a number that lost something: the document still loads
    SEVERITY_ERROR = 2,
};

struct ErrorRecord_t {
    CBufferString m_Message;
    int32_t m_nSeverity = SEVERITY_ERROR;
    CUtlString m_File;   // empty when the error has no position
    int32_t m_nLine = 0; // 0 when not given
    int32_t m_nColumn = 0;
    void* m_pContext = nullptr; // an object that the error concerns
};

class IErrorListener {
public:
    virtual void ReportError(const ErrorRecord_t& error) = 0;
    // Appends where the listener currently is, such as a member path; false when there is nothing to say.
    virtual bool GetContextPath(CBufferString& path) = 0;

    // Reports an error without a position.
    [[gnu::format(printf, 2, 3)]] void ReportFormattedError(const char* format, ...);

protected:
    ~IErrorListener() = default;
};

// Reports what a conversion lost, as a warning. Nobody may be listening.
[[gnu::format(printf, 2, 3)]] void K_StringParseError(IErrorListener* listener, const char* format, ...);

// --- Whole texts ---

// What a number stands for; it changes the words of a report.
enum ParseOptions : uint32_t { PARSE_NUMBER = 2, PARSE_ENUMERATOR = 10 };

// The number that the text holds, with white space around it at most. Any other text gives the default, sets *ok to
// false and is reported. Integers may be written with 0x; a bool is "true" or "false" in any case, or a number.
//
// A number that doesn't fit the type is converted as a cast would, and reported too: "3.7" is 3, "300" as uint8 is 44.
template <class T> struct StringToNumber {
    T operator()(TextView text, T defaultValue = 0, bool* ok = nullptr, uint32_t options = PARSE_NUMBER,
                 IErrorListener* listener = nullptr) const;
};
inline constexpr StringToNumber<bool> K_StringToBool;
inline constexpr StringToNumber<int8_t> K_StringToInt8;
inline constexpr StringToNumber<int16_t> K_StringToInt16;
inline constexpr StringToNumber<int32_t> K_StringToInt32;
inline constexpr StringToNumber<int64_t> K_StringToInt64;
inline constexpr StringToNumber<uint8_t> K_StringToUint8;
inline constexpr StringToNumber<uint16_t> K_StringToUint16;
inline constexpr StringToNumber<uint32_t> K_StringToUint32;
inline constexpr StringToNumber<uint64_t> K_StringToUint64;
inline constexpr StringToNumber<float> K_StringToFloat32;
inline constexpr StringToNumber<double> K_StringToFloat64;

// --- Texts that begin with a number ---

// Reads the number at the beginning of the text, after white space, and returns the length of both; 0 when there is
// none, and then the value stays as it is. Integers that don't fit keep their low bits. Floats may be "nan" or "inf".
template <class T> size_t ScanNumber(std::string_view text, T& value);

// Reads as many numbers, with white space between them, as there are and fit: "%f %f %f". Returns how many.
int ScanFloats(TextView text, std::span<float> values);
int ScanInts(TextView text, std::span<int32_t> values);

// The number at the beginning of the text, or 0.
int32_t K_atoi(TextView text);
double K_atof(TextView text);
float K_atofloat32(TextView text);

// Whether the whole text is a number.
bool K_AppearsToBeANumber(TextView text);

// For formats with words in them. Give every %s a width.
[[gnu::format(scanf, 2, 3)]] int K_sscanf(const char* text, const char* format, ...);

// --- Numbers to text ---

// The shortest text that reads back as the same value.
std::string NumberToString(float value);
std::string NumberToString(double value);
std::string NumberToString(std::integral auto value) { return std::to_string(value); }

// --- Number to number ---

// Floating point to integer, defined for every value: towards zero, and 0x80000000 (0x8000000000000000 for 64 bits)
// for what doesn't fit. Types below 32 bits keep the low bits of the 32-bit result, uint32 those of the 64-bit one.
template <std::integral T> constexpr T TruncateTo(double value) {
    constexpr bool kWide = sizeof(T) == 8 || std::same_as<T, uint32_t>;
    using Integer = std::conditional_t<kWide, int64_t, int32_t>;
    constexpr double kLimit = kWide ? 0x1p63 : 0x1p31;
    if (std::same_as<T, uint64_t> && value >= kLimit && value < 2 * kLimit)
        return T(int64_t(value - kLimit)) + (uint64_t(1) << 63);
    return T(value > -kLimit - 1 && value < kLimit ? Integer(value) : std::numeric_limits<Integer>::min());
}
