#pragma once
// Curves over an animation that set a parameter of the graph.

#include "animgraph/parameters.h"
#include "animgraph/paramspans.h"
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

class CAnimGraphDoc_ParamSpan : public CAnimGraphDoc_Object, public AnimGraphDocTarget {
public:
    explicit CAnimGraphDoc_ParamSpan(AnimParamID parameter = {}) : m_id(parameter) {}

    // The cycles are shares of the animation's length.
    FIELDS(CAnimGraphDoc_ParamSpan)
    FIELD(CUtlVector<CAnimGraphDoc_ParamSpanSample>, m_samples, {}, .label = "Samples", .published = "samples",
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(AnimParamID, m_id, {}, .hidden = true, .published = "paramID")
    FIELD(float, m_flStartCycle, 0, .label = "Start Cycle", .max = 1, .published = "startCycle")
    FIELD(float, m_flEndCycle, 1, .label = "End Cycle", .max = 1, .published = "endCycle")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_ParamSpan)

    CAnimGraphDoc_ParamSpanSample& AddSample(const CAnimVariant& value = {}, float cycle = 0);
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

    virtual ParamSpans& GetParamSpans() = 0; // may hold null
    const ParamSpans& GetParamSpans() const {
        return const_cast<IAnimGraphDoc_ParamSpanContainer*>(this)->GetParamSpans();
    }
    CAnimGraphDoc_ParamSpan* AddParamSpan(AnimParamID parameter);
    void RemoveParamSpan(const CAnimGraphDoc_ParamSpan* span);

protected:
    ~IAnimGraphDoc_ParamSpanContainer() = default;
};

// False, with `compiled` as it was, when a span's parameter doesn't exist or can't be set by the graph. The messages
// are about the object that has the spans.
bool CompileParamSpans(const IAnimGraphDoc_ParamSpanContainer::ParamSpans& spans, const Reflection::Object& object,
                       CAnimGraphDoc_CompileContext& context, CUtlVector<ParamSpan_t>& compiled);
