/*
 * Cuts a text into tokens on demand. ScanToken skips white space and comments, finds the end of
 * one token and appends it to m_Queue; Fill repeats that until enough are queued, which lets the
 * peeking functions look ahead without consuming. NextToken moves the front of the queue into
 * m_Current, from whose end Reset scans again. Tokens point into the caller's text, which must
 * therefore outlive them. SetText starts over, options included, so options are set after it.
 */
#include "morv0/tokenizer.h"

#include <algorithm>
#include <limits>

constexpr std::string_view kTripleQuote = "\"\"\"";

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }
static bool IsLetter(char c) { return LowerChar(c) >= 'a' && LowerChar(c) <= 'z'; }
static bool IsHexDigit(char c) { return IsDigit(c) || (LowerChar(c) >= 'a' && LowerChar(c) <= 'f'); }
// Bytes from 0x80 on count too.
static bool IsControlOrBlank(char c) { return static_cast<signed char>(c) <= ' '; }

// --- Questions for any text ---

bool IsNumberText(TextView text) {
    // Tests the characters, not their order: "1-" or "E" passes too.
    return !text.empty() && text.find_first_not_of("0123456789+-.Ee") == std::string_view::npos;
}

bool IsIntegerText(TextView text) {
    if (text.empty()) return false;
    if (text[0] == '+' || text[0] == '-') text.remove_prefix(1);
    return std::ranges::all_of(text, IsDigit);
}

bool ParseNanInf(TextView text, double* value) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    static constexpr std::pair<std::string_view, double> kValues[]{{"nan", std::numeric_limits<double>::quiet_NaN()},
                                                                   {"inf", kInfinity},
                                                                   {"+inf", kInfinity},
                                                                   {"-inf", -kInfinity}};
    for (const auto& [name, number] : kValues)
        if (K_stricmp_fast(text, name) == 0) return *value = number, true;
    return false;
}

std::string UnescapeString(TextView text, bool escapes) {
    if (text.size() >= 6 && text.starts_with(kTripleQuote) && text.ends_with(kTripleQuote)) {
        std::string lines = ReplaceText(text.substr(3, text.size() - 6), "\r\n", "\n");
        // Drops the line break after the opening quotes and the one before the closing quotes. An
        // empty string has a single one, so the text is tested again before the second goes.
        if (!lines.empty()) lines.erase(0, 1);
        if (!lines.empty()) lines.pop_back();
        return ReplaceText(lines, "\\\"\"\"", kTripleQuote);
    }
    std::string result;
    bool escaped = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if ((c == '"' || c == '\'') && (i == 0 || i == text.size() - 1)) continue;
        if (escapes && !escaped && c == '\\') {
            escaped = true;
            continue;
        }
        // An escaped character other than n or t stands for itself, so \q gives q and two
        // backslashes give one.
        result += escaped && c == 'n' ? '\n' : escaped && c == 't' ? '\t' : c;
        escaped = false;
    }
    return result;
}

// --- Tokens ---

std::string CTextToken::GetUnescapedText() const { return UnescapeString(GetText()); }

bool CTextToken::Matches(TextView text, bool caseSensitive) const {
    return caseSensitive ? GetText() == text : K_stricmp_fast(GetText(), text) == 0;
}

bool CTextToken::IsQuoted() const {
    const std::string_view text = GetText();
    return text.size() >= 2 && text.front() == '"' && text.back() == '"';
}

bool CTextToken::IsNumber() const { return IsNumberText(GetText()); }
bool CTextToken::IsInteger() const { return IsIntegerText(GetText()); }

bool CTextToken::IsIdentifier() const {
    const std::string_view text = GetText();
    const auto allowed = [](char c) { return IsLetter(c) || IsDigit(c) || c == '.' || c == ':' || c == '_'; };
    return !text.empty() && !IsDigit(text[0]) && std::ranges::all_of(text, allowed);
}

// --- Scanning ---

void CTextTokenizer::SetText(TextView text, TextView name) {
    *this = {};
    m_Text = text.substr(0, text.find('\0'));
    m_Name = CUtlString(name);
    m_pCursor = m_pKnownPosition = m_Text.data();
    m_pEnd = m_Text.data() + m_Text.size();
    Reset(" \t\n\r");
}

void CTextTokenizer::Reset(std::string_view breakCharacters) {
    m_Queue.clear();
    // Goes back to the end of the last token read, because the queued tokens were cut with the old
    // break characters.
    m_pCursor = m_Current.m_pEnd ? m_Current.m_pEnd : m_Text.data();
    m_BreakCharacters.reset();
    for (const char c : breakCharacters) m_BreakCharacters.set(uint8_t(c));
}

const char* CTextTokenizer::Find(std::string_view text, const char* from) const {
    const size_t at = Rest(from).find(text);
    return at == std::string_view::npos ? nullptr : from + at;
}

bool CTextTokenizer::SkipComment() {
    const std::string_view rest = Rest(m_pCursor);
    if (rest.starts_with("/*") && rest.size() >= 4) {
        const char* end = Find("*/", m_pCursor + 2);
        if (!end) AddError("No closing */ before end of file", m_pEnd);
        m_pCursor = end ? end + 2 : m_pEnd;
        return true;
    }
    if (!rest.starts_with("//")) return false;
    // A backslash at the end of a line continues the comment.
    for (const char* lineEnd = m_pCursor; (lineEnd = Find("\n", lineEnd)); ++lineEnd) {
        const std::string_view before(m_pCursor, lineEnd - m_pCursor);
        if (before.ends_with('\\') || before.ends_with("\\\r")) continue;
        m_pCursor = lineEnd + 1;
        return true;
    }
    m_pCursor = m_pEnd;
    return true;
}

// The cursor stands after the first quote; the other two and a line break follow.
void CTextTokenizer::SkipMultiLineString() {
    // Find can't fail here, as ScanToken saw the line break before it called.
    m_pCursor = Find("\n", m_pCursor) + 1;
    // An empty string closes right after its first line break, which the search below would miss
    // since it starts behind that break.
    if (Rest(m_pCursor).starts_with(kTripleQuote)) {
        m_pCursor += kTripleQuote.size();
        return;
    }
    for (const char* end = m_pCursor; (end = Find("\n\"\"\"", end)); ++end) {
        const std::string_view before(m_pCursor, end - m_pCursor);
        if (before.ends_with('\\') || before.ends_with("\\\r")) continue;
        m_pCursor = end + 1 + kTripleQuote.size();
        return;
    }
    // Not closed: the rest of the text becomes the token, and no error is added.
    m_pCursor = m_pEnd;
}

void CTextTokenizer::SkipQuotedString(char quote) {
    bool reported = false;
    for (bool escaped = false; m_pCursor < m_pEnd;) {
        const char c = *m_pCursor++;
        if (escaped) {
            // An escaped CR LF counts as one character; otherwise the LF would be reported as a
            // bare line break.
            if (c == '\r' && m_pCursor < m_pEnd && *m_pCursor == '\n') ++m_pCursor;
            escaped = false;
        } else if (c == quote) {
            return;
        } else if (c == '\\' && m_Options.escapes) {
            escaped = true;
        } else if ((c == '\r' || c == '\n') && !reported) {
            AddError("Newline in string literal", m_pCursor);
            reported = true;
        }
    }
}

void CTextTokenizer::SkipWord() {
    for (; m_pCursor < m_pEnd; ++m_pCursor) {
        // ScanToken has already taken the word's first character, so there is one to look back at.
        const char c = *m_pCursor, previous = m_pCursor[-1];
        if (m_BreakCharacters[uint8_t(c)]) return;
        if (c == '"' && previous != '\\') return;
        // With digit separators on, 1'000 stays one word; without them it becomes 1 and '000.
        if (c == '\'' && previous != '\\' && !(m_Options.digitSeparators && IsHexDigit(previous))) return;
        if (m_Options.controlCharactersEndWords && IsControlOrBlank(c)) return;
    }
}

bool CTextTokenizer::ScanToken() {
    // Set before anything is skipped, so it marks where the white space and comments before the
    // token begin.
    CTextToken token{.m_pLeading = m_pCursor};
    do {
        if (m_Options.skipWhitespace) m_pCursor = std::find_if_not(m_pCursor, m_pEnd, IsWhitespaceChar);
    } while (m_Options.skipComments && SkipComment());
    if (m_pCursor == m_pEnd) return false;

    token.m_pStart = m_pCursor;
    // One character is taken in any case, so scanning moves on; a break or control character is a
    // token by itself.
    const char c = *m_pCursor++;
    const bool quote = c == '"' || c == '\'';
    const std::string_view rest = Rest(m_pCursor);
    // Three quotes open a multi-line string only with a line break after them.
    if (m_Options.quotedStrings && c == '"' && (rest.starts_with("\"\"\n") || rest.starts_with("\"\"\r\n"))) {
        SkipMultiLineString();
    } else if (m_Options.quotedStrings && quote) {
        SkipQuotedString(c);
    } else if (!m_BreakCharacters[uint8_t(c)] && !quote &&
               !(m_Options.controlCharactersEndWords && IsControlOrBlank(c))) {
        SkipWord();
    }
    token.m_pEnd = m_pCursor;
    token.m_nIndex = m_nCounter++;
    m_Queue.push_back(token);
    return true;
}

bool CTextTokenizer::Fill(int count) {
    while (int(m_Queue.size()) < count)
        if (!ScanToken()) return false;
    return true;
}

// --- Reading ---

bool CTextTokenizer::NextToken(CTextToken* token) {
    if (!Fill(1)) return false;
    m_Current = m_Queue.front();
    m_Queue.pop_front();
    if (token) *token = m_Current;
    return true;
}

bool CTextTokenizer::PeekToken(int index, CTextToken* token) {
    if (!Fill(index + 1)) return false;
    if (token) *token = m_Queue[index];
    return true;
}

bool CTextTokenizer::PeekMatches(int index, TextView text, bool caseSensitive) {
    return Fill(index + 1) && m_Queue[index].Matches(text, caseSensitive);
}

bool CTextTokenizer::PeekIsIdentifier(int index) { return Fill(index + 1) && m_Queue[index].IsIdentifier(); }

bool CTextTokenizer::Expect(TextView text, bool caseSensitive) {
    // Takes the token only on a match, so a caller can try one text after another.
    return PeekMatches(0, text, caseSensitive) && NextToken();
}

bool CTextTokenizer::ExpectIdentifier(CTextToken* token) { return PeekIsIdentifier(0) && NextToken(token); }

bool CTextTokenizer::SkipUntil(TextView text, bool caseSensitive, CTextToken* skipped) {
    CTextToken range;
    PeekToken(0, &range);
    range.m_nIndex = -1;
    while (HasMoreTokens()) {
        // Set before Expect takes the token away. The range thus ends where the match starts,
        // white space before it included.
        range.m_pEnd = m_Queue.front().m_pStart;
        if (Expect(text, caseSensitive)) {
            if (skipped) *skipped = range;
            return true;
        }
        NextToken();
    }
    return false;
}

CTextTokenizer::Balance CTextTokenizer::ReadBalanced(TextView open, TextView close, CTextToken* range) {
    if (!PeekMatches(0, open, false)) return NOT_OPEN;
    CTextToken token;
    NextToken(&token);
    *range = {token.m_pLeading, token.m_pStart, m_pEnd, -1};
    // "( a (b) )" takes the depth from 1 to 2, to 1 and to 0. If the text ends first, the range
    // reaches the end of the text.
    for (int depth = 1; depth > 0;) {
        if (!NextToken(&token)) return NEVER_CLOSED;
        depth += token.Matches(open, false) ? 1 : token.Matches(close, false) ? -1 : 0;
    }
    // Up to the next token, so white space and comments that follow the closing one are included.
    range->m_pEnd = GetNextTokenStart();
    return BALANCED;
}

// --- Positions ---

const char* CTextTokenizer::GetNextTokenLeadingPosition() {
    if (HasMoreTokens()) return m_Queue.front().m_pLeading;
    // White space behind the last token is not counted: this is the end of that token, or the
    // text's beginning before any was read.
    return m_Current.m_pEnd ? m_Current.m_pEnd : m_Text.data();
}

const char* CTextTokenizer::GetNextTokenStart() { return HasMoreTokens() ? m_Queue.front().m_pStart : m_pEnd; }

LineColumn_t CTextTokenizer::GetLineColumn(const char* position) {
    if (!position || position < m_Text.data() || position > m_pEnd) return {};
    // Counts line breaks only between the last position asked for and this one, in either
    // direction, which keeps questions about nearby places cheap.
    if (position >= m_pKnownPosition) {
        m_nKnownLine += int(std::count(m_pKnownPosition, position, '\n'));
    } else {
        m_nKnownLine -= int(std::count(position, m_pKnownPosition, '\n'));
    }
    m_pKnownPosition = position;
    const std::string_view before(m_Text.data(), position - m_Text.data());
    // On the first line rfind gives npos, which wraps to 0 with the 1 added. In "a\n b\nc" offset
    // 3 has its line break at 1, so the column is 3 - 2 + 1 = 2. Columns count bytes.
    return {m_nKnownLine, int(before.size() - (before.rfind('\n') + 1)) + 1};
}
