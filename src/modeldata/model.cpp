/*
 * Looks things up in the lists of a loaded model and computes attachment transforms and pose
 * offsets from them at each call. Lookups by name or token walk a list from the front, so the
 * first of several equal names wins. SetAnimationData and LoadSettings replace parts of the model
 * without a lock, so they have to be done before other threads ask. Among the const functions
 * here, GetMovementSettings alone writes to the model, and it changes its one flag atomically.
 */
#include "modeldata/model.h"

#include "morv0/logging.h"
#include "morv0_perproject/convar.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <atomic>
#include <bit>

// --- Meshes ---------------------------------------------------------------------------------------------

const CRenderMesh* CModel::GetRenderMesh(int mesh) const {
    return m_Meshes.IsValidIndex(mesh) ? m_Meshes[mesh].m_pMesh.Get() : nullptr;
}

const char* CModel::GetRenderMeshName(int mesh) const {
    const CRenderMesh* found = GetRenderMesh(mesh);
    return found ? found->m_Name.Get() : "<null>";
}

uint64_t CModel::GetMeshGroupMask(int mesh) const {
    return m_Meshes.IsValidIndex(mesh) ? m_Meshes[mesh].m_nGroupMask : ~0ull;
}

// The largest mask also has the highest bit of all masks, so no union is needed: 0x03 and 0x04
// give 0x04, whose width is 3, hence level 2. The intersection stays 0xff when each mesh has all
// levels, and also when there are no meshes; both give -1.
int CModel::GetMaxLODLevel() const {
    uint8_t all = 0xff, highest = 0;
    for (const Mesh_t& mesh : m_Meshes) {
        all &= mesh.m_nLODMask;
        highest = std::max(highest, mesh.m_nLODMask);
    }
    return all == 0xff ? -1 : std::bit_width(highest) - 1;
}

// The index of the element that is called so, in any letter case.
template <class T, class Name>
static int FindByName(const CUtlVector<T>& list, std::string_view name, Name T::*member) {
    for (int i = 0; i < list.Count(); ++i)
        if (K_stricmp_fast(list[i].*member, name) == 0) return i;
    return -1;
}

int CModel::FindBodyGroupIndex(std::string_view name) const {
    return FindByName(m_BodyGroups, name, &BodyGroup_t::m_sName);
}

const char* CModel::GetBodyGroupName(int group) const {
    return m_BodyGroups.IsValidIndex(group) ? m_BodyGroups[group].m_sName.Get() : "";
}

int CModel::GetBodyGroupChoiceCount(int group) const {
    return m_BodyGroups.IsValidIndex(group) ? m_BodyGroups[group].m_ChoiceMasks.Count() : 0;
}

uint64_t CModel::GetBodyGroupMask(int group) const {
    uint64_t mask = 0;
    // A group that doesn't exist has no choices, so the loop ends before the index is used.
    for (int choice = 0; choice < GetBodyGroupChoiceCount(group); ++choice)
        mask |= m_BodyGroups[group].m_ChoiceMasks[choice];
    return mask;
}

uint64_t CModel::GetBodyGroupChoiceMask(int group, int choice) const {
    const bool exists = choice >= 0 && choice < GetBodyGroupChoiceCount(group);
    return exists ? m_BodyGroups[group].m_ChoiceMasks[choice] : 0;
}

// --- Materials ------------------------------------------------------------------------------------------

static void AddOnce(CUtlVector<CModel::Material>& materials, const CModel::Material& material) {
    // Drops empty handles and repeats, so the lists built with this keep the order in which
    // materials first appear.
    if (material && !materials.HasElement(material)) materials.push_back(material);
}

CUtlVector<CModel::Material> CModel::GetMeshMaterials() const {
    CUtlVector<Material> materials;
    for (const Mesh_t& mesh : m_Meshes) {
        if (!mesh.m_pMesh) continue;
        for (const CSceneObjectData& object : mesh.m_pMesh->m_sceneObjects)
            for (const CMaterialDrawDescriptor& draw : object.m_drawCalls) AddOnce(materials, draw.m_material);
    }
    return materials;
}

CUtlVector<CModel::Material> CModel::GetAllMaterials() const {
    CUtlVector<Material> materials = GetMeshMaterials();
    for (const MaterialGroup_t& group : m_MaterialGroups)
        for (const Material& material : group.m_materials) AddOnce(materials, material);
    return materials;
}

CUtlVector<CUtlString> CModel::GetMaterialGroupNames() const {
    CUtlVector<CUtlString> names;
    for (const MaterialGroup_t& group : m_MaterialGroups) names.push_back(group.m_name);
    return names;
}

int CModel::FindMaterialGroupIndex(CUtlStringToken name) const {
    // Compares tokens made from the stored names, not the texts themselves.
    for (int i = 0; i < m_MaterialGroups.Count(); ++i)
        if (CUtlStringToken(m_MaterialGroups[i].m_name) == name) return i;
    return -1;
}

CModel::Material CModel::GetMaterialGroupMaterial(int group, const Material& meshMaterial) const {
    if (!m_MaterialGroups.IsValidIndex(group)) return {};
    // The place in the first group selects the replacement: with {A, B} first and {C, D} as the
    // wanted group, B gives D. Group 0 exists here because the check above has found a valid
    // index. A material that isn't in it, or a wanted group that is too short, gives an empty
    // handle.
    const int place = m_MaterialGroups[0].m_materials.Find(meshMaterial);
    const auto& materials = m_MaterialGroups[group].m_materials;
    return materials.IsValidIndex(place) ? materials[place] : Material();
}

// --- Attachments ----------------------------------------------------------------------------------------

uint8_t CModel::FindAttachment(CUtlStringToken name) const {
    // Handles have eight bits and are one more than the index. Index 254 gives 255, the largest;
    // one further would wrap to 0, which means none.
    for (int i = 0; i < m_Attachments.Count() && i < 255; ++i)
        if (m_Attachments[i].m_Name == name) return uint8_t(i + 1);
    return 0;
}

const char* CModel::GetAttachmentName(uint8_t handle) const {
    // Handle 0 becomes index -1 here, as the subtraction is done in int, and the check refuses it.
    return m_Attachments.IsValidIndex(handle - 1) ? m_Attachments[handle - 1].m_Attachment.m_name.Get() : "";
}

int CModel::GetAttachmentInfluenceCount(uint8_t handle) const {
    // Capped at 3 because m_InfluenceBones and the arrays in ComputeAttachmentTransform have three
    // places, whatever number the attachment states.
    return m_Attachments.IsValidIndex(handle - 1)
               ? std::min<int>(m_Attachments[handle - 1].m_Attachment.m_nInfluences, 3)
               : 0;
}

int CModel::GetAttachmentInfluenceBone(uint8_t handle, int influence) const {
    const bool exists = influence >= 0 && influence < GetAttachmentInfluenceCount(handle);
    return exists ? m_Attachments[handle - 1].m_InfluenceBones[influence] : kNoBone;
}

CTransform CModel::GetAttachmentInfluence(uint8_t handle, int influence) const {
    if (influence < 0 || influence >= GetAttachmentInfluenceCount(handle)) return {};
    const CAttachment& attachment = m_Attachments[handle - 1].m_Attachment;
    return {attachment.m_vInfluenceOffsets[influence], 1, attachment.m_vInfluenceRotations[influence]};
}

// Blends what each influencing bone makes of the attachment: positions and scales as weighted
// sums, rotations by a logarithmic average. With weights 0.75 and 0.25 and bones of scale 1 and 2,
// the scale is 0.75 + 0.5 = 1.25. The sums aren't divided by the total weight, so the weights
// should add up to 1. The bones have to be in the same space as the root.
CTransform CModel::ComputeAttachmentTransform(uint8_t handle, std::span<const CTransform> bones,
                                              const CTransform& root) const {
    const int count = GetAttachmentInfluenceCount(handle);
    // Handle 0 gives the default transform. Any other handle without influences, even one that
    // doesn't exist, gives the root.
    if (count == 0) return handle == 0 ? CTransform() : root;
    const CAttachment& attachment = m_Attachments[handle - 1].m_Attachment;

    // The scale starts at 0, not 1, because the loop adds the shares to it.
    CTransform result{{}, 0, {}};
    Quaternion rotations[3];
    float weights[3];
    for (int i = 0; i < count; ++i) {
        // A single influence counts in full, whatever weight is stored.
        weights[i] = count == 1 ? 1 : attachment.m_influenceWeights[i];
        const int bone = GetAttachmentInfluenceBone(handle, i);
        if (bone == kNoBone) {
            // An influence without a bone counts as one of scale 1 at the origin: it adds its
            // weight to the scale and nothing to the position.
            result.scale += weights[i];
            continue;
        }
        // A caller may pass fewer bones than the model has; a bone beyond them counts as the
        // default transform.
        const CTransform base = bone == kRootTransform                     ? root
                                : bone >= 0 && size_t(bone) < bones.size() ? bones[bone]
                                                                           : CTransform();
        result.scale += weights[i] * base.scale;
        result.position += weights[i] * base.TransformPoint(attachment.m_vInfluenceOffsets[i]);
        rotations[i] = QuaternionMultiply(base.orientation, attachment.m_vInfluenceRotations[i]);
    }
    if (!attachment.m_bIgnoreRotation) result.orientation = QuaternionLogAverage({rotations, size_t(count)}, weights);
    return result;
}

// --- Animations -----------------------------------------------------------------------------------------

#define MODEL_DATA_CONVARS(ROW) ROW(const char*, model_default_preview_sequence_name, "", nullptr, 0x2080)
CONVARS(MODEL_DATA_CONVARS)
CONVAR_TABLE(g_ModelDataConVars, MODEL_DATA_CONVARS)

const ISequence& CModel::GetSequence(int sequence) const {
    // The static pointer keeps the empty sequence alive, so the reference returned stays valid.
    static const CSmartPtr<ISequence> empty(new ISequence);
    if (m_Sequences.empty()) return *empty;
    return *m_Sequences[IsValidSequence(sequence) ? sequence : 0];
}

int CModel::LookupSequence(std::string_view name) const {
    // FindByName can't do this search, since a sequence gives its name through a function and not
    // a member.
    for (int i = 0; i < m_Sequences.Count(); ++i)
        if (K_stricmp_fast(m_Sequences[i]->GetName(), name) == 0) return i;
    return -1;
}

// Null data have no fault, so they clear the animations and the result is true. Faulty data clear
// them too, and the earlier ones don't stay. The check uses the number of bones, so the skeleton
// has to be complete before this call.
bool CModel::SetAnimationData(std::shared_ptr<const CModelAnimationData> data) {
    const std::string fault = data ? data->FindFault(GetNumBones()) : "";
    if (!fault.empty()) Warning("%s: the animations can't be used: %s.\n", m_sName.Get(), fault.c_str());
    m_pAnimationData = fault.empty() ? std::move(data) : nullptr;
    return fault.empty();
}

// One pass notes a candidate of each kind, and the list at the end ranks them. If sequence 0 is
// called "idle_walk", 1 "idle" and 2 has ACT_IDLE, the result is 2. The name from the console
// variable beats them all and ends the search at once. Hidden sequences are passed over, but when
// nothing fits the result is 0 even if that one is hidden.
int CModel::GetDefaultPreviewSequence() const {
    if (m_Sequences.empty()) return -1;
    const std::string_view wanted = model_default_preview_sequence_name.GetOrDefault();
    int neutral = -1, idleActivity = -1, idleName = -1, idlePart = -1;
    const auto setFirst = [](int& candidate, int i) { candidate = candidate < 0 ? i : candidate; };
    for (int i = 0; i < m_Sequences.Count(); ++i) {
        const ISequence& sequence = *m_Sequences[i];
        if (sequence.IsHiddenFromPreview()) continue;
        const char* name = sequence.GetName();
        // A sequence is judged by its first activity alone; further ones don't count.
        const char* activity = sequence.GetActivities().empty() ? "" : sequence.GetActivities()[0].m_sName.Get();
        if (!wanted.empty() && K_stricmp_fast(name, wanted) == 0) return i;
        if (K_stricmp_fast(activity, "ACT_NEUTRAL_REF_POSE") == 0 || K_stricmp_fast(name, "tools_preview") == 0)
            setFirst(neutral, i);
        if (K_stricmp_fast(activity, "ACT_IDLE") == 0) setFirst(idleActivity, i);
        // An exact match isn't also noted as a partial one. Of several exact matches the last
        // stays, whereas setFirst keeps the earliest.
        if (K_stricmp_fast(name, "idle") == 0)
            idleName = i;
        else if (K_stristr_fast(name, "idle") != std::string_view::npos)
            setFirst(idlePart, i);
    }
    for (const int candidate : {neutral, idleActivity, idleName, idlePart})
        if (candidate >= 0) return candidate;
    return 0;
}

const CModelAnimationData::WeightList_t* CModel::GetBoneMask(int mask) const {
    const bool exists = m_pAnimationData && m_pAnimationData->m_WeightLists.IsValidIndex(mask);
    // Points into the animation data, so it mustn't be kept beyond the next SetAnimationData.
    return exists ? &m_pAnimationData->m_WeightLists[mask] : nullptr;
}

int CModel::FindBoneMaskIndex(std::string_view name) const {
    using List = CModelAnimationData::WeightList_t;
    return m_pAnimationData ? FindByName(m_pAnimationData->m_WeightLists, name, &List::m_sName) : -1;
}

float CModel::GetPoseParameterValue(int parameter, float fraction) const {
    if (!m_PoseParameters.IsValidIndex(parameter)) return 0;
    const PoseParameter_t& range = m_PoseParameters[parameter];
    // The fraction isn't clamped: in a range from -180 to 180, 0.25 gives -90 and 1.5 gives 360.
    return range.m_flMin + (range.m_flMax - range.m_flMin) * fraction;
}

int CModel::FindMorphIndex(std::string_view name) const {
    return FindByName(m_Morphs, name, &CFlexController::m_szName);
}

int CModel::GetPoseDataCount(PoseSection section) const {
    switch (section) {
    case BONES: return GetNumBones();
    case MORPHS: return m_Morphs.Count();
    case ANIM_PARAMETERS: return m_AnimParameters.Count();
    }
    return 0;
}

// In bytes, with no padding between the sections: with two morphs, the parameters begin 8 bytes
// after the morphs do. The offsets follow from the current list sizes, so a pose block laid out
// before bones or morphs are added no longer fits.
size_t CModel::GetPoseDataOffset(PoseSection section) const {
    const size_t morphs = sizeof(CTransform) * m_Bones.size();
    switch (section) {
    case BONES: return 0;
    case MORPHS: return morphs;
    case ANIM_PARAMETERS: return morphs + sizeof(float) * m_Morphs.size();
    }
    return 0;
}

// --- Settings -------------------------------------------------------------------------------------------

bool CModel::LoadSettings(const KeyValues3& keyValues) {
    const KeyValues3* chains = keyValues.FindMember("ikdata");
    m_IKData = chains ? *chains : KeyValues3();
    // The chains were made from the old data, so they are dropped together with the flag;
    // otherwise they would outlive what they came from.
    m_pIKChains.reset();
    m_bHasIKChains = false;

    bool isComplete = true;
    // A failure is logged and remembered, but the other settings are still read. The object that
    // failed keeps its place in the list or optional.
    const auto load = [&](auto& settings, const KeyValues3& stored) {
        CUtlString problem;
        if (LoadObject(settings, stored, &problem)) return;
        Warning("%s: %s\n", m_sName.Get(), problem.Get());
        isComplete = false;
    };
    // Each member of a table is an element of the list.
    const auto loadList = [&](auto& list, const KeyValues3* table) {
        list.clear();
        // Without a table the loop doesn't run and the list stays empty, which isn't an error.
        for (int i = 0; table && i < table->GetMemberCount(); ++i) load(list.emplace_back(), *table->GetMember(i));
    };
    const auto loadOptional = [&](auto& settings, const KeyValues3* table) {
        // Resetting first means that a second load without this table brings back the defaults.
        settings.reset();
        if (table) load(settings.emplace(), *table);
    };
    loadList(m_Feet, keyValues.FindMember("FeetSettings"));
    loadList(m_LookAtChains, keyValues.FindMember("LookAtList"));
    loadOptional(m_MovementSettings, keyValues.FindMember("MovementSettings"));
    loadOptional(m_SkeletalInputSettings, keyValues.FindMember("SkeletalInputSettings"));
    return isComplete;
}

const ModelMovementSettings_t& CModel::GetMovementSettings() const {
    static const ModelMovementSettings_t defaults;
    if (m_MovementSettings) return *m_MovementSettings;
    // Of several threads that get here together, only one sees the old value false and logs.
    // LoadSettings doesn't clear the flag, so a reload brings no second warning.
    if (!std::atomic_ref(m_bWarnedOfMovement).exchange(true))
        Warning(
            "Attempting to get the movement settings from model %s, for which movement settings have not been set.  "
            "\nPlease add a MovementSettings node to the model in ModelDoc\n",
            m_sName.Get());
    return defaults;
}

const CVrSkeletalInputSettings& CModel::GetSkeletalInputSettings() const {
    static const CVrSkeletalInputSettings defaults;
    if (m_SkeletalInputSettings) return *m_SkeletalInputSettings;
    // No flag is kept here, so each call on a model without these settings logs again.
    Warning("Attempting to get the Skeletal Input settings from model %s, which doesn't have any.  \nPlease add a "
            "Skeletal Input Settings node to the model in ModelDoc\n",
            m_sName.Get());
    return defaults;
}
