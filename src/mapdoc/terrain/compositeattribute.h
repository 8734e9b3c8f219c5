/*
 * Describes one parameter of a composite layer's material to the editor, which reads and edits it
 * through the attribute interfaces. The object holds the description, label and ranges but not the
 * current value: the layer keeps that, and calls find it through the path they get. A texture
 * appears as a table that says where its samples come from, other types as a plain value.
 */
#pragma once
// A parameter of a composite layer's material, as an attribute of the layer.

#include "mapdoc/terrain/compositelayer.h"

class CCompositeAttribute final : public IBaseToolAttr, public IToolAttr_Value, public IToolAttr_Table {
public:
    explicit CCompositeAttribute(CompositeParameter_t parameter);
    // A leftover has no help, default or limits: minimum and maximum stay 0, which means any
    // value. The flag is set in the body because a delegating constructor can't initialize members
    // itself.
    CCompositeAttribute(const CUtlString& name, CompositeParameter_t::Type type) // left by another material
        : CCompositeAttribute({name, type, {}, KeyValues3()}) {
        m_bOfMaterial = false;
    }
    const CompositeParameter_t& GetParameter() const { return m_Parameter; }
    bool IsOfMaterial() const { return m_bOfMaterial; }
    bool IsTexture() const { return m_Parameter.type == CompositeParameter_t::TEXTURE; }
    // As a renderer takes it.
    CompositeRequest_t::Value GetShaderValue(const KeyValues3& values) const;

    const char* GetName() override { return m_Parameter.name.Get(); }
    ToolAttrType_t GetType() override;
    int GetEditKind() override { return GetIntRange() || GetFloatRange() ? EDIT_RANGE : EDIT_PLAIN; }
    // Exactly one of AsValue and AsTable gives a pointer, depending on the type.
    IToolAttr_Value* AsValue() override { return IsTexture() ? nullptr : this; }
    IToolAttr_Table* AsTable() override { return IsTexture() ? this : nullptr; }
    const char* GetDisplayName(const ToolAttrPath&) override { return m_Label.Get(); }
    bool GetDisplayNameAndHelp(CUtlString* name, CUtlString* help) override;
    bool RemoveValue(const ToolAttrPath& path) override;
    // The result equals the flag, so a known type answers false twice. An input that another
    // material left has the type TEXTURE and gets false as well.
    bool QueryFlag(const ToolAttrPath&, bool* flag) override { // it can be removed
        return *flag = m_Parameter.type == CompositeParameter_t::UNKNOWN;
    }
    bool MatchesSnapshot(const ToolAttrPath& path, bool* valid) override;
    bool RestoreSnapshot(const ToolAttrPath& path) override;
    bool CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) override;

    bool SetValueFromString(const ToolAttrPath& path, const char* text) override;
    void GetValueAsString(const ToolAttrPath& path, CUtlString* text) override;
    const ToolAttrIntRange_t* GetIntRange() override;
    const ToolAttrFloatRange_t* GetFloatRange() override;

    // Of a texture: where it comes from.
    void GetMemberPath(const ToolAttrPath& path, ToolAttrPath* memberPath) override;
    void GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) override;

private:
    KeyValues3 WithColor(const KeyValues3& value) const;
    bool SetValue(const ToolAttrPath& path, const KeyValues3& value);

    // GetName hands out a pointer into this name, which stays valid as long as the attribute
    // lives.
    const CompositeParameter_t m_Parameter;
    bool m_bOfMaterial = true;
    CUtlString m_Label;
    ToolAttrIntRange_t m_IntRange;
    ToolAttrFloatRange_t m_FloatRange;
};
