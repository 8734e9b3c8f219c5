/*
 * Moves a cloth as points that keep their speed by remembering where they were a step ago, while
 * rods pull them back to the distances they allow. SetAnimation tells where the bones have the
 * nodes, Step moves the cloth, and UpdateControlTransforms makes world transforms from the result.
 * The first m_nStaticNodes nodes follow the animation, those after them are free. Reset, ComeOut
 * and BeginBesideHolder write the same place to m_Positions and m_Before, which takes away the
 * speed. Step does nothing while the cloth is paused or at rest.
 */
#include "standin_physics/cloth.h"

#include "modeldata/clothcontrols.h"

#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>
#include <LinearMath/btAabbUtil2.h>

PhysicsCloth::PhysicsCloth(const btCollisionWorld& world, const PhysFeModelDesc_t& model)
    : m_World(world), m_Model(model) {
    Reset();
}

void PhysicsCloth::Reset() {
    m_Animated.assign(m_Model.m_InitPose.begin(), m_Model.m_InitPose.end());
    // Cuts the pose to the nodes, or fills it up with default transforms, so that m_Animated and
    // m_Positions have one entry per node.
    m_Animated.resize(m_Model.m_nNodeCount);
    m_Positions.clear();
    for (const CTransform& node : m_Animated) {
        const Vector place = node.position * m_flScale;
        m_Positions.push_back({place.x, place.y, place.z, m_flScale});
    }
    m_Before = m_Positions;
}

// Nodes without a bone hang on others.
void PhysicsCloth::SetAnimation(std::span<const int16_t> boneOfNode, std::span<const CTransform> bones) {
    for (size_t i = 0; i < std::min(boneOfNode.size(), m_Animated.size()); ++i)
        if (boneOfNode[i] >= 0 && size_t(boneOfNode[i]) < bones.size()) m_Animated[i] = bones[size_t(boneOfNode[i])];
    // Ties are worked off in their order. A parent that hangs on another node itself has to come
    // before its children, else they follow the place it had at the last call.
    for (const FeCtrlOffset_t& tie : m_Model.m_CtrlOffsets)
        if (tie.nCtrlChild < boneOfNode.size() && tie.nCtrlParent < m_Animated.size() &&
            boneOfNode[tie.nCtrlChild] < 0 && tie.nCtrlChild < m_Animated.size())
            m_Animated[tie.nCtrlChild] = ConcatCTransforms(m_Animated[tie.nCtrlParent], {tie.vOffset, 1, Quaternion()});
}

// Where the model stands, as the first node has it.
CTransform PhysicsCloth::GetModelPlace() const {
    // Needs at least one node. Undoing the made pose of the first node before applying its
    // animated one leads from the model to the world: made at x = 10 and now at 50, unturned and
    // at scale 1, it brings a point made at 12 to 52.
    const CTransform &first = m_Animated[0], made = m_Model.m_InitPose.empty() ? CTransform() : m_Model.m_InitPose[0];
    return ConcatCTransforms({first.position, m_flScale, first.orientation}, InvertCTransform(made));
}

std::span<const CTransform> PhysicsCloth::UpdateControlTransforms() {
    // Controls beyond the nodes begin with their made pose. Without nodes that pose is returned as
    // it is, in the space of the model. The span shows m_Controls, which the next call fills
    // again.
    m_Controls.assign(m_Model.m_InitPose.begin(), m_Model.m_InitPose.end());
    m_Controls.resize(std::max(m_Controls.size(), m_Positions.size()));
    if (m_Positions.empty()) return m_Controls;
    const CTransform toWorld = GetModelPlace(), toModel = InvertCTransform(toWorld);
    for (size_t i = 0; i < m_Positions.size(); ++i) {
        // The points have no turn of their own, so it comes from the animation. The scale is set
        // to 1 because toModel has divided by that of the cloth, and toWorld multiplies by it
        // again below.
        m_Controls[i] = ConcatCTransforms(toModel, {m_Positions[i].XYZ(), 1, m_Animated[i].orientation});
        m_Controls[i].scale = 1;
    }
    std::vector<CTransform> nodes = m_Controls;
    ReconstructClothControls(m_Model, 1, nodes, m_Controls);
    for (CTransform& control : m_Controls) control = ConcatCTransforms(toWorld, control);
    return m_Controls;
}

void PhysicsCloth::GetBounds(Vector* mins, Vector* maxs) const {
    AABB_t bounds;
    for (const Vector4D& node : m_Positions) bounds.AddPoint(node.XYZ());
    // Without nodes no point was added and the box isn't valid, so both corners become zero.
    if (!bounds.IsValid()) bounds.Init({}, {});
    *mins = bounds.m_vMinBounds;
    *maxs = bounds.m_vMaxBounds;
}

// Makes a Bullet query see solid bodies only. This takes the place of Bullet's own test of
// collision groups, and relies on the user pointer of every object in the world being a
// PhysicsBody.
template <class Callback> struct SolidHit : Callback {
    using Callback::Callback;
    bool needsCollision(btBroadphaseProxy* proxy) const override {
        const auto* object = static_cast<btCollisionObject*>(proxy->m_clientObject);
        return static_cast<const PhysicsBody*>(object->getUserPointer())->IsSolid();
    }
};

// --- Steps ----------------------------------------------------------------------------------------------

// It would swing a little to and fro forever.
bool PhysicsCloth::IsAtRest(float seconds) {
    constexpr float kFar = 0.5f, kCreep = 0.1f, kPatience = 2;
    std::vector<Vector> now;
    for (size_t i = 0; i < m_Positions.size(); ++i)
        now.push_back(i < m_Model.m_nStaticNodes ? m_Animated[i].position : m_Positions[i].XYZ());
    const bool rests = m_flStill > kPatience; // until what holds it moves
    // While awake, the tolerance grows from 0.5 to 0.7 in two seconds, so that slow creeping
    // counts as still. At rest it is 0.05, so that a small move of a holding bone wakes the cloth.
    const float far = rests ? kFar / 10 : kFar + kCreep * m_flStill;
    // Lists of different length are unequal too, which covers the first call, when m_Still is
    // empty.
    if (!std::ranges::equal(now, m_Still, [&](const Vector& a, const Vector& b) { return (a - b).Length() < far; })) {
        m_Still = now;
        m_flStill = 0;
    }
    m_flStill += seconds;
    // By now nodes may be almost 0.7 away from their old marks, which the tighter tolerance would
    // take for a move in the next step. So the marks are set anew.
    if (!rests && m_flStill > kPatience) m_Still = now;
    return m_flStill > kPatience;
}

void PhysicsCloth::Step(float seconds, const Vector& gravity) {
    if (m_bPaused || IsAtRest(seconds)) return;
    constexpr int kRounds = 12;
    constexpr float kDrag = 1.5f, kLeastMove = 0.003f; // what moves less is at rest
    // Whoever took the span of GetNodePositions may have put the nodes elsewhere. That distance
    // must not become speed.
    if (std::exchange(m_bPlaced, false)) m_Before = m_Positions;
    const int staticNodes = m_Model.m_nStaticNodes, nodes = int(m_Positions.size());
    std::vector<Vector> places;
    for (int i = 0; i < nodes; ++i) {
        const Vector now = m_Positions[size_t(i)].XYZ(), move = now - m_Before[size_t(i)].XYZ();
        // The last move goes on, less the drag, and gravity adds its part: at 1/60 s, 0.975 of the
        // move is left. The move isn't divided by its time, so steps should be equally long.
        places.push_back(i < staticNodes ? m_Animated[size_t(i)].position
                                         : now + move * (1 - kDrag * seconds) + gravity * (seconds * seconds));
    }
    const int rods = m_Model.m_Rods.Count();
    for (int round = 0; round < kRounds; ++round)
        for (int i = 0; i < rods; ++i) {
            const FeRod_t& rod = m_Model.m_Rods[round % 2 ? rods - 1 - i : i]; // to and fro, else it turns by itself
            if (std::max(rod.nNode[0], rod.nNode[1]) >= nodes) continue;
            Vector &a = places[rod.nNode[0]], &b = places[rod.nNode[1]];
            const float length = (b - a).Length();
            // Between its two distances a rod does nothing. The upper limit is made at least as
            // large as the lower one, as std::clamp demands.
            const float wanted =
                std::clamp(length, rod.flMinDist * GetSize(), std::max(rod.flMinDist, rod.flMaxDist) * GetSize());
            // Two nodes in the same place give no direction, and the division below would be by
            // zero.
            if (length <= 0 || length == wanted) continue;
            // With a length of 12, at most 10 wanted, full relaxation and a weight of 0.5, the
            // correction is 2 long and both ends move by 1. Whether a node held by a bone gives
            // way is up to the weight alone.
            const Vector correction =
                (b - a) * ((length - wanted) / length * std::clamp(rod.flRelaxationFactor, 0.0f, 1.0f));
            a += correction * rod.flWeight0;
            b -= correction * (1 - rod.flWeight0);
        }
    for (int i = 0; i < nodes; ++i) {
        const Vector from = m_Positions[size_t(i)].XYZ();
        const float radius = m_Model.m_NodeCollisionRadii.IsValidIndex(i) ? m_Model.m_NodeCollisionRadii[i] : 0;
        Vector to = places[size_t(i)];
        if (i >= staticNodes) to = StopAtSolids(from, to, radius * GetSize());
        // As m_Before gets the same place, undoing a tiny move also ends the speed.
        if ((to - from).Length() < kLeastMove) to = from;
        m_Before[size_t(i)] = m_Positions[size_t(i)];
        m_Positions[size_t(i)] = {to.x, to.y, to.z, m_flScale};
    }
    constexpr float kPatience = 0.5f;
    const bool wasCaught = m_flCaught > kPatience; // coming back once has to do
    m_flCaught = IsCaught() ? m_flCaught + seconds : 0;
    // Goes off when the time passes half a second, and not again until a step finds the cloth free
    // and sets the time to zero.
    if (m_flCaught > kPatience && !wasCaught) BeginBesideHolder();
}

// The first thing between two points that doesn't move, if one comes from outside.
static btCollisionWorld::ClosestRayResultCallback FindWall(const btCollisionWorld& world, const Vector& from,
                                                           const Vector& to) {
    struct Wall : SolidHit<btCollisionWorld::ClosestRayResultCallback> {
        using SolidHit::SolidHit;
        bool needsCollision(btBroadphaseProxy* proxy) const override {
            return static_cast<btCollisionObject*>(proxy->m_clientObject)->isStaticObject() &&
                   SolidHit::needsCollision(proxy);
        }
    };
    Wall wall(ToBullet(from), ToBullet(to));
    // Triangles count from their front only, so the direction of the ray matters to callers.
    wall.m_flags |= btTriangleRaycastCallback::kF_FilterBackfaces;
    world.rayTest(wall.m_rayFromWorld, wall.m_rayToWorld, wall);
    return wall;
}

// Behind something through which the model was moved. What is held too far apart is only stretched.
bool PhysicsCloth::IsCaught() const {
    return m_Model.m_nStaticNodes > 0 && std::ranges::any_of(m_Model.m_Rods, [&](const FeRod_t& rod) {
               if (std::max(rod.nNode[0], rod.nNode[1]) >= m_Positions.size()) return false;
               const Vector a = m_Positions[rod.nNode[0]].XYZ(), b = m_Positions[rod.nNode[1]].XYZ();
               const float longest = std::max(rod.flMinDist, rod.flMaxDist) * GetSize();
               // For a longest distance of 10, nodes have to be more than 21 apart. Both
               // directions are tried, since a wall hit from behind doesn't count.
               return (a - b).Length() > 2 * longest + 1 &&
                      (FindWall(m_World, a, b).hasHit() || FindWall(m_World, b, a).hasHit());
           });
}

// As it was made, seen from the first node that a bone moves. What would be behind a floor lies along it.
void PhysicsCloth::BeginBesideHolder() {
    const CTransform toWorld = GetModelPlace();
    const size_t count = std::min(m_Positions.size(), m_Model.m_InitPose.size());
    for (size_t i = m_Model.m_nStaticNodes; i < count; ++i) {
        Vector place = toWorld.TransformPoint(m_Model.m_InitPose[int(i)].position);
        const auto wall = FindWall(m_World, m_Animated[0].position, place);
        if (wall.hasHit()) {
            // Starts one unit in front of the wall and goes along it as far as the made place is
            // from there. Equal normals give equal directions, so nodes behind one flat floor are
            // laid out the same way.
            btVector3 along, across;
            btPlaneSpace1(wall.m_hitNormalWorld, along, across);
            const Vector front = FromBullet(wall.m_hitPointWorld + wall.m_hitNormalWorld * kMetersPerUnit);
            place = StopAtSolids(front, front + Vector(along.x(), along.y(), along.z()) * (place - front).Length(), 0);
        }
        m_Positions[i] = {place.x, place.y, place.z, m_flScale};
    }
    m_Before = m_Positions;
}

void PhysicsCloth::ComeOut(const PhysicsBody& moved) {
    constexpr float kGap = 0.27f * kMetersPerUnit; // a little more than balls have at least
    btVector3 mins, maxs;
    if (m_bPaused || !moved.IsSolid() || !moved.GetDraggedBounds(mins, maxs)) return;
    const btVector3 gap(kGap, kGap, kGap);
    for (size_t i = m_Model.m_nStaticNodes; i < m_Positions.size(); ++i) {
        // Seen from the body, the node went from along to now. If the surface of the body lies
        // between, the body has passed over the node.
        const btVector3 now = ToBullet(m_Positions[i].XYZ()), along = *moved.GetWay() * now;
        // Where the two are the same there is no direction to normalize.
        if (now.distance2(along) == 0 || !TestAabbAgainstAabb2(now, now, mins - gap, maxs + gap)) continue;
        const btVector3 direction = (now - along).normalized(); // Bullet misses hulls from which rays begin too near
        btCollisionWorld::ClosestRayResultCallback ray(along - direction * kMetersPerUnit, now + direction * kGap);
        moved.TestRay(ray);
        if (!ray.hasHit()) continue;
        const Vector place = FromBullet(ray.m_hitPointWorld + ray.m_hitNormalWorld * kGap);
        m_Positions[i] = m_Before[i] = {place.x, place.y, place.z, m_flScale};
    }
}

// What is left of the way goes along the surface, to the next one.
Vector PhysicsCloth::StopAtSolids(const Vector& from, const Vector& to, float radius) const {
    constexpr int kSurfaces = 3;
    btSphereShape ball(std::max(radius, 0.25f) * kMetersPerUnit);
    btVector3 start = ToBullet(from), end = ToBullet(to);
    for (int i = 0; i < kSurfaces; ++i) {
        // Moves start to the place of the hit, lifted off the surface, and turns what is left of
        // the way along it. With a way of (4, 0, -4) that meets a floor after a quarter, (3, 0,
        // -3) is left and becomes (3, 0, 0).
        const auto stop = [&](float fraction, const btVector3& normal, float distance) {
            const btVector3 rest = (end - start) * (1 - fraction);
            const btVector3 next = start.lerp(end, fraction) + normal * distance;
            SolidHit<btCollisionWorld::ClosestRayResultCallback> other(start, next); // would it be pressed through it?
            m_World.rayTest(start, next, other);
            if (!other.hasHit()) start = next;
            end = start + rest - normal * rest.dot(normal);
        };
        constexpr float kGap = 0.0005f;
        SolidHit<btCollisionWorld::ClosestConvexResultCallback> hit(start, end);
        m_World.convexSweepTest(
            &ball, btTransform(btQuaternion::getIdentity(), start), btTransform(btQuaternion::getIdentity(), end), hit);
        if (hit.hasHit()) {
            stop(hit.m_closestHitFraction, hit.m_hitNormalWorld, kGap);
            continue;
        }
        // Balls slip through exactly where two triangles meet. Lines don't.
        SolidHit<btCollisionWorld::ClosestRayResultCallback> middle(start, end);
        m_World.rayTest(start, end, middle);
        if (!middle.hasHit()) return FromBullet(end);
        // The line stops with the centre on the surface, so it has to be lifted by the whole
        // radius. The sweep above stops the centre a radius away already, and needs the gap alone.
        stop(middle.m_closestHitFraction, middle.m_hitNormalWorld, ball.getRadius() + kGap);
    }
    // After three surfaces the rest of the way is dropped.
    return FromBullet(start);
}
