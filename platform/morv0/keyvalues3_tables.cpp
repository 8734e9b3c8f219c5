// The tables of KeyValues3: members in their order, found by the hash of their names.

#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "morv0/keyvalues3_storage.h"

#include <algorithm>
#include <ranges>

namespace {

// Keeps a table's values and names in two blocks under the same positions, so that tables with
// equal member lists can share one KV3Names, counted by its users. Before names change,
// ReserveMembers has to give the table a copy of its own if others use them. From kIndexed members
// on, an index with linear probing finds positions by hash: a slot holds position + 1, and 0 ends
// a search. A lookup trusts an equal hash alone until sameHashes is set. SetMembers builds a table
// in one go; otherwise members come through FindOrCreateMember and AppendMember.
void AddToIndex(KV3Names& names, uint32_t position) {
    size_t mask = names.IndexSlots() - 1;
    size_t slot = names.Hashes()[position] & mask;
    while (names.index[slot]) slot = (slot + 1) & mask;
    names.index[slot] = position + 1;
}

// The members behind it move up by one.
void RemoveFromIndex(KV3Names& names, uint32_t position) {
    // Reads the hashes at their old positions, so it must run before the lists close up over the
    // removed member.
    uint32_t* const index = names.index;
    const size_t slots = names.IndexSlots(), mask = slots - 1;
    size_t gap = names.Hashes()[position] & mask;
    while (index[gap] != position + 1) gap = (gap + 1) & mask;
    // No search may end at a gap before its member: those that can, move into it.
    for (size_t slot = (gap + 1) & mask; index[slot]; slot = (slot + 1) & mask) {
        const size_t home = names.Hashes()[index[slot] - 1] & mask;
        // Both distances wrap round the end of the index. With 8 slots, the gap at 6 and a member
        // in slot 0: a home of 7 gives 1 < 2, so it stays, as a search from 7 doesn't cross the
        // gap; a home of 6 gives 2 < 2, so it moves.
        if (((slot - home) & mask) < ((slot - gap) & mask)) continue;
        index[gap] = index[slot];
        gap = slot;
    }
    index[gap] = 0;
    // Position 4 is stored as 5. When 4 is removed its own entry is already 0, so a value above 4
    // belongs to a member behind it and drops by one, while empty slots stay 0.
    for (uint32_t* slot = index; slot < index + slots; slot += 8) // so that the compiler takes eight at once
        for (int i = 0; i < 8; ++i) slot[i] -= slot[i] > position;
}

// Calls matches(position) for the members with the hash, until it returns true.
template <class Matches> int FindHash(KV3Names& names, uint32_t hash, Matches matches) {
    const uint32_t* hashes = names.Hashes();
    if (names.index) {
        size_t mask = names.IndexSlots() - 1;
        for (size_t slot = hash & mask; names.index[slot]; slot = (slot + 1) & mask) {
            uint32_t position = names.index[slot] - 1;
            if (hashes[position] == hash && matches(position)) return int(position);
        }
    } else {
        for (uint32_t i = 0; i < names.count; ++i)
            if (hashes[i] == hash && matches(i)) return int(i);
    }
    return -1;
}

// Names are compared only where hashes can't tell them apart; then the same spelling counts more than the same letters.
int FindName(KV3Names& names, const CKV3MemberName& name) {
    // The first member with the hash is taken here without a look at its text; FindOrCreateMember
    // therefore compares the texts itself before it relies on the result.
    if (!names.sameHashes) return FindHash(names, name.GetHash(), [](uint32_t) { return true; });
    int similar = -1;
    int same = FindHash(names, name.GetHash(), [&](uint32_t i) {
        // The first match that ignores case is remembered while the search goes on for the exact
        // spelling: with "Name" and "name" in the table, "name" finds the second and "NAME" the
        // first.
        if (similar < 0 && K_stricmp_fast(names.Names()[i], name.GetText()) == 0) similar = int(i);
        return std::strcmp(names.Names()[i], name.GetText()) == 0;
    });
    return same >= 0 ? same : similar;
}

} // namespace

// --- Storage ------------------------------------------------------------------------------------------------

void KeyValues3::MakeTable() {
    if (!IsTable()) Reset(Storage::Table, KV3SpecificType::Table);
}

// With a count of 0 no block is reserved: a table without members may have a null m_table, for
// which GetMemberCount gives 0.
void KeyValues3::SetToEmptyTableReserved(int count) {
    Reset(Storage::Table, KV3SpecificType::Table);
    if (count > 0) ReserveMembers(count);
}

// Afterwards the names are this table's own, too.
void KeyValues3::ReserveMembers(uint32_t count) {
    KV3Table* old = m_table;
    if (!old || count > old->capacity) {
        m_table = new (Allocate(KV3Table::Bytes(count))) KV3Table{nullptr, 0, count};
        if (old) {
            m_table->names = old->names;
            m_table->count = old->count;
            std::copy_n(old->Values(), old->count, m_table->Values());
            Free(old, KV3Table::Bytes(old->capacity));
        }
    }
    KV3Names* shared = m_table->names;
    // Names can be absent, shared or too small even where the values fit, so they are tested
    // separately. The copy takes over the addresses of the texts, not the texts, and so
    // ReleaseNames must not free any text.
    if (!shared || shared->users > 1 || count > shared->capacity) {
        KV3Names* own = NewNames(std::max(count, m_table->capacity));
        if (shared) {
            own->count = shared->count;
            own->sameHashes = shared->sameHashes;
            std::copy_n(shared->Names(), shared->count, own->Names());
            std::copy_n(shared->Hashes(), shared->count, own->Hashes());
            ReleaseNames(shared);
        }
        m_table->names = own;
        // The new block starts without an index. MakeIndex works on m_table->names, so the block
        // has to be in place first.
        if (own->count >= KV3Names::kIndexed) MakeIndex();
    }
}

KV3Names* KeyValues3::NewNames(uint32_t capacity) const {
    return new (Allocate(KV3Names::Bytes(capacity))) KV3Names{1, 0, capacity, 0, nullptr};
}

void KeyValues3::ReleaseNames(KV3Names* names) const {
    if (--names->users > 0) return;
    DropIndex(*names);
    Free(names, KV3Names::Bytes(names->capacity));
}

void KeyValues3::DropIndex(KV3Names& names) const {
    if (names.index) Free(names.index, names.IndexSlots() * sizeof(uint32_t));
    names.index = nullptr;
}

// Fills the index anew from the hashes, reusing its memory if there is some. With no names yet it
// leaves an empty index, to which SetMembers then adds.
void KeyValues3::MakeIndex() const {
    KV3Names& names = *m_table->names;
    if (!names.index) names.index = static_cast<uint32_t*>(Allocate(names.IndexSlots() * sizeof(uint32_t)));
    std::fill_n(names.index, names.IndexSlots(), 0);
    for (uint32_t i = 0; i < names.count; ++i) AddToIndex(names, i);
}

// Doesn't look for an equal name; that is up to the caller. A full table doubles, but to 4 at
// least: 0, 4, 8, 16. If only the names are shared, position + 1 makes ReserveMembers copy them
// and leave the values where they are.
KeyValues3* KeyValues3::AppendMember(const CKV3MemberName& name) {
    uint32_t position = m_table ? m_table->count : 0;
    bool isFull = !m_table || position == m_table->capacity;
    if (isFull || m_table->names->users > 1) ReserveMembers(isFull ? std::max(4u, position * 2) : position + 1);
    KeyValues3* value = NewValue();
    KV3Names& names = *m_table->names;
    m_table->Values()[position] = value;
    names.Names()[position] = KeepName(name);
    names.Hashes()[position] = name.GetHash();
    names.count = m_table->count = position + 1;

    // MakeIndex takes in the new member along with the others, so AddToIndex must not follow it,
    // and the count has to be raised before.
    if (names.index)
        AddToIndex(names, position);
    else if (names.count >= KV3Names::kIndexed)
        MakeIndex();
    return value;
}

// With a context the text belongs to its storage, where equal texts have one address; without one
// the member owns a copy, which DropName deletes.
const char* KeyValues3::KeepName(const CKV3MemberName& name) const {
    if (CKeyValues3Context* context = GetContext())
        return context->m_pStorage->KeepText(name.GetHash(), name.GetText());
    size_t size = std::strlen(name.GetText()) + 1;
    return static_cast<char*>(std::memcpy(Allocate(size), name.GetText(), size));
}

void KeyValues3::DropName(const char* name) const {
    if (!GetContext()) ::operator delete(const_cast<char*>(name));
}

// Needs a non-null m_table and leaves that pointer unchanged, so it must not be used afterwards.
// The texts are dropped while the block with their addresses still exists.
void KeyValues3::FreeTable() {
    for (uint32_t i = m_table->count; i-- > 0;) {
        DeleteValue(m_table->Values()[i]);
        DropName(m_table->names->Names()[i]);
    }
    ReleaseNames(m_table->names);
    Free(m_table, KV3Table::Bytes(m_table->capacity));
}

// --- Members ------------------------------------------------------------------------------------------------

int KeyValues3::GetMemberCount() const { return IsTable() && m_table ? int(m_table->count) : 0; }

const KeyValues3* KeyValues3::GetMember(int index) const {
    return index >= 0 && index < GetMemberCount() ? m_table->Values()[index] : nullptr;
}

const char* KeyValues3::GetMemberName(int index) const {
    return index >= 0 && index < GetMemberCount() ? m_table->names->Names()[index] : nullptr;
}

CKV3MemberName KeyValues3::GetMemberNameWithHash(int index) const {
    if (!GetMember(index)) return {};
    return {m_table->names->Hashes()[index], m_table->names->Names()[index]};
}

int KeyValues3::FindMemberIndex(const CKV3MemberName& name) const {
    if (GetMemberCount() == 0) return -1;
    return FindName(*m_table->names, name);
}

// The hint is the position to try first, for callers that ask in the order of the members. With a,
// b, c and a hint of 0, asking for each in turn compares one hash per call and leaves 3. A miss
// leaves the hint alone. Under sameHashes one hash proves too little, so the full search decides.
const KeyValues3* KeyValues3::FindMember(const CKV3MemberName& name, int* hint, const KeyValues3* defaultValue) const {
    int position = hint ? std::max(*hint, 0) : INT32_MAX;
    bool isNext = position < GetMemberCount() && !m_table->names->sameHashes &&
                  m_table->names->Hashes()[position] == name.GetHash();
    if (!isNext) position = FindMemberIndex(name);
    if (position < 0) return defaultValue;
    if (hint) *hint = position + 1;
    return m_table->Values()[position];
}

// A value that is no table becomes one and loses what it held. The member returned may be an
// existing one with its old value; created tells the two cases apart.
KeyValues3* KeyValues3::FindOrCreateMember(const CKV3MemberName& name, bool* created) {
    MakeTable();
    int position = FindMemberIndex(name);
    // Two names with one hash are rare but real: neither may replace the other.
    bool isOther = position >= 0 && *name.GetText() && K_stricmp_fast(GetMemberName(position), name.GetText()) != 0;
    if (created) *created = position < 0 || isOther;
    if (position >= 0 && !isOther) return m_table->Values()[position];
    KeyValues3* member = AppendMember(name);
    // Comes after AppendMember, which may have replaced shared names by a copy; set earlier, the
    // flag would also change the block of the other tables.
    m_table->names->sameHashes |= isOther;
    return member;
}

KeyValues3* KeyValues3::AddMember(const CKV3MemberName& name) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetToNull();
    return member;
}

bool KeyValues3::RemoveMember(int index) {
    if (!GetMember(index)) return false;
    // Nothing grows here: this only parts the table from shared names, whose lists must not shift
    // for the other tables.
    ReserveMembers(m_table->count);
    KV3Names& names = *m_table->names;
    DeleteValue(m_table->Values()[index]);
    DropName(names.Names()[index]);
    if (names.index) RemoveFromIndex(names, uint32_t(index));
    auto closeGap = [&](auto* list) { std::copy(list + index + 1, list + names.count, list + index); };
    closeGap(m_table->Values());
    closeGap(names.Names());
    closeGap(names.Hashes());
    // sameHashes stays set even if the other member with the hash is gone; that costs text
    // comparisons but gives no wrong results.
    m_table->count = --names.count;
    return true;
}

bool KeyValues3::RemoveMember(const CKV3MemberName& name) { return RemoveMember(FindMemberIndex(name)); }

bool KeyValues3::RemoveMember(const KeyValues3* member) {
    for (int i = 0; i < GetMemberCount(); ++i)
        if (GetMember(i) == member) return RemoveMember(i);
    return false;
}

// Position and value stay. A change of case alone is allowed, since the new name then finds the
// member itself. While sameHashes is false, a new name whose hash belongs to another member is
// refused, so the flag needs no update.
KeyValues3* KeyValues3::RenameMember(const CKV3MemberName& from, const CKV3MemberName& to) {
    int position = FindMemberIndex(from), other = FindMemberIndex(to);
    if (position < 0 || !*to.GetText() || (other >= 0 && other != position)) return nullptr;
    ReserveMembers(m_table->count);
    KV3Names& names = *m_table->names;
    DropName(std::exchange(names.Names()[position], KeepName(to)));
    names.Hashes()[position] = to.GetHash();
    if (names.index) MakeIndex();
    return m_table->Values()[position];
}

// Returns the position of the first member found to repeat an earlier name, or -1. A duplicate is
// stored all the same; the caller decides what it means.
int KV3TreeBuilder::SetMembers(KeyValues3& table, std::span<const Member> members) {
    table.SetToEmptyTable();
    if (members.empty()) return -1;
    auto count = uint32_t(members.size());
    table.m_table = new (table.Allocate(KV3Table::Bytes(count))) KV3Table{nullptr, count, count};
    uint32_t hash = 0;
    for (uint32_t i = 0; i < count; ++i) {
        table.m_table->Values()[i] = members[i].value;
        hash = hash * 31 + members[i].hash;
    }

    KV3Names*& recent = m_recentNames[(hash ^ hash >> 16) % m_recentNames.size()];
    auto isSame = [&](uint32_t i) { return recent->Names()[i] == members[i].name; }; // kept texts have one address
    if (recent && recent->count == count && std::ranges::all_of(std::views::iota(0u, count), isSame)) {
        // The table becomes one more user of the block; ReserveMembers will copy it before this
        // table changes a name.
        ++recent->users;
        table.m_table->names = recent;
        return -1;
    }

    KV3Names* names = table.m_table->names = table.NewNames(count);
    uint64_t seen = 0; // a bit for each hash: most names are new, which one look then tells
    int duplicate = -1;
    if (count >= KV3Names::kIndexed) table.MakeIndex();
    for (const Member& member : members) {
        // The top 6 bits of the hash choose one of 64 bits: 0x0C000000 >> 26 is 3, so bit 3. A
        // clear bit proves that the hash is new; a set one only calls for a search.
        uint64_t bit = uint64_t(1) << (member.hash >> 26);
        if (seen & bit) {
            int same = FindHash(*names, member.hash, [&](uint32_t i) {
                // An equal hash is enough to get here. Names with different addresses both stay,
                // and later lookups must then compare texts.
                names->sameHashes = true;
                return names->Names()[i] == member.name;
            });
            if (same >= 0 && duplicate < 0) duplicate = int(names->count);
        }
        seen |= bit;
        names->Names()[names->count] = member.name;
        names->Hashes()[names->count++] = member.hash;
        if (names->index) AddToIndex(*names, names->count - 1);
    }
    recent = names;
    return duplicate;
}

// --- Merging ------------------------------------------------------------------------------------------------

void KeyValues3::MergeFrom(const KeyValues3& source, bool recursive) {
    if (!source.IsTable() || &source == this) return;
    MakeTable();
    for (int i = 0; i < source.GetMemberCount(); ++i) {
        const KeyValues3& theirs = *source.GetMember(i);
        KeyValues3& ours = *FindOrCreateMember(source.GetMemberNameWithHash(i));
        // The source wins: {a: 1, b: 2} merged from {b: 3, c: 4} becomes {a: 1, b: 3, c: 4}. With
        // recursive set, two tables under one name are merged by the same rule instead of being
        // replaced.
        if (recursive && ours.IsTable() && theirs.IsTable())
            ours.MergeFrom(theirs, true);
        else
            ours.CopyFrom(theirs);
    }
}

// Here the existing value wins: {a: 1} with {a: 2, b: 3} becomes {a: 1, b: 3}. A member that is
// null counts as missing and is filled.
void KeyValues3::MergeMissing(const KeyValues3& source, bool mergeTables, bool appendArrays) {
    if (!source.IsTable() || &source == this) return;
    MakeTable();
    for (int i = 0; i < source.GetMemberCount(); ++i) {
        const KeyValues3& theirs = *source.GetMember(i);
        bool created = false;
        KeyValues3& ours = *FindOrCreateMember(source.GetMemberNameWithHash(i), &created);
        if (created || ours.IsNull()) {
            ours.CopyFrom(theirs);
        } else if (mergeTables && ours.IsTable() && theirs.IsTable()) {
            ours.MergeMissing(theirs, mergeTables, appendArrays);
        } else if (appendArrays && ours.IsArray() && theirs.IsArray()) {
            // Elements are added without a search for equal ones, so merging the same source twice
            // appends them twice.
            KeyValues3 scratch;
            int count = theirs.GetArrayElementCount();
            for (int k = 0; k < count; ++k) ours.ArrayAddToTail()->CopyFrom(theirs.ReadArrayElement(k, scratch));
        }
    }
}

// --- Members by type ----------------------------------------------------------------------------------------

bool KeyValues3::GetMemberBool(const CKV3MemberName& name, bool defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetBool() : defaultValue;
}

// The default stands in only for a missing member; one of another type is left to the conversion
// in GetInt.
int KeyValues3::GetMemberInt(const CKV3MemberName& name, int defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetInt() : defaultValue;
}

float KeyValues3::GetMemberFloat(const CKV3MemberName& name, float defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetFloat() : defaultValue;
}

const char* KeyValues3::GetMemberString(const CKV3MemberName& name, const char* defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetString() : defaultValue;
}

Color KeyValues3::GetMemberColor(const CKV3MemberName& name, Color defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetColor(defaultValue) : defaultValue;
}

Vector2D KeyValues3::GetMemberVector2D(const CKV3MemberName& name, const Vector2D& defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetVector2D(defaultValue) : defaultValue;
}

Vector KeyValues3::GetMemberVector(const CKV3MemberName& name, const Vector& defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetVector(defaultValue) : defaultValue;
}

Vector4D KeyValues3::GetMemberVector4D(const CKV3MemberName& name, const Vector4D& defaultValue) const {
    const KeyValues3* member = FindMember(name);
    return member ? member->GetVector4D(defaultValue) : defaultValue;
}

// Like the setters after it, this changes an existing member in place or appends a new one, and
// returns it so that the caller can go on with it.
KeyValues3* KeyValues3::SetMemberBool(const CKV3MemberName& name, bool value) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetBool(value);
    return member;
}

KeyValues3* KeyValues3::SetMemberInt(const CKV3MemberName& name, int32_t value, KV3SpecificType specific) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetInt(value, specific);
    return member;
}

KeyValues3* KeyValues3::SetMemberUInt(const CKV3MemberName& name, uint32_t value, KV3SpecificType specific) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetUInt(value, specific);
    return member;
}

// Widening to double is exact, so 0.1f is kept as about 0.1000000015, not as 0.1.
KeyValues3* KeyValues3::SetMemberFloat(const CKV3MemberName& name, float value, KV3SpecificType specific) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetDouble(value, specific);
    return member;
}

KeyValues3* KeyValues3::SetMemberFloatArray(const CKV3MemberName& name, std::span<const float> values,
                                            KV3SpecificType specific) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetFloatArray(values, specific);
    return member;
}

KeyValues3* KeyValues3::SetMemberColor(const CKV3MemberName& name, Color color) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetColor(color);
    return member;
}

KeyValues3* KeyValues3::SetMemberString(const CKV3MemberName& name, TextView text, KV3SpecificType specific) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetString(text, specific);
    return member;
}

KeyValues3* KeyValues3::SetMemberResourceName(const CKV3MemberName& name, TextView text) {
    return SetMemberString(name, text, KV3SpecificType::ResourceName);
}

KeyValues3* KeyValues3::SetMemberResource(const CKV3MemberName& name, TextView text) {
    return SetMemberString(name, text, KV3SpecificType::Resource);
}

KeyValues3* KeyValues3::SetMemberEmptyTable(const CKV3MemberName& name) {
    KeyValues3* member = FindOrCreateMember(name);
    member->SetToEmptyTable();
    return member;
}
