#include "animgraphdoclib/unknownclasses.h"

#include "animgraphdoclib/compilecontext.h"

UNKNOWN_CLASS(CAnimGraphDoc_UnknownNode, CAnimGraphDoc_Node)
UNKNOWN_CLASS(CAnimGraphDoc_UnknownComponent, CAnimGraphDoc_Component)
UNKNOWN_CLASS(CUnknownAnimTag, CAnimTagBase)
UNKNOWN_CLASS(CUnknownAnimParameter, CAnimParameterBase)
UNKNOWN_CLASS(CUnknownAnimGraphSettings, CAnimGraphSettingsGroup)

void AnimGraphDocUnknown::Load(CKV3TransferLoadContext& context) { m_Stored.CopyFrom(*context.CurrentObject()); }

void AnimGraphDocUnknown::Save(CKV3TransferSaveContext& context) const {
    KeyValues3& table = *context.CurrentObject();
    for (int i = 0; i < m_Stored.GetMemberCount(); ++i) {
        const CKV3MemberName name = m_Stored.GetMemberNameWithHash(i);
        const bool isClass = name.GetHash() == CKV3MemberName("_class").GetHash();
        if (isClass || !table.FindMember(name)) table.FindOrCreateMember(name)->CopyFrom(*m_Stored.GetMember(i));
    }
}

// Ids are tables with nothing but the id.
static void CollectIDs(const KeyValues3& value, AnimGraphDocUsedIDs& used) {
    if (const KeyValues3* id = value.GetMemberCount() == 1 ? value.FindMember("m_id") : nullptr) {
        used.Add(AnimParamID(uint32_t(id->GetUInt64())));
        used.Add(AnimTagID(uint32_t(id->GetUInt64())));
    }
    for (int i = 0; i < value.GetMemberCount(); ++i) CollectIDs(*value.GetMember(i), used);
    KeyValues3 number;
    for (int i = 0; i < value.GetArrayElementCount(); ++i) CollectIDs(value.ReadArrayElement(i, number), used);
}
void AnimGraphDocUnknown::CollectUsedIDs(AnimGraphDocUsedIDs& used) const { CollectIDs(m_Stored, used); }

static void ReportUnknown(const Reflection::Object& object, CAnimGraphDoc_CompileContext& context) {
    context.Error(&object, "This version doesn't know its type, so that it is left out");
}
CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_UnknownNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    return ReportUnknown(*this, context), nullptr;
}
CSmartPtr<CAnimComponentUpdater> CAnimGraphDoc_UnknownComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    return ReportUnknown(*this, context), nullptr;
}
