/*
 * Holds a tree of named keys and converts it from and to text. Loading cuts the text into tokens,
 * which a recursive reader turns into sub-keys, noting where each value begins. Lookups and
 * setters follow a path one name at a time through the lists of sub-keys. Text is either written
 * anew from the tree, or made by splicing changed values into the loaded text at the noted
 * positions, which works only while the keys keep their order and positions.
 */
#include "morv0/keyvalues.h"

#include "iface/filesystem.h"
#include "morv0/buffer.h"
#include "morv0/byteordermark.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <algorithm>

// --- Keys and values ----------------------------------------------------------------------------------------

KeyValues* KeyValues::FindSubKey(std::string_view name) const {
    auto key = std::ranges::find_if(m_SubKeys, [&](const KeyValues& k) { return K_stricmp_fast(k.m_Name, name) == 0; });
    return key == m_SubKeys.end() ? nullptr : const_cast<KeyValues*>(&*key);
}

const KeyValues* KeyValues::FindKey(std::string_view path) const {
    if (path.empty()) return this;
    // For "a/b" the end is 1 and the search goes on below a with "b". Without a slash the end is
    // the size, so the remainder is empty and the next call returns the key itself. "a/" finds the
    // same key as "a".
    size_t end = std::min(path.find('/'), path.size());
    const KeyValues* key = FindSubKey(path.substr(0, end));
    return key ? key->FindKey(path.substr(std::min(end + 1, path.size()))) : nullptr;
}

KeyValues* KeyValues::FindOrCreateKey(std::string_view path) {
    if (path.empty()) return this;
    size_t end = std::min(path.find('/'), path.size());
    KeyValues* key = FindSubKey(path.substr(0, end));
    // A new key starts as an empty block, and stays one unless the caller gives it a value. A
    // value met halfway along the path becomes a block too, since AddSubKey drops what it held.
    if (!key) key = AddSubKey(KeyValues(path.substr(0, end)));
    return key->FindOrCreateKey(path.substr(std::min(end + 1, path.size())));
}

KeyValues* KeyValues::AddSubKey(KeyValues key) {
    m_nType = TYPE_NONE;
    m_Value.clear();
    // Elements of a list don't move, so this pointer outlives later additions beside it. ReadKeys
    // and FindOrCreateKey go on working through it.
    return &m_SubKeys.emplace_back(std::move(key));
}

const char* KeyValues::GetString(std::string_view path, const char* defaultValue) const {
    const KeyValues* key = FindKey(path);
    return key && !key->IsBlock() ? key->m_Value.Get() : defaultValue;
}

int KeyValues::GetInt(std::string_view path, int defaultValue) const {
    const KeyValues* key = FindKey(path);
    if (!key || key->IsBlock()) return defaultValue;
    // Reading "1.5e3" as a whole number would stop at the point and give 1; by way of the
    // floating-point value it gives 1500.
    return key->m_nType == TYPE_FLOAT ? TruncateTo<int>(K_atof(key->m_Value)) : K_atoi(key->m_Value);
}

float KeyValues::GetFloat(std::string_view path, float defaultValue) const {
    const KeyValues* key = FindKey(path);
    return key && !key->IsBlock() ? K_atofloat32(key->m_Value) : defaultValue;
}

void KeyValues::SetInt(std::string_view path, int value) { Set(path, TYPE_INT, NumberToString(value)); }

void KeyValues::SetFloat(std::string_view path, float value) { Set(path, TYPE_FLOAT, NumberToString(value)); }

// Turns the key into a value and discards any keys below it. The position stays as it was, because
// UpdateValues needs it to find the old text.
void KeyValues::Set(std::string_view path, Type type, std::string_view value) {
    KeyValues* key = FindOrCreateKey(path);
    key->m_nType = type;
    key->m_Value = value;
    key->m_SubKeys.clear();
}

void KeyValues::MergeFrom(const KeyValues& other) {
    for (const KeyValues& theirs : other.m_SubKeys) {
        // The match is the first key of that name here. If the other holds a name twice with two
        // values, the second therefore replaces the first, and one key remains.
        KeyValues* ours = FindSubKey(theirs.m_Name);
        if (!ours)
            AddSubKey(theirs);
        else if (ours->IsBlock() && theirs.IsBlock())
            ours->MergeFrom(theirs);
        else
            *ours = theirs;
    }
}

// --- Text ---------------------------------------------------------------------------------------------------

namespace {

// Limits the recursion of ReadKeys, so that a text can't use up the stack. 512 blocks may stand
// inside each other; the next one is refused.
constexpr int kMaxDepth = 512;

struct Token {
    enum Kind { End, Text, Open, Close, Unclosed } kind = End;
    std::string_view text;
    bool isQuoted = false;
};

class Tokens {
public:
    // The whole text is kept beside the unread rest, so that positions and lines count from its
    // very start, a byte order mark included.
    explicit Tokens(std::string_view text) : m_all(text), m_rest(WithoutByteOrderMark(text)) {}

    Token Next() {
        SkipBlanks();
        if (m_rest.empty()) return {};
        char c = m_rest[0];
        if (c == '{' || c == '}') return {c == '{' ? Token::Open : Token::Close, Take(1)};
        // A bare word runs up to a blank, a brace or a quotation mark. Slashes don't end it:
        // "a//b" is one word, as comments are looked for only where a token would begin.
        if (c != '"') return {Token::Text, Take(std::min(m_rest.find_first_of(" \t\r\n{}\""), m_rest.size()))};
        size_t end = m_rest.find('"', 1);
        // Nothing is taken here, so Line reports where the text was opened and not the end of the
        // file.
        if (end == m_rest.npos) return {Token::Unclosed, {}};
        return {Token::Text, Take(end + 1).substr(1, end - 1), true};
    }
    // Where a token begins, with its quotation mark.
    uint32_t PositionOf(const Token& token) const {
        return uint32_t(token.text.data() - m_all.data()) - token.isQuoted;
    }
    int Line() const { return 1 + int(std::count(m_all.begin(), m_all.end() - m_rest.size(), '\n')); }

private:
    std::string_view Take(size_t length) {
        std::string_view taken = m_rest.substr(0, length);
        m_rest.remove_prefix(length);
        return taken;
    }
    void SkipBlanks() {
        while (!m_rest.empty()) {
            if (m_rest.starts_with("//"))
                Take(std::min(m_rest.find('\n'), m_rest.size()));
            else if (IsWhitespaceChar(m_rest[0]))
                Take(1);
            else
                return;
        }
    }

    std::string_view m_all, m_rest;
};

// A whole number counts as one only if printing it gives the same text again: "7" is an integer,
// but "007" and "+7" stay strings. The permitted characters keep out words such as "inf" as well
// as hexadecimal numbers.
KeyValues::Type TypeOfText(std::string_view text) {
    int32_t whole;
    double number;
    if (text.empty() || text.find_first_not_of("+-.0123456789eE") != text.npos) return KeyValues::TYPE_STRING;
    if (ScanNumber(text, whole) == text.size() && NumberToString(whole) == text) return KeyValues::TYPE_INT;
    bool isFraction = text.find_first_of(".eE") != text.npos && ScanNumber(text, number) == text.size();
    return isFraction ? KeyValues::TYPE_FLOAT : KeyValues::TYPE_STRING;
}

// Returns what is wrong, or null.
const char* ReadKeys(KeyValues& block, Tokens& tokens, int depth) {
    while (true) {
        Token name = tokens.Next();
        if (name.kind == Token::End) return depth ? "a block has no }" : nullptr;
        if (name.kind == Token::Close) return depth ? nullptr : "} without a block";
        if (name.kind == Token::Open) return "a block needs a name before its {";
        if (name.kind == Token::Unclosed) return "a text has no closing quotation mark";
        // A condition written after a value turns up here as the next name. In quotes it is an
        // ordinary name.
        if (!name.isQuoted && name.text.starts_with("[$")) return "conditions in brackets are not supported";

        Token value = tokens.Next();
        // The key is added before its value has been checked, so a failure leaves a partial tree.
        // LoadFromBuffer reads into a separate object for that reason.
        KeyValues& key = *block.AddSubKey(KeyValues(name.text));
        if (value.kind == Token::Text) {
            key = KeyValues(name.text, TypeOfText(value.text), value.text, tokens.PositionOf(value));
        } else if (value.kind == Token::Open) {
            if (depth == kMaxDepth) return "blocks are nested too deep";
            if (const char* problem = ReadKeys(key, tokens, depth + 1)) return problem;
        } else {
            return value.kind == Token::Unclosed ? "a text has no closing quotation mark" : "a key has no value";
        }
    }
}

} // namespace

bool KeyValues::LoadFromBuffer(std::string_view resourceName, std::string_view text, CUtlString* error) {
    Tokens tokens(text);
    // Takes over this key's name, since the move at the end replaces everything else, earlier
    // sub-keys included.
    KeyValues loaded(m_Name);
    if (const char* problem = ReadKeys(loaded, tokens, 0)) {
        std::string message = std::string(resourceName) + "(" + std::to_string(tokens.Line()) + "): " + problem;
        if (error)
            *error = message;
        else
            Warning("%s\n", message.c_str());
        return false;
    }
    *this = std::move(loaded);
    return true;
}

bool KeyValues::LoadFromFile(IFileSystem* files, const char* path, const char* searchPath) {
    CUtlBuffer data;
    return files->ReadFile(path, searchPath, data) && LoadFromBuffer(path, data.View());
}

bool KeyValues::SaveToText(std::string* out, CUtlString* error) const {
    // Write may stop halfway, so it fills a local text and the caller's stays untouched on
    // failure.
    std::string text;
    if (Write(text, 0)) {
        *out = std::move(text);
        return true;
    }
    if (error) *error = "a text with a quotation mark can't be saved in '" + m_Name + "'";
    return false;
}

bool KeyValues::UpdateText(std::string* text, CUtlString* error) const {
    std::string updated;
    // Counts how much of the old text is already dealt with. In "a 1 b 2" with a set to 10,
    // UpdateValues appends "a 10" and moves this to 3; the rest, " b 2", is added at the end. The
    // noted positions don't change, so another update must start from the loaded text again.
    size_t copied = 0;
    if (!UpdateValues(*text, &copied, updated)) {
        if (error) *error = "a text with a quotation mark can't be saved in '" + m_Name + "'";
        return false;
    }
    *text = updated.append(*text, copied);
    return true;
}

// Appends the text up to the last value that changed.
bool KeyValues::UpdateValues(std::string_view text, size_t* copied, std::string& out) const {
    for (const KeyValues& key : m_SubKeys) {
        if (key.IsBlock()) {
            if (!key.UpdateValues(text, copied, out)) return false;
            continue;
        }
        // Reads the old value again where it began, to learn its length and whether it had quotes.
        // An equal value is skipped and keeps its spelling in the file.
        const Token old = Tokens(text.substr(key.m_nPosition)).Next();
        if (old.text == key.m_Value) continue;
        if (key.m_Value.find('"') != m_Value.npos) return false;
        // Existing quotes stay. A bare value gets them when its first token isn't the whole text:
        // "two words" would be read back as "two".
        const bool needsQuotes = old.isQuoted || Tokens(key.m_Value).Next().text != key.m_Value;
        const char* quote = needsQuotes ? "\"" : "";
        out.append(text, *copied, key.m_nPosition - *copied).append(quote).append(key.m_Value).append(quote);
        *copied = key.m_nPosition + old.text.size() + 2 * old.isQuoted;
    }
    return true;
}

bool KeyValues::Write(std::string& out, int depth) const {
    if (m_Name.find('"') != m_Name.npos || m_Value.find('"') != m_Value.npos) return false;
    std::string indent(depth, '\t');
    // Names and values are always quoted, so blanks, braces and empty texts survive being read
    // back.
    out += indent + '"' + m_Name + '"';
    if (!IsBlock()) {
        out += "\t\"" + m_Value + "\"\n";
        return true;
    }
    out += '\n' + indent + "{\n";
    for (const KeyValues& key : m_SubKeys)
        if (!key.Write(out, depth + 1)) return false;
    out += indent + "}\n";
    return true;
}
