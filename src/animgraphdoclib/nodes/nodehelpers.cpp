/*
 * Turns names and tag spans from the document into the indexes, attachments and compiled spans
 * that nodes store. The lookups go through the context's model and cope with having none. They
 * differ in what they report: FindBone and FindBoneMask stay silent, FindIKChain complains only
 * about a name that was given, and CompileAttachment complains whenever it finds nothing.
 */
#include "nodehelpers.h"

#include "animgraph/ik/ikchain.h"
#include "modeldata/model.h"

#include <algorithm>

int FindBone(const CAnimGraphDoc_CompileContext& context, const CUtlString& name) {
    return context.GetModel() && !name.IsEmpty() ? context.GetModel()->FindBoneIndex(name) : -1;
}
int FindBoneMask(const CAnimGraphDoc_CompileContext& context, const CUtlString& name) {
    return context.GetModel() ? context.GetModel()->FindBoneMaskIndex(name) : -1;
}

int FindIKChain(const CUtlString& name, const CAnimGraphDoc_Node& node, CAnimGraphDoc_CompileContext& context) {
    // No model or no name counts as nothing to look for, so neither is an error.
    if (!context.GetModel() || name.IsEmpty()) return -1;
    const CUtlVector<IKChainData>& chains = GetIKChains(*context.GetModel());
    const auto chain = std::ranges::find(chains, name, &IKChainData::m_Name);
    // The index is the distance from the start of the list, so the third chain gives 2.
    if (chain != chains.end()) return int(chain - chains.begin());
    context.Error(&node, "Failed to find IK chain with name \"%s\"", name.Get());
    return -1;
}

CAnimAttachment CompileAttachment(const CUtlString& name, const Reflection::Object& object,
                                  CAnimGraphDoc_CompileContext& context, const char* error) {
    if (const CModel* model = context.GetModel())
        for (const CModel::Attachment_t& attachment : model->m_Attachments)
            if (attachment.m_Attachment.m_name == name) return CAnimAttachment(attachment);
    // A missing model ends up here too. The text is passed as an argument and not as the format,
    // so a percent sign in it does no harm.
    context.Error(&object, "%s", error);
    return {};
}

void CompileTagSpans(const IAnimGraphDoc_TagSpanContainer::TagSpans& spans, const Reflection::Object* object,
                     CAnimGraphDoc_CompileContext& context, CUtlVector<TagSpan_t>& compiled, const char* error) {
    for (const CSmartPtr<CAnimGraphDoc_TagSpan>& span : spans) {
        if (!span) continue;
        const int tag = context.GetTagIndex(span->m_id);
        if (tag < 0 && error) context.Error(object, "%s", error);
        // Spans are added to what the list already holds. The document stores a duration, the
        // compiled span an end: a start of 0.25 and a duration of 0.5 end at 0.75.
        compiled.push_back({tag, span->m_fStartCycle, span->m_fStartCycle + span->m_fDuration});
    }
}
void CompileClipTagSpans(const CUtlString& clipName, const Reflection::Object* object,
                         CAnimGraphDoc_CompileContext& context, CUtlVector<TagSpan_t>& compiled, const char* error) {
    // An animation without clip data adds nothing and isn't an error.
    if (const CAnimGraphDoc_ClipData* clip = context.GetGraph().m_clipDataManager.FindClipData(clipName))
        CompileTagSpans(clip->m_tagSpans, object, context, compiled, error);
}
