#pragma once
// Collision hulls of meshes that consist of several pieces.

#include "modeldata/physicsshapes.h"

#include <memory>
#include <span>

struct PhysicsHullDeleter {
    void operator()(RnHull_t* hull) const;
};
using PhysicsHull = std::unique_ptr<RnHull_t, PhysicsHullDeleter>; // made by the host's physics library

// The convex hull of each cluster that has one, in their order. `clusterOfPoint` has an entry for each point. None
// without a physics library.
CUtlVector<PhysicsHull> BuildClusterHulls(std::span<const Vector> points, std::span<const int> clusterOfPoint,
                                          int clusterCount);
