#pragma once
// The parameters of a compiled graph, and their values in a running one.

#include "animgraph/parameters/parameters.h"
#include "animgraph/savedgames/instancedata.h"

#include <unordered_map>

class IErrorListener;

// A parameter that gets a value back after each update in which it was another.
struct AutoResetParam_t {
    CAnimParamHandle m_hParam;
    CAnimVariant m_value;
    bool operator==(const AutoResetParam_t&) const = default;
};
void ChangeValue(AutoResetParam_t& param);
CUSTOM_TYPE(AutoResetParam_t)

// Places in some other list, by parameter.
struct CAnimParamHandleMap {
    using Places = CUtlHashtable<uint16_t, int16_t>;
    FIELDS(CAnimParamHandleMap)
    FIELD(Places, m_list)
    END_FIELDS
};

class CAnimParameterManagerUpdater : public Reflection::Object, public CRefMT {
public:
    using IdMap = CUtlHashtable<AnimParamID, int32_t>;
    using NameMap = CUtlHashtable<CUtlString, int32_t>;
    using HandleMap = CUtlHashtable<CAnimParamHandle, int16_t>;

    FIELDS(CAnimParameterManagerUpdater)
    FIELD(CUtlVector<CSmartPtr<CAnimParameterBase>>, m_parameters)
    FIELD(IdMap, m_idToIndexMap)
    FIELD(NameMap, m_nameToIndexMap)
    FIELD(CUtlVector<CAnimParamHandle>, m_indexToHandle)
    FIELD(CUtlVector<AutoResetParam_t>, m_autoResetParams)
    FIELD(HandleMap, m_autoResetMap) // to the place in m_autoResetParams
    END_FIELDS

    int GetCount() const { return m_parameters.Count(); }
    // All give null or the invalid handle when there is no such parameter.
    const CAnimParameterBase* GetParameter(int index) const;
    const CAnimParameterBase* FindParameter(CAnimParamHandle handle) const;
    const CAnimParameterBase* FindParameter(AnimParamID id) const { return GetParameter(FindIndex(id)); }
    CAnimParamHandle GetHandle(int index) const;
    CAnimParamHandle GetHandle(AnimParamID id) const { return GetHandle(FindIndex(id)); }

    CAnimVariant GetValue(const CAnimUpdateContext& context, CAnimParamHandle handle) const;
    // Ignores a value of another type, one that is no number, and the option 255.
    void SetValue(CAnimUpdateContext& context, CAnimParamHandle handle, const CAnimVariant& value) const;
    bool IsSent(CAnimUpdateContext& context, CAnimParamHandle handle) const; // to clients
    // Where the value is kept, for as long as the context lives; null when there is none.
    void* GetValueAddress(CAnimUpdateContext& context, CAnimParamHandle handle) const;
    void MarkChanged(CAnimUpdateContext& context, CAnimParamHandle handle) const; // by who has written there

    // Parameters that reset themselves keep their value until the next update begins.
    void MarkAutoResetParameters(CAnimUpdateContext& context) const; // at the end of an update
    void ApplyAutoReset(CAnimUpdateContext& context) const;          // at its start

    void SaveValues(CAnimUpdateContext& context, ISave& save) const;
    void RestoreValues(CAnimUpdateContext& context, IRestore& restore) const;

    // Once, when the graph is loaded. A handle that doesn't fit its parameter has no value.
    void FindSlots(IErrorListener& errors);
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder);

private:
    struct Slot { // of a value
        const CAnimParameterBase* parameter = nullptr;
        int autoReset = -1; // in m_autoResetParams
    };
    int FindIndex(AnimParamID id) const;
    const Slot* FindSlot(CAnimParamHandle handle) const;
    void SetResetPending(CAnimUpdateContext& context, int entry, bool pending) const;
    void Write(CAnimUpdateContext& context, CAnimParamHandle handle, const CAnimVariant& value) const;

    std::vector<Slot> m_slots[kAnimParamTypeCount];            // by type and index of the handle
    CAnimInstanceArray<uint8_t> m_values[kAnimParamTypeCount]; // the bytes of all values of a type
    CAnimInstanceArray<bool> m_resetPending;
};

// --- For the game and for editors -----------------------------------------------------------------------

class CAnimParameterInstance : public IAnimParameterInstance, public CRefMT {
public:
    CAnimParameterInstance(const CAnimParameterBase& parameter, CAnimParamHandle handle, CAnimUpdateContext& context);
    ~CAnimParameterInstance() override;
    FIELDS(CAnimParameterInstance)
    PROP(CAnimVariant, "value", GetValue, SetValue, .published = "value")
    END_FIELDS

    CAnimVariant GetValue() const override;
    void SetValue(const CAnimVariant& value) override;
    CAnimVariant GetClampedValue(const CAnimVariant& value) const override;

    const CUtlString& GetName() const override { return m_Parameter.GetName(); }
    const CUtlString& GetGroup() const override { return m_Parameter.GetGroup(); }
    AnimParamID GetID() const override { return m_Parameter.m_id; }
    const Reflection::CTypeInfo& GetParameterTypeInfo() const override { return m_Parameter.GetTypeInfo(); }
    AnimParamType_t GetType() const override { return m_Parameter.GetType(); }
    CAnimVariant GetDefaultValue() const override { return m_Parameter.GetDefaultValue(); }
    CAnimVariant GetMinValue() const override { return m_Parameter.GetMinValue(); }
    CAnimVariant GetMaxValue() const override { return m_Parameter.GetMaxValue(); }
    bool IsNetworked() const override { return m_Parameter.CanBeNetworked(); }
    bool GetInterpolate() const override { return m_Parameter.GetInterpolate(); }
    bool GetUseMostRecentValue() const override { return m_Parameter.m_bUseMostRecentValue; }
    bool GetAutoReset() const override { return m_Parameter.m_bAutoReset; }
    bool IsGameWritable() const override { return m_Parameter.m_bGameWritable; }
    bool IsGraphWritable() const override { return m_Parameter.m_bGraphWritable; }
    AnimParamButton_t GetPreviewButton() const override { return m_Parameter.m_previewButton; }
    bool IsReferenced() const override { return m_Parameter.m_bIsReferenced; }
    bool HasComponentName() const override { return m_Parameter.HasComponentName(); }
    const CUtlString& GetComponentName() const override { return m_Parameter.m_componentName; }
    Color GetDisplayColor() const { return m_Parameter.GetDisplayColor(); }
    Color GetTypeColor() const;
    const CAnimParameterBase* GetParameter() const { return &m_Parameter; }

    const CAnimParameterBase& m_Parameter;
    const CAnimParamHandle m_hParam;

private:
    bool IsWritable() const;
    const CSmartPtr<CAnimUpdateContext> m_pContext;
};

class CEnumAnimParameterInstance final : public CAnimParameterInstance, public IEnumAnimParameterInstance {
public:
    using CAnimParameterInstance::CAnimParameterInstance;
    FIELDS(CEnumAnimParameterInstance)
    END_FIELDS
    const CUtlVector<CUtlString>& GetEnumOptions() const override {
        return static_cast<const CEnumAnimParameter&>(m_Parameter).m_enumOptions;
    }
};

class CAnimParameterListInstance : public IAnimParameterListInstance, public CRefMT {
public:
    explicit CAnimParameterListInstance(CAnimUpdateContext& context);
    FIELDS(CAnimParameterListInstance)
    FIELD(CUtlVector<CSmartPtr<CAnimParameterInstance>>, m_parameters, {}, .label = "Parameters",
          .published = "parameters")
    END_FIELDS

    CAnimParameterInstance* FindParameterByName(CUtlStringToken name) const override; // the first
    CAnimParameterInstance* FindParameterByID(AnimParamID id) const override;
    int GetParameterCount() const override { return m_parameters.Count(); }
    CAnimParameterInstance* GetParameter(int index) const override {
        return m_parameters.IsValidIndex(index) ? m_parameters[index].Get() : nullptr;
    }

private:
    std::unordered_map<uint32_t, CAnimParameterInstance*> m_ByName, m_ByID; // by token and by id
};
