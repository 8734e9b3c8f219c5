/*
 * Holds the bodies, aggregate or cloth that stand for one mesh, path, block of ground or model.
 * The Follow methods gather what the shapes depend on in a Source_t and rebuild only when it
 * differs from m_Source; a mere change of place or pose moves what is there. PlaceBodies goes from
 * the node's place to those of the bodies, and GetPose goes back, so both must use the same bind
 * pose, scale and turn. SetFalling switches between standing still and being simulated, and
 * GetBonesToKeep prepares a simulated pose for the node.
 */
#include "mapdoc/physicspreview/physicsobject.h"

#include "fgdlib/gamedata.h"
#include "iface/globals.h"
#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/pathcollision.h"
#include "mapdoc/paths/tubemesh.h"
#include "mapdoc/terrain/ground.h"
#include "meshprocessing/bonelist.h"
#include "modeldata/model.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"
#include "toolmodels/cloth.h"

static CTransform WithoutScale(const CTransform& transform) { return {transform.position, 1, transform.orientation}; }
// Where a bone of the bind pose stands in a model of this scale: its position grows, its rotation
// stays and its own scale is dropped. A bone at z = 10 with a scale of 2 is at z = 20.
static CTransform ScaledPart(const matrix3x4_t& bindPose, float scale) {
    matrix3x4_t turned;
    MatrixDecomposeScale(bindPose, turned);
    return {bindPose.Position() * scale, 1, MatrixQuaternion(turned)};
}

void CPhysicsObject::Release() {
    // The pointers become null at once, so that nothing old is left if the next creation fails or
    // makes another kind.
    m_World.DestroyBody(std::exchange(m_pBody, nullptr));
    m_World.DestroyAggregate(std::exchange(m_pAggregate, nullptr));
    m_World.DestroyCloth(std::exchange(m_pCloth, nullptr));
    m_Shapes.clear(); // after the bodies that have them
}

// --- Meshes, paths and ground ---------------------------------------------------------------------------

IPhysicsBody* CPhysicsObject::BeginBody(const Source_t& source, const char* name) {
    // Null means that there is nothing to fill: either the old body still fits or none could be
    // made. Callers add shapes only to what is returned. Without a body this goes on, so a failed
    // creation is tried again at the next call.
    if (m_pBody && source == m_Source) return nullptr;
    Release();
    m_Source = source;
    m_pBody = m_World.CreateBody();
    if (!m_pBody) return nullptr;
    // CMapNodePhysics compares this count to see that its pins need new joints.
    ++m_nBuilds;
    m_pBody->SetDebugName(name);
    return m_pBody;
}

void CPhysicsObject::PlaceBody(const CTransform& place, bool isNew) {
    // A new body has to be placed even if m_Place is the same, since that is where the old one
    // was.
    if (!isNew && WithoutScale(place) == m_Place) return;
    m_Place = WithoutScale(place);
    // No model is needed: BeginBody has released any aggregate, and only aggregates look at one.
    PlaceBodies(nullptr);
}

void CPhysicsObject::FollowNode(CMapNode& node, const CMapInstancePath& path, const CTransform& place,
                                const char* name) {
    // Whatever changes the shapes must be in here, or the old ones stay. The place is left out, so
    // that moving the node doesn't rebuild it.
    Source_t source;
    const auto* mesh = ElementCast<CMapMesh>(&node);
    const auto* tube = ElementCast<CMapPath>(&node);
    const auto* entity = node.FindAncestorOfType<CMapGameDataNode>();
    if (entity && !entity->IsWorld()) source.collision.gameClass = entity->GetGameClass();
    if (mesh) {
        const std::array<uint64_t, 4> stamps = mesh->GetPolyMesh().GetChangeStamps();
        source.meshStamps = {stamps[1], stamps[3]};
        source.type = mesh->GetEffectivePhysicsType();
        source.simplification = mesh->GetEffectivePhysicsSimplificationErrorSq();
        // An instance may have corner positions of its own, which are compared by value.
        if (const MeshInstanceData_t* own = mesh->FindInstanceData(GetInstanceIDs(path))) {
            const std::span<const Vector> positions = FindCornerPositions(mesh->GetPolyMesh(), own->cornerStreams);
            source.ownPositions.assign(positions.begin(), positions.end());
        }
    } else if (tube && tube->HasStaticCollision()) {
        // The vertices of the collision tube stand for all that shapes it, such as its points and
        // radii.
        source.tube = tube->BuildCollisionMesh().positions;
    }
    const bool isNew = BeginBody(source, name);
    if (isNew && mesh)
        for (CollisionShape_t& shape : BuildCollisionShapes(*mesh, true, GetInstanceIDs(path)).shapes)
            AddShape(std::move(shape));
    if (isNew && tube)
        for (CollisionShape_t& shape : BuildCollisionShapes(*tube).shapes) AddShape(std::move(shape));
    PlaceBody(place, isNew);
}

void CPhysicsObject::FollowGround(const CMapTerrainGround& ground, size_t block, const CTransform& place,
                                  const char* name) {
    Source_t source;
    // The block is known by its revision alone, so its mesh is built only after that has changed.
    source.groundRevision = ground.GetBlocks()[block].revision;
    const bool isNew = BeginBody(source, name);
    if (isNew) {
        const CMesh mesh = ground.BuildBlockMesh(ground.GetBlocks()[block]);
        CUtlVector<Vector> positions;
        for (int i = 0; i < mesh.VertexCount(); ++i) positions.push_back(mesh.Position(i));
        // A block without triangles keeps a body without shapes.
        if (!mesh.m_Indices.empty()) AddShape({{}, {}, PhysicsMesh(g_pPhysics->CreateMesh(mesh.m_Indices, positions))});
    }
    PlaceBody(place, isNew);
}

// The host reads it as long as the body has it.
void CPhysicsObject::AddShape(CollisionShape_t shape) {
    IPhysicsShape* added = shape.hull   ? m_pBody->AddHull(shape.hull.get(), 1)
                           : shape.mesh ? m_pBody->AddMesh(shape.mesh.get(), {1, 1, 1})
                                        : nullptr;
    if (!added) return;
    added->SetCollisionAttributes(shape.surface.attributes);
    added->SetSurfaceProperties(shape.surface.properties);
    // Moving the owner leaves the hull or mesh where it is, so the pointer given to the body stays
    // valid. A shape that the body didn't take is dropped on return.
    m_Shapes.push_back(std::move(shape));
}

// --- Models ---------------------------------------------------------------------------------------------

// A mirrored model is one with a negative scale for all axes that is turned.
float CPhysicsObject::GetScale() const {
    const Vector& scale = m_Source.scale;
    const float size = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    return scale.x * scale.y * scale.z < 0 ? -size : size;
}
CTransform CPhysicsObject::GetTurnOfScale() const {
    const Vector scale = m_Source.scale * (GetScale() < 0 ? -1 : 1); // now two of them are negative, or none
    // The axis sought is the positive one whose successor is negative, and the quaternion is a
    // half turn about it. For -1, 1, 1 the scale is now 1, -1, -1, which gives a half turn about
    // x; together with the scale of -1 only x is mirrored. For three negative factors all are
    // positive here, and no turn is needed.
    for (int axis = 0; axis < 3; ++axis)
        if (scale[axis] > 0 && scale[(axis + 1) % 3] < 0)
            return {{}, 1, {axis == 0 ? 1.0f : 0, axis == 1 ? 1.0f : 0, axis == 2 ? 1.0f : 0, 0}};
    return {};
}

CTransform CPhysicsObject::GetTurnOfBodies() const { // stretched shapes have the scale
    return m_bStretched ? CTransform() : GetTurnOfScale();
}

// What moves the bones while nobody has posed them: none when the model stands as it was made.
static std::vector<MapBone_t> GetShownPose(CBaseToolsModelInstance& model) {
    constexpr float kLeast = 0.001f;
    const CBoneList bones(*model.GetModelData());
    const std::span<const CTransform> shown = model.GetBoneTransforms();
    std::vector<MapBone_t> pose;
    bool isMoved = false;
    for (int i = 0; i < std::min(bones.Count(), int(shown.size())); ++i) {
        const CTransform& bone = pose.emplace_back(bones[i].name, shown[size_t(i)]).transform;
        // How far the bone is from its bind pose, in the bone's own space. It counts as moved
        // beyond 0.01 units, or beyond 0.001 for the quaternion's x, y and z, which is a turn of
        // about 0.002 radians.
        const CTransform way = ConcatCTransforms(InvertCTransform(bones.GetModelTransform(i)), bone);
        isMoved |= way.position.Length() > 10 * kLeast || way.orientation.XYZ().Length() > kLeast;
    }
    // One moved bone is enough to return them all.
    return isMoved ? pose : std::vector<MapBone_t>();
}

void CPhysicsObject::FollowModel(const MapModelRecord_t& record, std::span<const MapBone_t> posed, const char* name) {
    auto* model = dynamic_cast<CBaseToolsModelInstance*>(record.model);
    Source_t source;
    source.collision.gameClass = record.gameClass;
    source.scale = record.scales;
    if (model) {
        source.model = model->GetModel();
        source.loaded = model->GetModelData();
        source.collision.isNonSolid = model->IsNonSolid();
    }
    // A factor of 0 would flatten the shapes, and GetPose divides by the scale. Such a model gets
    // no data and so no bodies.
    const bool hasSize = record.scales.IsValid() && record.scales.x * record.scales.y * record.scales.z != 0;
    if (source.loaded && hasSize) source.data = GetResourceData(source.loaded->m_hPhysicsData);

    const bool isOther = source != m_Source;
    // Has to be found out before AcceptPlace overwrites m_Place and m_Posed.
    const bool hasMoved = isOther || WithoutScale(record.transform) != m_Place || !std::ranges::equal(posed, m_Posed);
    if (isOther) {
        Release();
        // Set before AddBodies, which reads the scale and the data from it.
        m_Source = source;
        if (source.data && !source.data->m_parts.empty()) AddBodies(name);
        if (source.data && source.data->m_pFeModel) m_pCloth = m_World.CreateCloth(*source.data->m_pFeModel);
        // It waits until SetFalling lets it go.
        if (m_pCloth) m_pCloth->SetPaused(true);
    }
    AcceptPlace(record.transform, posed);
    // A pose that the node has itself goes before what the model shows.
    m_Shown = m_pCloth && posed.empty() ? GetShownPose(*model) : std::vector<MapBone_t>();
    if (hasMoved) PlaceBodies(model);
    if (m_pCloth && (isOther || m_Place != m_ClothPlace || !std::ranges::equal(posed, m_ClothBones)))
        SyncCloth(posed, isOther || !m_bFalls || (hasMoved && m_pCloth->GetModel().m_nStaticNodes == 0));
}

void CPhysicsObject::SyncCloth(std::span<const MapBone_t> posed, bool beginsAnew) {
    // FollowModel compares these two to see whether the cloth needs another call.
    m_ClothPlace = m_Place;
    m_ClothBones.assign(posed.begin(), posed.end());
    const Vector& scale = m_Source.scale;
    // The turn of the scale is used even beside stretched bodies, since a cloth has one scale for
    // all axes and can't contain the turn.
    CTransform place = ConcatCTransforms(m_Place, GetTurnOfScale());
    // The cube root keeps the sign: 1, 2, 4 gives 2, and -1, 1, 1 gives -1.
    place.scale = std::cbrt(scale.x * scale.y * scale.z); // negative when it is mirrored
    BonePlaces_t bones;
    for (const MapBone_t& bone : posed.empty() ? std::span<const MapBone_t>(m_Shown) : posed)
        bones.bones.emplace_back(CUtlStringToken(bone.name), bone.transform);
    SyncClothState(*m_pCloth, *m_Source.loaded, place, bones, beginsAnew);
}

void CPhysicsObject::AddBodies(const char* name) {
    const KPhysXAggregateData_t& data = *m_Source.data;
    const ModelCollision_t& collision = m_Source.collision;
    ++m_nBuilds;
    // Only props that never move in the game are stretched.
    const bool isStretched = collision.gameClass && collision.gameClass->m_Metadata.GetMemberBool("static_prop");
    // Stays false for aggregates, which take a single scale and so need the turn.
    m_bStretched = false;
    // Other models get the same factor for each axis: 1, 2, 3 becomes 3, 3, 3.
    const Vector enlarged = Vector(1, 1, 1) * GetScale(), scale = isStretched ? m_Source.scale : enlarged;
    // Only aggregates know the masses that the model's author has set. Their triangles would fall, too.
    const KPhysXBodyPart_t& first = data.m_parts[0];
    const bool hasOwnMass =
        first.m_nFlags & uint32_t(KPhysXBodyPart_t_KPhysXFlagEnum_t::FLAG_MASS) || first.m_bOverrideMassCenter;
    // A single part becomes an aggregate for its mass only if one factor does for all axes and it
    // has no triangle meshes.
    const bool isWeighted = hasOwnMass && scale == enlarged && first.m_rnShape.m_meshes.empty();
    // Several parts or joints need an aggregate in any case, even for a static prop, which then
    // gets the scale of GetScale.
    if (data.m_parts.Count() > 1 || !data.m_joints.empty() || isWeighted) {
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
    m_bStretched = isStretched;
    m_pBody->SetDebugName(name);
    // Keeps the copies made for the scale. Release drops them after the body.
    m_Shapes = AddModelShapes(*m_pBody, data, scale, collision);
}

// Loading a model anew gives its handle other data than those the bodies were built from.
bool CPhysicsObject::IsOutOfDate() const { return GetResourceData(m_Source.model) != m_Source.loaded; }

// --- Places ---------------------------------------------------------------------------------------------

// The model's bodies go to where its bones are.
void CPhysicsObject::PlaceBodies(CBaseToolsModelInstance* posed) {
    const KPhysXAggregateData_t* data = m_Source.data;
    const auto getBind = [&](int part, float scale) {
        return data && data->m_bindPose.IsValidIndex(part) ? ScaledPart(data->m_bindPose[part], scale) : CTransform();
    };
    const CTransform place = ConcatCTransforms(m_Place, GetTurnOfBodies());
    // The bind pose is taken without the scale, since AddModelShapes has put the shift of a scaled
    // bone into the shapes. The bodies of an aggregate take it with the scale instead.
    if (m_pBody) m_pBody->SetTransform(ConcatCTransforms(place, getBind(0, 1)));
    if (!m_pAggregate) return;
    // What falls as one piece goes by its bind pose: an animation that plays doesn't move the node.
    const bool isOnePiece = m_pAggregate->GetBodyCount() == 1 && m_Posed.empty();
    const std::span<const CTransform> pose = isOnePiece ? std::span<const CTransform>() : posed->GetBoneTransforms();
    for (int i = 0; i < m_pAggregate->GetBodyCount(); ++i) {
        const int bone = posed->GetModelData()->FindBoneIndex(m_pAggregate->GetBodyBoneName(i));
        // The bind pose serves for a body whose bone isn't in the pose shown.
        CTransform part = getBind(i, GetScale());
        if (bone >= 0 && size_t(bone) < pose.size())
            part = {pose[size_t(bone)].position * GetScale(), 1, pose[size_t(bone)].orientation};
        m_pAggregate->GetBody(i)->SetTransform(ConcatCTransforms(place, part));
    }
}

// Reverses PlaceBodies: that one puts the turn and then the bind pose after the place, so here the
// inverse bind pose and then the inverse turn are taken off the first body.
CPhysicsObject::Pose_t CPhysicsObject::GetPose() const {
    const KPhysXAggregateData_t* data = m_Source.data;
    const bool hasBindPose = data && !data->m_bindPose.empty();
    // The node follows the first body as if its bone were in the bind pose. What the bone has
    // moved in the model thus becomes part of the place, and the other bones are told relative to
    // it.
    const auto getPlace = [&](const IPhysicsBody& first, float scale) {
        const CTransform bone = hasBindPose ? ScaledPart(data->m_bindPose[0], scale) : CTransform();
        const CTransform turned = ConcatCTransforms(WithoutScale(first.GetTransform()), InvertCTransform(bone));
        return ConcatCTransforms(turned, InvertCTransform(GetTurnOfBodies()));
    };
    const bool hasBodies = m_pAggregate && m_pAggregate->GetBodyCount() > 0;
    // Stays at the last known place if there is nothing to measure, as for a cloth held by bones
    // without a body.
    Pose_t pose{m_Place, {}};
    if (m_pBody) pose.place = getPlace(*m_pBody, 1);
    if (hasBodies) pose.place = getPlace(*m_pAggregate->GetBody(0), GetScale());
    // Nothing holds it: it takes the node along.
    if (m_pCloth && !m_pBody && !hasBodies && m_pCloth->GetModel().m_nStaticNodes == 0) {
        Vector mins, maxs;
        m_pCloth->GetBounds(&mins, &maxs);
        // The centre of its bounds: from 0, 0, 0 to 10, 20, 30 it is 5, 10, 15. The orientation
        // remains that of m_Place.
        pose.place.position = (mins + maxs) / 2;
    }
    // From the map into the turned model. Bones are stored unscaled, so addBone divides by the
    // scale, which also undoes a negative one.
    const CTransform toTurned = InvertCTransform(ConcatCTransforms(pose.place, GetTurnOfScale()));
    const auto addBone = [&](const char* name, const CTransform& inMap, float scale) {
        CTransform bone = ConcatCTransforms(toTurned, WithoutScale(inMap));
        bone.position /= scale;
        pose.bones.push_back({name, bone});
    };
    for (int i = 0; hasBodies && i < m_pAggregate->GetBodyCount(); ++i)
        addBone(m_pAggregate->GetBodyBoneName(i), m_pAggregate->GetBody(i)->GetTransform(), GetScale());
    if (m_pCloth) {
        const PhysFeModelDesc_t& cloth = m_pCloth->GetModel();
        const std::span<const CTransform> controls = m_pCloth->UpdateControlTransforms();
        const int count = std::min({int(cloth.m_nNodeCount), cloth.m_CtrlName.Count(), int(controls.size())});
        // Nodes below m_nStaticNodes are skipped.
        for (int i = cloth.m_nStaticNodes; i < count; ++i) // the others go with their bones
            addBone(cloth.m_CtrlName[i].Get(), controls[size_t(i)], m_pCloth->GetScale());
    }
    return pose;
}

// Adds to the simulated bones those that were posed or shown but aren't simulated, since the node
// would lose them otherwise.
std::vector<MapBone_t> CPhysicsObject::GetBonesToKeep(const Pose_t& pose) const {
    std::vector<MapBone_t> bones = pose.bones;
    const std::vector<MapBone_t>& posed = m_Posed.empty() ? m_Shown : m_Posed;
    const auto isSimulated = [&](const MapBone_t& bone) {
        // Looks in pose.bones and not in bones, which grows in the last loop. Names are compared
        // without regard to case.
        return std::ranges::any_of(pose.bones,
                                   [&](const MapBone_t& other) { return K_stricmp_fast(other.name, bone.name) == 0; });
    };
    if (std::ranges::all_of(posed, isSimulated)) return bones;
    CBoneList model(*m_Source.loaded);
    const auto setPlaces = [&](std::span<const MapBone_t> places) {
        CBoneList held;
        for (const MapBone_t& bone : places) held.SetTransform(bone.name, bone.transform);
        model.SetPlaces(held);
    };
    // The earlier pose goes in first and the simulated bones on top of it; the other way round,
    // old places would replace the new ones.
    setPlaces(posed);
    setPlaces(pose.bones);
    for (const MapBone_t& bone : posed) {
        if (isSimulated(bone)) continue;
        const int known = model.FindBone(bone.name);
        // A bone that the model doesn't know keeps the transform it had.
        bones.push_back({bone.name, known >= 0 ? model.GetModelTransform(known) : bone.transform});
    }
    return bones;
}

// Only notes them and moves no body. WriteBackToNode relies on this to record a move that the
// simulation itself has made.
void CPhysicsObject::AcceptPlace(const CTransform& place, std::span<const MapBone_t> posed) {
    m_Place = WithoutScale(place);
    m_Posed.assign(posed.begin(), posed.end());
}
// Compared exactly and without the scale, as m_Place has none.
bool CPhysicsObject::IsAt(const CTransform& place) const { return WithoutScale(place) == m_Place; }

// --- Falling --------------------------------------------------------------------------------------------

// Triangles have no inside, and what has no shape at all would never stop.
bool CPhysicsObject::CanBodyFall() const {
    if (!m_pBody || m_pBody->GetShapeCount() == 0) return false;
    for (int i = 0; i < m_pBody->GetShapeCount(); ++i)
        if (m_pBody->GetShape(i)->GetType() == PhysicsShapeType::Mesh) return false;
    return true;
}

bool CPhysicsObject::CanFall(bool isPosable) const {
    // Several bodies can end up in places that only bones can record, while a single one is told
    // by the node's place alone.
    if (m_pAggregate) return isPosable || m_pAggregate->GetBodyCount() == 1;
    return CanBodyFall() || m_pCloth;
}

void CPhysicsObject::SetFalling(bool falls) {
    m_bFalls = falls;
    // The body is asked again, since CanFall also lets a model fall for its cloth: then a body of
    // triangles stays static while the cloth moves.
    if (m_pBody) m_pBody->SetMotion(falls && CanBodyFall() ? PhysicsMotion::Dynamic : PhysicsMotion::Static);
    if (m_pAggregate) m_pAggregate->SetMotion(falls ? PhysicsMotion::Dynamic : PhysicsMotion::Static);
    if (m_pCloth) m_pCloth->SetPaused(!falls);
}

IPhysicsBody* CPhysicsObject::FindBody(const char* bone) const {
    // A lone body has no bone names, so it is found only by the empty one.
    if (!m_pAggregate) return *bone ? nullptr : m_pBody;
    if (*bone) return m_pAggregate->FindBody(CUtlStringToken(bone));
    return m_pAggregate->GetBodyCount() > 0 ? m_pAggregate->GetBody(0) : nullptr;
}
