#pragma once
// The attribute behind every declared member, and behind the elements of arrays.

#include "schemalib/values.h"
#include "toolattr/attributetable.h"

#include <functional>
#include <memory>

// Where the value of an attribute is, and how it changes.
class IValueAccess {
public:
    // Null when the path names no object that has the value. What is returned holds until the next change.
    virtual std::shared_ptr<const void> Read(const ToolAttrPath& path) const = 0;
    // `edit` changes a copy of the value, when there is an object. The root is told before and after if that is another
    // value than the object has.
    using Edit = std::function<void(void* value)>;
    virtual void Change(const ToolAttrPath& path, IBaseToolAttr* attribute, const Edit& edit) const = 0;

protected:
    ~IValueAccess() = default;
};

class CValueToolAttr : public IBaseToolAttr,
                       public IToolAttr_TypedValue,
                       public IToolAttr_Array,
                       public IToolAttr_Table {
public:
    CValueToolAttr(const TypeInfo& type, const ToolAttrFamily& family) : m_Type(type), m_Family(family) {}

    const char* GetName() override { return ""; }
    ToolAttrType_t GetType() override;
    IToolAttr_Value* AsValue() override;
    IToolAttr_Array* AsArray() override;
    IToolAttr_Table* AsTable() override;
    bool MatchesSnapshot(const ToolAttrPath& path, bool* valid) override;
    bool RestoreSnapshot(const ToolAttrPath& path) override;
    bool CaptureSnapshot(const ToolAttrPath& path) override;
    bool CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) override;

    // The value by itself.
    ToolAttrType_t GetTypedValueType() override { return GetType(); }
    bool SetValueFromString(const ToolAttrPath& path, const char* text) override;
    void GetValueAsString(const ToolAttrPath& path, CUtlString* text) override;
    bool GetStringChoices(void* context, const ToolAttrPath& path,
                          CUtlVector<ToolAttrStringChoice_t>& choices) override;
    bool SetValue(const ToolAttrPath& path, const void* value) override;
    void GetValue(const ToolAttrPath& path, void* value) override;
    bool GetChoices(const ToolAttrPath& path, CUtlVector<ToolAttrIntChoice_t>& choices) override;

    // The elements of an array.
    int GetCount(const ToolAttrPath& path) override;
    IBaseToolAttr* GetElement(const ToolAttrPath& path, int index) override;
    IBaseToolAttr* InsertElement(const ToolAttrPath& path, int index) override;
    void RemoveElements(const ToolAttrPath& path, int index, int count) override;
    void SwapElements(const ToolAttrPath& path, int a, int b) override;
    bool IsEditable() override {
        return m_Type.kind == TypeKind::Vector && !GetMetadata()->GetMemberBool("fixed_length");
    }
    bool GetElementStringChoices(void* context, const ToolAttrPath& path,
                                 CUtlVector<ToolAttrStringChoice_t>& choices) override;

    // The members of a structure.
    void GetMemberPath(const ToolAttrPath& path, ToolAttrPath* memberPath) override;
    void GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) override;
    bool GetElementName(const ToolAttrPath& path, CUtlString* name) override; // as its class's .elementLabel says

protected:
    ~CValueToolAttr() = default;

    virtual const IValueAccess& GetAccess() const = 0;
    // What counts as the default for this object; false: the snapshot.
    virtual bool GetDefault(const ToolAttrPath&, void* /*value*/) const { return false; }
    virtual bool ListChoices(const ToolAttrPath&, CUtlVector<ToolAttrIntChoice_t>&) const { return false; }
    // Of the enumeration that the value, or each element of the array, is of; else null.
    virtual const EnumInfo* GetNames() const { return (m_Type.element ? *m_Type.element : m_Type).enumInfo; }
    // Not as a number. Names that may be spelled in any case are for people, whatever the family does with others.
    bool IsEditedByName() const { return GetNames() && (!m_Family.enumsAreNumbers || GetNames()->options.anyCase); }
    IBaseToolAttr* InsertElement(const ToolAttrPath& path, int index, const IValueAccess::Edit& fill);

    const TypeInfo& m_Type;
    const ToolAttrFamily& m_Family;

private:
    std::string ToText(const void* value) const;
    std::shared_ptr<const void> ReadOrZero(const ToolAttrPath& path) const;

    std::shared_ptr<void> m_Snapshot;                       // null: 0 or empty
    std::vector<std::unique_ptr<IBaseToolAttr>> m_Elements; // only grows
};

// A member of a declared class.
class CMemberToolAttr final : public CValueToolAttr, public IValueAccess, public IToolAttr_SaveLoad {
public:
    // Of objects of the class, which has the member itself or inherits it from `owner`.
    CMemberToolAttr(const ClassInfo& info, const ClassInfo& owner, const FieldInfo& field,
                    const ToolAttrFamily& family);
    // The same member of a class derived from `owner`.
    std::unique_ptr<CMemberToolAttr> CloneFor(const ClassInfo& info) const {
        return std::make_unique<CMemberToolAttr>(info, m_Owner, m_Field, m_Family);
    }

    const char* GetName() override { return m_Field.Key(); }
    const char* GetClassName() override { return m_Family.usesCppNames ? m_Owner.cppName : m_Owner.Name(); }
    const char* GetLocTokenSet() override { return m_Family.tokenSet; }
    const char* GetLocKey() override { return m_LocKey.c_str(); }
    int GetEditKind() override;
    const char* GetEditSubType() override { return GetEditKind() == EDIT_RANGE ? "" : Text(m_Options.editorArgument); }
    const KeyValues3* GetMetadata() override { return &m_Metadata; }
    IToolAttr_SaveLoad* AsSaveLoad() override { return m_Family.savesAttributes ? this : nullptr; }
    bool IsWritable(const ToolAttrPath& path) override;
    bool IsHiddenInBasicView(const ToolAttrPath& path) override;
    bool IsHidden(const ToolAttrPath& path) override;
    const char* GetDisplayName(const ToolAttrPath& path) override;
    uint32_t GetAutoExpand() override { return uint32_t(m_Metadata.GetMemberInt("auto_expand")); }
    const char* GetGroup() override { return Text(m_Options.group); }
    bool GetLocalization(CUtlString* tokenSet, CUtlString* key) override;
    bool GetDisplayNameAndHelp(CUtlString* name, CUtlString* help) override;
    int GetSortPriority() override { return m_Metadata.GetMemberInt("sort_priority"); }
    int GetValueState(const ToolAttrPath& path) override;
    void SetValueState(const ToolAttrPath& path, bool state) override;
    bool CaptureSnapshot(const ToolAttrPath& path) override;
    bool CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) override;
    void GetCustomCommands(CUtlVector<ToolAttrCommandInfo_t>& commands) override;
    bool RunCustomCommand(const ToolAttrPath& path, const char* id) override;
    bool GetColor(const ToolAttrPath& path, Color* color) override;
    bool GetIcon(const ToolAttrPath& path, CUtlString* icon) override;
    void SetRebuildEditorOnChange() override { m_bRebuildEditor = true; }
    bool RebuildEditorOnChange() override { return m_bRebuildEditor; }
    bool GetInsertParameters(const ToolAttrPath& path, KeyValues3& parameters) override;

    const ToolAttrIntRange_t* GetIntRange() override { return GetType() == TOOLATTR_INT ? &m_IntRange : nullptr; }
    const ToolAttrFloatRange_t* GetFloatRange() override {
        return GetType() == TOOLATTR_FLOAT ? &m_FloatRange : nullptr;
    }
    bool GetStringChoices(void* context, const ToolAttrPath& path,
                          CUtlVector<ToolAttrStringChoice_t>& choices) override;
    const ToolAttrIntRange_t* GetElementIntRange() override;
    IBaseToolAttr* InsertElement(const ToolAttrPath& path, int index) override;
    IBaseToolAttr* InsertElementWithContext(const ToolAttrPath& path, int index, const KeyValues3* parameters) override;
    int GetInsertMode() override;

    void Save(const ToolAttrPath& path, CKV3TransferSaveContext& context) override;
    void Load(const ToolAttrPath& path, CKV3TransferLoadContext& context) override;
    bool IsSaveEnabled() override { return !(m_Options.flags & TOOLATTR_NOT_SAVED) && !m_Options.notStored; }
    bool SaveOnlyWhenNotDefault() override { return m_Options.flags & TOOLATTR_SAVED_WHEN_CHANGED; }

    std::shared_ptr<const void> Read(const ToolAttrPath& path) const override;
    void Change(const ToolAttrPath& path, IBaseToolAttr* attribute, const Edit& edit) const override;

private:
    static const char* Text(const char* text) { return text ? text : ""; }
    const IValueAccess& GetAccess() const override { return *this; }
    bool GetDefault(const ToolAttrPath& path, void* value) const override;
    bool ListChoices(const ToolAttrPath& path, CUtlVector<ToolAttrIntChoice_t>& choices) const override;
    const EnumInfo* GetNames() const override { return m_Options.names ? m_Options.names : CValueToolAttr::GetNames(); }
    // The path's object as the member's class; null when it is none.
    void* FindObject(const ToolAttrPath& path) const;

    const ClassInfo &m_Class, &m_Owner;
    const FieldInfo& m_Field;
    const FieldOptions& m_Options;
    const ToolAttrHooks& m_Hooks;
    const bool m_bOfRoot; // paths point to the family's root class, else to m_Class
    const CUtlStringToken m_PathClass;
    CUtlString m_LocKey;
    KeyValues3 m_Metadata;
    ToolAttrIntRange_t m_IntRange;
    ToolAttrFloatRange_t m_FloatRange;
    bool m_bRebuildEditor;
};
