/*
 * Runs a Bullet world behind IPhysicsWorld, with loose bodies, aggregates built from a model's
 * physics data, cloths, and joints between bodies. Step first calls Update, where bodies and
 * aggregates take up their changes and, if there were any, the joints are made again and
 * everything is woken. It then runs Bullet in short substeps, and after each one marks what
 * touches and lets bodies, aggregates and cloths follow. Bullet's objects lead back to ours
 * through their user pointers. Joints refer to bodies, so they end or go before the bodies do.
 */
#include "standin_physics/world.h"

#include "iface/globals.h"
#include "modeldata/physicsaggregate.h"
#include "standin_physics/cloth.h"
#include "standin_physics/contacts.h"
#include "standin_physics/joint.h"
#include "standin_physics/moves.h"

#include <btBulletDynamicsCommon.h>
#include <BulletCollision/CollisionDispatch/btCompoundCompoundCollisionAlgorithm.h>

namespace {

// --- Models ---------------------------------------------------------------------------------------------

class PhysicsAggregate final : public IPhysicsAggregate {
public:
    // Makes one body for each part, in the order of the parts, so one index serves for part, bind
    // pose, bone name and body. The bodies need their places before Build makes the joints between
    // them.
    PhysicsAggregate(btDynamicsWorld& world, const KPhysXAggregateData_t& data, const CTransform& place)
        : m_World(world), m_Data(data) {
        for (int i = 0; i < data.m_parts.Count(); ++i) {
            m_Bodies.push_back(std::make_unique<PhysicsBody>(world));
            CTransform part;
            if (data.m_bindPose.IsValidIndex(i)) {
                part.orientation = MatrixQuaternion(data.m_bindPose[i]);
                part.position = data.m_bindPose[i].Position();
            }
            // The bind pose is relative to the whole aggregate, so place comes first.
            m_Bodies.back()->SetTransform(ConcatCTransforms(place, part));
        }
        Build();
    }
    ~PhysicsAggregate() { m_Joints.clear(); } // before the bodies

    int GetBodyCount() const override { return int(m_Bodies.size()); }
    // The index isn't checked here; it must be from 0 to GetBodyCount() - 1.
    IPhysicsBody* GetBody(int index) const override { return m_Bodies[size_t(index)].get(); }
    const char* GetBodyBoneName(int index) const override {
        return m_Data.m_boneNames.IsValidIndex(index) ? m_Data.m_boneNames[index].Get() : "";
    }
    // Hashes the bone names one after the other until one fits. The first match wins, and a bone
    // without a body gives null.
    IPhysicsBody* FindBody(CUtlStringToken bone) const override {
        for (int i = 0; i < GetBodyCount(); ++i)
            if (CUtlStringToken(GetBodyBoneName(i)) == bone) return GetBody(i);
        return nullptr;
    }
    uint64_t GetDefaultInteractAs() const override { return g_pPhysics ? g_pPhysics->GetDefaultInteractionMask() : 0; }
    void SetCollisionAttributes(const CollisionAttributes_t& attributes) override {
        m_Attributes = attributes;
        for (const auto& body : m_Bodies)
            for (int i = 0; i < body->GetShapeCount(); ++i) body->GetShape(i)->SetCollisionAttributes(attributes);
    }
    void SetMotion(PhysicsMotion motion) override {
        for (const auto& body : m_Bodies) body->SetMotion(motion);
    }
    float GetScale() const override { return m_flScale; }
    void SetScale(float scale) override {
        // Setting the same scale again costs nothing. Another one makes shapes and joints anew but
        // keeps the PhysicsBody objects, so pointers from GetBody stay good.
        if (std::exchange(m_flScale, scale) != scale) Build();
    }

    void Settle(float seconds) {
        for (const auto& joint : m_Joints) joint->ComeTogether(seconds);
        for (const auto& body : m_Bodies) body->Settle(seconds);
    }
    // The |= doesn't stop at the first true, so each body gets its update. The result tells the
    // world that its own joints have to be made again too, since they may hold these bodies.
    bool Update() {
        bool hasChanged = false;
        for (const auto& body : m_Bodies) hasChanged |= body->Update();
        if (!hasChanged) return false;
        // The masses have to be up to date before they are compared, and the joints are made once
        // they are final.
        MakeLinksHeavier();
        for (const auto& joint : m_Joints) joint->Make();
        return true;
    }

private:
    // What is much lighter than what hangs on it would be torn away. The whole chain gets as heavy.
    void MakeLinksHeavier() {
        constexpr float kMostTimes = 20;
        bool isDone = false;
        // A raised mass can make the next link too light in turn, so the joints are gone through
        // again until a round changes nothing. There are at most as many rounds as joints, enough
        // for a weight to travel down a whole chain.
        for (size_t round = 0; round < m_Joints.size() && !std::exchange(isDone, true); ++round)
            for (const auto& joint : m_Joints) {
                auto [light, heavy] = joint->GetBullet();
                if (light->getInvMass() < heavy->getInvMass()) std::swap(light, heavy);
                // These are inverse masses. With 1 kg on 50 kg, 1 is more than 20 * 0.02 = 0.4, so
                // the light one becomes 50 kg and its inertia grows 50 times. With 1 kg on 10 kg,
                // 1 is less than 2 and nothing changes. An inverse mass of 0 is a body that can't
                // be moved, and dividing by it must not happen.
                if (light->getInvMass() <= kMostTimes * heavy->getInvMass() || heavy->getInvMass() == 0) continue;
                const btVector3 inertia = light->getLocalInertia() * (light->getInvMass() / heavy->getInvMass());
                light->setMassProps(1 / heavy->getInvMass(), inertia);
                // setMassProps only sets the inertia in the body's own axes; the solver uses the
                // one turned into the world, which is worked out here.
                light->updateInertiaTensor();
                isDone = false;
            }
    }
    void Build() {
        // The joints go first, since the bodies they hold are about to lose their shapes and get
        // another mass.
        m_Joints.clear();
        for (size_t i = 0; i < m_Bodies.size(); ++i) {
            PhysicsBody& body = *m_Bodies[i];
            while (body.GetShapeCount() > 0) body.RemoveShape(body.GetShape(0));
            const KPhysXBodyPart_t& part = m_Data.m_parts[int(i)];
            for (const RnSphereDesc_t& sphere : part.m_rnShape.m_spheres)
                body.AddSphere(sphere.m_Sphere.m_vCenter * m_flScale, sphere.m_Sphere.m_flRadius * m_flScale);
            for (const RnCapsuleDesc_t& shape : part.m_rnShape.m_capsules) {
                const RnCapsule_t& capsule = shape.m_Capsule;
                body.AddCapsule(
                    capsule.m_vCenter[0] * m_flScale, capsule.m_vCenter[1] * m_flScale, capsule.m_flRadius * m_flScale);
            }
            for (const RnHullDesc_t& hull : part.m_rnShape.m_hulls) body.AddHull(&hull.m_Hull, m_flScale);
            for (const RnMeshDesc_t& mesh : part.m_rnShape.m_meshes)
                body.AddMesh(&mesh.m_Mesh, Vector(1, 1, 1) * m_flScale);
            // Only lengths follow the scale; the mass stays that of the part. An inertia scale of
            // 0 or less counts as 1.
            PhysicsBody::Inertia inertia{.mass = part.m_flMass,
                                         .scale = part.m_flInertiaScale > 0 ? part.m_flInertiaScale : 1,
                                         .linearDamping = part.m_flLinearDamping,
                                         .angularDamping = part.m_flAngularDamping};
            if (part.m_bOverrideMassCenter) inertia.center = part.m_vMassCenterOverride * m_flScale;
            body.SetInertia(inertia);
        }
        for (const KPhysXJoint_t& joint : m_Data.m_joints) {
            // A joint that names a body beyond the last one, or the same body twice, is left out.
            // With 3 bodies, the highest index that counts is 2.
            if (std::max(joint.m_nBody1, joint.m_nBody2) >= m_Bodies.size() || joint.m_nBody1 == joint.m_nBody2)
                continue;
            PhysicsJointSettings settings = PhysicsJointSettings::Of(joint, m_flScale);
            settings.bodies[0] = m_Bodies[joint.m_nBody1].get();
            settings.bodies[1] = m_Bodies[joint.m_nBody2].get();
            m_Joints.push_back(std::make_unique<PhysicsJoint>(m_World, settings));
        }
        // The shapes are new and know nothing of the attributes set earlier, which is why
        // m_Attributes keeps them.
        SetCollisionAttributes(m_Attributes);
    }

    btDynamicsWorld& m_World;
    // Only referred to, and read again at each change of scale, so it must outlive the aggregate.
    const KPhysXAggregateData_t& m_Data;
    std::vector<std::unique_ptr<PhysicsBody>> m_Bodies;
    std::vector<std::unique_ptr<PhysicsJoint>> m_Joints;
    CollisionAttributes_t m_Attributes;
    float m_flScale = 1;
};

// --- The world ------------------------------------------------------------------------------------------

template <class T, class U> bool EraseOwned(std::vector<std::unique_ptr<T>>& owned, const U* one) {
    // Erasing destroys the object too. The cast makes both pointers of the same interface type
    // before they are compared. The result is false if the list doesn't own it.
    return std::erase_if(owned, [one](const auto& candidate) { return static_cast<U*>(candidate.get()) == one; }) > 0;
}

// Whether two bodies collide at all, and then, which of their shapes.
struct BodyFilter final : btOverlapFilterCallback {
    // Both groups must accept each other before the bodies themselves are asked. This relies on
    // each collision object having its PhysicsBody as user pointer.
    bool needBroadphaseCollision(btBroadphaseProxy* a, btBroadphaseProxy* b) const override {
        if (!(a->m_collisionFilterGroup & b->m_collisionFilterMask &&
              b->m_collisionFilterGroup & a->m_collisionFilterMask))
            return false;
        const auto getBody = [](btBroadphaseProxy* proxy) {
            return static_cast<PhysicsBody*>(static_cast<btCollisionObject*>(proxy->m_clientObject)->getUserPointer());
        };
        return getBody(a)->CollidesWith(*getBody(b));
    }
};
// Bullet takes this as a plain function pointer and asks it about pairs of child shapes in
// compounds, so each child needs its PhysicsShape as user pointer.
bool ShapesCollide(const btCollisionShape* a, const btCollisionShape* b) {
    return static_cast<const PhysicsShape*>(a->getUserPointer())
        ->CollidesWith(*static_cast<const PhysicsShape*>(b->getUserPointer()));
}

// Owns all it creates and hands out plain pointers, which are good until the matching Destroy call
// or the end of the world.
class PhysicsWorld final : public IPhysicsWorld {
public:
    PhysicsWorld() {
        // In units: 800 * 0.0254 makes 20.32 metres per second squared, downwards.
        SetGravity({0, 0, -800});
        m_Broadphase.getOverlappingPairCache()->setOverlapFilterCallback(&m_Filter);
        // These are globals of Bullet, shared by all worlds in the process. One is for a compound
        // against a simple shape, the other for two compounds.
        gCompoundChildShapePairCallback = gCompoundCompoundChildShapePairCallback = ShapesCollide;
        m_World.getSolverInfo().m_numIterations = 30; // so that stacks come to rest
        m_World.setForceUpdateAllAabbs(false);        // what stands still has been measured once
    }
    ~PhysicsWorld() override { m_Joints.clear(); } // before the bodies

    void SetGravity(const Vector& gravity) override { m_World.setGravity(ToBullet(gravity)); }

    void Step(float seconds) override {
        // Runs even if seconds is 0, so changes are taken up without any time passing.
        Update();
        constexpr float kLongest = 1.0f / 120;
        // 1/60 s makes 2 steps, and 1/64 s makes ceil(1.875 - 0.01) = 2 steps of 1/128 s. The 0.01
        // keeps a rounding error from adding a step to an even division. At least 1 keeps the next
        // line from dividing by 0.
        const int steps = std::max(int(std::ceil(seconds / kLongest - 0.01f)), 1);
        const float step = seconds / float(steps);
        for (int i = 0; i < steps && seconds > 0; ++i) {
            // With 0 as the most substeps, Bullet takes exactly this step instead of saving up
            // time for fixed ones.
            m_World.stepSimulation(step, 0);
            TellWhatTouches();
            for (const auto& body : m_Bodies) body->Settle(step);
            for (const auto& aggregate : m_Aggregates) aggregate->Settle(step);
            // The cloths come last, so they meet the bodies where this substep has left them.
            for (const auto& cloth : m_Cloths) cloth->Step(step, FromBullet(m_World.getGravity()));
        }
    }

    IPhysicsBody* CreateBody() override { return m_Bodies.emplace_back(std::make_unique<PhysicsBody>(m_World)).get(); }
    void DestroyBody(IPhysicsBody* body) override {
        if (!body) return;
        // Joints of the world that hold this body must let go before it is destroyed. They stay in
        // m_Joints, so their owner's pointers remain good until DestroyJoint.
        EndJoints([&](const PhysicsJoint& joint) { return joint.Holds(static_cast<PhysicsBody&>(*body)); });
        m_bChanged |= EraseOwned(m_Bodies, body);
    }
    IPhysicsAggregate* CreateAggregate(const KPhysXAggregateData_t& data, const CTransform& transform) override {
        if (data.m_parts.empty()) return nullptr;
        return m_Aggregates.emplace_back(std::make_unique<PhysicsAggregate>(m_World, data, transform)).get();
    }
    void DestroyAggregate(IPhysicsAggregate* aggregate) override {
        if (!aggregate) return;
        // Joints from CreateJoint may hold bodies of an aggregate as well. The aggregate's own
        // joints go with it.
        for (int i = 0; i < aggregate->GetBodyCount(); ++i)
            EndJoints([&](const PhysicsJoint& joint) {
                return joint.Holds(static_cast<PhysicsBody&>(*aggregate->GetBody(i)));
            });
        m_bChanged |= EraseOwned(m_Aggregates, aggregate);
    }
    IPhysicsCloth* CreateCloth(const PhysFeModelDesc_t& model) override {
        return m_Cloths.emplace_back(std::make_unique<PhysicsCloth>(m_World, model)).get();
    }
    void DestroyCloth(IPhysicsCloth* cloth) override { EraseOwned(m_Cloths, cloth); }
    // Needs two different bodies, else the result is null. The flag has the next Update make the
    // joint and wake everything.
    IPhysicsJoint* CreateJoint(const PhysicsJointDesc_t& desc) override {
        if (!desc.bodies[0] || !desc.bodies[1] || desc.bodies[0] == desc.bodies[1]) return nullptr;
        m_bChanged = true;
        const PhysicsJointSettings settings = PhysicsJointSettings::Of(desc);
        return m_Joints.emplace_back(std::make_unique<PhysicsJoint>(m_World, settings)).get();
    }
    void DestroyJoint(IPhysicsJoint* joint) override { m_bChanged |= EraseOwned(m_Joints, joint); }

private:
    // One that has ended stays until its owner gives it back.
    template <class Test> void EndJoints(const Test& test) {
        for (const auto& joint : m_Joints)
            if (test(*joint)) joint->End();
    }

    static PhysicsBody* GetBody(const btCollisionObject* object) {
        return static_cast<PhysicsBody*>(object->getUserPointer());
    }
    void TellWhatTouches() {
        for (int i = 0; i < m_Dispatcher.getNumManifolds(); ++i) {
            const btPersistentManifold& contacts = *m_Dispatcher.getManifoldByIndexInternal(i);
            // Bullet keeps a manifold for a pair that is merely close; only one with contact
            // points is a touch.
            if (contacts.getNumContacts() == 0) continue;
            for (const btCollisionObject* object : {contacts.getBody0(), contacts.getBody1()})
                GetBody(object)->SetTouches();
        }
    }

    // Moves and cloths are seen to first, on each call. The rest, making joints and waking
    // everything, is done only after a change, so that what lies still can sleep.
    void Update() {
        MoveOthersAlong(m_World);
        for (int i = 0; i < m_World.getNumCollisionObjects(); ++i) {
            const PhysicsBody& body = *GetBody(m_World.getCollisionObjectArray()[i]);
            if (!body.GetWay() || !body.GetBullet().isStaticObject()) continue;
            for (const auto& cloth : m_Cloths) cloth->ComeOut(body);
        }
        // Takes the flag and clears it, so a removal or a new joint wakes things once.
        bool hasChanged = std::exchange(m_bChanged, false);
        for (const auto& body : m_Bodies) hasChanged |= body->Update();
        for (const auto& aggregate : m_Aggregates) hasChanged |= aggregate->Update();
        if (!hasChanged) return;
        // Must follow the updates of both bodies and aggregates, since a joint may hold one of
        // each.
        for (const auto& joint : m_Joints) joint->Make();
        for (int i = 0; i < m_World.getNumCollisionObjects(); ++i) // what lay on something that is gone falls
            GetBody(m_World.getCollisionObjectArray()[i])->Wake();
        for (const auto& cloth : m_Cloths) cloth->Wake();
    }

    // The order of these members matters. m_World is given the dispatcher, broadphase, solver and
    // configuration, so it is declared after them and destroyed before them. Bodies, aggregates,
    // cloths and joints refer to m_World and come after it, so they are destroyed while it still
    // exists.
    btDefaultCollisionConfiguration m_Configuration;
    btCollisionDispatcher m_Dispatcher{&m_Configuration};
    ContactSearch m_ContactSearch{m_Dispatcher};
    btDbvtBroadphase m_Broadphase;
    BodyFilter m_Filter;
    btSequentialImpulseConstraintSolver m_Solver;
    btDiscreteDynamicsWorld m_World{&m_Dispatcher, &m_Broadphase, &m_Solver, &m_Configuration};
    std::vector<std::unique_ptr<PhysicsBody>> m_Bodies;
    std::vector<std::unique_ptr<PhysicsAggregate>> m_Aggregates;
    std::vector<std::unique_ptr<PhysicsCloth>> m_Cloths;
    std::vector<std::unique_ptr<PhysicsJoint>> m_Joints; // of pins
    // Set by what the bodies can't report themselves: one that is gone, and joints that come or
    // go.
    bool m_bChanged = false;
};

} // namespace

std::unique_ptr<IPhysicsWorld> MakePhysicsWorld() { return std::make_unique<PhysicsWorld>(); }
