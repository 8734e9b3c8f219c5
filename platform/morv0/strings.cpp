/*
 * Formats text for both string types through FormatText, which prints under a neutral locale.
 * CBufferString's functions all end in Append, the one place where the capacity is applied.
 */
#include "morv0/strings.h"

#include "morv0/neutral_locale.h"

#include <algorithm>
#include <cstdio>

std::string FormatText(const char* format, va_list arguments) {
    const NeutralLocale locale;
    char buffer[512];
    va_list again;
    // The first vsnprintf uses up the arguments, so a second pass needs its own copy.
    va_copy(again, arguments);
    const int length = vsnprintf(buffer, sizeof(buffer), format, arguments);
    std::string text;
    // The length leaves out the terminator: 511 characters fit the buffer, 512 need the second
    // pass. A negative length, an error, leaves the text empty.
    if (length >= int(sizeof(buffer))) {
        text.resize(length);
        vsnprintf(text.data(), text.size() + 1, format, again);
    } else if (length > 0) {
        text.assign(buffer, length);
    }
    va_end(again);
    return text;
}

void CUtlString::Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    *this = FormatText(format, arguments);
    va_end(arguments);
}

CUtlString CUtlString::CreateFormatted(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    CUtlString text = FormatText(format, arguments);
    va_end(arguments);
    return text;
}

bool CBufferString::Set(std::string_view text) {
    const std::string copy(text); // it may be a part of this one
    clear();
    return Append(copy);
}

bool CBufferString::Append(std::string_view text) {
    // One character is set aside for a terminator: a capacity of 8 with 5 characters held leaves
    // room for 2. The min keeps the unsigned subtraction from wrapping.
    const size_t room = m_nCapacity > 0 ? m_nCapacity - 1 - std::min<size_t>(size(), m_nCapacity - 1) : text.size();
    append(text.substr(0, room));
    return text.size() <= room;
}

bool CBufferString::Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    // The text is complete before Set clears this string, so the arguments may point into it.
    return Set(text);
}

bool CBufferString::AppendFormat(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    return Append(text);
}
