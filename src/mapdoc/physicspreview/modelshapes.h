#pragma once
// The collision shapes of a model that is a single body.

#include "mapdoc/mesh/collisionshapes.h"

struct KPhysXAggregateData_t;

// What the model's entity says of its collisions.
struct ModelCollision_t {
    const CFGDClass* gameClass = nullptr; // null: the game's data have none
    bool isNonSolid = false;
    bool operator==(const ModelCollision_t&) const = default;
    void Apply(CollisionAttributes_t& attributes) const;
};

// Gives them to the body, which stands where its bone is while the model isn't scaled. Returns those that had to be
// made for that scale: they must last as long as the body.
std::vector<CollisionShape_t> AddModelShapes(IPhysicsBody& body, const KPhysXAggregateData_t& model,
                                             const Vector& scale, const ModelCollision_t& collision);
