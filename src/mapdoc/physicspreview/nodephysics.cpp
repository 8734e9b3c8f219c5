/*
 * Keeps the physics objects of one map node in step with it, and the node with them while they
 * fall. Update chooses how many objects there are, lets each follow its source, and then sets
 * falling and pins, which both need the bodies as they are now. During a fall HasMoved compares
 * the simulation with what was last written, and WriteBackToNode carries the pose into the node.
 * m_Written and the place that the object keeps stop this write from counting as another move.
 */
#include "mapdoc/physicspreview/nodephysics.h"

#include "mapdoc/boundplaces.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/markers/physicspin.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/ground.h"

static CTransform GetPlace(const matrix3x4_t& toMap) {
    CTransform place;
    CTransformFromAxes(place, toMap.Column(0), toMap.Column(1), toMap.Column(2), toMap.Position());
    return place;
}

CTransform CMapNodePhysics::GetPlaceInMap(const CMapNode& node) const {
    matrix3x4_t toMap;
    ConcatTransforms(GetInstancePathTransform(m_Path, &node), node.GetTransformMatrix(), toMap);
    return GetPlace(toMap);
}

void CMapNodePhysics::Update() {
    CMapNode* node = GetNode();
    if (!node) return;
    const CUtlString name =
        CUtlString::CreateFormatted("(%d) %s", int(node->m_nNodeID), node->GetDisplayName().c_str());
    // Objects that remain are kept, so that they can compare their source with the last one and
    // rebuild only when it differs.
    const auto setCount = [&](size_t count) {
        while (m_Objects.size() < count) m_Objects.push_back(std::make_unique<CPhysicsObject>(m_World));
        m_Objects.resize(count);
    };
    if (ElementCast<CMapMesh>(node) || ElementCast<CMapPath>(node)) {
        setCount(1);
        m_Objects[0]->FollowNode(*node, m_Path, GetPlaceInMap(*node), name.c_str());
    } else if (const auto* ground = ElementCast<CMapTerrainGround>(node)) {
        // Object i stands for block i, so the order of the blocks matters.
        setCount(ground->GetBlocks().size());
        for (size_t i = 0; i < m_Objects.size(); ++i)
            m_Objects[i]->FollowGround(*ground, i, GetPlaceInMap(*node), name.c_str());
    } else {
        std::vector<MapModelRecord_t> models;
        node->CollectModels(m_Path, models);
        const auto* detail = ElementCast<CMapTerrainDetail>(node);
        if (detail) {
            const CTransform toMap = GetPlace(GetInstancePathTransform(m_Path, node));
            for (const auto& object : detail->GetObjects()) CollectSmartPropModels(object.parts, object.models, models);
            // The objects of a detail are placed relative to what holds the node, so only the
            // transform of the instance path is put before them.
            for (MapModelRecord_t& model : models) model.transform = ConcatCTransforms(toMap, model.transform);
        }
        const auto* entity = ElementCast<CMapGameDataNode>(node);
        const std::vector<MapBone_t> posed = entity ? GetPosedBones(*entity) : std::vector<MapBone_t>();
        setCount(models.size());
        for (size_t i = 0; i < models.size(); ++i) {
            // Models of details and smart props have places of their own; any other model stands
            // where the node is.
            if (!detail && !ElementCast<CMapSmartProp>(node)) models[i].transform = GetPlaceInMap(*node);
            m_Objects[i]->FollowModel(models[i], posed, name.c_str());
        }
    }
    // Bodies that were just rebuilt need their motion set again. The pins follow, since they look
    // up their targets among these bodies.
    ApplyFalling();
    UpdatePins();
}

bool CMapNodePhysics::IsOutOfDate() const {
    return std::ranges::any_of(m_Objects, [](const auto& object) { return object->IsOutOfDate(); });
}

IPhysicsBody* CMapNodePhysics::FindBody(const char* name) const {
    // With several objects a name wouldn't say which of them is meant.
    return m_Objects.size() == 1 ? m_Objects[0]->FindBody(name) : nullptr;
}

// --- Falling --------------------------------------------------------------------------------------------

// What instances show stays, since it is seen elsewhere, too, and so does what can't be put where its bodies are.
bool CMapNodePhysics::CanFall() const {
    CMapNode* node = GetNode();
    const auto* entity = ElementCast<CMapGameDataNode>(node);
    return node && m_Objects.size() == 1 && m_Objects[0]->CanFall(entity && CanPoseBones(*entity)) &&
           !ElementCast<CMapSmartProp>(node) && !ElementCast<CMapTerrainDetail>(node) &&
           (m_Path.empty() || m_Path.back()->IsOpen()) && node->IsInActiveEditScope() && !node->IsTransformLocked() &&
           !IsPlaceFixed(*node) && node->GetTransformState() == 0;
}

void CMapNodePhysics::SetFalling(bool falls) {
    // The wish is kept apart from m_bFalls: a node that can't fall now begins to at a later
    // Update, once CanFall allows it.
    m_bShallFall = falls;
    ApplyFalling();
}

void CMapNodePhysics::ApplyFalling() {
    m_bFalls = m_bShallFall && CanFall();
    for (const auto& object : m_Objects) object->SetFalling(m_bFalls);
    // From here on HasMoved measures against this pose. CanFall has made sure that there is
    // exactly one object.
    if (m_bFalls) m_Written = m_Objects[0]->GetPose(); // where its node is now, also if it doesn't stay there
}

bool CMapNodePhysics::HasMoved() const {
    const CMapNode* node = m_bFalls ? GetNode() : nullptr;
    // The second test catches a node that isn't where its object was last placed, even if the body
    // rests.
    return node && (m_Objects[0]->GetPose() != m_Written || !m_Objects[0]->IsAt(GetPlaceInMap(*node)));
}

// Needs a node and an object, which HasMoved has checked when it returns true.
void CMapNodePhysics::WriteBackToNode() {
    constexpr float kReach = 65536; // of maps
    CMapNode* node = GetNode();
    const CPhysicsObject::Pose_t pose = m_Objects[0]->GetPose();
    const Vector& to = pose.place.position;
    const bool isInMap = to.IsValid() && std::max({std::abs(to.x), std::abs(to.y), std::abs(to.z)}) < kReach;
    matrix3x4_t toNode;
    // An instance transform without an inverse, such as one scaled to 0, leaves no way back to the
    // node. SetFalling(false) clears the wish as well, so the next Update doesn't start the fall
    // again.
    if (!isInMap || !MatrixInverseGeneral(GetInstancePathTransform(m_Path, node), toNode)) return SetFalling(false);
    matrix3x4_t place;
    // The body's place is in the map, and the node's is within its instances: with an instance
    // moved by 100 along x, a body at x = 130 gives the node x = 30.
    ConcatTransforms(toNode, QuaternionMatrix(pose.place.orientation, to), place);

    const std::vector<CMapPhysicsPin*> pins = GetPins();
    // The pins are children of the node, so their transforms are suspended before it moves and
    // released only after its bones are written.
    for (CMapPhysicsPin* pin : pins) pin->SetTransformsSuspended(true);
    node->SetOriginAndAngles(place.Position(), MatrixAngles(place));
    EditVariablesOfPlaces({&node, 1});
    auto* entity = ElementCast<CMapGameDataNode>(node);
    if (entity && !pose.bones.empty() && CanPoseBones(*entity))
        SetPosedBones(*entity, m_Objects[0]->GetBonesToKeep(pose));
    for (CMapPhysicsPin* pin : pins) pin->SetTransformsSuspended(false);
    // Takes the place and bones as the node gives them back, which may differ from the pose by
    // rounding. The next Update then finds them unchanged and doesn't put the bodies back.
    m_Objects[0]->AcceptPlace(GetPlaceInMap(*node), entity ? GetPosedBones(*entity) : std::vector<MapBone_t>());
    m_Written = pose;
}

// --- Pins -----------------------------------------------------------------------------------------------

std::vector<CMapPhysicsPin*> CMapNodePhysics::GetPins() const {
    std::vector<CMapPhysicsPin*> pins;
    if (const CMapNode* node = GetNode())
        node->ForEachChildNode([&](CMapNode& child) {
            if (auto* pin = ElementCast<CMapPhysicsPin>(&child)) pins.push_back(pin);
        });
    return pins;
}

void CMapNodePhysics::DestroyPins() {
    for (const PhysicsPin_t& pin : m_Pins) {
        // The joint goes before the anchor that it holds on to.
        m_World.DestroyJoint(pin.joint);
        m_World.DestroyBody(pin.anchor);
    }
    m_Pins.clear();
}

void CMapNodePhysics::UpdatePins() {
    std::vector<Pin_t> sources;
    // A pin whose target has no body is left out, and gets its joint once an Update finds one. A
    // body found here also means that m_Objects[0] exists.
    for (CMapPhysicsPin* pin : GetPins())
        if (IPhysicsBody* target = FindBody(pin->m_TargetBodyName->String()))
            sources.push_back({pin->GetHandle(),
                               target,
                               m_Objects[0]->GetBuildCount(),
                               GetPlaceInMap(*pin),
                               pin->GetTargetOffset(),
                               pin->GetConstrainRotation(),
                               pin->GetRigidConstraint()});
    // Unchanged pins keep their joints, so an Update doesn't disturb a running simulation. The
    // build count is compared, too, since a new body may have the address of the old one.
    if (sources == m_PinSources) return;
    m_PinSources = sources;
    DestroyPins();
    for (const Pin_t& pin : sources) {
        IPhysicsBody* anchor = m_World.CreateBody();
        if (!anchor) continue;
        anchor->SetDebugName("pin");
        anchor->SetTransform(pin.place);
        anchor->SetMotion(PhysicsMotion::Keyframed);
        PhysicsJointDesc_t desc;
        desc.bodies[0] = anchor;
        desc.bodies[1] = pin.target;
        // The offset is in the target's space. The anchor's frame stays at its default, since the
        // anchor itself stands at the pin.
        desc.frames[1].position = pin.offset;
        if (!pin.isRigid) desc.springFrequency = 15, desc.springDamping = 1;
        desc.isRotationFree = !pin.isRotationHeld;
        m_Pins.push_back({anchor, m_World.CreateJoint(desc)});
    }
}
