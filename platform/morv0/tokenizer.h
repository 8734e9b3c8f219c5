#pragma once
// Cuts a text into words, numbers, quoted strings and single characters, for parsers written by hand.
//
// White space and comments are skipped. Nothing stops at malformed text: errors are collected with their position.
// Tokens are ranges of the caller's text, which must outlive them.

#include "morv0/text.h"

#include <bitset>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

struct CTextToken {
    const char* m_pLeading = nullptr; // where the white space and comments before the token begin
    const char* m_pStart = nullptr;
    const char* m_pEnd = nullptr; // one past the last character
    int m_nIndex = -1;            // counted from 0 in its text; -1 for a range of several tokens

    std::string_view GetText() const { return {m_pStart, size_t(m_pEnd - m_pStart)}; }
    // Without quotes and escapes.
    std::string GetUnescapedText() const;
    bool Matches(TextView text, bool caseSensitive) const;
    bool IsQuoted() const;
    bool IsNumber() const;
    bool IsInteger() const;
    // Letters, digits after the first character, and any of ".:_".
    bool IsIdentifier() const;
};

struct TokenizerError_t {
    CUtlString m_Message;
    const char* m_pPosition;
};

struct LineColumn_t {
    int m_nLine = 0; // from 1; 0 for a position outside the text
    int m_nColumn = 0;
    bool operator==(const LineColumn_t&) const = default;
};

class CTextTokenizer {
public:
    CTextTokenizer() = default;
    // The name is for messages; "(None)" is usual where there is no file. The text ends at its first zero byte.
    explicit CTextTokenizer(TextView text, TextView name = "(None)") { SetText(text, name); }
    void SetText(TextView text, TextView name);

    const CUtlString& GetName() const { return m_Name; }
    const std::vector<TokenizerError_t>& GetErrors() const { return m_Errors; }

    // Characters that end words and are tokens themselves, instead of those before. Continues after the last token.
    void Reset(std::string_view breakCharacters);

    struct Options {
        bool quotedStrings = true;
        bool skipComments = true;
        bool skipWhitespace = true;
        bool controlCharactersEndWords = true; // blanks and characters from 0x80 on count as such
        bool escapes = true;                   // backslashes in quoted strings
        bool digitSeparators = false;          // the apostrophe in 1'000 ends no word
    };
    Options m_Options;

    // --- Reading. False at the end of the text; what peeks or expects consumes nothing then ---

    bool HasMoreTokens() { return Fill(1); }
    bool NextToken(CTextToken* token = nullptr);
    // The token after `index` others.
    bool PeekToken(int index, CTextToken* token = nullptr);
    bool PeekMatches(int index, TextView text, bool caseSensitive);
    bool PeekIsIdentifier(int index);
    // Consumes the next token if it is this one.
    bool Expect(TextView text, bool caseSensitive);
    bool ExpectIdentifier(CTextToken* token);
    // Consumes all tokens up to and including the text. `skipped` is what lies before it.
    bool SkipUntil(TextView text, bool caseSensitive, CTextToken* skipped = nullptr);

    enum Balance { NOT_OPEN, BALANCED, NEVER_CLOSED };
    // Consumes a group with the groups in it. The range ends where the token after the group begins.
    Balance ReadBalanced(TextView open, TextView close, CTextToken* range);

    // --- Positions ---

    const char* GetNextTokenLeadingPosition();
    const char* GetNextTokenStart();
    LineColumn_t GetLineColumn(const char* position);
    LineColumn_t GetNextTokenLineColumn() { return GetLineColumn(GetNextTokenStart()); }

private:
    bool Fill(int count); // makes sure that so many tokens are queued
    bool ScanToken();
    bool SkipComment();
    void SkipMultiLineString();
    void SkipQuotedString(char quote);
    void SkipWord();
    const char* Find(std::string_view text, const char* from) const;
    std::string_view Rest(const char* from) const { return {from, size_t(m_pEnd - from)}; }
    void AddError(const char* message, const char* position) { m_Errors.push_back({message, position}); }

    std::string_view m_Text;
    const char* m_pCursor = nullptr;
    const char* m_pEnd = nullptr;
    std::deque<CTextToken> m_Queue;
    CTextToken m_Current;
    CUtlString m_Name;
    std::vector<TokenizerError_t> m_Errors;
    std::bitset<256> m_BreakCharacters;
    int m_nCounter = 0;
    // GetLineColumn continues from the position it was last asked for.
    const char* m_pKnownPosition = nullptr;
    int m_nKnownLine = 1;
};

// --- The same questions for any text ---

bool IsNumberText(TextView text);
bool IsIntegerText(TextView text);
// "nan", "inf", "+inf" and "-inf" in any case.
bool ParseNanInf(TextView text, double* value);
// Without its quotes: a text between triple quotes keeps everything but the line breaks next to them. Elsewhere a
// backslash makes \n and \t, and any other character stand for itself, unless escapes are off.
std::string UnescapeString(TextView text, bool escapes = true);
