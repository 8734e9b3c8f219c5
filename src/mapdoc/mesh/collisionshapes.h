#pragma once
// What the game collides with where a mesh node stands: hulls or meshes, as its physics type says, made by the host's
// physics library.
//
//     for (const CollisionShape_t& shape : BuildCollisionShapes(node).shapes)
//         if (shape.hull) body->AddHull(shape.hull.get(), 1);

#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/surfacecollision.h"
#include "modeldata/clusterhulls.h"

struct CollisionShape_t {
    SurfaceCollision_t surface;
    PhysicsHull hull; // one of them is null
    PhysicsMesh mesh;
};
struct CollisionShapes_t {
    std::vector<CollisionShape_t> shapes; // in the node's space
    bool areSimplified = false;           // the last one is
};
// Faces that collide alike share their shapes. None without a physics library. Where things fall while the map is
// edited, `isSimulated` lets the map meet them. A view through instances may show the mesh in another shape.
CollisionShapes_t BuildCollisionShapes(const CMapMesh& node, bool isSimulated = false,
                                       const CMapMeshBase::InstanceIDs& view = {});

// Whether the shape is a part of the map that never moves: of the world, or of a static prop.
bool IsStaticCollision(const CMapMesh& node, const CollisionShape_t& shape);
