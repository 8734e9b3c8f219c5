/*
 * Holds the state of one shown model and works out what follows from it: shown meshes, bounds, ray
 * tracing meshes and attached previews. Setters compare first and do nothing if the value is the
 * same; otherwise most of the work runs through StateChanged, or through ModelChanged for another
 * model. The requested state is kept apart from the applied one, which adds the previews and is
 * computed only when somebody asks for it. A mutex guards that late computation, since even const
 * getters may trigger it.
 */
#include "toolmodels/modelinstance.h"

#include "iface/globals.h"
#include "modeldata/boneconstraints.h"
#include "modeldata/resourcedata.h"
#include "toolmodels/cloth.h"
#include "toolmodels/drawnmodel.h"
#include "toolmodels/instancemanager.h"
#include "toolmodels/previews/attachedpreviews.h"
#include "toolmodels/previews/configmodel.h"
#include "toolmodels/raytracing.h"

CBaseToolsModelInstance::CBaseToolsModelInstance()
    : m_pRayTracing(std::make_unique<CModelRayTracing>()), m_pDrawn(std::make_shared<DrawnModelInstance_t>(this)) {}

CBaseToolsModelInstance::~CBaseToolsModelInstance() {
    // Goes first, while the rest of the instance is still whole for the attached models to leave.
    m_pPreviews = nullptr; // with the models that it has attached
    // Must come before the members are destroyed, or a ray on another thread could reach a
    // half-ended instance.
    m_pDrawn->Forget();
    CModelInstanceManager::Remove(*this);
}

void CBaseToolsModelInstance::Init(uint32_t flags, const char* defaultSequence) {
    m_nFlags = flags;
    m_DefaultSequence = defaultSequence;
    // Comes before the previews, which may attach models that are instances too. The flags are
    // stored even earlier because HasFlags is asked below.
    CModelInstanceManager::Add(*this);
    if (HasFlags(MODELINSTANCE_NO_PREVIEWS)) return;
    m_pPreviews = std::make_unique<CModelAttachedPreviews>(*this);
    if (!HasFlags(MODELINSTANCE_NO_SPAWN_PREVIEW)) m_pPreviews->Show("@spawn", true, nullptr);
}

const CModel* CBaseToolsModelInstance::GetModelData() const { return GetResourceData(m_hModel); }

void CBaseToolsModelInstance::SetModel(const ModelHandle& model) {
    if (model == m_hModel) return;
    m_hModel = model;
    ModelChanged();
}

// What was drawn of the old model doesn't follow the instance any more, until its owner draws it again.
void CBaseToolsModelInstance::ModelChanged() {
    // Existing containers keep the old record, now without an instance, while later drawing
    // registers in the new one. That is why the record is replaced and not just emptied.
    m_pDrawn->Forget();
    m_pDrawn = std::make_shared<DrawnModelInstance_t>(this);
    m_Pose.clear();
    m_FlexWeights.clear();
    m_pConstrainedModel = nullptr;
    m_bPoseDirty = true;
    m_pCloth = nullptr;
    // Comes before StateChanged, whose bounds may need the pose of the new model.
    SetupAnimation();
    StateChanged(true);
    UpdateCloth(); // nobody may call Update for a model that stands still
}

void CBaseToolsModelInstance::Reload() {
    // SetModel would return early here, as the handle is the same and only the data behind it is
    // new.
    m_pAnimation = nullptr; // it may hold on to the old model's data
    ModelChanged();
    OnModelChanged();
}

// --- How it looks ---------------------------------------------------------------------------------------

void CBaseToolsModelInstance::StateChanged(bool isOtherConfig) {
    // Set before the geometry is updated, because that asks for the mesh groups and would
    // otherwise get those of the old state. The previews are refreshed in between, so that the
    // bounds take in the children they attach.
    m_bStateDirty = true;
    if (isOtherConfig && m_pPreviews) m_pPreviews->Refresh();
    UpdateGeometry();
    OnInstanceChanged();
}

uint32_t CBaseToolsModelInstance::SetModelState(const CModelState& state) {
    const uint32_t changes = m_RequestedState.Set(state);
    // Only changes with a bit of MODEL_STATE_CONFIG refresh the previews. The caller gets all the
    // bits, or 0 if nothing changed.
    if (changes) StateChanged(changes & MODEL_STATE_CONFIG);
    return changes;
}

uint32_t CBaseToolsModelInstance::SetBodyGroupSettings(const BodyGroupChoices_t& choices) {
    // Changes a copy and sends it through SetModelState, so the other parts of the state are kept
    // and changes are noticed in one place.
    CModelState state = m_RequestedState;
    state.SetBodyGroupChoices(choices);
    return SetModelState(state);
}

uint32_t CBaseToolsModelInstance::SetMaterialGroup(const char* name) {
    CModelState state = m_RequestedState;
    state.SetMaterialGroup(name);
    return SetModelState(state);
}

uint32_t CBaseToolsModelInstance::SetRenderColor(Color color) {
    CModelState state = m_RequestedState;
    state.SetRenderColor(color);
    return SetModelState(state);
}

void CBaseToolsModelInstance::UpdateAppliedState() const {
    // Callers hold m_StateMutex.
    if (!m_bStateDirty) return;
    // The previews change a copy, so the requested state comes back unaltered once a preview is
    // hidden.
    CModelState state = m_RequestedState;
    if (m_pPreviews) m_pPreviews->ApplyTo(state);
    m_AppliedState.Set(state);
    m_bStateDirty = false;
}

CModelState CBaseToolsModelInstance::GetAppliedModelState() const {
    std::scoped_lock lock(m_StateMutex);
    UpdateAppliedState();
    return m_AppliedState;
}

uint64_t CBaseToolsModelInstance::GetMeshGroupMask() const {
    std::scoped_lock lock(m_StateMutex);
    // Forced groups win over body groups and previews, and need no applied state.
    if (m_ForcedMeshGroups) return *m_ForcedMeshGroups;
    UpdateAppliedState();
    return ComputeMeshGroupMask(GetModelData(), m_AppliedState.GetBodyGroupChoices());
}

void CBaseToolsModelInstance::SetForcedLOD(int lod) {
    if (lod == m_nForcedLOD) return;
    m_nForcedLOD = lod;
    OnInstanceChanged();
}

void CBaseToolsModelInstance::SetForcedFlexWeights(std::optional<std::vector<float>> weights) {
    if (weights == m_ForcedFlexWeights) return;
    m_ForcedFlexWeights = std::move(weights);
    // The weights are part of the computed pose, so what was computed with the old ones can't
    // stay. An empty optional ends the forcing.
    InvalidatePose();
    OnInstanceChanged();
}

void CBaseToolsModelInstance::SetForcedMeshGroups(std::optional<uint64_t> groups) {
    if (groups == m_ForcedMeshGroups) return;
    m_ForcedMeshGroups = groups;
    StateChanged(false);
    // Follows StateChanged, which has already computed the new bounds.
    OnBoundsChanged();
}

void CBaseToolsModelInstance::SetForcedLayer(CUtlStringToken layer) {
    if (layer == m_ForcedLayer) return;
    m_ForcedLayer = layer;
    OnInstanceChanged();
}

void CBaseToolsModelInstance::ShowConfigPreview(const char* name, bool isShown, const KeyValues3* choices) {
    // Show tells whether anything changed. The previews are up to date then, so false spares them
    // a refresh.
    if (m_pPreviews && m_pPreviews->Show(name, isShown, choices)) StateChanged(false);
}

ModelConfigAffectedState_t CBaseToolsModelInstance::GetConfigAffectedState() const {
    return m_pPreviews ? m_pPreviews->GetAffectedState() : ModelConfigAffectedState_t();
}

// --- Geometry -------------------------------------------------------------------------------------------

bool IsMeshShown(const CModel& model, int mesh, uint64_t groups, int lod) {
    if (!model.m_Meshes.IsValidIndex(mesh)) return false;
    const uint8_t lods = model.m_Meshes[mesh].m_nLODMask;
    // A mask of 0 stands for all levels. With a mask of 5, levels 0 and 2 are shown and level 1 is
    // not, since 5 & 2 is 0. The mesh must also share at least one group with the given ones.
    return (lods == 0 || lods & 1 << lod) && model.GetMeshGroupMask(mesh) & groups;
}

void CBaseToolsModelInstance::UpdateGeometry() {
    UpdateBounds();
    m_pRayTracing->SetMeshes(m_hModel, GetMeshGroupMask());
}

// Only bones that move vertices, and no helpers of the cloth's.
static bool IsInBounds(const CModelSkeleton::Bone_t& bone) {
    using enum ModelSkeletonData_t_BoneFlags_t;
    constexpr uint32_t kUsed = uint32_t(FLAG_BONE_USED_BY_VERTEX_LOD0) | uint32_t(FLAG_MESH),
                       kUnused = uint32_t(FLAG_ATTACHMENT), kProcedural = uint32_t(FLAG_PROCEDURAL);
    // Both bits of kUsed must be set and the attachment bit clear. A procedural bone passes only
    // if it is marked as cloth too.
    return (bone.m_nFlags & (kUsed | kUnused)) == kUsed &&
           (bone.m_nFlags & (kProcedural | uint32_t(FLAG_CLOTH))) != kProcedural;
}

void CBaseToolsModelInstance::UpdateBounds() {
    m_Bounds.Init({}, {});
    const CModel* model = GetModelData();
    if (!model) return;
    const uint64_t groups = GetMeshGroupMask();
    for (int i = 0; i < model->m_Meshes.Count(); ++i)
        if (const CRenderMesh* mesh = model->GetRenderMesh(i); mesh && IsMeshShown(*model, i, groups))
            if (const AABB_t box = mesh->GetBounds(); box.IsValid()) m_Bounds.AddBox(box);
    // Mesh bounds don't follow the animation, so the positions of the bones widen the box to where
    // the pose takes them.
    if (IsAnimatable()) {
        const std::span<const CTransform> pose = GetBoneTransforms();
        for (size_t i = 0; i < pose.size(); ++i)
            if (IsInBounds(model->m_Bones[int(i)])) m_Bounds.AddPoint(pose[i].position);
    }
    for (const auto& child : m_Children) {
        const AABB_t& box = child->GetBounds();
        AABB_t placed;
        // A child's box lies in its own space and already includes its own children. It is brought
        // into this instance's space before it is added.
        TransformAABB(
            child->GetLocalTransform(), box.m_vMinBounds, box.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
        m_Bounds.AddBox(placed);
    }
}

std::optional<CTransform> CBaseToolsModelInstance::GetAttachmentTransform(const CTransform& base, const char* name) {
    const CModel* model = GetModelData();
    if (!model) return {};
    const std::span<const CTransform> pose = GetBoneTransforms();
    // An attachment wins over a bone of the same name, and 0 means that there is none.
    if (const uint8_t attachment = model->FindAttachment(CUtlStringToken(name)))
        return ConcatCTransforms(base, model->ComputeAttachmentTransform(attachment, pose));
    const int bone = model->FindBoneIndex(name);
    // The pose may be shorter than the model's list of bones: bone 12 with a pose of 10 gives no
    // transform rather than a read past the end.
    if (bone < 0 || size_t(bone) >= pose.size()) return {};
    return ConcatCTransforms(base, pose[size_t(bone)]);
}

RayTracingEnvironment* CBaseToolsModelInstance::GetRayTraceGeometry(
    const std::function<CResourceHandle(const CResourceHandle& material)>& getSeen, const std::string& view) const {
    // The owner is asked for at each call and not stored, so a change of owner reaches the ray
    // tracing with the next call.
    return m_pRayTracing->GetEnvironment(GetHitOwner(), getSeen, view);
}

void CBaseToolsModelInstance::ForgetRayTraceGeometry() { m_pRayTracing->ForgetEnvironments(); }
