/*
 * Lets objects of unknown classes pass through a document: saving merges their stored form into
 * what the known base wrote, collecting ids searches that form as a tree, and compiling reports an
 * error and yields nothing.
 */
#include "animgraphdoclib/unknownclasses.h"

#include "animgraphdoclib/compilecontext.h"

UNKNOWN_CLASS(CAnimGraphDoc_UnknownNode, CAnimGraphDoc_Node)
UNKNOWN_CLASS(CAnimGraphDoc_UnknownComponent, CAnimGraphDoc_Component)
UNKNOWN_CLASS(CUnknownAnimTag, CAnimTagBase)
UNKNOWN_CLASS(CUnknownAnimParameter, CAnimParameterBase)
UNKNOWN_CLASS(CUnknownAnimGraphSettings, CAnimGraphSettingsGroup)

void SaveUnknownObject(const RemembersStoredForm& object, CKV3TransferSaveContext& context) {
    KeyValues3& table = *context.CurrentObject();
    // Without a stored form the loop doesn't run, and the table stays as the base wrote it.
    for (int i = 0; object.m_pStored && i < object.m_pStored->GetMemberCount(); ++i) {
        const CKV3MemberName name = object.m_pStored->GetMemberNameWithHash(i);
        const bool isClass = name.GetHash() == CKV3MemberName("_class").GetHash();
        if (isClass || !table.FindMember(name))
            table.FindOrCreateMember(name)->CopyFrom(*object.m_pStored->GetMember(i));
    }
}

// Ids are tables with nothing but the id.
static void CollectIDs(const KeyValues3& value, AnimGraphDocUsedIDs& used) {
    // A table { m_id = 5 } counts, but one with a name beside m_id doesn't. Nothing tells which
    // kind of id it is, so 5 is added both as a parameter and as a tag.
    if (const KeyValues3* id = value.GetMemberCount() == 1 ? value.FindMember("m_id") : nullptr) {
        used.Add(AnimParamID(uint32_t(id->GetUInt64())));
        used.Add(AnimTagID(uint32_t(id->GetUInt64())));
    }
    for (int i = 0; i < value.GetMemberCount(); ++i) CollectIDs(*value.GetMember(i), used);
    KeyValues3 number;
    for (int i = 0; i < value.GetArrayElementCount(); ++i) CollectIDs(value.ReadArrayElement(i, number), used);
}
void CollectUnknownIDs(const RemembersStoredForm& object, AnimGraphDocUsedIDs& used) {
    // An object without a stored form adds no ids.
    if (object.m_pStored) CollectIDs(*object.m_pStored, used);
}

static void ReportUnknown(const Reflection::Object& object, CAnimGraphDoc_CompileContext& context) {
    context.Error(&object, "This version doesn't know its type, so that it is left out");
}
CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_UnknownNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    return ReportUnknown(*this, context), nullptr;
}
CSmartPtr<CAnimComponentUpdater> CAnimGraphDoc_UnknownComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    return ReportUnknown(*this, context), nullptr;
}
