/*
 * Saves, loads, compares and copies the members that a node's classes declare. ForEachMember walks
 * them through the class info, ReadMember gets at a value whether it is a plain field or a
 * property, and WriteModelNodeMember carries the writes of loading, limiting and copying. The
 * defaults come from another node of the same type, so a member is found there at the same
 * distance from the start of the object.
 */
#include "modeldoc/members.h"

#include "morv0/kv3text.h"
#include "schemalib/serialize.h"
#include "toolattr/writemember.h"

namespace {

// Each stored or copied member of a class and its bases, theirs first. `object` is the whole one.
template <class Visit> void ForEachMember(const ClassInfo& info, void* object, const Visit& visit) {
    // The base may lie at another address within the object, so the pointer is converted before
    // going up. A visitor thus gets the object as the class that declares the field.
    if (info.base) ForEachMember(*info.base, info.operate(ClassOperation::ToBase, object), visit);
    for (const FieldInfo& field : info.fields) visit(field, static_cast<char*>(object));
}

void* WholeObject(const CModelDocNode& node) { return ObjectRef(node).object; }

bool IsStored(const FieldInfo& field) {
    return !field.options.notStored && !(field.options.flags & TOOLATTR_NOT_SAVED);
}

// Calls `use` with the member's value.
template <class Use> void ReadMember(const FieldInfo& field, const char* object, const Use& use) {
    // A plain field is read in place. A property has no storage to point to, so its getter fills a
    // temporary value, and `use` mustn't keep the pointer.
    if (!field.property) return use(object + field.offset);
    WithNewValue(field.property->withValue, [&](void* value) {
        field.property->get(object, value);
        use(value);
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
    // If the part lies 16 bytes into this object, it lies 16 bytes into the defaults too, since
    // both nodes have the same type. The result is null for a type without defaults.
    const CModelDocNode* defaults = node.GetTypeDescriptor().defaults;
    if (!defaults) return nullptr;
    return static_cast<char*>(WholeObject(*defaults)) +
           (static_cast<const char*>(part) - static_cast<const char*>(object));
}

} // namespace

bool WriteModelNodeMember(CModelDocNode& node, const FieldInfo& field, void* object, void* value) {
    // Handed to WriteMember as a callback, so calling this function doesn't by itself mark the
    // node.
    const auto changing = [&] { node.MarkModified(), node.MarkDirty(field.options.dirty); };
    return WriteMember(field, object, value, MemberChange::Plain, changing);
}

void SaveModelNodeMembers(const CModelDocNode& node, CKV3TransferSaveContext& context) {
    void* object = WholeObject(node);
    // Attributes stand before the members that users don't see, also before those of base classes.
    for (const bool isAttribute : {true, false})
        ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
            if (!IsStored(field) || (field.options.label != nullptr) != isAttribute) return;
            const char* defaults = FindDefaults(node, object, part);
            // Leaving the member out loses nothing, since loading fills a missing one from the
            // same defaults. Without defaults to compare with, it is stored.
            if (field.options.flags & TOOLATTR_SAVED_WHEN_CHANGED && defaults && MembersAreEqual(field, part, defaults))
                return;
            KeyValues3& stored = AddSavedMember(context, field.Key());
            ReadMember(
                field, part, [&](const void* value) { SaveValue(GetStoredType(field), value, stored, context); });
        });
}

std::string GetModelNodeMembersText(const CModelDocNode& node) {
    KeyValues3 members;
    members.SetToEmptyTable();
    CKV3TransferSaveContext context;
    // SaveModelNodeMembers adds to the context's current table, so one must be pushed before the
    // call and popped after it.
    context.PushObject(&members);
    SaveModelNodeMembers(node, context);
    context.PopObject();
    std::string text;
    SaveKV3Text_NoHeader(members, nullptr, &text);
    return text;
}

void LoadModelNodeMembers(CModelDocNode& node, CKV3TransferLoadContext& context) {
    void* object = WholeObject(node);
    int hint = -1;
    ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
        if (!IsStored(field)) return;
        const CKV3MemberName name(field.Key());
        if (const KeyValues3* stored = context.CurrentObject()->FindMember(name, &hint)) {
            context.PushMemberName(name);
            // Loads into a copy of the present value, not into the node, so that the change
            // reaches the node through the same write as others do.
            const std::shared_ptr<void> value = CopyMember(field, part);
            LoadValue(GetStoredType(field), value.get(), *stored, context);
            context.PopMemberPath();
            WriteModelNodeMember(node, field, part, value.get());
        } else if (const char* defaults = FindDefaults(node, object, part)) {
            WriteModelNodeMember(node, field, part, CopyMember(field, defaults).get());
        }
    });
}

bool HasDefaultMembers(const CModelDocNode& node) {
    bool all = true;
    void* object = WholeObject(node);
    ForEachMember(node.GetClassInfo(), object, [&](const FieldInfo& field, char* part) {
        // Members that aren't stored, or have no defaults, don't count against the node. A type
        // without defaults therefore always gives true.
        const char* defaults = IsStored(field) ? FindDefaults(node, object, part) : nullptr;
        if (defaults) all = all && MembersAreEqual(field, part, defaults);
    });
    return all;
}

void LimitModelNodeMembers(CModelDocNode& node) {
    ForEachMember(node.GetClassInfo(), WholeObject(node), [&](const FieldInfo& field, char* part) {
        // Writes the member's own value over itself, so that it passes through WriteMember as a
        // new value would.
        if (field.options.accept && !field.property)
            WriteModelNodeMember(node, field, part, CopyMember(field, part).get());
    });
}

void CopyModelNodeMembers(CModelDocNode& to, const CModelDocNode& from) {
    // Climbs from the target's class to the nearest one that the source derives from. Between a
    // RemoveBoneAndChildren and a RemoveBoneKeepChildren node that is their common base with the
    // bone names, so the list is copied.
    const ClassInfo* common = &to.GetClassInfo();
    while (!from.GetClassInfo().DerivesFrom(*common)) common = common->base;
    const char* source = static_cast<char*>(CastToBase(WholeObject(from), from.GetClassInfo(), *common));
    char* target = static_cast<char*>(CastToBase(WholeObject(to), to.GetClassInfo(), *common));
    ForEachMember(*common, target, [&](const FieldInfo& field, char* part) {
        // Both pointers were cast to the common class, so the same distance leads to the same
        // member.
        const char* sourcePart = source + (part - target);
        // Equal members are passed over, so copying between equal nodes writes nothing.
        if (field.options.flags & TOOLATTR_NOT_COPIED || MembersAreEqual(field, part, sourcePart)) return;
        WriteModelNodeMember(to, field, part, CopyMember(field, sourcePart).get());
    });
}
