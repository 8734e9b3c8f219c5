// What a model instance plays, and where its bones are.

#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "modeldata/boneconstraints.h"
#include "modeldata/bonepose.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"
#include "schemalib/serialize.h"
#include "toolmodels/cloth.h"
#include "toolmodels/drawnmodel.h"
#include "toolmodels/instancemanager.h"
#include "toolmodels/modelinstance.h"
#include "toolmodels/previews/configmodel.h"

// --- What it plays --------------------------------------------------------------------------------------

// An activity stands for the first sequence that shows it. -1: there is none.
static int FindSequence(const CModel& model, const CUtlString& name) {
    if (name.IsEmpty()) return -1;
    // A sequence's own name goes before an activity of the same name.
    if (const int sequence = model.LookupSequence(name); sequence >= 0) return sequence;
    for (int i = 0; i < model.m_Sequences.Count(); ++i)
        for (const SequenceActivity_t& activity : model.GetSequence(i).GetActivities())
            if (K_stricmp_fast(activity.m_sName, name) == 0) return i;
    return -1;
}

void CBaseToolsModelInstance::SetupAnimation() {
    const CModel* model = GetModelData();
    const bool isAnimated =
        model && (NeedsAnimationHelper() || (!HasFlags(MODELINSTANCE_NO_ANIMATION) && !model->m_Sequences.empty()));
    // Taken out of the member, as SetSequence below clears it and SetAnimGraph refuses the graph
    // that is already set. The local handle lets the graph start afresh on the new helper or
    // model.
    const CResourceHandle graph = std::exchange(m_hAnimGraph, {});
    if (!isAnimated || !g_pAnimationSystemUtils)
        m_pAnimation = nullptr;
    else if (m_pAnimation)
        m_pAnimation->SetModel(m_hModel);
    else
        m_pAnimation = g_pAnimationSystemUtils->CreateAnimationHelper(m_hModel);
    if (!m_pAnimation) return SetMaterialAttributes({});
    // A copy, because SetSequence assigns m_Sequence and its argument mustn't point into that same
    // string. The graph comes afterwards, since playing a sequence ends a graph.
    SetSequence(CUtlString(m_Sequence).Get());
    if (graph) SetAnimGraph(graph.GetName());
}

void CBaseToolsModelInstance::SetSequence(const char* name) {
    const CModel* model = GetModelData();
    const int sequence = model ? FindSequence(*model, name) : -1;
    if (sequence < 0) return ResetSequence();
    m_Sequence = name;
    PlaySequence(sequence);
}

void CBaseToolsModelInstance::ResetSequence() {
    // The default isn't noted as the chosen sequence, so after a change of model SetupAnimation
    // looks for the default again.
    m_Sequence = "";
    const CModel* model = GetModelData();
    if (!model) return;
    const int sequence = FindSequence(*model, m_DefaultSequence);
    PlaySequence(sequence < 0 ? model->GetDefaultPreviewSequence() : sequence);
}

void CBaseToolsModelInstance::PlaySequence(int sequence) {
    if (!m_pAnimation || !GetModelData()->IsValidSequence(sequence)) return;
    // A graph and a sequence exclude each other. With the member cleared as well, SetAnimGraph
    // will accept the same graph again later.
    m_pAnimation->SetAnimGraph({});
    m_hAnimGraph = {};
    m_pAnimation->PlaySequence(sequence);
    Advance(0);
}

// Graphs answer with a pose only after time has passed.
constexpr float kShortestStep = 0.0001f;

CResourceHandle CBaseToolsModelInstance::FindAnimGraph(const char* name) const {
    if (!m_pAnimation || !g_pResourceSystem) return {};
    // An empty name means the graph that the model itself names; when it names none either, the
    // answer is an empty handle.
    if (!*name) name = GetModelData()->m_sAnimGraph.Get();
    if (!*name) return {};
    const CResourceHandle graph = g_pResourceSystem->FindOrLoadResource(name, "ModelInstance");
    if (!graph) CModelInstanceManager::NoteMissing(name);
    return graph;
}

// The first test keeps two empty handles from counting as a match when no graph plays and none is
// found.
bool CBaseToolsModelInstance::PlaysAnimGraph(const char* name) const {
    return m_hAnimGraph && m_hAnimGraph == FindAnimGraph(name);
}

// True only when the graph was started by this call: one that plays already gives false, as does
// one that isn't found or can't run.
bool CBaseToolsModelInstance::SetAnimGraph(const char* name) {
    const CResourceHandle graph = FindAnimGraph(name);
    return graph && graph != m_hAnimGraph && BeginAnimGraph(graph);
}

bool CBaseToolsModelInstance::BeginAnimGraph(const CResourceHandle& graph) {
    // One that can't run isn't remembered: the file may be mended, and then it can.
    if (!m_pAnimation->SetAnimGraph(graph)) return false;
    m_hAnimGraph = graph;
    // Values that were set before the graph ran, or for an earlier one, are handed over before the
    // first step, so its first pose has them.
    for (const auto& [parameter, value] : m_GraphParameters)
        m_pAnimation->SetAnimGraphParameter(parameter.Get(), value.Get());
    Advance(kShortestStep);
    return true;
}

void CBaseToolsModelInstance::SetAnimGraphParameter(const char* name, const char* value) {
    const auto known =
        std::ranges::find(m_GraphParameters, TextView(name), [](const auto& entry) { return TextView(entry.first); });
    const bool isKnown = known != m_GraphParameters.end();
    const bool isSame = isKnown ? known->second == value : !*value; // "" is the graph's own value
    if (isKnown)
        known->second = value;
    else
        m_GraphParameters.emplace_back(name, value);
    // Where time stands still, a change starts the graph again, and the same value needn't do
    // that.
    if (!HasAnimGraph() || (isSame && !m_bTimePasses)) return;
    // A graph may take its time to get to what the new value chooses. Where time stands still, one would never see it.
    if (!m_bTimePasses) return void(BeginAnimGraph(CResourceHandle(m_hAnimGraph)));
    m_pAnimation->SetAnimGraphParameter(name, value);
    Advance(kShortestStep);
}

std::vector<std::string> CBaseToolsModelInstance::GetAnimGraphParameterValues(const char* name) const {
    return HasAnimGraph() ? m_pAnimation->GetAnimGraphParameterValues(name) : std::vector<std::string>();
}

// What the graph sets, and then what the model's own animations do.
static IAnimationHelper::MaterialAttributes GetMaterialAttributes(const IAnimationHelper& animation,
                                                                  const CModel& model) {
    IAnimationHelper::MaterialAttributes attributes = animation.GetMaterialAttributes();
    for (int i = 0; i < model.m_AnimatedMaterialAttributes.Count(); ++i) {
        const CUtlStringToken name = model.m_AnimatedMaterialAttributes[i].m_Name;
        // With the same name in both, the graph's value wins. `i` stays the index in the model's
        // list, which GetAnimatedMaterialAttribute is asked with.
        if (std::ranges::find(attributes, name, [](const auto& set) { return set.first; }) == attributes.end())
            attributes.emplace_back(name, GetAnimatedMaterialAttribute(animation.GetAnimationOutput(), i));
    }
    return attributes;
}

void CBaseToolsModelInstance::Update(float seconds) {
    // Stays true once time has passed, also through later calls with 0 seconds.
    // SetAnimGraphParameter then lets the running graph react instead of starting it again.
    m_bTimePasses |= seconds > 0;
    Advance(seconds);
}

void CBaseToolsModelInstance::Advance(float seconds) {
    Animate(seconds);
    // After Animate, so the cloth meets the new pose. Animate and UpdateCloth go through the
    // children themselves, and this method therefore doesn't.
    UpdateCloth(seconds > 0);
}

void CBaseToolsModelInstance::Animate(float seconds) {
    const bool isLed = GetFollowedInstance() || HasFlags(MODELINSTANCE_EXTERNAL_POSE);
    if (!GetModelData() || !IsVisible() || !(m_pAnimation || isLed || !m_Children.empty())) return;
    {
        // Held for this block only. PlaceDrawn takes m_pDrawn->mutex and then, through
        // GetBoneTransforms, this one; going on with this one locked would take them in the
        // opposite order and could deadlock.
        std::scoped_lock lock(m_PoseMutex);
        if (m_pAnimation) {
            const matrix3x4_t motion = m_pAnimation->Update(seconds, GetForcedLOD());
            CTransformFromAxes(m_RootMotion, motion.Column(0), motion.Column(1), motion.Column(2), motion.Position());
        }
        m_bPoseDirty = true;
    }
    SetMaterialAttributes(m_pAnimation ? GetMaterialAttributes(*m_pAnimation, *GetModelData())
                                       : IAnimationHelper::MaterialAttributes());
    PlaceDrawn(false);
    for (const auto& child : m_Children) {
        // The children's turn comes once this instance has its new pose, which they may follow;
        // `true` has their drawn objects moved as well as posed.
        child->Animate(seconds);
        child->PlaceDrawn(true);
    }
    UpdateBounds();
    OnBoundsChanged();
    const bool showsCollision = HasFlags(MODELINSTANCE_SHOWS_COLLISION) && (ShowsCollision() || ShowsCollisionOnly());
    if (ShouldDrawRaytraceData() || ShouldDrawSkeleton() || showsCollision) OnInstanceChanged();
}

void CBaseToolsModelInstance::SetMaterialAttributes(const IAnimationHelper::MaterialAttributes& attributes) {
    if (attributes == m_MaterialAttributes) return;
    // The old ones go first: removed afterwards, an attribute that is in both lists would be lost.
    for (const auto& [name, value] : m_MaterialAttributes) m_pAttributes->Remove(name);
    for (const auto& [name, value] : attributes) m_pAttributes->Set(name, value);
    m_MaterialAttributes = attributes;
    std::scoped_lock lock(m_pDrawn->mutex);
    std::vector<CSceneObject*> objects;
    for (const CModelInstanceSceneObjectContainer* container : m_pDrawn->containers) container->CollectObjects(objects);
    for (CSceneObject* object : objects) g_pSceneSystem->ObjectChanged(*object, SceneObjectChange::Attributes);
}

// --- Its cloth -------------------------------------------------------------------------------------------

static bool HasClothData(const CModel* model) {
    const KPhysXAggregateData_t* physics = model ? GetResourceData(model->m_hPhysicsData) : nullptr;
    return physics && physics->m_pFeModel;
}

bool CBaseToolsModelInstance::HasCloth() const {
    return HasClothData(GetModelData()) ||
           std::ranges::any_of(m_Children, [](const auto& child) { return child->HasCloth(); });
}

void CBaseToolsModelInstance::UpdateCloth(bool isPlaying) {
    if (!m_pCloth && HasClothData(GetModelData())) m_pCloth = std::make_unique<CModelInstanceCloth>(*this);
    if (m_pCloth) m_pCloth->Update(isPlaying);
    for (const auto& child : m_Children) child->UpdateCloth(isPlaying);
}

// --- Where its bones are --------------------------------------------------------------------------------

bool CBaseToolsModelInstance::IsAnimatable() const {
    return m_pAnimation || m_ForcedFlexWeights || GetFollowedInstance() || HasFlags(MODELINSTANCE_EXTERNAL_POSE) ||
           NeedsAnimationHelper();
}

std::optional<BonePlaces_t> CBaseToolsModelInstance::GetLeadingPose() const {
    CBaseToolsModelInstance* leader = GetFollowedInstance();
    // A leader goes before an external pose. Without a value, the instance has nobody to follow
    // and its own animation counts.
    if (!leader) return HasFlags(MODELINSTANCE_EXTERNAL_POSE) ? GetExternalPose() : std::nullopt;
    BonePlaces_t places;
    const CModel* model = leader->GetModelData();
    const std::span<const CTransform> pose = leader->GetBoneTransforms();
    for (size_t i = 0; i < pose.size(); ++i) places.bones.emplace_back(model->m_Bones[int(i)].m_Name, pose[i]);
    return places;
}

// A named bone takes its place as given, whatever its parent does; another one hangs on its parent
// by its bind transform. With bones 0, 1 and 2 in a chain and a place for 1 alone, bone 0 gets its
// bind transform, 1 the given place, and 2 its bind transform on top of 1. The answer tells which
// were named.
std::vector<bool> PlaceBones(const CModel& model, const BonePlaces_t& places, std::span<CTransform> pose) {
    std::unordered_map<uint32_t, const CTransform*> byName;
    for (const auto& [name, place] : places.bones) byName.emplace(name.m_nHashCode, &place);
    std::vector<bool> isPlaced(pose.size());
    for (int bone = 0; size_t(bone) < pose.size(); ++bone) {
        const int parent = model.GetBoneParent(bone);
        const auto led = byName.find(model.m_Bones[bone].m_Name.m_nHashCode);
        const bool isLed = isPlaced[size_t(bone)] = led != byName.end();
        const CTransform place = isLed ? *led->second : model.GetBindLocalTransform(bone);
        // The parent's entry is read as already computed, so a model's parents must stand before
        // their children.
        pose[size_t(bone)] = parent < 0 || isLed ? place : ConcatCTransforms(pose[size_t(parent)], place);
    }
    return isPlaced;
}

// Moves the bones and morphs that follow others. Bones that something else has placed stay there.
void CBaseToolsModelInstance::SolveConstraints(const CModel& model, const std::vector<bool>& isPlaced) {
    if (std::exchange(m_pConstrainedModel, &model) != &model) {
        m_Constraints.clear();
        for (int i = 0; i < model.m_Meshes.Count(); ++i)
            if (const CRenderMesh* mesh = model.GetRenderMesh(i))
                for (const auto& constraint : mesh->m_constraints) {
                    // Clones, so that binding them and telling them which bones to leave doesn't
                    // touch the mesh's own constraints.
                    auto* copy = static_cast<CBoneConstraintBase*>(
                        CloneObject(CBoneConstraintBase::s_classInfo, constraint.get()));
                    if (copy) m_Constraints.emplace_back(copy);
                }
    }
    for (const auto& constraint : m_Constraints) {
        if (!constraint->Bind(model)) continue;
        // Told every time, also with an empty list, as the clones outlive one pose and the led
        // bones may change.
        constraint->LeaveBones(model, isPlaced);
        constraint->Solve(model, m_Pose, m_FlexWeights);
    }
}

// Brings m_Pose and m_FlexWeights up to date; callers hold m_PoseMutex. Later stages overwrite
// earlier ones: bind pose, animation, leading pose, constraints and then weights that are forced
// or taken from the leader.
void CBaseToolsModelInstance::UpdatePose() {
    const CModel* model = GetModelData();
    if (!model) return;
    const size_t bones = size_t(model->GetNumBones()), morphs = size_t(model->m_Morphs.Count());
    if (m_Pose.size() != bones || m_FlexWeights.size() != morphs) m_bPoseDirty = true;
    // Asked even when nothing is marked, for this is how a follower notices that its leader has
    // moved. The leader locks its own m_PoseMutex meanwhile, so instances mustn't follow each
    // other in a ring.
    const std::optional<BonePlaces_t> leading = GetLeadingPose();
    const BonePlaces_t places = leading.value_or(BonePlaces_t());
    if (places != m_LeadingPose) { // it may also be gone
        m_LeadingPose = places;
        m_bPoseDirty = true;
    }
    if (!std::exchange(m_bPoseDirty, false)) return;

    m_Pose.resize(bones);
    m_FlexWeights.assign(morphs, 0);
    model->ComputeBindPoseTransforms({}, m_Pose);
    if (m_pAnimation) {
        const ModelPoseOutput_t output = m_pAnimation->GetAnimationOutput();
        CalcBoneTransformsFromPose(output, PreviewMotionExtraction() ? m_RootMotion : CTransform(), m_Pose);
        // For 3 morphs the block is 12 bytes; at offset 100 the output needs 112. If it is
        // shorter, the weights stay 0.
        const size_t offset = model->GetPoseDataOffset(CModel::MORPHS), size = morphs * sizeof(float);
        if (morphs && offset + size <= output.m_Data.size())
            std::memcpy(m_FlexWeights.data(), &output.m_Data[offset], size);
    }
    if (leading) {
        const std::vector<bool> isLed = PlaceBones(*model, *leading, m_Pose);
        // CompleteBonePose gets a copy that it may change. The constraints need the original, as
        // they are to leave the leader's bones but not those filled in here.
        std::vector<bool> isPlaced = isLed;
        CompleteBonePose(*model, {}, m_Pose, &isPlaced); // others may hang as the model's cloth does
        SolveConstraints(*model, isLed);
    } else if (m_pAnimation) {
        SolveConstraints(*model, {});
    }
    // Forced weights replace all others, and the leader isn't asked for its own. Missing ones
    // become 0, surplus ones are cut off.
    if (m_ForcedFlexWeights) {
        m_FlexWeights = *m_ForcedFlexWeights;
        m_FlexWeights.resize(morphs);
        return;
    }
    CBaseToolsModelInstance* leader = GetFollowedInstance();
    if (!leader || !FollowsFlexWeights() || !leader->GetModelData()) return;
    const std::span<const float> weights = leader->GetFlexWeights();
    for (size_t i = 0; i < morphs; ++i) {
        // Matched by name; a morph that the leader lacks becomes 0, even if this instance's own
        // animation has set it.
        const int of = leader->GetModelData()->FindMorphIndex(model->m_Morphs[int(i)].m_szName);
        m_FlexWeights[i] = of >= 0 && size_t(of) < weights.size() ? weights[size_t(of)] : 0;
    }
}

void CBaseToolsModelInstance::InvalidatePose() {
    std::scoped_lock lock(m_PoseMutex);
    m_bPoseDirty = true;
    for (const auto& child : m_Children) child->InvalidatePose(); // which may follow it
}

// The span shows m_Pose itself, and the lock ends with the call. A later update can change or move
// what it shows.
std::span<const CTransform> CBaseToolsModelInstance::GetBoneTransforms() {
    std::scoped_lock lock(m_PoseMutex);
    UpdatePose();
    return m_Pose;
}

std::span<const float> CBaseToolsModelInstance::GetFlexWeights() {
    std::scoped_lock lock(m_PoseMutex);
    UpdatePose();
    return m_FlexWeights;
}

// Brings what was drawn to where the instance is now, without drawing it again.
void CBaseToolsModelInstance::PlaceDrawn(bool hasMoved) {
    const CModel* model = GetModelData();
    std::scoped_lock lock(m_pDrawn->mutex);
    for (CModelInstanceSceneObjectContainer* container : m_pDrawn->containers) {
        if (hasMoved) container->SetPlace(GetWorldTransform());
        if (model && IsAnimatable()) container->SetPose(*model, GetBoneTransforms(), GetFlexWeights());
    }
    // A moved parent takes its children along, so the flag goes down unchanged.
    for (const auto& child : m_Children) child->PlaceDrawn(hasMoved);
}
