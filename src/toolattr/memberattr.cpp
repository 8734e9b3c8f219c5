/*
 * Makes one declared member of a class readable and editable as an attribute. Each access starts
 * in FindObject, which turns a path into the object that has the member, or null if the path
 * doesn't fit. Read then gives the value, and Change edits a copy, writes it back and notifies the
 * path. Display, defaults, commands and new elements come from the field's options, with optional
 * hooks that get the found object. Saving goes through Read and loading through Change.
 */
#include "toolattr/memberattr.h"

#include "morv0/platform.h"
#include "schemalib/serialize.h"
#include "toolattr/writemember.h"

// Used when a field has no hooks, so the methods need to test only the single function that they
// call.
static constexpr ToolAttrHooks kNoHooks;

// What sliders are told.
template <class Range> static Range GetRange(const FieldOptions& options) {
    using Number = decltype(Range::step);
    // Minimum, maximum and step are all cast to the type of the step, which for integers drops any
    // fraction. The step comes from the text of the editor argument.
    return {Number(options.min),
            Number(options.max),
            false,
            Number(K_atof(options.editorArgument ? options.editorArgument : ""))};
}

// `info` is the class that paths name for a plain structure, `owner` the one that declares the
// field. Under a family root, paths name the root instead.
CMemberToolAttr::CMemberToolAttr(const ClassInfo& info, const ClassInfo& owner, const FieldInfo& field,
                                 const ToolAttrFamily& family)
    : CValueToolAttr(*field.type, family), m_Class(info), m_Owner(owner), m_Field(field), m_Options(field.options),
      m_Hooks(field.options.hooks ? *field.options.hooks : kNoHooks),
      m_bOfRoot(family.root && owner.DerivesFrom(*family.root)),
      m_PathClass(m_bOfRoot ? family.root->cppName : info.cppName), m_Metadata(KV3BasicType::Table),
      m_IntRange(GetRange<ToolAttrIntRange_t>(m_Options)), m_FloatRange(GetRange<ToolAttrFloatRange_t>(m_Options)),
      m_bRebuildEditor(m_Options.flags & TOOLATTR_REBUILD_EDITOR) {
    // With the prefix "modeldocattr", class Foo and key "bone" this is "modeldocattr.Foo.bone".
    // Without a prefix it stays empty, and GetLocalization returns false.
    if (*family.keyPrefix) m_LocKey.Format("%s.%s.%s", family.keyPrefix, GetClassName(), field.Key());
    for (const Metadata& entry : m_Options.metadata) {
        // The first entry without a name ends the list.
        if (!entry.name) break;
        KeyValues3& member = *m_Metadata.AddMember(entry.name);
        // Text goes before a number, and an entry with neither is a flag that is true.
        if (entry.text)
            member.SetString(entry.text);
        else if (entry.isNumber)
            member.SetInt(entry.number, KV3SpecificType::Int32);
        else
            member.SetBool(true);
    }
}

// --- Where the value is --------------------------------------------------------------------------------

void* CMemberToolAttr::FindObject(const ToolAttrPath& path) const {
    // Callers take null to mean that the path has no such member, and then do nothing or use a
    // fallback.
    if (!path.m_pObject || path.m_ClassToken != m_PathClass) return nullptr;
    if (!m_bOfRoot) return CastToBase(path.m_pObject, m_Class, m_Owner);
    const ObjectRef whole = FindWholeObject(*m_Family.root, path.m_pObject);
    // The root covers many classes, so the object may be one without this member. The cast is made
    // only once its real class is known to derive from the owner.
    return whole.info->DerivesFrom(m_Owner) ? CastToBase(whole.object, *whole.info, m_Owner) : nullptr;
}

std::shared_ptr<const void> CMemberToolAttr::Read(const ToolAttrPath& path) const {
    auto* object = static_cast<const char*>(FindObject(path));
    if (!object) return nullptr;
    // Points straight into the object without owning it, so the result must not be used after the
    // object is gone.
    if (!m_Field.property) return {std::shared_ptr<const void>(), object + m_Field.offset};
    // A property has no storage to point to, so its getter fills a new value that the result owns.
    std::shared_ptr<void> value = MakeValue(m_Type);
    m_Field.property->get(object, value.get());
    return value;
}

// `attribute` is the one that listeners hear about, which the caller chooses. Nothing is edited or
// notified if the object isn't found.
void CMemberToolAttr::Change(const ToolAttrPath& path, IBaseToolAttr* attribute, const Edit& edit) const {
    void* object = FindObject(path);
    if (!object) return;
    // The edit works on a copy, so the object still has its old value when the listeners are told
    // of the coming change.
    const std::shared_ptr<void> value = CopyMember(m_Field, object);
    edit(value.get());
    const auto changing = [&] {
        path.NotifyPreChange(attribute);
        if (m_Family.changing && m_bOfRoot) m_Family.changing(path.m_pObject, m_Field);
    };
    // The second notification is sent only if WriteMember returns true.
    if (WriteMember(m_Field, object, value.get(), MemberChange::Edit, changing)) path.NotifyChanged(attribute);
}

// --- What editors show ---------------------------------------------------------------------------------

int CMemberToolAttr::GetEditKind() {
    // An editor that the field names wins over one derived from its range or type. Equal limits
    // mean that there is no range.
    if (m_Options.editor) return m_Options.editor;
    if (m_Options.min != m_Options.max) return EDIT_RANGE;
    return m_Type.kind == TypeKind::Enum ? EDIT_CHOICES : EDIT_PLAIN;
}

bool CMemberToolAttr::IsWritable(const ToolAttrPath& path) {
    // A property without a setter can't be written in any state of the object.
    if (m_Field.property && !m_Options.set) return false;
    const void* object = m_Options.state ? FindObject(path) : nullptr;
    // Without a state function or an object nothing speaks against writing.
    return !object || m_Options.state(object) != FieldState::ReadOnly;
}

bool CMemberToolAttr::IsHiddenInBasicView(const ToolAttrPath& path) {
    // The family's function gets the path's own object, so it is asked only for members of classes
    // under the root.
    return m_Options.flags & TOOLATTR_HIDDEN_IN_BASIC_VIEW ||
           (m_Family.hidesInBasicView && m_bOfRoot && path.m_pObject &&
            m_Family.hidesInBasicView(path.m_pObject, *this));
}

bool CMemberToolAttr::IsHidden(const ToolAttrPath& path) {
    // What holds for every object is tested first, so the object is searched for only when its
    // state has to decide.
    if (m_Options.hidden || m_Options.flags & TOOLATTR_INVISIBLE) return true;
    if (m_Options.flags & TOOLATTR_DEVELOPER_ONLY && Plat_IsRunningOnCustomerMachine()) return true;
    const void* object = m_Options.state ? FindObject(path) : nullptr;
    return object && m_Options.state(object) == FieldState::Hidden;
}

const char* CMemberToolAttr::GetDisplayName(const ToolAttrPath& path) {
    // The label serves whenever the hook or the object is missing, so a path without an object
    // still gets a name.
    const void* object = m_Hooks.displayName ? FindObject(path) : nullptr;
    return Text(object ? m_Hooks.displayName(object) : m_Options.label);
}

bool CMemberToolAttr::GetLocalization(CUtlString* tokenSet, CUtlString* key) {
    *tokenSet = m_Family.tokenSet;
    *key = m_LocKey;
    return !m_LocKey.IsEmpty();
}

bool CMemberToolAttr::GetDisplayNameAndHelp(CUtlString* name, CUtlString* help) {
    *name = m_Options.label;
    *help = m_Options.help;
    return true;
}

bool CMemberToolAttr::GetColor(const ToolAttrPath& path, Color* color) {
    const void* object = m_Hooks.color ? FindObject(path) : nullptr;
    return object && m_Hooks.color(object, color);
}

bool CMemberToolAttr::GetIcon(const ToolAttrPath&, CUtlString* icon) {
    *icon = m_Metadata.GetMemberString("icon");
    return !icon->IsEmpty();
}

int CMemberToolAttr::GetValueState(const ToolAttrPath& path) {
    const void* object = m_Hooks.valueState ? FindObject(path) : nullptr;
    return object ? m_Hooks.valueState(object) : 0;
}

void CMemberToolAttr::SetValueState(const ToolAttrPath& path, bool state) {
    void* object = m_Hooks.setValueState ? FindObject(path) : nullptr;
    if (object) m_Hooks.setValueState(object, state);
}

// --- Defaults, copies and choices ----------------------------------------------------------------------

bool CMemberToolAttr::GetDefault(const ToolAttrPath& path, void* value) const {
    // The hook is asked first. If it has no default, the value comes from the family's defaults
    // object or, for a plain structure, from a newly made one.
    const void* object = m_Hooks.defaultValue ? FindObject(path) : nullptr;
    if (object && m_Hooks.defaultValue(object, value)) return true;
    // This ends the search for plain structures as well, though they never call findDefaults.
    if (!m_Family.findDefaults || !path.m_pObject) return false;
    const auto copyFrom = [&](void* defaults, const ClassInfo& info) {
        // Reads the defaults object as if a path pointed to it. If that object is null, Read gives
        // null and there is no default.
        const std::shared_ptr<const void> own = Read({nullptr, info.cppName, defaults});
        if (own) ::CopyValue(m_Type, value, own.get());
        return own != nullptr;
    };
    if (m_bOfRoot) return copyFrom(m_Family.findDefaults(path.m_pObject), *m_Family.root);
    void* structure = m_Class.operate(ClassOperation::Allocate, nullptr); // a new one; null: it can't be made
    const bool hasDefault = structure && copyFrom(structure, m_Class);
    // Only after copyFrom, because Read may have pointed into the structure.
    if (structure) m_Class.operate(ClassOperation::Delete, structure);
    return hasDefault;
}

bool CMemberToolAttr::CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) {
    // A member that isn't to be copied counts as done, so the caller sees no failure.
    return m_Options.flags & TOOLATTR_NOT_COPIED || CValueToolAttr::CopyValue(source, target);
}

// The defaults of types win over what one object had.
bool CMemberToolAttr::CaptureSnapshot(const ToolAttrPath& path) {
    return !(m_Family.findDefaults && m_bOfRoot) && CValueToolAttr::CaptureSnapshot(path);
}

bool CMemberToolAttr::ListChoices(const ToolAttrPath& path, CUtlVector<ToolAttrIntChoice_t>& choices) const {
    const EnumInfo* names = GetNames();
    // Each value is given twice, cut to 32 bits and as 64 unsigned bits: -1 stays -1 in the first
    // and has all bits set in the second.
    if (names)
        for (const EnumRow& row : names->rows)
            if (!row.suppressed)
                choices.push_back({int32_t(row.value),
                                   row.label ? row.label : row.name,
                                   row.help ? row.help : "",
                                   uint64_t(row.value)});
    // The hook comes after the rows of the enum and can add to them. It must cope with null, as
    // the object may not be found.
    if (m_Hooks.choices) m_Hooks.choices(FindObject(path), choices);
    return names || m_Hooks.choices;
}

bool CMemberToolAttr::GetStringChoices(void* context, const ToolAttrPath& path,
                                       CUtlVector<ToolAttrStringChoice_t>& choices) {
    if (m_Hooks.textChoices) return m_Hooks.textChoices(context, path, this, choices);
    return CValueToolAttr::GetStringChoices(context, path, choices);
}

// --- Commands ------------------------------------------------------------------------------------------

static constexpr const char* kCommandPrefix = "_CustomCommand";

void CMemberToolAttr::GetCustomCommands(CUtlVector<ToolAttrCommandInfo_t>& commands) {
    // The id ends in the position of the command: the third gets "_CustomCommand2".
    // RunCustomCommand reads it back, so ids hold only while the order of the commands stays the
    // same.
    for (const ToolAttrCommand& command : m_Hooks.commands)
        commands.push_back({kCommandPrefix + std::to_string(&command - m_Hooks.commands.data()),
                            command.label,
                            command.description,
                            command.icon});
}

bool CMemberToolAttr::RunCustomCommand(const ToolAttrPath& path, const char* id) {
    const int index = K_IndexAfterPrefix(id, kCommandPrefix);
    void* object = FindObject(path);
    // The index comes from the caller's text, so both ends are checked before it picks a command.
    return index >= 0 && size_t(index) < m_Hooks.commands.size() && object && m_Hooks.commands[index].run(object);
}

// --- Elements that the object makes --------------------------------------------------------------------

const ToolAttrIntRange_t* CMemberToolAttr::GetElementIntRange() {
    // Relies on the order of TypeKind, where the kinds before Float32 are taken as integers.
    const bool ofInts = m_Type.element && m_Type.element->kind < TypeKind::Float32;
    return ofInts && GetEditKind() == EDIT_RANGE ? &m_IntRange : nullptr;
}

int CMemberToolAttr::GetInsertMode() {
    // 0 means that the object doesn't make elements, 1 that it does without parameters, and 2 that
    // GetInsertParameters can list some.
    if (!m_Hooks.newElement) return 0;
    return m_Hooks.elementParameters ? 2 : 1;
}

IBaseToolAttr* CMemberToolAttr::InsertElement(const ToolAttrPath& path, int index) {
    static const KeyValues3 none;
    // The hook always gets parameters, here a null value that says nothing.
    return m_Hooks.newElement ? InsertElementWithContext(path, index, &none)
                              : CValueToolAttr::InsertElement(path, index);
}

IBaseToolAttr* CMemberToolAttr::InsertElementWithContext(const ToolAttrPath& path, int index,
                                                         const KeyValues3* parameters) {
    void* object = m_Hooks.newElement ? FindObject(path) : nullptr;
    if (!object) return nullptr;
    // `parameters` must not be null here. The base class inserts the element and the hook fills
    // it.
    return CValueToolAttr::InsertElement(
        path, index, [&](void* element) { m_Hooks.newElement(object, *parameters, element); });
}

bool CMemberToolAttr::GetInsertParameters(const ToolAttrPath& path, KeyValues3& parameters) {
    void* object = m_Hooks.elementParameters ? FindObject(path) : nullptr;
    return object && m_Hooks.elementParameters(object, parameters);
}

// --- Documents --------------------------------------------------------------------------------------------

void CMemberToolAttr::Save(const ToolAttrPath& path, CKV3TransferSaveContext& context) {
    std::shared_ptr<const void> value = Read(path);
    if (!value) return;
    KeyValues3& table = *context.CurrentObject();
    // The error is only reported; the later value still replaces the earlier one.
    if (table.FindMember(GetName())) context.ReportFormattedError("Double-save to Member '%s'", GetName());
    // The stored type can differ from the member's, and Load uses the same one to read it back.
    SaveValue(GetStoredType(m_Field), value.get(), *table.FindOrCreateMember(GetName()), context);
}

void CMemberToolAttr::Load(const ToolAttrPath& path, CKV3TransferLoadContext& context) {
    const CKV3MemberName name(GetName());
    const KeyValues3* stored = context.CurrentObject()->FindMember(name);
    // A member that the document doesn't have goes back to its snapshot instead of keeping what it
    // had before loading.
    if (!stored) {
        RestoreSnapshot(path);
        return;
    }
    // The name is on the context's path while the value loads. It is popped in any case, even if
    // Change finds no object and never runs the edit.
    context.PushMemberName(name);
    Change(path, this, [&](void* value) { LoadValue(GetStoredType(m_Field), value, *stored, context); });
    context.PopMemberPath();
}
