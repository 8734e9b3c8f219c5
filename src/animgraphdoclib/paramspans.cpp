/*
 * Lets a document set parameters over parts of an animation, and compiles those spans into
 * ParamSpan_t. A sample finds its parameter through a pointer back to its span, and the span looks
 * its id up in the graph's parameter manager, so the value editor depends on that pointer being
 * set whenever samples appear. Compiling asks the compile context for parameters instead, leaves
 * out spans without samples, and turns sample cycles from shares of the span into shares of the
 * animation.
 */
#include "animgraphdoclib/paramspans.h"

#include "animgraph/attributes.h"
#include "animgraphdoclib/compilecontext.h"

#include <algorithm>

static void ReflectSample(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::UI::AutoExpand());
    type.ShowFirst({"cycle"});
    // The editor for the value depends on the parameter, which the sample can only give once it is
    // linked to its span.
    type.FindField("value")->AddAttribute(
        Attribute::UI::AnimGraph::EditParameterValue(&CAnimGraphDoc_ParamSpanSample::GetParameter));
}
CLASS(CAnimGraphDoc_ParamSpanSample, void, .label = "Sample", .reflect = ReflectSample)

static void ReflectSpan(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.ShowFirst({"paramID", "startCycle", "endCycle"});
    type.AddAttribute(Attribute::ObjectName(&CAnimGraphDoc_ParamSpan::GetName));
    type.AddAttribute(Attribute::ObjectColor(&CAnimGraphDoc_ParamSpan::GetColor));
    // Samples added in the array editor don't pass through AddSample, so they are linked here.
    type.FindField("samples")->AddAttribute(Attribute::Array::OnElementAdded(&CAnimGraphDoc_ParamSpan::LinkSamples));
}
CLASS(IAnimGraphDoc_ParamSpan, void)
REFLECTED_CLASS(CAnimGraphDoc_ParamSpan, Reflection::Object,
                .bases = BASES(CAnimGraphDoc_ParamSpan, Reflection::Object, IAnimGraphDoc_ParamSpan),
                KEEPS_STORED_FORM(CAnimGraphDoc_ParamSpan), .reflect = ReflectSpan)
CLASS(IAnimGraphDoc_ParamSpanContainer, void)

// --- Spans ----------------------------------------------------------------------------------------------

const CAnimParameterBase* CAnimGraphDoc_ParamSpanSample::GetParameter() const {
    // Null for a sample that isn't linked yet, as well as for a span without a parameter.
    return m_pSpan.Get() ? m_pSpan.Get()->GetParameter() : nullptr;
}

void CAnimGraphDoc_ParamSpan::LinkParts() {
    for (CAnimGraphDoc_ParamSpanSample& sample : m_samples) sample.m_pSpan.Set(this);
}

int CAnimGraphDoc_ParamSpan::AddSample() {
    // Linked at once, since a sample without its span has no parameter.
    m_samples.emplace_back().m_pSpan.Set(this);
    return m_samples.Count() - 1;
}

const CAnimParameterBase* CAnimGraphDoc_ParamSpan::GetParameter() const {
    // Also null while the span belongs to no graph.
    return GetGraph() ? GetGraph()->GetParameterManager().GetParameterByID(m_id) : nullptr;
}
CUtlString CAnimGraphDoc_ParamSpan::GetName() const {
    const CAnimParameterBase* parameter = GetParameter();
    return "Set " + (parameter ? parameter->GetName() : CUtlString("Invalid Parameter"));
}
Color CAnimGraphDoc_ParamSpan::GetColor() const {
    // Black stands both for a missing parameter and for one without a colour attribute.
    const Color black{0, 0, 0, 255};
    const CAnimParameterBase* parameter = GetParameter();
    return parameter ? Reflection::GetColorAttribute(Reflection::CValueRef::To(*parameter), black) : black;
}

CAnimGraphDoc_ParamSpan* IAnimGraphDoc_ParamSpanContainer::AddParamSpan(AnimParamID parameter) {
    CSmartPtr<CAnimGraphDoc_ParamSpan> span(new CAnimGraphDoc_ParamSpan(parameter));
    // The span gets the owner of the container, not the container itself. A container that is no
    // document object leaves the span without one.
    if (auto* owner = dynamic_cast<CAnimGraphDoc_Object*>(this)) span->SetOwner(owner->GetOwner());
    GetParamSpans().push_back(span);
    // The list keeps the span alive from here on; the caller gets a plain pointer.
    return span.Get();
}
void IAnimGraphDoc_ParamSpanContainer::RemoveParamSpan(const IAnimGraphDoc_ParamSpan* span) {
    if (span) GetParamSpans().FindAndRemove(dynamic_cast<const CAnimGraphDoc_ParamSpan*>(span));
}

// --- Compiling ------------------------------------------------------------------------------------------

static ParamSpan_t CompileSpan(const CAnimGraphDoc_ParamSpan& span, CAnimParamHandle parameter) {
    ParamSpan_t compiled;
    compiled.m_hParam = parameter;
    compiled.m_eParamType = parameter.m_type;
    compiled.m_flStartCycle = span.m_flStartCycle;
    compiled.m_flEndCycle = span.m_flEndCycle;
    for (const CAnimGraphDoc_ParamSpanSample& sample : span.m_samples) {
        ParamSpanSample_t& target = compiled.m_samples.emplace_back();
        target.m_value = sample.m_value;
        target.m_flCycle = sample.m_flCycle;
    }
    // Samples can be stored in any order. Those with the same cycle keep the order they have in
    // the document.
    std::ranges::stable_sort(compiled.m_samples, {}, &ParamSpanSample_t::m_flCycle);
    // From a share of the span to a share of the animation: in a span from 0.2 to 0.6, a sample at
    // 0.5 lands at 0.2 + 0.4 * 0.5 = 0.4.
    for (ParamSpanSample_t& sample : compiled.m_samples)
        sample.m_flCycle = span.m_flStartCycle + (span.m_flEndCycle - span.m_flStartCycle) * sample.m_flCycle;
    return compiled;
}

bool CompileParamSpans(const IAnimGraphDoc_ParamSpanContainer::ParamSpans& spans, const Reflection::Object& object,
                       CAnimGraphDoc_CompileContext& context, CUtlVector<ParamSpan_t>& compiled) {
    // Collected apart, so that a failure at a later span leaves the caller's list alone.
    CUtlVector<ParamSpan_t> result;
    for (const CSmartPtr<CAnimGraphDoc_ParamSpan>& span : spans) {
        if (!span) continue;
        const CAnimParameterBase* parameter = context.FindParameter(span->m_id);
        const CAnimParamHandle handle = context.GetParamHandle(span->m_id);
        // Both are needed: the parameter for its name, type and flag, the handle for the compiled
        // span.
        if (!parameter || !handle.IsValid()) {
            context.Error(&object, "Parameter span is referencing a missing or invalid parameter");
            return false;
        }
        if (!parameter->m_bGraphWritable) {
            context.Error(&object,
                          "Parameter %s used in a timeline span cannot be written to by the graph.  Please remove the "
                          "span or mark the parameter is Graph Writable",
                          parameter->GetName().Get());
            return false;
        }
        // Only a warning; the other spans are still compiled.
        if (span->m_samples.empty())
            context.Warning(&object,
                            "Span for parameter %s does not have any samples, so it will be ignored",
                            parameter->GetName().Get());
        else
            result.push_back(CompileSpan(*span, handle));
        // A sample of another type is reported but doesn't end the compiling: the span is already
        // in the result, and the function can still return true.
        for (const CAnimGraphDoc_ParamSpanSample& sample : span->m_samples)
            if (sample.m_value.GetType() != parameter->GetType()) {
                context.Error(&object,
                              "Span for parameter %s has samples that do nothing, since their values have another type",
                              parameter->GetName().Get());
                // One message per span is enough, however many samples differ.
                break;
            }
    }
    compiled = std::move(result);
    return true;
}
