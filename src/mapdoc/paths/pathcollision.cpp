/*
 * Turns a path's collision tube into at most one mesh shape, and gives none without a physics
 * interface, static collision, indices, or a mesh from CreateMesh.
 */
#include "mapdoc/paths/pathcollision.h"

#include "iface/globals.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/tubemesh.h"

CollisionShapes_t BuildCollisionShapes(const CMapPath& path) {
    CollisionShapes_t result;
    if (!g_pPhysics || !path.HasStaticCollision()) return result;
    const TubeMesh_t tube = path.BuildCollisionMesh();
    PhysicsMesh mesh(tube.indices.empty() ? nullptr : g_pPhysics->CreateMesh(tube.indices, tube.positions));
    if (mesh) result.shapes.push_back({{}, {}, std::move(mesh)});
    return result;
}
