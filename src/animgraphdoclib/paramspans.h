#pragma once
// Curves over an animation that set a parameter of the graph.

#include "animgraph/parameters/parameters.h"
#include "animgraph/parameters/paramspans.h"
#include "animgraphdoclib/documentobject.h"
#include "mathlib/color.h"

class CAnimGraphDoc_CompileContext;
class CAnimGraphDoc_ParamSpan;

struct CAnimGraphDoc_ParamSpanSample {
    FIELDS(CAnimGraphDoc_ParamSpanSample)
    FIELD(CAnimVariant, m_value, {}, .label = "Value", .published = "value")
    FIELD(float, m_flCycle, 0, .label = "Cycle", .max = 1, .published = "cycle") // from the span's start to its end
    END_FIELDS

    const CAnimParameterBase* GetParameter() const; // the span's
    AnimGraphDocPointerUp<const CAnimGraphDoc_ParamSpan> m_pSpan;
};

// The cycles of a span are shares of the animation's length, and those of its samples are shares of the span.
class IAnimGraphDoc_ParamSpan {
public:
    FIELDS(IAnimGraphDoc_ParamSpan)
    END_ROOT

    virtual float GetStartCycle() const = 0;
    virtual void SetStartCycle(float cycle) = 0;
    virtual float GetEndCycle() const = 0;
    virtual void SetEndCycle(float cycle) = 0;
    virtual AnimParamID GetParamID() const = 0;
    virtual int GetSampleCount() const = 0;
    virtual int AddSample() = 0; // its index, which the others take
    virtual void RemoveSample(int index) = 0;
    virtual CAnimVariant GetSampleValue(int index) const = 0;
    virtual void SetSampleValue(int index, const CAnimVariant& value) = 0;
    virtual float GetSampleCycle(int index) const = 0;
    virtual void SetSampleCycle(int index, float cycle) = 0;

protected:
    ~IAnimGraphDoc_ParamSpan() = default;
};

class CAnimGraphDoc_ParamSpan : public CAnimGraphDoc_Object, public IAnimGraphDoc_ParamSpan, public AnimGraphDocTarget {
public:
    explicit CAnimGraphDoc_ParamSpan(AnimParamID parameter = {}) : m_id(parameter) {}

    FIELDS(CAnimGraphDoc_ParamSpan)
    FIELD(CUtlVector<CAnimGraphDoc_ParamSpanSample>, m_samples, {}, .label = "Samples", .published = "samples",
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(AnimParamID, m_id, {}, .hidden = true, .published = "paramID")
    FIELD(float, m_flStartCycle, 0, .label = "Start Cycle", .max = 1, .published = "startCycle")
    FIELD(float, m_flEndCycle, 1, .label = "End Cycle", .max = 1, .published = "endCycle")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_ParamSpan)

    float GetStartCycle() const override { return m_flStartCycle; }
    void SetStartCycle(float cycle) override { m_flStartCycle = cycle; }
    float GetEndCycle() const override { return m_flEndCycle; }
    void SetEndCycle(float cycle) override { m_flEndCycle = cycle; }
    AnimParamID GetParamID() const override { return m_id; }
    int GetSampleCount() const override { return m_samples.Count(); }
    int AddSample() override;
    void RemoveSample(int index) override { m_samples.Remove(index); }
    CAnimVariant GetSampleValue(int index) const override { return m_samples[index].m_value; }
    void SetSampleValue(int index, const CAnimVariant& value) override { m_samples[index].m_value = value; }
    float GetSampleCycle(int index) const override { return m_samples[index].m_flCycle; }
    void SetSampleCycle(int index, float cycle) override { m_samples[index].m_flCycle = cycle; }

    const CAnimParameterBase* GetParameter() const; // null when the document has none of that id
    CUtlString GetName() const;
    Color GetColor() const;

    void LinkParts() override;
    void LinkSamples(int) { LinkParts(); } // after samples were added by other means
};

class IAnimGraphDoc_ParamSpanContainer {
public:
    using ParamSpans = CUtlVector<COwnedPtr<CAnimGraphDoc_ParamSpan>>;

    FIELDS(IAnimGraphDoc_ParamSpanContainer)
    END_ROOT

    int GetParamSpanCount() const { return GetParamSpans().Count(); }
    CAnimGraphDoc_ParamSpan* GetParamSpan(int index) const { return GetParamSpans()[index].Get(); } // may be null
    CAnimGraphDoc_ParamSpan* AddParamSpan(AnimParamID parameter);
    void RemoveParamSpan(const IAnimGraphDoc_ParamSpan* span);

protected:
    virtual ParamSpans& GetParamSpans() = 0;
    const ParamSpans& GetParamSpans() const {
        return const_cast<IAnimGraphDoc_ParamSpanContainer*>(this)->GetParamSpans();
    }
    ~IAnimGraphDoc_ParamSpanContainer() = default;
};

// False, with `compiled` as it was, when a span's parameter doesn't exist or can't be set by the graph. The messages
// are about the object that has the spans.
bool CompileParamSpans(const IAnimGraphDoc_ParamSpanContainer::ParamSpans& spans, const Reflection::Object& object,
                       CAnimGraphDoc_CompileContext& context, CUtlVector<ParamSpan_t>& compiled);
