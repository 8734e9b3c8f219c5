#pragma once
// Collision hulls and meshes that the host's physics library makes.

#include "modeldata/physicsshapes.h"

#include <memory>
#include <span>

struct PhysicsShapeDeleter {
    void operator()(RnHull_t* hull) const;
    void operator()(RnMesh_t* mesh) const;
};
using PhysicsHull = std::unique_ptr<RnHull_t, PhysicsShapeDeleter>;
using PhysicsMesh = std::unique_ptr<RnMesh_t, PhysicsShapeDeleter>;

// For meshes that consist of several pieces. The convex hull of each cluster that has one, in their order.
// `clusterOfPoint` has an entry for each point. None without a physics library.
CUtlVector<PhysicsHull> BuildClusterHulls(std::span<const Vector> points, std::span<const int> clusterOfPoint,
                                          int clusterCount);
