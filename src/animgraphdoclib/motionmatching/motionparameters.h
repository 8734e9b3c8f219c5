#pragma once
// The parameters of a motion. The motion is sampled at several values of each, and the game gets the one that fits.

#include "animgraphdoclib/parametermanager.h"

class CAnimGraphDoc_MotionParameter : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_MotionParameter)
    FIELD(CUtlString, m_name, "Unnamed", .label = "Name", .published = "name")
    FIELD(AnimParamID, m_id)
    FIELD(float, m_flMinValue, 0, .label = "Minimum Value", .published = "minValue")
    FIELD(float, m_flMaxValue, 1, .label = "Maximum Value", .published = "maxValue")
    // Steps from the minimum to the maximum. Below 0 the motion can't be chosen at all.
    FIELD(int32_t, m_nSamples, 5, .label = "Sample Count", .published = "sampleCount")
    END_FIELDS

    CUtlString GetName() const { return m_name; }
    void SetName(const CUtlString& name) { m_name = name; }
};

class CAnimGraphDoc_MotionParameterManager : public Reflection::Object, public IAnimGraphDoc_ParameterProvider {
public:
    FIELDS(CAnimGraphDoc_MotionParameterManager)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_MotionParameter>>, m_params, {}, .label = "Parameters",
          .published = "params") // may hold null
    END_FIELDS

    // There is only one type of them, whatever the name says.
    CAnimGraphDoc_MotionParameter* AddParameter(const char* className = "");
    void RemoveParameter(CAnimGraphDoc_MotionParameter* parameter) { m_params.FindAndRemove(parameter); }
    std::vector<const Reflection::CTypeInfo*> GetParameterTypes(bool includeDeprecated) const;

    int GetParameterCount() const override { return m_params.Count(); }
    CAnimGraphDoc_MotionParameter* GetParameter(int index) const override { return m_params[index].Get(); }
    CUtlString GetParameterName(int index) const override;
    AnimParamID GetParameterID(int index) const override;
    AnimParamType_t GetParameterType(int) const override { return AnimParamType_t::ANIMPARAM_FLOAT; }
    uint32_t GetParameterWritableFlags(int) const override { return 0; }
};
