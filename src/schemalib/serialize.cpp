/*
 * Saves objects of declared classes as KV3 values, loads them back, and copies, compares, clones
 * and deletes them by their declarations. Each walk over a class takes the base part first and
 * then the class's own fields, whose keys and types for storage stand at the same index in the
 * ClassState. SaveObjectValue and LoadObjectValue push the value on the context before SaveClass
 * or LoadClass works on its members, and pop it afterwards. Properties have no memory to point to,
 * so their values pass through a temporary one.
 */
#include "schemalib/serialize.h"

#include "morv0/kv3text.h"
#include "schemalib/class_state.h"

#include <algorithm>
#include <mutex>

namespace {

void* MemberAddress(const FieldInfo& field, const void* object) {
    return static_cast<char*>(const_cast<void*>(object)) + field.offset;
}

void SaveField(const FieldInfo& field, const StoredField& state, const void* object, CKV3TransferSaveContext& context) {
    KeyValues3& stored = AddSavedMember(context, state.key);
    if (!field.property) return SaveValue(state.type, MemberAddress(field, object), stored, context);
    WithNewValue(field.property->withValue, [&](void* value) {
        field.property->get(object, value);
        SaveValue(state.type, value, stored, context);
    });
}

void LoadField(const FieldInfo& field, const StoredField& state, void* object, const KeyValues3& stored,
               CKV3TransferLoadContext& context) {
    if (!field.property) return LoadValue(state.type, MemberAddress(field, object), stored, context);
    WithNewValue(field.property->withValue, [&](void* value) {
        LoadValue(state.type, value, stored, context);
        field.options.set(object, value);
    });
}

void CopyField(const FieldInfo& field, void* to, const void* from) {
    if (!field.property) return CopyValue(*field.type, MemberAddress(field, to), MemberAddress(field, from));
    if (!field.options.set) return; // read-only
    WithNewValue(field.property->withValue, [&](void* value) {
        field.property->get(from, value);
        field.options.set(to, value);
    });
}

bool FieldsAreEqual(const FieldInfo& field, const void* object, const void* other) {
    if (!field.property) return ValuesAreEqual(*field.type, MemberAddress(field, object), MemberAddress(field, other));
    bool equal = false;
    WithNewValue(field.property->withValue, [&](void* value) {
        WithNewValue(field.property->withValue, [&](void* otherValue) {
            field.property->get(object, value);
            field.property->get(other, otherValue);
            equal = ValuesAreEqual(*field.type, value, otherValue);
        });
    });
    return equal;
}

// `defaults` is the same part of a default object of the outermost class, which may have other defaults than `info`.
// `hint` finds members at once that stand in the order in which they were saved.
void LoadMembers(void* object, const void* defaults, const ClassInfo& info, bool missingIsNull, int& hint,
                 CKV3TransferLoadContext& context) {
    // Base members were saved first, so hint can keep moving forward through the stored object
    // across all levels. defaults is cast along with object, so that both point to the same part;
    // null stays null.
    if (info.base)
        LoadMembers(info.operate(ClassOperation::ToBase, object),
                    defaults ? info.operate(ClassOperation::ToBase, const_cast<void*>(defaults)) : nullptr,
                    *info.base,
                    missingIsNull,
                    hint,
                    context);
    static const KeyValues3 nullValue;
    const ClassState& state = GetClassState(info);
    for (size_t i = 0; i < info.fields.size(); ++i) {
        const FieldInfo& field = info.fields[i];
        if (field.options.notStored) continue;
        // A missing member becomes null if the outermost class says so, otherwise it is copied
        // from the default object. Without one it keeps what the object already had, as does a
        // property without a setter when defaults are copied.
        if (const KeyValues3* stored = context.CurrentObject()->FindMember(state.fields[i].key, &hint)) {
            context.PushMemberName(state.fields[i].key);
            LoadField(field, state.fields[i], object, *stored, context);
            context.PopMemberPath();
        } else if (missingIsNull) {
            LoadField(field, state.fields[i], object, nullValue, context);
        } else if (defaults) {
            CopyField(field, object, defaults);
        }
    }
    // Runs after the fields of this level, with the base levels already finished, but before the
    // fields of derived classes.
    if (info.options.load) info.options.load(object, context);
}

bool StoresClassName(const ClassInfo& info) {
    return info.options.storesClassName || (info.base && StoresClassName(*info.base));
}

// Depth kMaxObjectDepth itself is already too much. When this says no, callers skip the members
// but still pop the object, so the context stays balanced.
template <class Context> bool DepthIsAllowed(Context& context) {
    if (context.ObjectDepth() < kMaxObjectDepth) return true;
    context.ReportFormattedError("Stack depth limit hit (%d)", context.ObjectDepth());
    return false;
}

} // namespace

// --- Parts of a transfer --------------------------------------------------------------------------------

void SaveClass(const void* object, const ClassInfo& info, CKV3TransferSaveContext& context) {
    if (info.base) SaveClass(info.operate(ClassOperation::ToBase, const_cast<void*>(object)), *info.base, context);
    const ClassState& state = GetClassState(info);
    for (size_t i = 0; i < info.fields.size(); ++i)
        if (!info.fields[i].options.notStored) SaveField(info.fields[i], state.fields[i], object, context);
    if (info.options.save) info.options.save(object, context);
}

void LoadClass(void* object, const ClassInfo& info, CKV3TransferLoadContext& context) {
    int hint = -1;
    // Defaults and the choice of null come from the class being loaded and hold for its base parts
    // too; a base's own missingMembersAreNull isn't asked. hint starts at -1, before any member
    // was found.
    LoadMembers(object, GetClassState(info).defaults, info, info.options.missingMembersAreNull, hint, context);
}

void SaveObjectValue(ObjectRef object, bool nameClass, KeyValues3& value, CKV3TransferSaveContext& context) {
    nameClass = nameClass || StoresClassName(*object.info);
    context.PrepareObjectValue(
        value, nameClass ? KV3ObjectKind::Polymorphic : KV3ObjectKind::Plain, object.info->Name());
    context.PushObject(&value);
    if (DepthIsAllowed(context)) SaveClass(object.object, *object.info, context);
    context.PopObject();
}

void LoadObjectValue(ObjectRef object, const KeyValues3& value, CKV3TransferLoadContext& context) {
    context.PushObject(&value);
    if (DepthIsAllowed(context)) LoadClass(object.object, *object.info, context);
    context.PopObject();
}

// --- Whole objects --------------------------------------------------------------------------------------

bool SaveObject(ObjectRef object, KeyValues3& value, CUtlString* error) {
    CKV3TransferSaveContext context;
    SaveObjectValue(object, false, value, context);
    // A failed save leaves null rather than half an object.
    if (!context.m_bSuccess) value.SetToNull();
    if (error) *error = std::string_view(context.m_ErrorText);
    return context.m_bSuccess;
}

bool LoadObject(ObjectRef object, const KeyValues3& value, CKV3TransferLoadContext& context) {
    LoadObjectValue(object, value, context);
    return context.m_bSuccess;
}

bool LoadObject(ObjectRef object, const KeyValues3& value, CUtlString* error) {
    CKV3TransferLoadContext context;
    LoadObject(object, value, context);
    if (error) *error = std::string_view(context.m_ErrorText);
    return context.m_bSuccess;
}

bool LoadObjectFromText(ObjectRef object, std::string_view text, CUtlString* error) {
    CKeyValues3Context document;
    CUtlString parseError;
    // Text that can't be parsed leaves the object as it was, while an error in LoadObject may come
    // after some members have been set.
    if (!LoadKV3(&document, error ? error : &parseError, text)) return false;
    return LoadObject(object, *document.Root(), error);
}

// --- Objects in memory ----------------------------------------------------------------------------------

ObjectRef FindWholeObject(const ClassInfo& declaredClass, const void* object) {
    void* part = const_cast<void*>(object);
    // Both calls get the pointer as declaredClass knows it. With a base part inside a derived
    // object, the first gives the start of the whole object and the second its actual class.
    return {declaredClass.operate(ClassOperation::WholeObject, part),
            *static_cast<const ClassInfo*>(declaredClass.operate(ClassOperation::Deduce, part))};
}

void* CastToBase(void* object, const ClassInfo& info, const ClassInfo& base) {
    // base has to be info or one of its bases, as the loop ends nowhere else. Each step may move
    // the pointer, so going up two levels takes two calls.
    for (const ClassInfo* step = &info; step != &base; step = step->base)
        object = step->operate(ClassOperation::ToBase, object);
    return object;
}

void CopyClass(void* to, const void* from, const ClassInfo& info) {
    if (to == from) return;
    if (info.base)
        CopyClass(info.operate(ClassOperation::ToBase, to),
                  info.operate(ClassOperation::ToBase, const_cast<void*>(from)),
                  *info.base);
    for (const FieldInfo& field : info.fields)
        if (!field.options.notCopied) CopyField(field, to, from);
}

bool ClassesAreEqual(const void* object, const void* other, const ClassInfo& info) {
    if (info.base && !ClassesAreEqual(info.operate(ClassOperation::ToBase, const_cast<void*>(object)),
                                      info.operate(ClassOperation::ToBase, const_cast<void*>(other)),
                                      *info.base))
        return false;
    return std::ranges::all_of(info.fields, [&](const FieldInfo& field) {
        return field.options.notCopied || FieldsAreEqual(field, object, other);
    });
}

// The classes must be the same one, as the memory of both is read by a single declaration.
bool ObjectsAreEqual(ObjectRef object, ObjectRef other) {
    return object.info == other.info && ClassesAreEqual(object.object, other.object, *object.info);
}

void* CloneObject(const ClassInfo& declaredClass, const void* object) {
    ObjectRef source = FindWholeObject(declaredClass, object);
    auto* copy = source.info->options.copy;
    // Copies the whole object even if the caller's pointer is to a base part. A class's own copy
    // function gets null as the target and has to return a new object, already filled, so
    // CopyClass runs only after Allocate.
    void* clone = copy ? copy(source.object, nullptr) : source.info->operate(ClassOperation::Allocate, nullptr);
    if (!clone) return nullptr;
    if (!copy) CopyClass(clone, source.object, *source.info);
    // The caller expects a pointer to declaredClass, which need not be where the clone begins.
    return CastToBase(clone, *source.info, declaredClass);
}

void DeleteObject(const ClassInfo& declaredClass, void* object) {
    ObjectRef whole = FindWholeObject(declaredClass, object);
    // Deleted by its actual class and from its real start, as the caller's pointer may be to a
    // base part in the middle.
    whole.info->operate(ClassOperation::Delete, whole.object);
}

bool IsMarked(std::span<const Metadata> metadata, TextView mark) {
    return std::ranges::any_of(metadata, [&](const Metadata& entry) { return entry.name && mark == entry.name; });
}

const KeyValues3* GetClassDefaults(const ClassInfo& info) {
    const ClassState& state = GetClassState(info);
    if (!state.defaults) return nullptr;
    // One lock for all classes covers both the test and the saving, so the defaults are saved once
    // and later calls only find them. It isn't recursive: a save function must not ask for
    // defaults itself.
    static std::mutex mutex;
    std::lock_guard lock(mutex);
    if (state.savedDefaults.IsNull()) {
        KeyValues3& saved = state.savedDefaults;
        CKV3TransferSaveContext context;
        // plain_defaults only drops the name given for being polymorphic; SaveObjectValue adds it
        // all the same if the class or a base stores its name.
        const bool isNamed = info.isPolymorphic && !IsMarked(info.options.metadata, "plain_defaults");
        SaveObjectValue({state.defaults, info}, isNamed, saved, context);
        // Readers on several threads would otherwise unpack short arrays at the same time.
        for (CKeyValues3Iterator it(&saved); it.IsValid(); it.Advance()) it.Current()->GetArrayBase();
    }
    return &state.savedDefaults;
}
