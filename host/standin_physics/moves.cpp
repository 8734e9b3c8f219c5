/*
 * Finds what has to go along when owners move their bodies, and moves it. First the owners' moves
 * are gathered, then what lies on them, then what stands in their way, and then what lies or hangs
 * on that. The list of moves doubles as the queue of this search, and a body leaves the falling
 * ones when it is taken, so it goes along once, with the first move that reaches it.
 */
#include "standin_physics/moves.h"

#include "standin_physics/body.h"

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>

namespace {

struct Move_t {
    PhysicsBody* body;
    btTransform way;
};

// Each object in the world must have its body here, as MoveOthersAlong uses it without asking.
PhysicsBody* GetBody(const btCollisionObject* object) { return static_cast<PhysicsBody*>(object->getUserPointer()); }

template <class Call> void ForEachLyingOn(btDynamicsWorld& world, const PhysicsBody* body, Call&& call) {
    const btVector3 up = -world.getGravity().normalized();
    btDispatcher& dispatcher = *world.getDispatcher();
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& contacts = *dispatcher.getManifoldByIndexInternal(i);
        const bool isFirst = GetBody(contacts.getBody0()) == body;
        if (!isFirst && GetBody(contacts.getBody1()) != body) continue;
        for (int n = 0; n < contacts.getNumContacts(); ++n) {
            // Bullet's normal points from the second body to the first, so it is turned around
            // when the lower body is the first. Above 0.5 the contact leans less than 60 degrees
            // from upright.
            const float height = contacts.getContactPoint(n).m_normalWorldOnB.dot(up) * (isFirst ? -1.0f : 1.0f);
            if (height <= 0.5f) continue;
            call(GetBody(isFirst ? contacts.getBody1() : contacts.getBody0()));
            break;
        }
    }
}

} // namespace

void MoveOthersAlong(btDynamicsWorld& world) {
    std::vector<Move_t> moves;
    std::vector<PhysicsBody*> falling;
    for (int i = 0; i < world.getNumCollisionObjects(); ++i) {
        PhysicsBody* body = GetBody(world.getCollisionObjectArray()[i]);
        body->StopWhereDragged();
        if (const std::optional<btTransform> way = body->GetWay()) moves.push_back({body, *way});
        if (body->CanGoAlong()) falling.push_back(body);
    }
    const size_t ofOwners = moves.size();
    const auto take = [&](PhysicsBody* body, const btTransform& way) {
        if (std::erase(falling, body) > 0) moves.push_back({body, way});
    };
    size_t done = 0;
    const auto takeWhatIsOnThem = [&] {
        for (; done < moves.size(); ++done) {
            // A copy, because take can make the list grow and move it elsewhere. The second call
            // goes on where the first one stopped.
            const auto [body, way] = moves[done];
            ForEachLyingOn(world, body, [&, way = way](PhysicsBody* other) { take(other, way); });
            // Joints are followed from bodies that were taken, not from the owners' own.
            if (done < ofOwners) continue;
            const btRigidBody& bullet = body->GetBullet();
            for (int i = 0; i < bullet.getNumConstraintRefs(); ++i) {
                const btTypedConstraint& joint = *const_cast<btRigidBody&>(bullet).getConstraintRef(i);
                take(GetBody(&joint.getRigidBodyA()), way);
                take(GetBody(&joint.getRigidBodyB()), way);
            }
        }
    };
    takeWhatIsOnThem();
    // What is carried already has left the falling ones, so it isn't pushed as well. The loop runs
    // over a copy since take removes from the list.
    for (size_t i = 0; i < ofOwners; ++i)
        for (PhysicsBody* body : std::vector(falling)) {
            const btVector3 out = body->FindWayOut(*moves[i].body);
            if (!out.isZero()) take(body, btTransform(btMatrix3x3::getIdentity(), out));
        }
    takeWhatIsOnThem();
    for (size_t i = ofOwners; i < moves.size(); ++i) moves[i].body->GoAlong(moves[i].way);
}
