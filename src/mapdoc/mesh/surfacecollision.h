#pragma once
// How surfaces of a map collide in the game.

#include "iface/physics.h"
#include "mapdoc/mesh/materials.h"

class CFGDClass;

struct SurfaceCollision_t {
    CollisionAttributes_t attributes; // of GROUP_NONE: nothing collides with it
    SurfaceProperties_t properties;
    bool operator==(const SurfaceCollision_t& other) const;
};
// As the material says, and the class of the entity that it belongs to; null: it is part of the world. A material that
// isn't loaded collides with nothing. For `isSimulated` see BuildCollisionShapes.
SurfaceCollision_t GetSurfaceCollision(const CMaterialHandle& material, const CFGDClass* entityClass,
                                       bool isSimulated = false);
// What only the class says.
void ApplyEntityClass(const CFGDClass& entityClass, bool isSimulated, CollisionAttributes_t& attributes);
