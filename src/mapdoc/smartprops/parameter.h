/*
 * Declares an attribute that holds a description but no value, so one object can serve any node
 * that its methods are given by path. The type and ranges are fixed on construction, and reading
 * and writing go through two private methods that find the node's settings.
 */
#pragma once
// What a smart prop's definition lets the user choose, as attributes of the placed smart prop.

#include "smartprops/variables.h"
#include "toolattr/toolattr.h"

// The value is among the node's settings.
class CMapSmartPropParameter final : public IBaseToolAttr, public IToolAttr_Value {
public:
    explicit CMapSmartPropParameter(const SmartPropParameterDesc_t& description);

    const char* GetName() override { return m_Description.name.Get(); }
    ToolAttrType_t GetType() override { return m_Type; }
    int GetEditKind() override;
    const char* GetEditSubType() override;
    IToolAttr_Value* AsValue() override { return this; }
    const char* GetDisplayName(const ToolAttrPath&) override { return m_Description.displayName.Get(); }
    bool RemoveValue(const ToolAttrPath& path) override;
    bool MatchesSnapshot(const ToolAttrPath& path, bool* valid) override; // the definition's default
    bool RestoreSnapshot(const ToolAttrPath& path) override;
    bool CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) override;

    bool SetValueFromString(const ToolAttrPath& path, const char* text) override;
    void GetValueAsString(const ToolAttrPath& path, CUtlString* text) override;
    bool GetStringChoices(void* context, const ToolAttrPath& path,
                          CUtlVector<ToolAttrStringChoice_t>& choices) override;
    const ToolAttrIntRange_t* GetIntRange() override;
    const ToolAttrFloatRange_t* GetFloatRange() override;

private:
    // The reference may point into the node's settings, so it should not be kept across a change
    // to them.
    const KeyValues3& GetValue(const ToolAttrPath& path) const;
    bool SetValue(const ToolAttrPath& path, const KeyValues3& value);

    // A copy of its own, in which the constructor may fill in the default of a material group.
    SmartPropParameterDesc_t m_Description;
    ToolAttrType_t m_Type;
    // Filled in for integers, as the next one is for floats; the getters return null unless the
    // minimum is below the maximum.
    ToolAttrIntRange_t m_IntRange;
    ToolAttrFloatRange_t m_FloatRange;
};
