#pragma once
// Tables that keep each text once, so that texts are compared as numbers or as pointers.

#include "morv0/text.h"

#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

enum class TextCase { Distinct, Ignored };

// Each text once, numbered from 0 in the order in which they were added. Texts stay in place until Clear.
class InternedTexts {
public:
    explicit InternedTexts(TextCase textCase) : m_Indices(0, Hash{textCase}, Equal{textCase}) {}
    InternedTexts(const InternedTexts&) = delete;

    int Add(std::string_view text);
    int Find(std::string_view text) const; // or -1
    const std::string& operator[](int index) const { return m_Texts[index]; }
    int Count() const { return int(m_Texts.size()); }
    void Clear();

private:
    struct Hash {
        TextCase textCase;
        size_t operator()(std::string_view text) const;
    };
    struct Equal {
        TextCase textCase;
        bool operator()(std::string_view a, std::string_view b) const;
    };
    std::deque<std::string> m_Texts;
    std::unordered_map<std::string_view, int, Hash, Equal> m_Indices;
};

// --- Numbers ---

constexpr uint16_t UTL_INVAL_SYMBOL = 0xffff;

// A 16-bit number for each text. One thread at a time.
class CUtlSymbolTable {
public:
    explicit CUtlSymbolTable(TextCase textCase = TextCase::Distinct) : m_Texts(textCase) {}

    // The text's number, a new one if need be. UTL_INVAL_SYMBOL when all 65535 are taken.
    uint16_t AddString(TextView text);
    // UTL_INVAL_SYMBOL when the table doesn't hold the text.
    uint16_t Find(TextView text) const { return uint16_t(m_Texts.Find(text)); }
    // As it was first added; "" for a number that isn't taken.
    const char* String(uint16_t symbol) const { return symbol < m_Texts.Count() ? m_Texts[symbol].c_str() : ""; }
    int GetNumStrings() const { return m_Texts.Count(); }
    void RemoveAll() { m_Texts.Clear(); }

private:
    InternedTexts m_Texts;
};

// --- Pointers ---

// A text of a CUtlSymbolTableLarge. Symbols of one table are equal when their pointers are. The null symbol stands for
// the empty text.
struct CUtlSymbolLarge {
    const char* m_pText = nullptr;

    const char* String() const { return m_pText ? m_pText : ""; }
    bool IsValid() const { return m_pText; }
    bool operator==(const CUtlSymbolLarge&) const = default;
};

// Any number of texts. All threads may use it side by side.
class CUtlSymbolTableLarge {
public:
    explicit CUtlSymbolTableLarge(TextCase textCase = TextCase::Distinct) : m_Texts(textCase) {}

    CUtlSymbolLarge AddString(TextView text);
    // The null symbol when the table doesn't hold the text.
    CUtlSymbolLarge Find(TextView text) const;
    // In the order in which they were added.
    CUtlSymbolLarge GetSymbol(int index) const;
    int GetNumStrings() const;
    void RemoveAll(); // and with it every symbol

private:
    mutable std::mutex m_Mutex;
    InternedTexts m_Texts;
};

// A text of the process-wide table, which tells letter case apart. Static initialisers may make them.
struct CGlobalSymbol : CUtlSymbolLarge {};
CGlobalSymbol MakeGlobalSymbol(TextView text);

template <> struct std::hash<CUtlSymbolLarge> {
    size_t operator()(CUtlSymbolLarge symbol) const { return std::hash<const void*>()(symbol.m_pText); }
};
template <> struct std::hash<CGlobalSymbol> : std::hash<CUtlSymbolLarge> {};
