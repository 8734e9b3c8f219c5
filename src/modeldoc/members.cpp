#include "modeldoc/members.h"

#include "schemalib/serialize.h"

#include <algorithm>

namespace {

// Each stored or copied member of a class and its bases, theirs first. `object` is the whole one.
template <class Visit> void ForEachMember(const ClassInfo& info, void* object, const Visit& visit) {
    if (info.base) ForEachMember(*info.base, object ? info.operate(ClassOperation::ToBase, object) : nullptr, visit);
    for (const FieldInfo& field : info.fields) visit(field, static_cast<char*>(object));
}

void* WholeObject(const CModelDocNode& node) { return ObjectRef(node).object; }

bool IsStored(const FieldInfo& field) {
    return !field.options.notStored && !(field.options.flags & TOOLATTR_NOT_SAVED);
}

TypeInfo StoredType(const FieldInfo& field) {
    TypeInfo type = *field.type;
    if (field.options.names) type.enumInfo = field.options.names;
    return type;
}

// Calls `use` with the member's value.
template <class Use> void ReadMember(const FieldInfo& field, const char* object, const Use& use) {
    if (!field.property) return use(object + field.offset);
    WithNewValue(field.property->withValue, [&](void* value) {
        field.property->get(object, value);
        use(value);
    });
}

// Lets `change` change the member's value.
template <class Change> void ChangeMember(const FieldInfo& field, char* object, const Change& change) {
    if (!field.property) return change(object + field.offset);
    WithNewValue(field.property->withValue, [&](void* value) {
        field.property->get(object, value);
        change(value);
        field.options.set(object, value);
    });
}

bool MembersAreEqual(const FieldInfo& field, const char* object, const char* other) {
    bool equal = false;
    ReadMember(field, object, [&](const void* value) {
        ReadMember(
            field, other, [&](const void* otherValue) { equal = ValuesAreEqual(*field.type, value, otherValue); });
    });
    return equal;
}

// The same member of a node that has the defaults of this one's type.
const char* FindDefaults(const CModelDocNode& node, const void* object, const void* part) {
    const CModelDocNode* defaults = node.GetTypeDescriptor().defaults;
    if (!defaults) return nullptr;
    return static_cast<char*>(WholeObject(*defaults)) +
           (static_cast<const char*>(part) - static_cast<const char*>(object));
}

} // namespace

void SaveModelNodeMembers(const CModelDocNode& node, CKV3TransferSaveContext& context) {
    void* object = WholeObject(node);
    ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
        if (!IsStored(field)) return;
        const char* defaults = FindDefaults(node, object, part);
        if (field.options.flags & TOOLATTR_SAVED_WHEN_CHANGED && defaults && MembersAreEqual(field, part, defaults))
            return;
        KeyValues3& stored = AddSavedMember(context, field.Key());
        ReadMember(field, part, [&](const void* value) { SaveValue(StoredType(field), value, stored, context); });
    });
}

void LoadModelNodeMembers(CModelDocNode& node, CKV3TransferLoadContext& context) {
    void* object = WholeObject(node);
    int hint = -1;
    ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
        if (!IsStored(field)) return;
        const CKV3MemberName name(field.Key());
        if (const KeyValues3* stored = context.CurrentObject()->FindMember(name, &hint)) {
            context.PushMemberName(name);
            ChangeMember(field, part, [&](void* value) { LoadValue(StoredType(field), value, *stored, context); });
            context.PopMemberPath();
        } else if (const char* defaults = FindDefaults(node, object, part)) {
            ReadMember(field, defaults, [&](const void* from) {
                ChangeMember(field, part, [&](void* value) { CopyValue(*field.type, value, from); });
            });
        }
    });
}

bool HasDefaultMembers(const CModelDocNode& node) {
    bool all = true;
    void* object = WholeObject(node);
    ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
        const char* defaults = IsStored(field) ? FindDefaults(node, object, part) : nullptr;
        if (defaults) all = all && MembersAreEqual(field, part, defaults);
    });
    return all;
}

uint32_t CopyModelNodeMembers(CModelDocNode& to, const CModelDocNode& from) {
    const ClassInfo* common = &to.GetClassInfo();
    while (!from.GetClassInfo().DerivesFrom(*common)) common = common->base;
    const char* source = static_cast<char*>(CastToBase(WholeObject(from), from.GetClassInfo(), *common));
    char* target = static_cast<char*>(CastToBase(WholeObject(to), to.GetClassInfo(), *common));
    uint32_t dirty = 0;
    ForEachMember(*common, target, [&](const FieldInfo& field, char* part) {
        const char* sourcePart = source + (part - target);
        if (field.options.flags & TOOLATTR_NOT_COPIED || MembersAreEqual(field, part, sourcePart)) return;
        ReadMember(field, sourcePart, [&](const void* value) {
            ChangeMember(field, part, [&](void* own) { CopyValue(*field.type, own, value); });
        });
        dirty |= field.options.dirty;
    });
    return dirty;
}

// --- What a file said -----------------------------------------------------------------------------------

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

void KeepStoredValue(KeyValues3& written, const KeyValues3& stored, const TypeInfo* type) {
    if (Covers(stored, written) && HasAllMembersOf(written, stored)) return written.CopyFrom(stored);
    if (type && type->kind == TypeKind::Class && written.IsTable() && stored.IsTable())
        return KeepStoredMembers(written, stored, *type->classInfo, {});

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
        KeepStoredValue(own, *stored.GetArrayElement(index), type ? type->element : nullptr);
        expected = index + 1;
    }
}

} // namespace

void KeepStoredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                       std::span<const CKV3MemberName> known) {
    std::vector<uint32_t> knownHashes;
    for (const CKV3MemberName& name : known) knownHashes.push_back(name.GetHash());
    ForEachMember(info, nullptr, [&](const FieldInfo& field, void*) {
        const CKV3MemberName name(field.Key());
        if (!IsStored(field)) return;
        knownHashes.push_back(name.GetHash());
        KeyValues3* own = written.FindMember(name);
        const KeyValues3* former = stored.FindMember(name);
        if (own && former) KeepStoredValue(*own, *former, field.type);
    });
    for (int i = 0; i < stored.GetMemberCount(); ++i) {
        const CKV3MemberName name = stored.GetMemberNameWithHash(i);
        if (std::ranges::find(knownHashes, name.GetHash()) != knownHashes.end()) continue;
        if (KeyValues3* own = written.FindMember(name)) // written by hand
            KeepStoredValue(*own, *stored.GetMember(i), nullptr);
        else
            written.AddMember(name)->CopyFrom(*stored.GetMember(i));
    }
}
