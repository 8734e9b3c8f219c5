#include "schemalib/storedform.h"

#include <algorithm>

namespace {

bool IsNumber(const KeyValues3& value) {
    return value.GetType() == KV3BasicType::Int || value.GetType() == KV3BasicType::UInt ||
           value.GetType() == KV3BasicType::Double;
}

// Whether `stored` says all that `written` does, in whatever form.
bool Covers(const KeyValues3& stored, const KeyValues3& written) {
    if (IsNumber(written) && IsNumber(stored)) {
        if (written.GetType() != KV3BasicType::Double && stored.GetType() != KV3BasicType::Double)
            return written.GetInt64() == stored.GetInt64();
        if (written.GetSpecificType() == KV3SpecificType::Float32) return written.GetFloat() == stored.GetFloat();
        return written.GetDouble() == stored.GetDouble();
    }
    if (written.GetType() != stored.GetType()) return false;
    if (written.IsString()) return std::string_view(written.GetString()) == stored.GetString();
    if (written.IsArray()) {
        const int count = written.GetArrayElementCount();
        if (count != stored.GetArrayElementCount()) return false;
        KeyValues3 a, b;
        for (int i = 0; i < count; ++i)
            if (!Covers(stored.ReadArrayElement(i, a), written.ReadArrayElement(i, b))) return false;
        return true;
    }
    if (written.IsTable()) {
        for (int i = 0; i < written.GetMemberCount(); ++i) {
            const KeyValues3* member = stored.FindMember(written.GetMemberNameWithHash(i));
            if (!member || !Covers(*member, *written.GetMember(i))) return false;
        }
        return true;
    }
    return written.IsEqual(stored);
}

// In a table that isn't a declared class, a missing member was removed.
bool HasAllMembersOf(const KeyValues3& written, const KeyValues3& stored) {
    if (written.IsTable() && written.GetMemberCount() != stored.GetMemberCount()) return false;
    for (int i = 0; i < written.GetMemberCount(); ++i)
        if (!HasAllMembersOf(*written.GetMember(i), *stored.FindMember(written.GetMemberNameWithHash(i)))) return false;
    KeyValues3 a, b;
    for (int i = 0; i < written.GetArrayElementCount(); ++i)
        if (!HasAllMembersOf(written.ReadArrayElement(i, a), stored.ReadArrayElement(i, b))) return false;
    return true;
}

void KeepStoredValue(KeyValues3& written, const KeyValues3& stored, const TypeInfo* type, uint32_t notSavedFlags) {
    const bool isLostResource = type && type->kind == TypeKind::Resource && !*written.GetString();
    if (isLostResource || (Covers(stored, written) && HasAllMembersOf(written, stored)))
        return written.CopyFrom(stored);
    if (type && type->kind == TypeKind::Class && written.IsTable() && stored.IsTable())
        return KeepStoredMembers(written, stored, *type->classInfo, {}, notSavedFlags);

    const int count = stored.GetArrayElementCount();
    if (!written.IsArray() || count == 0 || !stored.GetArrayElement(0)->IsTable()) return;
    // Elements may have moved. One that has changed is still at its place when none came or went.
    int expected = 0;
    for (int i = 0; i < written.GetArrayElementCount(); ++i) {
        KeyValues3& own = *written.GetArrayElement(i);
        int found = 0;
        while (found < count && !Covers(*stored.GetArrayElement((expected + found) % count), own)) ++found;
        if (found == count && written.GetArrayElementCount() != count) continue;
        const int index = found < count ? (expected + found) % count : i;
        KeepStoredValue(own, *stored.GetArrayElement(index), type ? type->element : nullptr, notSavedFlags);
        expected = index + 1;
    }
}

} // namespace

static void KeepDeclaredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                                uint32_t notSavedFlags, std::vector<uint32_t>& declared) {
    if (info.base) KeepDeclaredMembers(written, stored, *info.base, notSavedFlags, declared);
    for (const FieldInfo& field : info.fields) {
        if (field.options.notStored || field.options.flags & notSavedFlags) continue;
        const CKV3MemberName name(field.Key());
        declared.push_back(name.GetHash());
        KeyValues3* own = written.FindMember(name);
        const KeyValues3* former = stored.FindMember(name);
        if (own && former) KeepStoredValue(*own, *former, field.type, notSavedFlags);
    }
}

void KeepStoredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                       std::span<const CKV3MemberName> known, uint32_t notSavedFlags) {
    std::vector<uint32_t> knownHashes;
    for (const CKV3MemberName& name : known) knownHashes.push_back(name.GetHash());
    KeepDeclaredMembers(written, stored, info, notSavedFlags, knownHashes);
    for (int i = 0; i < stored.GetMemberCount(); ++i) {
        const CKV3MemberName name = stored.GetMemberNameWithHash(i);
        if (std::ranges::find(knownHashes, name.GetHash()) != knownHashes.end()) continue;
        if (KeyValues3* own = written.FindMember(name)) // written by hand
            KeepStoredValue(*own, *stored.GetMember(i), nullptr, notSavedFlags);
        else
            written.AddMember(name)->CopyFrom(*stored.GetMember(i));
    }
}
