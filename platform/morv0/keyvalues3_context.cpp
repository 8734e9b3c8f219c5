/*
 * Holds the memory behind trees of values: a context's Storage hands out values, keeps one copy of
 * each text and files annotations by the address of their value. Clear swaps in a new Storage,
 * which ends all of these together, so no pointer to them may be used afterwards. A pool context
 * has no root, and asking for one is fatal. The iterator walks a tree depth first, parents before
 * their children.
 */
#include "morv0/fatal.h"
#include "morv0/keyvalues3_storage.h"

CKeyValues3Context::CKeyValues3Context(bool pool) : m_bPool(pool) { Clear(); }

CKeyValues3Context::~CKeyValues3Context() = default;

void CKeyValues3Context::Clear() {
    m_pStorage = std::make_unique<Storage>();
    m_pRoot = m_bPool ? nullptr : AllocValue();
}

KeyValues3* CKeyValues3Context::Root() {
    if (!m_pRoot)
        Plat_FatalErrorFunc("FATAL: %s called on a pool context (no root available)\n", "CKeyValues3Context::Root");
    return m_pRoot;
}

KeyValues3* CKeyValues3Context::AllocValue(KV3BasicType type, KV3SpecificType specific) {
    KeyValues3* value = m_pStorage->NewValue(this);
    if (type != KV3BasicType::Null || specific != KV3SpecificType::Unspecified) value->SetType(type, specific);
    return value;
}

void CKeyValues3Context::FreeValue(KeyValues3* value) { m_pStorage->FreeValue(value); }

const char* CKeyValues3Context::InternString(TextView text) {
    return m_pStorage->KeepText(MurmurHash2LowerCase(text), text);
}

const char* CKeyValues3Context::Storage::KeepText(uint32_t hash, std::string_view text) {
    if (text.empty()) return "";
    auto hashOf = [](const char* kept) {
        uint32_t result;
        std::memcpy(&result, kept - sizeof(result), sizeof(result));
        return result;
    };
    size_t mask = texts.size() - 1;
    // The number of slots is a power of two, so the mask picks one: with 32 slots, hash 70 starts
    // at 70 & 31 = 6 and goes on to 7 if that is taken. The search ends because a quarter of the
    // slots stays empty.
    size_t slot = hash & mask;
    for (; texts[slot]; slot = (slot + 1) & mask)
        if (hashOf(texts[slot]) == hash && text == texts[slot]) return texts[slot];

    char* kept = static_cast<char*>(memory.Carve(sizeof(hash) + text.size() + 1)) + sizeof(hash);
    std::memcpy(kept - sizeof(hash), &hash, sizeof(hash));
    std::memcpy(kept, text.data(), text.size());
    kept[text.size()] = 0;
    texts[slot] = kept;

    if (++textCount > texts.size() / 4 * 3) {
        std::vector<const char*> larger(texts.size() * 2);
        mask = larger.size() - 1;
        for (const char* old : texts) {
            if (!old) continue;
            // Only the slots are worked out anew, from the stored hashes; the texts stay in place,
            // so pointers to them remain good.
            slot = hashOf(old) & mask;
            while (larger[slot]) slot = (slot + 1) & mask;
            larger[slot] = old;
        }
        texts = std::move(larger);
    }
    return kept;
}

bool KeyValues3::HasAnnotation() const {
    CKeyValues3Context* context = GetContext();
    return context && context->HasAnnotations();
}

// The entry must exist, as at() throws otherwise.
const KV3Annotation* KeyValues3::FindAnnotation() const { return &GetContext()->m_pStorage->annotations.at(this); }

KV3Annotation* KeyValues3::GetAnnotationForWrite() {
    if (!HasAnnotation()) return nullptr;
    // The mark makes FreeValue erase the entry, so that a reused address doesn't inherit it.
    m_isAnnotated = true;
    return &GetContext()->m_pStorage->annotations[this];
}

uint32_t KeyValues3::GetAnnotationFlags() const {
    const KV3Annotation* annotation = GetAnnotation();
    return annotation ? annotation->flags : 0;
}

void KeyValues3::SetAnnotationFlags(uint32_t flags) {
    if (KV3Annotation* annotation = GetAnnotationForWrite()) annotation->flags = flags;
}

void CKeyValues3Iterator::Advance() {
    while (!m_Stack.empty()) {
        Level& top = m_Stack.back();
        // Levels start at -1, so the first step yields child 0. A null child means the level is
        // done.
        int child = ++top.child;
        KeyValues3* next = top.value->IsArray() ? top.value->GetArrayElement(child) : top.value->GetMember(child);
        if (next) {
            m_Stack.push_back({next, -1});
            return;
        }
        m_Stack.pop_back();
    }
}
