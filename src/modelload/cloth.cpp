/*
 * Builds the compiled cloth of a model from the cloth nodes, springs, faces, chains and shapes of
 * its document. MakeCloth warns about node types that have no effect, then runs a ClothBuilder
 * once. The builder first collects particles and what joins them, using indices in order of
 * creation. SortParticles then gives each particle its final number, and the Fill methods and
 * AddCollider write the result with those numbers. No particle may be added, and no mass may
 * change between zero and nonzero, after the sort. The document and the bones must outlive the
 * builder, which keeps references and pointers into them.
 */
#include "modelload/cloth.h"

#include "meshprocessing/bonelist.h"
#include "modeldata/clothcontrols.h"
#include "modeldoc/cloth/clothchains.h"
#include "modeldoc/cloth/clothnodes.h"
#include "modeldoc/cloth/clothparams.h"
#include "modeldoc/cloth/clothshapes.h"
#include "modeldoc/errorlist.h"
#include "modelload/nodes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

namespace {

// A point of the simulation, with its place in model space. Those made for a bone by name alone
// have no node and start out held by the animation.
struct Particle_t {
    CUtlString name; // of its bone, or its own
    CTransform place;
    float inverseMass = 0; // 0: the animation holds it
    float radius = 0;
    const CModelDocClothNode* node = nullptr;
};

// Keeps the distance of two particles between two limits. Equal limits make it a rod of fixed
// length.
struct Rod_t {
    int from, to; // particles
    float stiffness, shortest, longest;
};

class ClothBuilder {
public:
    ClothBuilder(const CModelDoc& document, const CBoneList& bones, CModelDocErrorList& errors)
        : m_Document(document), m_Bones(bones), m_Errors(errors) {}

    // The order matters: springs and faces look up nodes by name, and the first rod between two
    // particles wins, so an explicit spring takes precedence over the edge of a face or a chain.
    // Returns null without particles, and shapes alone don't count, as their bones are added after
    // that check.
    std::unique_ptr<PhysFeModelDesc_t> Run() {
        for (const auto* node : GetNodes<CModelDocClothNode>(m_Document)) AddNode(*node);
        for (const auto* spring : GetNodes<CModelDocClothSpring>(m_Document)) AddSpring(*spring);
        for (const auto* face : GetNodes<CModelDocClothTri>(m_Document))
            AddFace(*face, {face->m_Node0, face->m_Node1, face->m_Node2}, face->m_flStiffness);
        for (const auto* face : GetNodes<CModelDocClothQuad>(m_Document))
            AddFace(*face, {face->m_Node0, face->m_Node1, face->m_Node2, face->m_Node3}, face->m_flStiffness);
        for (const auto* chain : GetNodes<CModelDocClothChain>(m_Document)) AddChain(*chain);
        if (m_Particles.empty()) return nullptr;
        const auto shapes = GetNodes<CModelDocClothShape>(m_Document);
        // Colliders need the number of their bone, so these particles must exist before the sort.
        for (const CModelDocClothShape* shape : shapes) FindOrAddBone(shape->m_ParentBoneName);
        TieNodesBesideBones();

        SortParticles();
        auto cloth = std::make_unique<PhysFeModelDesc_t>();
        // Sets the node arrays and default settings first: FillSettings overrides some of the
        // defaults, and FillNodeBases reads the initial pose.
        FillNodes(*cloth);
        FillSettings(*cloth);
        FillRods(*cloth);
        FillRopes(*cloth);
        FillNodeBases(*cloth);
        FillOffsets(*cloth);
        for (const CModelDocClothShape* shape : shapes) AddCollider(*shape, *cloth);
        return cloth;
    }

private:
    // --- Particles ---------------------------------------------------------------------------------------

    int AddParticle(Particle_t particle) {
        m_ParticleOfName.try_emplace(particle.name, int(m_Particles.size()));
        m_Particles.push_back(std::move(particle));
        return int(m_Particles.size()) - 1;
    }

    // Makes a particle for the node, placed relative to its root bone.
    void AddNode(const CModelDocClothNode& node) {
        const int bone = m_Bones.FindBone(node.m_ClothNodeRootBone);
        // A node right at its bone takes the bone's name and so stands for the bone itself. Only
        // the first can: a second node at the same place keeps its own name and becomes a separate
        // particle.
        const bool isOnBone =
            bone >= 0 && node.m_vOrigin.Length() < 0.001f && !m_ParticleOfName.contains(m_Bones[bone].name);
        const CTransform place{node.m_vOrigin, 1, AngleQuaternion(node.m_vAngles)};
        m_ParticleOfNode[node.GetName()] =
            AddParticle({.name = isOnBone ? m_Bones[bone].name : CUtlString(node.GetName()),
                         .place = ConcatCTransforms(m_Bones.GetModelTransform(bone), place),
                         .inverseMass = node.m_bIsStatic ? 0 : 1 / std::max(node.m_flMass, 0.001f),
                         .radius = node.Collides() ? node.m_flCollisionRadius : 0,
                         .node = &node});
    }

    // A new particle has an inverse mass of 0, so a bone that is merely referred to follows the
    // animation until a chain gives it a mass.
    int FindOrAddBone(const CUtlString& name) {
        if (const auto found = m_ParticleOfName.find(name); found != m_ParticleOfName.end()) return found->second;
        return AddParticle({.name = name, .place = m_Bones.GetModelTransform(m_Bones.FindBone(name))});
    }

    // -1, and a warning, when there is none.
    int FindNode(const CModelDocNode& user, const CUtlString& name) {
        if (const auto found = m_ParticleOfNode.find(name); found != m_ParticleOfNode.end()) return found->second;
        m_Errors.ReportWarning(&user, "There is no cloth node \"%s\" for %s", name.c_str(), user.GetTypeName());
        return -1;
    }

    // --- What joins them ---------------------------------------------------------------------------------

    void AddRod(int from, int to, float stiffness, std::optional<std::pair<float, float>> length = {}) {
        // Missing nodes arrive here as -1 and are dropped. The pair is stored with the smaller
        // index first, so 5-2 and 2-5 count as the same rod. The insertion comes last in the
        // condition, so that only valid pairs are remembered.
        if (from < 0 || to < 0 || from == to || !m_Joined.insert(std::minmax(from, to)).second) return;
        const float distance = (m_Particles[from].place.position - m_Particles[to].place.position).Length();
        m_Rods.push_back({from, to, stiffness, length ? length->first : distance, length ? length->second : distance});
    }

    void AddSpring(const CModelDocClothSpring& spring) {
        std::optional<std::pair<float, float>> length;
        // Without both switches the limits are ignored, and the rod keeps the distance that the
        // nodes have in the document.
        if (spring.m_bEnableAdvancedParameters && spring.m_bIsLengthExplicit)
            length = {spring.m_flMinLength, spring.m_flMaxLength};
        AddRod(FindNode(spring, spring.m_Node0), FindNode(spring, spring.m_Node1), spring.m_flStiffness, length);
    }

    // Its edges, and the diagonals of a quad.
    void AddFace(const CModelDocNode& node, const std::vector<CUtlString>& corners, float stiffness) {
        std::vector<int> particles;
        for (const CUtlString& corner : corners) particles.push_back(FindNode(node, corner));
        // Joining each pair gives 3 rods for a triangle and 6 for a quad: 4 edges and 2 diagonals.
        // If one corner of a triangle is missing, the edge between the other two remains.
        for (size_t i = 0; i < particles.size(); ++i)
            for (size_t k = i + 1; k < particles.size(); ++k) AddRod(particles[i], particles[k], stiffness);
    }

    // Static nodes that stand beside a bone go with it, and those without a bone go with the model.
    void TieNodesBesideBones() {
        // FindOrAddBone may append particles, so the count is taken beforehand and the new ones,
        // which are bones, aren't visited. An empty bone list is left out because bone 0 is the
        // fallback below.
        for (int i = 0, count = int(m_Particles.size()); i < count && !m_Bones.IsEmpty(); ++i) {
            const CModelDocClothNode* node = m_Particles[i].node;
            // A particle named after a bone already moves with it and needs no tie.
            if (!node || !node->m_bIsStatic || m_Bones.FindBone(m_Particles[i].name) >= 0) continue;
            const int bone = m_Bones.FindBone(node->m_ClothNodeRootBone);
            m_Ties.emplace_back(i, FindOrAddBone(m_Bones[std::max(bone, 0)].name));
        }
    }

    // The nearest one above the bone that passes, or -1.
    template <class Test> int FindAbove(int bone, const Test& test) const {
        // Begins with the parent, so the bone itself is never the result.
        for (int above = m_Bones[bone].parent; above >= 0; above = m_Bones[above].parent)
            if (test(above)) return above;
        return -1;
    }

    // Makes a particle for each joint that has a bone, finds the one it hangs from and joins them
    // with springs. Joints may come in any order, which is why this takes several passes over
    // them.
    void AddChain(const CModelDocClothChain& chain) {
        const KeyValues3& joints = chain.m_Chain.m_Joints;
        const auto get = [&](const KeyValues3& joint, const char* column) {
            const KeyValues3* value = joint.FindMember(column);
            const KeyValues3* settings = chain.m_Chain.m_Attributes.FindMember(column);
            // The joint's own value goes first, then the default of the column, and 0 if there is
            // neither. A joint without any "simulate" value is therefore held by the animation.
            if (!value && settings) value = settings->FindMember("default");
            return value ? value->GetFloat() : 0;
        };
        std::vector<std::pair<int, const KeyValues3*>> rows; // in any order, by bone
        for (int i = 0; i < joints.GetArrayElementCount(); ++i) {
            const KeyValues3& joint = *joints.GetArrayElement(i);
            const CUtlString name = joint.GetMemberString("joint_name");
            const int bone = m_Bones.FindBone(name);
            if (bone < 0) {
                m_Errors.ReportWarning(&chain, "There is no bone \"%s\" for %s", name.c_str(), chain.GetTypeName());
                continue;
            }
            // All joints get their particles before the search for parents, so that a joint is
            // found even when its row comes after that of its child.
            FindOrAddBone(name);
            rows.emplace_back(bone, &joint);
        }
        const auto isOfChain = [&](int bone) {
            return std::ranges::find(rows, bone, &std::pair<int, const KeyValues3*>::first) != rows.end();
        };
        const auto isMoved = [&](int bone) { return m_ParticleOfName.contains(m_Bones[bone].name); };
        // The first joint with no other joint of the chain above it holds the chain. If there are
        // rows, there is such a joint, as the topmost one qualifies; without rows, the loop below
        // never uses the iterator.
        const auto holder =
            std::ranges::find_if(rows, [&](const auto& row) { return FindAbove(row.first, isOfChain) < 0; });
        std::map<int, int> parents; // by particle
        for (const auto& [bone, joint] : rows) {
            if (bone == holder->first) continue;
            // The parent may belong to another chain or be a cloth node, and bones without a
            // particle are passed over. If joints exist for "tail1" and "tail3" only, "tail3"
            // hangs from "tail1".
            const int above = FindAbove(bone, isMoved);
            if (above < 0) {
                m_Errors.ReportWarning(&chain,
                                       "The bone \"%s\" is below no other one of %s, and stays where it is",
                                       m_Bones[bone].name.c_str(),
                                       chain.GetTypeName());
                continue;
            }
            const int particle = FindOrAddBone(m_Bones[bone].name);
            // The local map is for the springs of this chain, while m_Ropes gathers the joints of
            // all chains for FillRopes.
            parents[particle] = m_Ropes[particle] = FindOrAddBone(m_Bones[above].name);
            // A joint that isn't simulated still has its parent and remains part of the rope, but
            // gets no mass here.
            if (get(*joint, "simulate") == 0) continue;
            // Masses are at least 0.001, which avoids a division by zero and limits the inverse to
            // 1000. A mass of 0.5 gives 2.
            m_Particles[particle].inverseMass = 1 / std::max(get(*joint, "mass"), 0.001f);
            m_Particles[particle].radius = get(*joint, "collision_radius");
        }
        // Needs the finished parents, since the row of a parent may come later. For joints a, b, c
        // from the top, c gets a stretch rod to b and a bend rod to a, while b has only the one to
        // a.
        for (const auto& [bone, joint] : rows) {
            const int particle = FindOrAddBone(m_Bones[bone].name);
            const auto parent = parents.find(particle);
            if (parent == parents.end()) continue;
            if (const float stretch = get(*joint, "stretch_spring"); stretch > 0)
                AddRod(parent->second, particle, stretch);
            const auto grandparent = parents.find(parent->second);
            if (const float bend = get(*joint, "bend_spring"); bend > 0 && grandparent != parents.end())
                AddRod(grandparent->second, particle, bend);
        }
    }

    // --- The compiled form -------------------------------------------------------------------------------

    // Static ones come first.
    void SortParticles() {
        m_Order.resize(m_Particles.size());
        std::iota(m_Order.begin(), m_Order.end(), 0);
        // False sorts before true, and the stable sort keeps the order of creation within both
        // groups. Inverse masses of 2, 0, 1, 0 give the order 1, 3, 0, 2 and the numbers 2, 0, 3,
        // 1.
        std::ranges::stable_sort(m_Order, {}, [&](int particle) { return m_Particles[particle].inverseMass > 0; });
        m_Number.resize(m_Order.size());
        for (size_t i = 0; i < m_Order.size(); ++i) m_Number[m_Order[i]] = uint16_t(i);
    }

    // Fills parallel arrays, in which one index stands for the same particle throughout. As static
    // ones come first, their count is also the number of the first moving one.
    void FillNodes(PhysFeModelDesc_t& cloth) const {
        for (const int index : m_Order) {
            const Particle_t& particle = m_Particles[index];
            cloth.m_CtrlName.push_back(particle.name);
            cloth.m_CtrlHash.push_back(CUtlStringToken(particle.name).m_nHashCode);
            cloth.m_InitPose.push_back(particle.place);
            cloth.m_NodeInvMasses.push_back(particle.inverseMass);
            cloth.m_NodeCollisionRadii.push_back(particle.radius);
            cloth.m_nStaticNodes += particle.inverseMass == 0;
        }
        cloth.m_nNodeCount = uint16_t(m_Order.size());
        cloth.m_flDefaultGravityScale = cloth.m_flDefaultTimeDilation = 1;
    }

    void FillSettings(PhysFeModelDesc_t& cloth) const {
        // If there are several of these nodes, the last one wins, as each overwrites all the
        // settings.
        for (const auto* settings : GetNodes<CModelDocClothParams>(m_Document)) {
            cloth.m_flLocalForce = settings->m_flLocalForce;
            cloth.m_flLocalRotation = settings->m_flLocalRotation;
            // Clamped before the cast, which would otherwise wrap: 300 becomes 255 instead of 44.
            cloth.m_nExtraIterations = uint8_t(std::clamp(settings->m_nExtraIterations, 0, 255));
            cloth.m_nExtraGoalIterations = uint8_t(std::clamp(settings->m_nExtraGoalIterations, 0, 255));
            cloth.m_nExtraPressureIterations = uint8_t(std::clamp(settings->m_nExtraPressureIterations, 0, 255));
            cloth.m_flInternalPressure = settings->m_flInternalPressure;
            cloth.m_flWindage = settings->m_flWindage;
            cloth.m_flWindDrag = settings->m_flWindDrag;
            cloth.m_flDefaultGravityScale = settings->m_flDefaultGravityScale;
            cloth.m_flDefaultVelAirDrag = settings->m_flDefaultVelAirDrag;
            cloth.m_flDefaultExpAirDrag = settings->m_flDefaultExpAirDrag;
            cloth.m_flAddWorldCollisionRadius = settings->m_flAddWorldCollisionRadius;
        }
    }

    void FillRods(PhysFeModelDesc_t& cloth) const {
        for (const Rod_t& rod : m_Rods) {
            const float masses[] = {m_Particles[rod.from].inverseMass, m_Particles[rod.to].inverseMass};
            // Rods between two held particles are dropped, which also keeps the sum below from
            // being zero.
            if (masses[0] + masses[1] == 0) continue; // nothing moves
            FeRod_t& compiled = cloth.m_Rods.emplace_back();
            compiled.nNode[0] = m_Number[rod.from];
            compiled.nNode[1] = m_Number[rod.to];
            compiled.flMinDist = rod.shortest;
            compiled.flMaxDist = rod.longest;
            // The share of the first end in the correction, by inverse mass: 2 and 1 give 2/3, and
            // a held first end gives 0.
            compiled.flWeight0 = masses[0] / (masses[0] + masses[1]);
            compiled.flRelaxationFactor = rod.stiffness;
        }
    }

    // Each end of a chain is that of a rope, which begins where another one has a joint. The bones of ropes point along
    // them with their X axis: others only move.
    void FillRopes(PhysFeModelDesc_t& cloth) const {
        std::set<int> inside, used;
        // Joints that are nobody's parent are the ends of chains, and each starts a rope.
        for (const auto& [child, parent] : m_Ropes) inside.insert(parent);
        std::vector<std::vector<uint16_t>> ropes;
        for (const auto& [child, parent] : m_Ropes) {
            if (inside.contains(child)) continue;
            std::vector<uint16_t>& rope = ropes.emplace_back();
            for (int joint = child;;) {
                rope.push_back(m_Number[joint]);
                const auto above = m_Ropes.find(joint);
                // Stops after adding a joint that an earlier rope has, so the two share it. If c
                // and d both hang from b, and b from a, the ropes are a, b, c and b, d.
                if (!used.insert(joint).second || above == m_Ropes.end()) break;
                joint = above->second;
            }
            std::ranges::reverse(rope);
            const auto isAlong = [&](size_t i) {
                // Ropes hold compiled numbers, and m_Order leads back to the particles.
                const CTransform &bone = m_Particles[m_Order[rope[i]]].place,
                                 &next = m_Particles[m_Order[rope[i + 1]]].place;
                const Vector x = QuaternionRotate(bone.orientation, {1, 0, 0});
                // Accepts either direction of the axis, within about 18 degrees of the line to the
                // next joint.
                return std::abs(DotProduct(x, VectorNormalized(next.position - bone.position))) > 0.95f;
            };
            for (size_t i = 0; i + 1 < rope.size(); ++i)
                if (!isAlong(i)) {
                    // One joint that is off its line drops the whole rope. This destroys what the
                    // reference stands for, so the loop has to end at once.
                    ropes.pop_back();
                    break;
                }
        }
        // The array begins with the end index of each rope, followed by the nodes of all of them.
        // Ropes of 3 and 2 nodes give the ends 5 and 7, with nodes at 2 to 4 and 5 to 6.
        size_t end = ropes.size();
        for (const auto& rope : ropes) cloth.m_Ropes.push_back(uint16_t(end += rope.size()));
        for (const auto& rope : ropes)
            for (const uint16_t node : rope) cloth.m_Ropes.push_back(node);
        cloth.m_nRopeCount = uint16_t(ropes.size());
    }

    // Nodes of a surface turn with their neighbours: those that the author chose, or the two that are farthest from
    // lying on one line with the node.
    void FillNodeBases(PhysFeModelDesc_t& cloth) const {
        std::map<int, std::vector<int>> neighbours;
        for (const Rod_t& rod : m_Rods) {
            neighbours[rod.from].push_back(rod.to);
            neighbours[rod.to].push_back(rod.from);
        }
        for (int particle = 0; particle < int(m_Particles.size()); ++particle) {
            const CModelDocClothNode* node = m_Particles[particle].node;
            // Left out are bones without a cloth node, joints of chains, and static nodes that
            // aren't allowed to rotate.
            if (!node || m_Ropes.contains(particle) || (node->m_bIsStatic && !node->m_bAllowRotation)) continue;
            FeNodeBase_t base;
            // Each end starts as the node itself, so a name that isn't found, or an end that the
            // alignment doesn't use, keeps referring to the node.
            base.nNode = base.nNodeX0 = base.nNodeX1 = base.nNodeY0 = base.nNodeY1 = m_Number[particle];
            if (node->AimsAtNodes()) {
                const auto choose = [&](const CUtlString& name, uint16_t& number) {
                    const auto found = m_ParticleOfNode.find(name);
                    if (found != m_ParticleOfNode.end()) number = m_Number[found->second];
                };
                choose(node->m_ClothNodeBaseY1, base.nNodeY1);
                choose(node->m_ClothNodeBaseX1, base.nNodeX1);
                if (node->m_nTransformAlignment == CModelDocClothNode::ALIGN_2D_CROSS) {
                    choose(node->m_ClothNodeBaseY0, base.nNodeY0);
                    choose(node->m_ClothNodeBaseX0, base.nNodeX0);
                }
            } else {
                const auto getDirection = [&](int other) {
                    return VectorNormalized(m_Particles[other].place.position - m_Particles[particle].place.position);
                };
                const std::vector<int>& around = neighbours[particle];
                // One neighbour gives only one direction, which can't determine a rotation.
                if (around.size() < 2) continue;
                const Vector y = getDirection(around[0]);
                // The first neighbour is taken as it is, and only the second is chosen. The cross
                // product of unit vectors has the sine of their angle as its length, so with
                // others at 170 and 90 degrees to the first (0.17 and 1), the one at 90 is taken.
                const int x = std::ranges::max(
                    around, {}, [&](int other) { return CrossProduct(y, getDirection(other)).Length(); });
                base.nNodeY1 = m_Number[around[0]];
                base.nNodeX1 = m_Number[x];
            }
            cloth.m_NodeBases.push_back(base);
        }

        // In the initial pose, each is turned as it is there.
        CUtlVector<CTransform> in = cloth.m_InitPose, out = cloth.m_InitPose;
        // Runs the reconstruction on the initial pose to see which rotations the bases give before
        // any adjustment.
        ReconstructClothControls(cloth, 1, in, out);
        for (FeNodeBase_t& base : cloth.m_NodeBases)
            base.qAdjust = QuaternionMultiply(InvertCTransform(out[base.nNode]).orientation,
                                              cloth.m_InitPose[base.nNode].orientation);
    }

    // Stores where each tied node stands in the space of its bone. With an unrotated bone at (0,
    // 0, 10), a node at (0, 3, 10) gets the offset (0, 3, 0).
    void FillOffsets(PhysFeModelDesc_t& cloth) const {
        for (const auto& [node, bone] : m_Ties) {
            FeCtrlOffset_t& tie = cloth.m_CtrlOffsets.emplace_back();
            tie.vOffset = InvertCTransform(m_Particles[bone].place).TransformPoint(m_Particles[node].place.position);
            tie.nCtrlParent = m_Number[bone];
            tie.nCtrlChild = m_Number[node];
        }
    }

    // Adds the shape to the list for its kind. Shapes of other kinds than these three add nothing,
    // though their bone has a particle.
    void AddCollider(const CModelDocClothShape& shape, PhysFeModelDesc_t& cloth) {
        // Fills the fields that all kinds of colliders share. It returns a reference, as the
        // caller sets the rest in the list's own element.
        const auto add = [&](auto& list) -> auto& {
            auto& collider = list.emplace_back();
            // Only finds the bone here, because Run added it before the sort. A new particle would
            // have no number.
            collider.nNode = m_Number[FindOrAddBone(shape.m_ParentBoneName)];
            // One bit for each layer: layers 0 and 2 give 1 + 4 = 5.
            collider.nCollisionMask = uint16_t(shape.m_bClothCollisionLayer0 | shape.m_bClothCollisionLayer1 << 1 |
                                               shape.m_bClothCollisionLayer2 << 2 | shape.m_bClothCollisionLayer3 << 3);
            collider.nVertexMapIndex = 0xFFFF; // all nodes
            return collider;
        };
        const auto setSphere = [](float(&sphere)[4], const Vector& center, float radius) {
            for (int axis = 0; axis < 3; ++axis) sphere[axis] = center[axis];
            sphere[3] = radius;
        };
        if (const auto* sphere = dynamic_cast<const CModelDocClothShapeSphere*>(&shape)) {
            FeSphereRigid_t& collider = add(cloth.m_SphereRigids);
            setSphere(collider.vSphere, sphere->m_vCenter, sphere->m_flRadius);
            collider.flStickiness = shape.m_flClothStickiness;
        } else if (const auto* capsule = dynamic_cast<const CModelDocClothShapeCapsule*>(&shape)) {
            FeTaperedCapsuleRigid_t& collider = add(cloth.m_TaperedCapsuleRigids);
            setSphere(collider.vSphere[0], capsule->m_vPoint0, capsule->m_flRadius0);
            setSphere(collider.vSphere[1], capsule->m_vPoint1, capsule->m_flRadius1);
            collider.flStickiness = shape.m_flClothStickiness;
        } else if (const auto* box = dynamic_cast<const CModelDocClothShapeBox*>(&shape)) {
            FeBoxRigid_t& collider = add(cloth.m_BoxRigids);
            collider.tmFrame2 = {box->m_vOrigin, 1, AngleQuaternion(box->m_vAngles)};
            // The collider takes half sizes, measured from its center: a dimension of 10 becomes
            // 5.
            collider.vSize = box->m_vDimensions * 0.5f;
        }
    }

    const CModelDoc& m_Document;
    const CBoneList& m_Bones;
    CModelDocErrorList& m_Errors;
    // Particles are referred to by index, since adding one may move the others in memory.
    std::vector<Particle_t> m_Particles;
    std::map<CUtlString, int, NoCaseLess> m_ParticleOfName, m_ParticleOfNode; // by bone, and by cloth node
    std::vector<Rod_t> m_Rods;
    // Pairs that already have a rod, with the smaller index first.
    std::set<std::pair<int, int>> m_Joined;
    std::map<int, int> m_Ropes;              // the parent of each joint of a chain
    std::vector<std::pair<int, int>> m_Ties; // nodes beside a bone, with that of the bone
    // The particle at each compiled number, the inverse of m_Number. Both are empty until
    // SortParticles.
    std::vector<int> m_Order;
    std::vector<uint16_t> m_Number; // of each particle in the compiled cloth
};

} // namespace

// The warnings don't stop anything: the cloth is built from the remaining nodes, and the result is
// null if they give no particles.
std::unique_ptr<PhysFeModelDesc_t> MakeCloth(const CModelDoc& document, const CBoneList& bones,
                                             CModelDocErrorList& errors) {
    for (const auto* node : GetNodes<CModelDocNode>(document))
        for (const char* type :
             {"ClothProxyMesh", "ClothSelfCollisionCluster", "ImportedCloth", "ClothEffect", "JiggleBone"})
            if (node->IsA(type))
                errors.ReportWarning(
                    node, "%s \"%s\" doesn't move anything in loaded models yet", node->GetTypeName(), node->GetName());
    return ClothBuilder(document, bones, errors).Run();
}
