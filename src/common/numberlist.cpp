/*
 * Joins integers with single blanks and reads lists token by token; ParseFloatList fills a span of
 * fixed size, while the result of ParseIntList grows with the text.
 */
#include "common/numberlist.h"

#include "morv0/parse.h"
#include "morv0/tokenizer.h"

std::string FormatIntList(std::span<const int32_t> values) {
    std::string text;
    for (const int32_t value : values) {
        if (!text.empty()) text += ' ';
        text += std::to_string(value);
    }
    return text;
}

void ParseFloatList(TextView text, std::span<float> out) {
    CTextTokenizer tokens(text);
    CTextToken token;
    // Room is checked first, so tokens beyond the span stay unread.
    for (size_t i = 0; i < out.size() && tokens.NextToken(&token); ++i)
        out[i] = K_StringToFloat32(token.GetText(), out[i]);
}

CUtlVector<int32_t> ParseIntList(TextView text) {
    CUtlVector<int32_t> values;
    CTextTokenizer tokens(text);
    for (CTextToken token; tokens.NextToken(&token);) values.AddToTail(K_StringToInt32(token.GetText()));
    return values;
}
