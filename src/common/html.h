#pragma once
// Reports are HTML, and name files and what stands in them:
//
//     report.Append(FormatHtml("<b>%s</b> refers to %s.<br>\n", fileName, reference));

#include "morv0/strings.h"
#include "morv0/text.h"

#include <type_traits>

// What of a text a reader of HTML would obey is shown: '<', '>' and '&'.
std::string EscapeHtml(TextView text);

// As printf has it. The texts among the values are escaped; the format isn't.
template <class... Values> CUtlString FormatHtml(const char* format, const Values&... values) {
    const auto escape = []<class Value>(const Value& value) {
        if constexpr (std::is_arithmetic_v<Value>)
            return value;
        else
            return EscapeHtml(value);
    };
    const auto pass = []<class Value>(const Value& value) {
        if constexpr (std::is_arithmetic_v<Value>)
            return value;
        else
            return value.c_str();
    };
    return CUtlString::CreateFormatted(format, pass(escape(values))...);
}
