#pragma once
// Element documents as text.

#include "datamodel/encodings.h"

#include <span>
#include <string>
#include <string_view>

// From version 3 on a prefix element may come first; before version 4 a type could be "type:linked type".
inline constexpr int KEYVALUES2_VERSION = 4;

// The tokens of a text: "text", {, }, [, ] and commas, with white space and // comments between them.
class KeyValues2Tokens {
public:
    explicit KeyValues2Tokens(std::string_view data, size_t start = 0) : m_Data(data), m_nPosition(start) {}

    enum Kind : char { End = 0, Invalid = '?', Text = '"' }; // others are the character itself
    struct Token {
        char kind = End;
        std::string_view text = {}; // between its quotation marks, with its escapes; invalid: all behind its beginning
        bool HasEscapes() const { return text.find('\\') != std::string_view::npos; }
        std::string Unescape() const { return GetCStringCharConversion()->FromDelimited(text); }
    };
    Token Next();
    int GetLine() const; // where the last one ended

private:
    const std::string_view m_Data;
    size_t m_nPosition;
};
inline constexpr const char* UNENDED_TEXT = "Unexpected EOF in quoted string";

// For errors of readers: the types of the elements that are open, and in brackets those of the last ones below them.
std::string DescribeTypeTrail(std::span<const std::string_view> types, size_t openCount);

bool WriteKeyValues2Document(CUtlBuffer& buffer, CDmElement* root, KeyValues2Mode mode);
bool ReadKeyValues2Document(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root);
