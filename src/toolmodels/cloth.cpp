/*
 * Gives a model instance its simulated cloth and keeps it in step with the instance's place and
 * pose. Update decides each time whether cloth should exist, makes or ends it, and passes a
 * changed pose to SyncClothState, which may reset the nodes and then hands over the bones. The
 * cloth pointer and the weak pointer to its world are set and cleared together, so End can tell
 * whether there is still a world to destroy it in.
 */
#include "toolmodels/cloth.h"

#include "modeldata/model.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"

void SyncClothState(IPhysicsCloth& cloth, const CModel& model, const CTransform& place, const BonePlaces_t& bones,
                    bool beginsAnew) {
    const PhysFeModelDesc_t& data = cloth.GetModel();
    cloth.SetScale(place.scale);
    const int nodes = std::min(int(data.m_nNodeCount), data.m_CtrlHash.Count());
    // Node numbers are positions in m_CtrlHash, and the first m_nStaticNodes of them are the held
    // ones.
    const auto findNode = [&](CUtlStringToken bone) { // -1: none follows it
        for (int i = 0; i < nodes; ++i)
            if (data.m_CtrlHash[i] == bone.m_nHashCode) return i;
        return -1;
    };

    if (beginsAnew) {
        cloth.Reset();
        const std::span<Vector4D> positions = cloth.GetNodePositions();
        const auto put = [&](int node, const Vector& inModel) {
            const Vector inWorld = place.TransformPoint(inModel);
            // Static nodes are left to SetAnimation below. The size check also turns away -1,
            // which as size_t is larger than the span.
            if (node >= data.m_nStaticNodes && size_t(node) < positions.size())
                positions[size_t(node)] = {inWorld.x, inWorld.y, inWorld.z, place.scale};
        };
        // The initial pose goes first, so that bones overwrite it where they have a node, and
        // nodes without a bone keep it.
        for (int i = 0; i < data.m_InitPose.Count(); ++i) put(i, data.m_InitPose[i].position);
        for (const auto& [name, transform] : bones.bones) put(findNode(name), transform.position);
    }

    BonePlaces_t held; // what the cloth moves stays as in the bind pose
    for (const auto& bone : bones.bones)
        if (findNode(bone.first) < data.m_nStaticNodes) held.bones.push_back(bone);
    std::vector<CTransform> pose(size_t(model.GetNumBones()));
    PlaceBones(model, held, pose);
    for (CTransform& bone : pose) bone = ConcatCTransforms(place, bone);
    std::vector<int16_t> boneOfNode;
    for (int i = 0; i < nodes; ++i)
        boneOfNode.push_back(int16_t(model.FindBoneIndexByToken(CUtlStringToken(data.m_CtrlHash[i]))));
    cloth.SetAnimation(boneOfNode, pose);
}

// With the size of its volume, and never mirrored.
static CTransform GetClothPlace(const matrix3x4_t& place) {
    matrix3x4_t turned;
    const Vector scale = MatrixDecomposeScale(place, turned);
    // A negative triple product means mirrored axes, which a quaternion can't express. Turning one
    // axis round makes them a plain rotation.
    if (DotProduct(CrossProduct(turned.Column(0), turned.Column(1)), turned.Column(2)) < 0)
        turned.SetColumn(0, turned.Column(0) * -1);
    // CTransform has one scale for all axes, so the cube root keeps the volume: scales of 1, 1 and
    // 8 become 2.
    return {place.Position(), std::cbrt(scale.x * scale.y * scale.z), MatrixQuaternion(turned)};
}

void CModelInstanceCloth::Update(bool isPlaying) {
    const CModel* model = m_Model.GetModelData();
    const KPhysXAggregateData_t* physics = model ? GetResourceData(model->m_hPhysicsData) : nullptr;
    const CTransform place = GetClothPlace(m_Model.GetWorldTransform());
    // Written as a negation, the scale test refuses NaN as well as zero.
    if (!physics || !physics->m_pFeModel || !(place.scale > 0) || !m_Model.WantsSoftBody()) return End();
    const std::shared_ptr<IPhysicsWorld> world = m_Model.GetPhysicsWorld();
    // An expired world locks to null and so differs from a present one. The old pointer is then
    // dropped before anything can use it.
    if (!world || world != m_pWorld.lock()) End();
    const bool isNew = !m_pCloth;
    if (isNew && world) Make(*physics->m_pFeModel, world);
    if (!m_pCloth) return;

    const std::span<const CTransform> pose = m_Model.GetBoneTransforms();
    const bool hasMoved = place != m_Place;
    // A new cloth goes on even if the pose equals the stored one, since it has not been placed
    // yet.
    if (!isNew && !hasMoved && std::ranges::equal(pose, m_Pose)) return;
    m_Place = place;
    m_Pose.assign(pose.begin(), pose.end());
    BonePlaces_t bones;
    for (size_t i = 0; i < pose.size(); ++i) bones.bones.emplace_back(model->m_Bones[int(i)].m_Name, pose[i]);
    const bool isHeld = m_pCloth->GetModel().m_nStaticNodes > 0;
    // Without static nodes nothing pulls the cloth along, so a move has to put all of it at the
    // new place. Held cloth that moves during play is not reset and swings after its bones.
    SyncClothState(*m_pCloth, *model, place, bones, isNew || !isPlaying || (hasMoved && !isHeld));
}

void CModelInstanceCloth::Make(const PhysFeModelDesc_t& data, const std::shared_ptr<IPhysicsWorld>& world) {
    m_pCloth = world->CreateCloth(data);
    // After a failure both pointers stay empty, and the next Update tries again.
    if (!m_pCloth) return;
    m_pWorld = world;
    m_pCloth->SetListener(this);
    m_pCloth->SetPaused(false);
    m_pCloth->SetDebugName((m_Model.GetDebugName() + " : " + m_Model.GetModel().GetName()).c_str());
}

void CModelInstanceCloth::End() {
    // The member is emptied before the world is called, and a second End finds no world and does
    // nothing.
    IPhysicsCloth* const cloth = std::exchange(m_pCloth, nullptr);
    if (const std::shared_ptr<IPhysicsWorld> world = m_pWorld.lock()) world->DestroyCloth(cloth);
    m_pWorld.reset();
}

void CModelInstanceCloth::OnClothInvalidated() {
    End();
    Update(false);
}
