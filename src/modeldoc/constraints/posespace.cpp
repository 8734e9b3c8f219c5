/*
 * Saves, loads, copies and edits the nodes of pose space constraints, whose data lies in a single
 * record. The shared template lets the base class do its part first and then handles the record as
 * a whole. For the bone variant there is more to keep right: the names in the record go with
 * hashes, and both have to change together.
 */
#include "modeldoc/constraints/posespace.h"

#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/nameremap.h"
#include "schemalib/serialize.h"

// Both nodes are registered alike, with the same parent list and icon, and differ only in name,
// class and description.
#define POSE_SPACE_CONSTRAINT(Type, Class, text)                                                                       \
    MODEL_NODE(Type,                                                                                                   \
               Class,                                                                                                  \
               CModelDocAnimConstraintBase,                                                                            \
               .parents = {"AnimConstraintList"},                                                                      \
               .icon = "anim_constraint_pose_space_morph",                                                             \
               .description = text)
POSE_SPACE_CONSTRAINT(AnimConstraintPoseSpaceBone, CModelDocAnimConstraintPoseSpaceBone, "pose space constraint bone")
POSE_SPACE_CONSTRAINT(AnimConstraintPoseSpaceMorph, CModelDocAnimConstraintPoseSpaceMorph,
                      "pose space constraint morph")

template <class Constraint>
const ToolAttrHooks PoseSpaceConstraintNode<Constraint>::kRbfTypes{
    .choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
        // The value of a choice is its index, which is also what the "rbf_type" property checks
        // against GetRbfTypeCount.
        for (int type = 0; type < GetRbfTypeCount(); ++type) choices.push_back({type, GetRbfTypeName(type), "", 0});
    }};

template <class Constraint> void PoseSpaceConstraintNode<Constraint>::SaveKV3(CKV3TransferSaveContext& context) const {
    CModelDocAnimConstraintBase::SaveKV3(context);
    // The properties on top of the record are marked as not stored, so this is where their values
    // get saved.
    SaveClass(&m_Constraint, Constraint::s_classInfo, context);
}

template <class Constraint> void PoseSpaceConstraintNode<Constraint>::LoadKV3(CKV3TransferLoadContext& context) {
    CModelDocAnimConstraintBase::LoadKV3(context);
    LoadClass(&m_Constraint, Constraint::s_classInfo, context);
}

template <class Constraint>
void PoseSpaceConstraintNode<Constraint>::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocAnimConstraintBase::CopyFrom(source, flags);
    // Properties aren't copied one by one, so the record has to be copied here. A source of
    // another class leaves it as it is.
    if (const auto* other = dynamic_cast<const PoseSpaceConstraintNode*>(&source)) m_Constraint = other->m_Constraint;
}

// The members of the template are defined in this file only, so each record type in use needs a
// line here, or linking fails.
template class PoseSpaceConstraintNode<CBoneConstraintPoseSpaceBone>;
template class PoseSpaceConstraintNode<CBoneConstraintPoseSpaceMorph>;

// --- Bones ----------------------------------------------------------------------------------------------

void CModelDocAnimConstraintPoseSpaceBone::SetAttachmentName(const CUtlString& name) {
    CBoneConstraintPoseSpaceBone& constraint = GetConstraintForModify();
    // Without targets the record itself takes the name. Otherwise only the first target changes.
    if (constraint.m_targets.empty()) return constraint.SetAttachmentName(name.Get());
    constraint.m_targets[0].m_sName = name;
    constraint.m_targets[0].m_nBoneHash = CUtlStringToken(name.Get()).m_nHashCode;
}

void CModelDocAnimConstraintPoseSpaceBone::GetInputBoneNames(CUtlVector<CUtlString>& names) const {
    // The inputs are the bones that the attachment hangs on. If it isn't found, the list is left
    // as it came.
    if (const auto* attachment = FindAttachment(GetDocument(), GetAttachmentName().Get()))
        attachment->GetBoneNames(names);
}

bool CModelDocAnimConstraintPoseSpaceBone::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = CModelDocAnimConstraintBase::RemapReferences(table);
    // Names are tried on a copy and read through the const record, so the node is marked as
    // modified only if one really changes.
    for (int i = 0; i < GetConstraint().m_slaves.Count(); ++i) {
        CUtlString name = GetConstraint().m_slaves[i].m_sName;
        if (!table.RemapString(name, nullptr)) continue;
        CConstraintSlave& slave = GetConstraintForModify().m_slaves[i];
        // The hash has to be taken before the name is moved away on the next line.
        slave.m_nBoneHash = CUtlStringToken(name).m_nHashCode;
        slave.m_sName = std::move(name);
        any = true;
    }
    return any;
}

CUtlVector<CUtlString> CModelDocAnimConstraintPoseSpaceBone::GetOutputs() const {
    CUtlVector<CUtlString> names;
    for (const CConstraintSlave& slave : GetConstraint().m_slaves) names.push_back(slave.m_sName);
    return names;
}
