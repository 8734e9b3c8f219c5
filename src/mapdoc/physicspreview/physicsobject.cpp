#include "mapdoc/physicspreview/physicsobject.h"

#include "fgdlib/gamedata.h"
#include "iface/globals.h"
#include "mapdoc/gamedatanode.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/tubemesh.h"
#include "mapdoc/world/modelinstance.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"
#include "toolmodels/modelinstance.h"

static CTransform WithoutScale(const CTransform& transform) { return {transform.position, 1, transform.orientation}; }
static CTransform ScaledPart(const matrix3x4_t& bindPose, float scale) {
    matrix3x4_t turned;
    MatrixDecomposeScale(bindPose, turned);
    return {bindPose.Position() * scale, 1, MatrixQuaternion(turned)};
}

void CPhysicsObject::Release() {
    m_World.DestroyBody(std::exchange(m_pBody, nullptr));
    m_World.DestroyAggregate(std::exchange(m_pAggregate, nullptr));
    m_Shapes.clear(); // after the bodies that have them
}

// --- Meshes and paths -----------------------------------------------------------------------------------

void CPhysicsObject::FollowNode(CMapNode& node, const CTransform& place, const char* name) {
    Source_t source;
    const auto* mesh = ElementCast<CMapMesh>(&node);
    const auto* path = ElementCast<CMapPath>(&node);
    const auto* entity = node.FindAncestorOfType<CMapGameDataNode>();
    if (entity && !entity->IsWorld()) source.collision.gameClass = entity->GetGameClass();
    TubeMesh_t tube;
    if (mesh) {
        const std::array<uint64_t, 4> stamps = mesh->GetPolyMesh().GetChangeStamps();
        source.meshStamps = {stamps[1], stamps[3]};
        source.type = mesh->GetEffectivePhysicsType();
        source.simplification = mesh->GetEffectivePhysicsSimplificationErrorSq();
    } else if (path && path->HasStaticCollision()) {
        tube = path->BuildCollisionMesh();
        source.tube = tube.positions;
    }
    if (!m_pBody || source != m_Source) {
        Release();
        m_Source = source;
        m_pBody = m_World.CreateBody();
        if (!m_pBody) return;
        ++m_nBuilds;
        m_pBody->SetDebugName(name);
        if (mesh)
            for (CollisionShape_t& shape : BuildCollisionShapes(*mesh, true).shapes) AddShape(std::move(shape));
        if (!tube.indices.empty())
            AddShape({{}, {}, PhysicsMesh(g_pPhysics->CreateMesh(tube.indices, tube.positions))});
    } else if (WithoutScale(place) == m_Place) {
        return;
    }
    m_Place = WithoutScale(place);
    PlaceBodies(nullptr);
}

// The host reads it as long as the body has it.
void CPhysicsObject::AddShape(CollisionShape_t shape) {
    IPhysicsShape* added = shape.hull   ? m_pBody->AddHull(shape.hull.get(), 1)
                           : shape.mesh ? m_pBody->AddMesh(shape.mesh.get(), {1, 1, 1})
                                        : nullptr;
    if (!added) return;
    added->SetCollisionAttributes(shape.surface.attributes);
    added->SetSurfaceProperties(shape.surface.properties);
    m_Shapes.push_back(std::move(shape));
}

// --- Models ---------------------------------------------------------------------------------------------

float CPhysicsObject::GetScale() const {
    const Vector& scale = m_Source.scale;
    return std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
}

void CPhysicsObject::FollowModel(const MapModelRecord_t& record, const char* name) {
    auto* model = dynamic_cast<CBaseToolsModelInstance*>(record.model);
    Source_t source;
    source.collision.gameClass = record.gameClass;
    source.scale = record.scales;
    if (model) {
        source.model = model->GetModel();
        source.loaded = model->GetModelData();
        source.collision.isNonSolid = model->IsNonSolid();
    }
    const bool hasSize = record.scales.IsValid() && record.scales.x * record.scales.y * record.scales.z != 0;
    if (source.loaded && hasSize) source.data = GetResourceData(source.loaded->m_hPhysicsData);

    const bool isOther = source != m_Source;
    if (!isOther && WithoutScale(record.transform) == m_Place) return;
    m_Place = WithoutScale(record.transform);
    if (isOther) {
        Release();
        m_Source = source;
        if (source.data && !source.data->m_parts.empty()) AddBodies(name);
    }
    PlaceBodies(model);
}

void CPhysicsObject::AddBodies(const char* name) {
    const KPhysXAggregateData_t& data = *m_Source.data;
    const ModelCollision_t& collision = m_Source.collision;
    ++m_nBuilds;
    if (data.m_parts.Count() > 1 || !data.m_joints.empty()) {
        m_pAggregate = m_World.CreateAggregate(data, {});
        if (!m_pAggregate) return;
        CollisionAttributes_t attributes{.interactAs = m_pAggregate->GetDefaultInteractAs(),
                                         .group = CollisionAttributes_t::GROUP_DEFAULT};
        collision.Apply(attributes);
        m_pAggregate->SetCollisionAttributes(attributes);
        m_pAggregate->SetScale(GetScale());
        return;
    }
    m_pBody = m_World.CreateBody();
    if (!m_pBody) return;
    m_pBody->SetDebugName(name);
    // Only props that never move in the game are stretched.
    const bool isStretched = collision.gameClass && collision.gameClass->m_Metadata.GetMemberBool("static_prop");
    const Vector scale = isStretched ? m_Source.scale : Vector(1, 1, 1) * GetScale();
    m_Shapes = AddModelShapes(*m_pBody, data, scale, collision);
}

bool CPhysicsObject::IsOutOfDate() const { return GetResourceData(m_Source.model) != m_Source.loaded; }

// --- Places ---------------------------------------------------------------------------------------------

// The model's bodies go to where its bones are.
void CPhysicsObject::PlaceBodies(CBaseToolsModelInstance* posed) {
    const KPhysXAggregateData_t* data = m_Source.data;
    const auto getBind = [&](int part, float scale) {
        return data && data->m_bindPose.IsValidIndex(part) ? ScaledPart(data->m_bindPose[part], scale) : CTransform();
    };
    if (m_pBody) m_pBody->SetTransform(ConcatCTransforms(m_Place, getBind(0, 1)));
    if (!m_pAggregate) return;
    const std::span<const CTransform> pose = posed->GetBoneTransforms();
    for (int i = 0; i < m_pAggregate->GetBodyCount(); ++i) {
        const int bone = posed->GetModelData()->FindBoneIndex(m_pAggregate->GetBodyBoneName(i));
        CTransform part = getBind(i, GetScale());
        if (bone >= 0 && size_t(bone) < pose.size())
            part = {pose[size_t(bone)].position * GetScale(), 1, pose[size_t(bone)].orientation};
        m_pAggregate->GetBody(i)->SetTransform(ConcatCTransforms(m_Place, part));
    }
}

CPhysicsObject::Pose_t CPhysicsObject::GetPose() const {
    const KPhysXAggregateData_t* data = m_Source.data;
    const bool hasBindPose = data && !data->m_bindPose.empty();
    const auto getPlace = [&](const IPhysicsBody& first, float scale) {
        const CTransform bone = hasBindPose ? ScaledPart(data->m_bindPose[0], scale) : CTransform();
        return ConcatCTransforms(WithoutScale(first.GetTransform()), InvertCTransform(bone));
    };
    if (m_pBody) return {getPlace(*m_pBody, 1), {}};
    if (!m_pAggregate || m_pAggregate->GetBodyCount() == 0) return {m_Place, {}};
    Pose_t pose{getPlace(*m_pAggregate->GetBody(0), GetScale()), {}};
    const CTransform toModel = InvertCTransform(pose.place);
    for (int i = 0; i < m_pAggregate->GetBodyCount(); ++i) {
        CTransform bone = ConcatCTransforms(toModel, WithoutScale(m_pAggregate->GetBody(i)->GetTransform()));
        bone.position /= GetScale();
        pose.bones.push_back({m_pAggregate->GetBodyBoneName(i), bone});
    }
    return pose;
}

void CPhysicsObject::AcceptPlace(const CTransform& place) { m_Place = WithoutScale(place); }
bool CPhysicsObject::IsAt(const CTransform& place) const { return WithoutScale(place) == m_Place; }

// --- Falling --------------------------------------------------------------------------------------------

bool CPhysicsObject::CanFall() const {
    if (!m_pBody) return m_pAggregate;
    for (int i = 0; i < m_pBody->GetShapeCount(); ++i)
        if (m_pBody->GetShape(i)->GetType() == PhysicsShapeType::Mesh) return false;
    return m_pBody->GetShapeCount() > 0; // else nothing would stop it
}

void CPhysicsObject::SetFalling(bool falls) {
    const PhysicsMotion motion = falls && CanFall() ? PhysicsMotion::Dynamic : PhysicsMotion::Static;
    if (m_pBody) m_pBody->SetMotion(motion);
    if (m_pAggregate) m_pAggregate->SetMotion(motion);
}

IPhysicsBody* CPhysicsObject::FindBody(const char* bone) const {
    if (!m_pAggregate) return *bone ? nullptr : m_pBody;
    if (*bone) return m_pAggregate->FindBody(CUtlStringToken(bone));
    return m_pAggregate->GetBodyCount() > 0 ? m_pAggregate->GetBody(0) : nullptr;
}
