/*
 * Makes and destroys collision shapes through g_pPhysics, and does neither while that is null.
 */
#include "modeldata/clusterhulls.h"

#include "iface/globals.h"
#include "iface/physics.h"

void PhysicsShapeDeleter::operator()(RnHull_t* hull) const {
    if (g_pPhysics) g_pPhysics->DestroyHull(hull);
}
void PhysicsShapeDeleter::operator()(RnMesh_t* mesh) const {
    if (g_pPhysics) g_pPhysics->DestroyMesh(mesh);
}

CUtlVector<PhysicsHull> BuildClusterHulls(std::span<const Vector> points, std::span<const int> clusterOfPoint,
                                          int clusterCount) {
    CUtlVector<PhysicsHull> hulls;
    if (!g_pPhysics || clusterCount <= 0) return hulls;
    std::vector<std::vector<Vector>> clusters(clusterCount);
    // The shorter span ends the loop. With a clusterCount of 2, points marked -1 or 2 are left
    // out.
    for (size_t i = 0; i < std::min(points.size(), clusterOfPoint.size()); ++i)
        if (const int cluster = clusterOfPoint[i]; cluster >= 0 && cluster < clusterCount)
            clusters[cluster].push_back(points[i]);
    // Clusters without a hull are dropped, so a hull's place in the result can be lower than its
    // cluster's number.
    for (const std::vector<Vector>& cluster : clusters)
        if (RnHull_t* hull = g_pPhysics->CreateHull(int(cluster.size()), cluster.data())) hulls.emplace_back(hull);
    return hulls;
}
