/*
 * Stores each text once in a deque and finds it through a hash map whose keys are views into that
 * deque. One kind of table hands out the index as a 16-bit number, the other a pointer to the
 * stored characters, under a mutex.
 */
#include "morv0/symbols.h"

#include "morv0/hash.h"

size_t InternedTexts::Hash::operator()(std::string_view text) const {
    // Must switch on the case just as Equal does: texts that compare equal need equal hashes.
    return textCase == TextCase::Ignored ? MurmurHash2LowerCase(text) : MurmurHash2(text);
}

bool InternedTexts::Equal::operator()(std::string_view a, std::string_view b) const {
    return textCase == TextCase::Ignored ? K_stricmp_fast(a, b) == 0 : a == b;
}

int InternedTexts::Find(std::string_view text) const {
    const auto found = m_Indices.find(text);
    return found == m_Indices.end() ? -1 : found->second;
}

int InternedTexts::Add(std::string_view text) {
    int index = Find(text);
    if (index < 0) {
        index = Count();
        // The key views the stored copy, not the caller's text, and a deque that grows at its end
        // doesn't move its elements.
        m_Indices.emplace(m_Texts.emplace_back(text), index);
    }
    return index;
}

void InternedTexts::Clear() {
    m_Indices.clear();
    m_Texts.clear();
}

uint16_t CUtlSymbolTable::AddString(TextView text) {
    // Numbers 0 to 65534 are taken by now. Known texts are still found; for others -1 turns into
    // 0xffff.
    if (m_Texts.Count() == UTL_INVAL_SYMBOL) return Find(text);
    return uint16_t(m_Texts.Add(text));
}

CUtlSymbolLarge CUtlSymbolTableLarge::AddString(TextView text) {
    if (text.empty()) return {};
    const std::lock_guard lock(m_Mutex);
    return {m_Texts[m_Texts.Add(text)].c_str()};
}

CUtlSymbolLarge CUtlSymbolTableLarge::Find(TextView text) const {
    const std::lock_guard lock(m_Mutex);
    const int index = m_Texts.Find(text);
    return {index < 0 ? nullptr : m_Texts[index].c_str()};
}

CUtlSymbolLarge CUtlSymbolTableLarge::GetSymbol(int index) const {
    const std::lock_guard lock(m_Mutex);
    return {m_Texts[index].c_str()};
}

int CUtlSymbolTableLarge::GetNumStrings() const {
    const std::lock_guard lock(m_Mutex);
    return m_Texts.Count();
}

void CUtlSymbolTableLarge::RemoveAll() {
    const std::lock_guard lock(m_Mutex);
    m_Texts.Clear();
}

CGlobalSymbol MakeGlobalSymbol(TextView text) {
    // Never destroyed: symbols outlive every other static object.
    static CUtlSymbolTableLarge& table = *new CUtlSymbolTableLarge;
    return {table.AddString(text)};
}
