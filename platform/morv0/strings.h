#pragma once
// The two text types.
//
// CUtlString is a text that is kept: a member, a result. CBufferString is a text that is being built: the
// out parameter of the host's interfaces, optionally with a fixed capacity, which then drops what doesn't fit.
// Both are std::strings, so everything that takes a std::string or a std::string_view takes them. A null
// pointer reads as the empty text, and letter case means ASCII letters only, whatever the locale.

#include <cstdarg>
#include <functional>
#include <string>
#include <string_view>

class CUtlString : public std::string {
public:
    CUtlString() = default;
    CUtlString(const char* text) : std::string(text ? text : "") {}
    CUtlString(const char* text, size_t length) : std::string(text ? text : "", text ? length : 0) {}
    CUtlString(std::string_view text) : std::string(text) {}
    CUtlString(std::string text) : std::string(std::move(text)) {}
    CUtlString& operator=(const char* text) { return assign(text ? text : ""), *this; }
    CUtlString& operator=(std::string_view text) { return assign(text), *this; }
    CUtlString& operator=(std::string text) { return std::string::operator=(std::move(text)), *this; }

    const char* Get() const { return c_str(); }
    bool IsEmpty() const { return empty(); }
    int Length() const { return int(size()); }

    // printf's formats. Numbers come out the same under every locale.
    [[gnu::format(printf, 2, 3)]] void Format(const char* format, ...);
    [[gnu::format(printf, 1, 2)]] static CUtlString CreateFormatted(const char* format, ...);
};

class CBufferString : public std::string {
public:
    CBufferString() = default;
    explicit CBufferString(std::string_view text) : std::string(text) {}
    // At most `capacity - 1` characters are kept.
    static CBufferString WithCapacity(int capacity) {
        CBufferString buffer;
        buffer.m_nCapacity = capacity;
        return buffer;
    }

    const char* Get() const { return c_str(); }
    bool IsEmpty() const { return empty(); }
    int Length() const { return int(size()); }

    // Each returns false when a fixed capacity cut the text.
    bool Set(std::string_view text);
    bool Append(std::string_view text);
    [[gnu::format(printf, 2, 3)]] bool Format(const char* format, ...);
    [[gnu::format(printf, 2, 3)]] bool AppendFormat(const char* format, ...);

private:
    int m_nCapacity = 0; // 0 grows without a limit
};

// vsnprintf into a string, with a decimal point under every locale.
std::string FormatText(const char* format, va_list arguments);

template <> struct std::hash<CUtlString> : std::hash<std::string_view> {};
